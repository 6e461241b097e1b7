/*
 * Captures one source and reports its pictures, previews and changes of state to its owner. The
 * constructor spawns a coroutine that opens the source: a camera or the whole X11 screen becomes a
 * GStreamer pipeline in `run`, while what the user picks goes through `ScreenPictures`. Either way
 * a `Bringer` scales each picture, draws the curtain and posts the results to the home loop, where
 * `watched_events` notices the first picture and restarts the wait for the next. The destructor
 * leaves the slow closing of a pipeline to another thread, and the camera's pass goes back after
 * that.
 */
#include "video/capture.hpp"

#include "base/signals.hpp"
#include "base/system.hpp"
#include "video/cameras.hpp"
#include "video/frame.hpp"
#include "video/screen_pictures.hpp"

#include <libportal/portal.h>
#include <thread>

namespace orvane_yorn::video {
namespace {

constexpr int most_pictures_under_way = 2;
constexpr gint64 bare_pause = G_USEC_PER_SEC / 15;
constexpr char no_way[] = "This desktop offers no way to capture the screen.";

// A camera that answers later than this is missing. Beside a busy machine one may pause for some seconds.
constexpr Loop::Time longest_silence = 8s;
constexpr Loop::Time longest_closing = 2s;
// The first that the camera has. Many send large pictures quickly only as JPEG.
constexpr char camera_formats[] =
    "video/x-raw,width=1280,height=720,framerate=[20/1,60/1];"
    "image/jpeg,width=1280,height=720,framerate=[20/1,60/1];"
    "video/x-raw,width=[640,1920],height=[360,1080],framerate=[15/1,60/1];"
    "image/jpeg,width=[640,1920],height=[360,1080],framerate=[15/1,60/1];video/x-raw;image/jpeg";

// A PipeWire source's own timestamps can make videorate drop every picture but the first.
void stamp_anew(GstElement* pace)
{
    // The time is in microseconds and a PTS in nanoseconds: a buffer that passes 40,000 µs after
    // the start gets 40,000,000. Making the buffer writable may yield a copy, so the probe has to
    // put the result back into `info`.
    on_passing(pace, "sink", GST_PAD_PROBE_TYPE_BUFFER, [start = g_get_monotonic_time()](GstPadProbeInfo* info) {
        GstBuffer* buffer = gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info));
        GST_BUFFER_PTS(buffer) = (g_get_monotonic_time() - start) * GST_USECOND;
        info->data = buffer;
        return GST_PAD_PROBE_OK;
    });
}

// Turns pictures into what the events take and brings them home. Those that would pile up are dropped.
struct Bringer {
    Home::Road road;
    Capture::Settings settings;
    Capture::Events events;
    // Shared with the posted jobs, which count down on the home loop and may outlast this object.
    std::shared_ptr<std::atomic<int>> under_way = std::make_shared<std::atomic<int>>(0);
    gint64 preview_due = 0, bare_due = 0;

    void operator()(GstSample* captured)
    {
        if (*under_way >= most_pictures_under_way)
            return;
        Sample picture = fitted(captured, settings.picture.width, settings.picture.height);
        const gint64 now = g_get_monotonic_time();
        if (picture && settings.curtain) {
            // Posted before the curtain is drawn, and even if the curtain then gives no picture,
            // because finding the person needs the bare one.
            if (now >= bare_due) {
                bare_due = now + bare_pause;
                road.post([take = events.on_bare, bare = preview_of(picture, 320, 320)] { take(bare); });
            }
            picture = settings.curtain->drawn_behind(picture);
        }
        if (!picture)
            return;
        // Counted only here, since a picture given up above posts no job that would count it down
        // again.
        ++*under_way;
        road.post([take = events.on_picture, under_way = under_way, picture] {
            --*under_way;
            take(picture);
        });
        if (now >= preview_due) {
            const auto& [width, height, frame_rate] = settings.preview;
            // The next preview is due one step after the last due time, not after now, so that
            // late pictures don't lower the rate. At 10 a second, one due at 1,000,000 µs that
            // comes at 1,030,000 makes the next due at 1,100,000. After a long pause, `max` limits
            // what is caught up to one second's worth.
            preview_due = std::max(now - G_USEC_PER_SEC, preview_due + G_USEC_PER_SEC / frame_rate);
            road.post([take = events.on_preview, preview = preview_of(picture, width, height)] { take(preview); });
        }
    }
};

} // namespace

