#include "features/media/commands.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "desktop/page_view.hpp"
#include "desktop/painting.hpp"
#include "features/app.hpp"
#include "features/audio/audio.hpp"
#include "platform/build.hpp"
#include "resolve/resolve.hpp"
#include "video/studio.hpp"
#include "voice/feed.hpp"

// How a page reaches the video thread, which runs only while somebody needs it.
namespace orvane_yorn::features::media {
namespace {

constexpr Loop::Time idle_time = 30s;

struct Studio {
    Gate gate;
    std::unique_ptr<video::Studio> running;
    Loop::Timer look;
};

void end_when_idle(App& app)
{
    Studio& studio = app.part<Studio>();
    studio.look = Loop::here().after(idle_time, [&app, &studio] {
        if (studio.running->lines() > 0)
            return end_when_idle(app);
        // Ending waits for its thread.
        app.pool.post([running = std::move(studio.running)]() mutable { running.reset(); });
    });
}

// A server on this machine is reached at its own address only, also when there is no network at all.
std::string local_address(const TabRef& tab)
{
    const auto server = tab && tab->connection ? tab->connection->server() : std::nullopt;
    return server && (server->ip.starts_with("127.") || server->ip == "::1") ? server->ip : "";
}

// "stun:HOST:PORT"; the transport wants its IP address.
Task<json> find_stun(App* app)
{
    const std::string address = platform::service_address(app->setup.services, "stun");
    const std::vector<std::string_view> parts = split(address, ':');
    if (parts.size() != 3)
        co_return json::object();
    const auto found = co_await within(2s, resolve::system_host(std::string(parts[1])));
    for (const std::string& ip : found.value_or(std::vector<std::string>()))
        if (!ip.contains(':'))
            co_return json{{"stunAddress", ip}, {"stunPort", parse_integer<int>(parts[2]).value_or(3478)}};
    co_return json::object();
}

// {"address", "localAddress", "paintsDirectly", "stunAddress", "stunPort"}
Task<Reply> open_road(Ctx ctx)
{
    App& app = *ctx.app;
    const std::string local = local_address(ctx.tab);
    json road = json::object();
    if (local.empty())
        road = co_await find_stun(&app);
    Studio& studio = app.part<Studio>();
    const Gate::Pass pass = co_await studio.gate.enter();
    studio.look.reset();
    if (!studio.running) {
        // The sound of a watched screen joins the voices: on the chosen speakers, and known to the echo canceller.
        auto open_speaker = [open = audio::feeds_of(app)](const std::string& id) {
            return [feed = open(id)](std::span<const float> stereo, double volume) {
                feed->volume = float(std::clamp(volume, 0., 1.));
                feed->write(stereo);
            };
        };
        auto start = [open_speaker] { return std::make_unique<video::Studio>(desktop::page_origin, open_speaker); };
        studio.running = co_await on(app.pool, start);
    }
    end_when_idle(app);
    road["address"] = studio.running->address();
    road["localAddress"] = local;
    road["paintsDirectly"] = desktop::paints_directly();
    co_return road;
}

// {"capture": "picker" | "whole-screen" | "none", "player", "thumbnails"}
Task<Reply> get_setup(Ctx ctx)
{
    constexpr const char* ways[] = {"picker", "whole-screen", "none"};
    const video::CaptureWay way = co_await on(ctx.app->pool, [] { return video::find_capture_way(); });
    auto service = [&](const char* name) { return platform::service_address(ctx.app->setup.services, name); };
    co_return json{
        {"capture", ways[int(way)]}, {"player", service("videoPlayer")}, {"thumbnails", service("videoThumbnails")}};
}

} // namespace

const Commands road_commands = {
    {"media:get-setup", get_setup},
    {"media:open-road", open_road},
};

} // namespace orvane_yorn::features::media
