#include "features/media/media.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/media/commands.hpp"

namespace orvane_yorn::features::media {
namespace {

// Sound travels with the picture of a screen, never alone.
Reply start_audio_share(const Ctx&, const json& payload)
{
    const std::int64_t ssrc = std::max<std::int64_t>(0, integer(payload, "ssrc").value_or(0));
    log::warn("[rtc] broadcastaudio ssrc={} ignored — share audio uses audio_ssrc of broadcastvideo", ssrc);
    return json{{"ok", false}, {"reason", "unsupported"}, {"ssrc", ssrc}};
}

// "screen:1", "window:77" or "window:77:12"
bool is_source_id(std::string_view id)
{
    const std::vector<std::string_view> parts = split(trim(id), ':');
    if (parts.size() < 2 || parts.size() > 3 || (parts.size() == 3 && !parse_integer(trim(parts[2]))))
        return false;
    return parts[0] == "screen" ? parse_integer<std::uint32_t>(trim(parts[1])).has_value()
                                : parts[0] == "window" && parse_integer(trim(parts[1])).value_or(0) != 0;
}

void on_window(App& app, const desktop::WindowEvent& event)
{
    using enum desktop::WindowEvent::Kind;
    if (event.kind == Destroyed || event.kind == LoadStarted || event.kind == PageCrashed)
        leave_all(app, event.label);
    if (event.label == "main" && (event.kind == LoadStarted || event.kind == PageCrashed))
        app.desktop.show_videos(false);
}

} // namespace

const Commands commands = {
    // The main window draws them, in its pop-outs too.
    {"media:set-shown",
     [](const Ctx& ctx, const json& payload) {
         ctx.app->desktop.show_videos(ctx.window == "main" && boolean(payload, "shown"));
     }},
    {"media:start-audio-share", start_audio_share},
    // Here the screen is captured by the video thread, which needs no list of sources: the desktop has its own picker.
    {"media:list-sources", [] { return json::array(); }},
    {"media:prefer-desktop-source", ok},
    {"media:native-capture-start",
     [](const Ctx&, const json& payload) {
         return is_source_id(text(payload, "sourceId")) ? fail("error.noNativeCapture") : fail("error.noScreen");
     }},
    {"media:native-capture-stop", ok},
};

const Feature feature = {
    .name = "media",
    .commands = {&commands, &road_commands, &broadcast_commands, &permission_commands, &signalling_commands,
                 &watch_commands},
    .on_row = on_row,
    .on_window = on_window,
    .on_connected = on_connected,
    .on_lost = on_lost,
};

} // namespace orvane_yorn::features::media
