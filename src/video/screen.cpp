/*
 * Captures the screen through a GStreamer pipeline. Where there is a session bus it asks the
 * desktop portal, and on_session, on_chosen and run follow one another as answers come in; without
 * a portal an X11 desktop is read directly. Pictures come on GStreamer's threads, and starting the
 * pipeline has a thread of its own, so results are posted home. Destruction may overtake these
 * steps: portal callbacks check for cancellation before they touch the Screen, and the threads
 * post through a road of their own.
 */
#include "video/screen.hpp"

#include "base/system.hpp"
#include "video/frame.hpp"

#include <libportal/portal.h>
#include <thread>
#include <unistd.h>

namespace orvane_yorn::video {
namespace {

constexpr int most_pictures_under_way = 2;
constexpr gint64 preview_pause = G_USEC_PER_SEC / 5;
constexpr char no_way[] = "This desktop offers no way to capture the screen.";

// Asks the task and not the Screen, which may be gone by the time a cancelled call reports back.
bool was_abandoned(GAsyncResult* result)
{
    return g_cancellable_is_cancelled(g_task_get_cancellable(G_TASK(result)));
}

// A PipeWire source's own timestamps can make videorate drop every picture but the first.
void stamp_anew(GstPad* pad)
{
    auto stamp = [](GstPad*, GstPadProbeInfo* info, gpointer start) {
        // Making a buffer writable may swap it for a copy and uses up the old reference, so the
        // result has to go back into info. The new time counts from when the probe was added:
        // 40000 microseconds become 40000000 ns.
        GstBuffer* buffer = gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info));
        GST_BUFFER_PTS(buffer) = (g_get_monotonic_time() - *static_cast<gint64*>(start)) * GST_USECOND;
        info->data = buffer;
        return GST_PAD_PROBE_OK;
    };
    gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, stamp, g_memdup2(std::array{g_get_monotonic_time()}.data(), 8),
                      g_free);
}

// Turns pictures into what the events take and brings them home. Those that would pile up are dropped.
class Bringer {
public:
    Bringer(const Home& home, const Screen::Settings& settings, const Screen::Events& events)
        : road(home.road())
        , settings(settings)
        , events(events)
    {
    }

    void operator()(GstSample* captured)
    {
        // Checked before fitted, so that no work goes into a picture that would be dropped. The
        // count falls when home takes a picture; with two still on the road the next is left out.
        if (*under_way >= most_pictures_under_way)
            return;
        Sample picture = fitted(captured, settings.width, settings.height);
        if (!picture)
            return;
        ++*under_way;
        road.post([take = events.on_picture, under_way = under_way, picture] {
            --*under_way;
            take(picture);
        });
        if (const gint64 now = g_get_monotonic_time(); now >= preview_due) {
            preview_due = now + preview_pause;
            road.post([take = events.on_preview, preview = preview_of(picture, 480, 270)] { take(preview); });
        }
    }

private:
    Home::Road road;
    Screen::Settings settings;
    Screen::Events events;
    // Shared, because copies of a Bringer and the posted calls count the same pictures, and a call
    // may outlive the Bringer.
    std::shared_ptr<std::atomic<int>> under_way = std::make_shared<std::atomic<int>>(0);
    gint64 preview_due = 0;
};

} // namespace

Screen::Screen(const Settings& settings, Events events)
    : settings(settings)
    , events(std::move(events))
{
    Ref<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) { // libportal would crash
        capture_without_portal();
        return;
    }
    portal = Ref<XdpPortal>(xdp_portal_new());
    xdp_portal_create_screencast_session(
        portal, XdpOutputType(XDP_OUTPUT_MONITOR | XDP_OUTPUT_WINDOW), XDP_SCREENCAST_FLAG_NONE,
        XDP_CURSOR_MODE_EMBEDDED, XDP_PERSIST_MODE_NONE, nullptr, cancel,
        [](GObject*, GAsyncResult* result, gpointer self) {
            if (!was_abandoned(result))
                static_cast<Screen*>(self)->on_session(result);
        },
        this);
}

