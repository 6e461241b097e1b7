#include "video/screen.hpp"

#include "base/system.hpp"
#include "video/frame.hpp"

#include <libportal/portal.h>
#include <thread>
#include <unistd.h>

namespace orvane_yorn::video {
namespace {

constexpr int most_pictures_under_way = 2;

bool was_abandoned(GAsyncResult* result)
{
    return g_cancellable_is_cancelled(g_task_get_cancellable(G_TASK(result)));
}

// Never enlarged, and the shape is kept. VP8 is always BT.601.
std::string fitted(int rate, int width, int height)
{
    return fmt::format(" ! queue leaky=downstream max-size-buffers=1 ! videorate drop-only=true max-rate={}"
                       " ! videoconvertscale n-threads=2"
                       " ! video/x-raw,format=I420,colorimetry=bt601,pixel-aspect-ratio=1/1,width=[2,{}],height=[2,{}]",
                       rate, width, height);
}

// A PipeWire source's own timestamps can make videorate drop every picture but the first.
void stamp_anew(GstPad* pad)
{
    auto stamp = [](GstPad*, GstPadProbeInfo* info, gpointer start) {
        GstBuffer* buffer = gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info));
        GST_BUFFER_PTS(buffer) = (g_get_monotonic_time() - *static_cast<gint64*>(start)) * GST_USECOND;
        info->data = buffer;
        return GST_PAD_PROBE_OK;
    };
    gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, stamp, g_memdup2(std::array{g_get_monotonic_time()}.data(), 8),
                      g_free);
}

// Pictures wait for the thread that they go to; those that would pile up are dropped.
std::function<void(GstSample*)> brought_home(const Home& home, std::function<void(Sample)> take)
{
    auto under_way = std::make_shared<std::atomic<int>>(0);
    return [road = home.road(), under_way, take = std::move(take)](GstSample* sample) {
        if (++*under_way > most_pictures_under_way) {
            --*under_way;
            return;
        }
        road.post([take, under_way, kept = keep(sample)] {
            --*under_way;
            take(kept);
        });
    };
}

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
    if (!pipeline)
        return;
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
    if (!xdp_session_start_finish(session, result, nullptr))
        return events.on_state(State::Cancelled, "");
    g_signal_connect(session.get(), "closed",
                     G_CALLBACK(+[](XdpSession*, Screen* self) { self->events.on_state(State::Ended, ""); }), this);
    guint node;
    g_variant_get_child(xdp_session_get_streams(session), 0, "(ua{sv})", &node, nullptr);
    remote = xdp_session_open_pipewire_remote(session);
    // A still screen sends no pictures, but a new viewer needs one: keepalive-time repeats the last.
    run(fmt::format("pipewiresrc always-copy=true keepalive-time=250 fd={} path={} ! video/x-raw", remote, node));
}

void Screen::capture_without_portal()
{
    if (!environment("WAYLAND_DISPLAY").empty() || environment("DISPLAY").empty())
        return home.post([this] { fail_with("This desktop offers no way to capture the screen."); });
    run(fmt::format("ximagesrc use-damage=false ! video/x-raw,framerate={}/1", settings.frame_rate));
}

void Screen::run(const std::string& source)
{
    // Behind a scaler, the tee would let the preview choose the size for both.
    Result<GstElement*> parsed =
        parse_pipeline(source + " ! tee name=both" + fitted(settings.frame_rate, settings.width, settings.height)
                       + " ! appsink name=full sync=false async=false both." + fitted(10, 640, 360)
                       + " ! appsink name=small sync=false async=false");
    if (!parsed)
        return home.post([this, why = parsed.error().text] { fail_with(why); });
    pipeline = *parsed;
    on_errors(pipeline, [this, road = home.road()](std::string why) { road.post([this, why] { fail_with(why); }); });
    g_autoptr(GstPad) pad = gst_element_get_static_pad(part_of(pipeline, "both"), "sink");
    stamp_anew(pad);
    on_samples(part_of(pipeline, "full"), brought_home(home, events.on_picture));
    on_samples(part_of(pipeline, "small"), brought_home(home, events.on_preview));
    starter = std::thread([this, pipeline = pipeline, road = home.road()] {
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