Capture::Capture(const Settings& settings, Events events)
    : settings(settings)
    , events(std::move(events))
{
    asking.spawn(settings.camera ? open_camera() : open_screen());
}

// A source may take its time to start or to stop, so that happens elsewhere.
Capture::~Capture()
{
    // The coroutines use the members, so they have to end before anything is taken apart.
    asking.end_now();
    if (session)
        xdp_session_close(session);
    if (!pipeline)
        return;
    // The job owns all that the pipeline still needs, as this object is gone by the time it runs.
    // It joins the starter first, which may still be inside its own change of state, and closes
    // the source before the pass travels back. Were the pass released earlier, the next capture
    // could open a camera that is still in use.
    apart.post([remote = std::move(remote), starter = std::move(starter), pipeline = pipeline,
                cameras = settings.cameras, turn = std::move(turn), loop = home.road().address]() mutable {
        starter.join();
        gst_element_set_state(pipeline, GST_STATE_NULL);
        gst_object_unref(pipeline);
        loop.post([cameras, turn = std::move(turn)] {}); // in this order, since the gate has to outlast it
    });
}

Task<> Capture::open_camera()
{
    // The one before may be closing the same camera.
    if (auto free = co_await within(longest_closing, settings.cameras->enter()))
        turn.emplace(std::move(*free));
    const std::vector<Camera> cameras = co_await find_cameras();
    const auto camera = std::ranges::find(cameras, *settings.camera, &Camera::id);
    if (camera == cameras.end())
        co_return fail_with("The camera is missing.");
    // Begins the wait before the pipeline exists, so that a camera that never sends a picture is
    // reported too.
    expect_picture();
    const std::string decoded = fmt::format(" ! capsfilter caps=\"{}\" ! decodebin", camera_formats);
    // Node 0 marks a camera that was found in /dev.
    if (!camera->node)
        co_return run(fmt::format("v4l2src device={}{}", camera->file, decoded));
    // The pipeline and the watch get a connection each. The pipeline's text holds just the
    // descriptor's number, so `remote` has to keep it open.
    remote = co_await on(apart, connect_to_cameras);
    follow(camera->node, co_await on(apart, connect_to_cameras));
    run(fmt::format("pipewiresrc always-copy=true fd={} path={}{}", int(remote), camera->node, decoded));
}

Task<> Capture::open_screen()
{
    if (settings.is_whole_screen)
        co_return capture_whole_screen();
    if (!(co_await on(apart, [] { return has_portal("ScreenCast"); })).value_or(false))
        co_return fail_with("The desktop doesn't ask what to show.");
    Failure failure;
    const Ref<XdpPortal> portal(xdp_portal_new());
    const Ref<GAsyncResult> answer = co_await gio(
        xdp_portal_create_screencast_session, portal, XdpOutputType(XDP_OUTPUT_MONITOR | XDP_OUTPUT_WINDOW),
        XDP_SCREENCAST_FLAG_NONE, XDP_CURSOR_MODE_EMBEDDED, XDP_PERSIST_MODE_NONE, nullptr);
    session = Ref<XdpSession>(xdp_portal_create_screencast_session_finish(portal, answer, failure.slot()));
    if (!session)
        co_return fail_with(failure.text());
    const Ref<GAsyncResult> choice = co_await gio(xdp_session_start, session, nullptr);
    if (!xdp_session_start_finish(session, choice, failure.slot()))
        co_return failure.is(G_IO_ERROR, G_IO_ERROR_CANCELLED) ? events.on_state(State::Cancelled, "")
                                                               : fail_with(no_way);
    connect(session, "closed",
            [this, road = home.road()](XdpSession*) { road.post([this] { events.on_state(State::Ended, ""); }); });
    GVariant* streams = xdp_session_get_streams(session);
    if (!streams || g_variant_n_children(streams) == 0) // what was chosen may have closed meanwhile
        co_return fail_with("The desktop has named no picture.");
    // Only the first stream is captured; its number is the PipeWire node.
    guint node;
    g_variant_get_child(streams, 0, "(ua{sv})", &node, nullptr);
    auto open_remote = [session = session] { return Descriptor(xdp_session_open_pipewire_remote(session)); };
    follow(node, co_await on(apart, open_remote));
    // `follow` has to come first, because this borrows `*watch`. The order of the members destroys
    // `shared` before `watch`.
    shared = std::make_unique<ScreenPictures>(
        *watch, node, settings.picture.frame_rate,
        ScreenPictures::Events{
            .on_picture = [bring = Bringer{home.road(), settings, watched_events()}](
                              const Sample& picture) mutable { bring(picture.get()); },
            .on_failure = [this, road = home.road()](std::string why) { road.post([this, why] { fail_with(why); }); },
        });
}

