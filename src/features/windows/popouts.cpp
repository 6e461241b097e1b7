/*
 * Tracks the video pop-outs in the registry's list from PoppedOut until they are destroyed or take
 * a title of their own. The main window's page steers the newest through set_video_mode, whose
 * reply is the mode asked for; the mode reached comes later, in the event that on_popout_event
 * sends on Resized and Changed.
 */
#include "features/windows/commands.hpp"

#include "base/text.hpp"
#include "features/windows/open.hpp"
#include "features/windows/windows.hpp"

namespace orvane_yorn::features::windows {
namespace {

struct Mode {
    bool fullscreen = false;
    bool maximized = false;

    json record(bool ok = true) const { return {{"fullscreen", fullscreen}, {"maximized", maximized}, {"ok", ok}}; }
};

// Unknown actions, "focus" among them, leave the mode as it is. Both "unmaximize" and
// "toggle-maximize" leave fullscreen: from fullscreen over a maximised window the toggle gives a
// maximised one, from a plain window too.
Mode mode_after(std::string_view action, Mode now)
{
    const std::map<std::string_view, Mode> modes = {
        {"enter-fullscreen", {true, now.maximized}},
        {"exit-fullscreen", {false, now.maximized}},
        {"toggle-fullscreen", {!now.fullscreen, now.maximized}},
        {"maximize", {now.fullscreen, true}},
        {"unmaximize", {false, false}},
        {"toggle-maximize", {false, now.fullscreen ? now.maximized : !now.maximized}},
    };
    return modes.contains(action) ? modes.at(action) : now;
}

// With a title of its own a pop-out is an ordinary window of its page.
void take_title(App& app, const std::string& label, const std::string& title)
{
    if (title.empty() || title == "about:blank")
        return;
    app.desktop.set_title(label, title);
    // The erase succeeds once, so later titles change only the title and don't undo a size chosen
    // by the user.
    if (std::erase(app.part<Registry>().popouts, label) > 0) {
        app.desktop.set_least_size(label, {720, 460});
        app.desktop.resize(label, {1180, 700});
    }
}

Reply set_video_mode(const Ctx& ctx, const json& payload)
{
    App& app = *ctx.app;
    const auto& popouts = app.part<Registry>().popouts;
    if (ctx.window != "main" || popouts.empty())
        return Mode().record(false);
    const std::string label = popouts.back(), action = text(payload, "action");
    // Both modes are fixed before anything is sent to the desktop, and only the differences are
    // sent.
    const Mode now{app.window(label)->fullscreen, app.window(label)->maximized}, wanted = mode_after(action, now);
    if (action == "focus")
        raise(app, label);
    if (wanted.fullscreen != now.fullscreen)
        app.desktop.act(label, wanted.fullscreen ? WindowAction::EnterFullscreen : WindowAction::LeaveFullscreen);
    if (wanted.maximized != now.maximized)
        app.desktop.act(label, wanted.maximized ? WindowAction::Maximize : WindowAction::Unmaximize);
    return wanted.record();
}

} // namespace

void on_popout_event(App& app, const desktop::WindowEvent& event)
{
    using enum desktop::WindowEvent::Kind;
    auto& popouts = app.part<Registry>().popouts;
    if (event.kind == PoppedOut) {
        popouts.push_back(event.label);
        app.desktop.set_title(event.label, app.t("desktop.channelVideoTitle"));
    } else if (event.kind == DocumentTitle) {
        take_title(app, event.label, trimmed(event.detail));
    } else if (event.kind == Destroyed && std::erase(popouts, event.label) > 0) {
        // A pop-out that took its own title has left the list, so closing it doesn't bring the
        // main window back.
        show_main_if_hidden(app);
    } else if ((event.kind == Resized || event.kind == Changed) && std::ranges::count(popouts, event.label) > 0) {
        // Maximising changes the size first and the state later.
        app.outbox.emit_to("main", "app:on-channel-video-window-state-changed",
                           Mode{event.state.fullscreen, event.state.maximized}.record());
    }
}

const Commands popout_commands = {{"app:set-channel-video-window-mode", set_video_mode}};

} // namespace orvane_yorn::features::windows