// A source may take its time to start or to stop, so that happens elsewhere.
Screen::~Screen()
{
    g_cancellable_cancel(cancel);
    if (session) {
        g_signal_handlers_disconnect_by_data(session, this);
        xdp_session_close(session);
    }
    if (!pipeline) {
        if (remote >= 0)
            close(remote);
        return;
    }
    // The starter may still be inside its state change, so it is joined first. The descriptor is
    // closed last, as the source reads from it until the pipeline has stopped. run sets pipeline
    // and starter together, so where there is a pipeline there is a thread to join.
    std::thread([starter = std::move(starter), pipeline = pipeline, remote = remote]() mutable {
        starter.join();
        gst_element_set_state(pipeline, GST_STATE_NULL);
        gst_object_unref(pipeline);
        if (remote >= 0)
            close(remote);
    }).detach();
}

void Screen::on_session(GAsyncResult* result)
{
    Failure failure;
    session = Ref<XdpSession>(xdp_portal_create_screencast_session_finish(portal, result, failure.slot()));
    if (session)
        return xdp_session_start(
            session, nullptr, cancel,
            [](GObject*, GAsyncResult* result, gpointer self) {
                if (!was_abandoned(result))
                    static_cast<Screen*>(self)->on_chosen(result);
            },
            this);
    if (failure.domain() == G_DBUS_ERROR) // no portal, or none that captures
        return capture_without_portal();
    fail_with(failure.text());
}

void Screen::on_chosen(GAsyncResult* result)
{
    Failure failure;
    if (!xdp_session_start_finish(session, result, failure.slot()))
        return failure.is(G_IO_ERROR, G_IO_ERROR_CANCELLED) ? events.on_state(State::Cancelled, "") : fail_with(no_way);
    g_signal_connect(session.get(), "closed",
                     G_CALLBACK(+[](XdpSession*, Screen* self) { self->events.on_state(State::Ended, ""); }), this);
    guint node;
    // The session was asked for without the flag for multiple sources, so the first stream is the
    // one chosen; its number is the PipeWire node to read.
    g_variant_get_child(xdp_session_get_streams(session), 0, "(ua{sv})", &node, nullptr);
    remote = xdp_session_open_pipewire_remote(session);
    // A still screen sends no pictures, but a new viewer needs one: keepalive-time repeats the last.
    run(fmt::format("pipewiresrc always-copy=true keepalive-time=250 fd={} path={} ! video/x-raw", remote, node));
}

void Screen::capture_without_portal()
{
    // An X server that runs under Wayland shows no more than its own windows, so DISPLAY counts
    // only without WAYLAND_DISPLAY. The failure is posted because the constructor may be the
    // caller, and the event should come after it returns.
    if (!environment("WAYLAND_DISPLAY").empty() || environment("DISPLAY").empty())
        return home.post([this] { fail_with(no_way); });
    run(fmt::format("ximagesrc use-damage=false ! video/x-raw,framerate={}/1", settings.frame_rate));
}

void Screen::run(const std::string& source)
{
    // With drop-only, videorate thins out pictures beyond the rate and repeats none. The sink
    // holds a single picture, which a newer one replaces when the reader is slow.
    Result<GstElement*> parsed =
        parse_pipeline(fmt::format("{} ! videorate name=pace drop-only=true max-rate={} ! videoconvert n-threads=2"
                                   " ! video/x-raw,format=BGRx,pixel-aspect-ratio=1/1"
                                   " ! appsink name=pictures sync=false async=false max-buffers=1 drop=true",
                                   source, settings.frame_rate));
    if (!parsed)
        return home.post([this, why = parsed.error().words] { fail_with(why); });
    pipeline = *parsed;
    on_errors(pipeline, [this, road = home.road()](std::string why) { road.post([this, why] { fail_with(why); }); });
    g_autoptr(GstPad) pad = gst_element_get_static_pad(part_of(pipeline, "pace"), "sink");
    stamp_anew(pad);
    on_samples(part_of(pipeline, "pictures"), Bringer(home, settings, events));
    starter = std::thread([this, pipeline = pipeline, road = home.road()] {
        // The change may still be under way when this returns, which counts as started; later
        // errors come through on_errors.
        const bool started = gst_element_set_state(pipeline, GST_STATE_PLAYING) != GST_STATE_CHANGE_FAILURE;
        road.post([this, started] {
            if (started)
                events.on_state(State::Capturing, "");
            else
                fail_with("The capture did not start.");
        });
    });
}

} // namespace orvane_yorn::video