// GStreamer would go on with the last picture, or wait for ever.
void Capture::follow(std::uint32_t node, const Descriptor& connection)
{
    // The end is reported only for a node that was seen before, or when the connection itself is
    // lost. Lists without, with and again without the node give a warning, nothing and then
    // `Ended`.
    watch = std::make_unique<PipeWire>(connection, [this, node, was_there = false](const auto& nodes) mutable {
        const bool is_there = nodes && nodes->contains(node);
        if (!nodes || (was_there && !is_there))
            events.on_state(State::Ended, "Its source has gone.");
        else if (!is_there)
            log::warn("[video] PipeWire doesn't show what is captured, so nobody may notice its end");
        was_there = is_there;
    });
}

void Capture::capture_whole_screen()
{
    // Under Wayland, DISPLAY usually leads to Xwayland, which doesn't have the picture of the
    // whole screen.
    if (!environment("WAYLAND_DISPLAY").empty() || environment("DISPLAY").empty())
        return fail_with(no_way);
    run(fmt::format("ximagesrc use-damage=false ! video/x-raw,framerate={}/1", settings.picture.frame_rate));
}

void Capture::run(const std::string& source)
{
    // `drop-only` thins out a source that is too fast but never repeats pictures for a slow one.
    // The sink keeps one picture and replaces it by a newer one, so a slow reader gets no backlog.
    Result<GstElement*> parsed =
        parse_pipeline(fmt::format("{} ! videorate name=pace drop-only=true max-rate={} ! videoconvert n-threads=2"
                                   " ! video/x-raw,format=BGRx,pixel-aspect-ratio=1/1"
                                   " ! appsink name=pictures sync=false async=false max-buffers=1 drop=true",
                                   source, settings.picture.frame_rate));
    if (!parsed)
        return fail_with(parsed.error().words);
    pipeline = *parsed;
    on_errors(pipeline, [this, road = home.road()](std::string why) { road.post([this, why] { fail_with(why); }); });
    stamp_anew(part_of(pipeline, "pace"));
    on_samples(part_of(pipeline, "pictures"), Bringer{home.road(), settings, watched_events()});
    // Started last, when the handlers are in place, so that neither an early error nor the first
    // picture is missed.
    starter = std::thread([this, pipeline = pipeline, road = home.road()] {
        if (gst_element_set_state(pipeline, GST_STATE_PLAYING) == GST_STATE_CHANGE_FAILURE)
            road.post([this] { fail_with("The capture did not start."); });
    });
}

// It has begun with the first picture. A camera that sends no more has gone.
Capture::Events Capture::watched_events()
{
    Events watched = events;
    watched.on_picture = [this](const Sample& picture) {
        if (settings.camera)
            expect_picture();
        if (!std::exchange(has_begun, true))
            events.on_state(State::Capturing, "");
        events.on_picture(picture);
    };
    watched.on_bare = [this](const Preview& bare) {
        // While the curtain yields nothing, no picture arrives above, and these alone show that
        // the source is alive.
        expect_picture();
        events.on_bare(bare);
    };
    return watched;
}

void Capture::expect_picture()
{
    // A new timer takes the place of the old one, so the eight seconds count from the latest call.
    silence = Loop::here().after(longest_silence, [this] { fail_with("No picture comes."); });
}

} // namespace orvane_yorn::video
