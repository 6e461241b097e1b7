/*
 * Ties the program's windows together through one feature record, which names the command tables
 * and the handlers for start, window events, closed tabs and a change of language. Page calls come
 * in through the tables, window events through on_window, which hands them to the popout, preview
 * or poke code and then sees to closing and destruction. A window can be left by hiding or by
 * destruction, and the Registry's `left` set keeps what follows from it to a single run. The
 * Registry's `bindings` tell which connection a window belongs to.
 */
#include "features/windows/windows.hpp"

#include "base/text.hpp"
#include "desktop/page_view.hpp"
#include "features/windows/commands.hpp"
#include "features/windows/kinds.hpp"
#include "features/windows/open.hpp"

namespace orvane_yorn::features::windows {
namespace {

// For the kinds whose route is their label.
auto open_plain(const char* label)
{
    // Only the pointer is captured, so the label has to outlive the command table. The callers
    // pass literals.
    return done([label](App& app) { open(app, {label}); });
}

void log_renderer_error(const Ctx& ctx, const json& payload)
{
    // With a line break a text could pose as an entry of its own.
    auto part = [&](const char* key) { return replace_all(cut_chars(text(payload, key), 1500), "\n", " | "); };
    // Each part is cut first and has its line breaks replaced afterwards, so it can end up longer
    // than the cut: a break of one character becomes three. The first name is what the page says
    // of itself, the one in brackets is the window that made the call.
    const std::string line =
        fmt::format("{} ({}) {}: {} {}", part("window"), ctx.window, part("kind"), part("message"), part("stack"));
    if (text(payload, "kind") == "ignored") // a click or a key of the user's
        log::debug("[ui] {}", line);
    else
        log::warn("[ui] {}", line);
}

// For its user, and so for everybody else.
void on_left(App& app, const std::string& label)
{
    drop_questions(app, label);
    if (label == tree_label)
        tree_window_closed(app);
    else if (label == "profile-create")
        raise(app, "profiles");
    else if (label == "channel-description")
        description_closed(app);
}

void hide_left(const Ctx& ctx)
{
    // The window stays alive, so on_destroyed may still come for it. A label that is in `left`
    // already has had its on_left and gets no second one.
    ctx.app->set_visible(ctx.window, false);
    if (ctx.app->part<Registry>().left.insert(ctx.window).second)
        on_left(*ctx.app, ctx.window);
}

void on_destroyed(App& app, const std::string& label)
{
    Registry& registry = app.part<Registry>();
    registry.bindings.erase(label);
    // Erasing nothing means that the window was not hidden through hide_left before.
    // "profile-create", hidden and then destroyed, had its on_left at hiding and is skipped here;
    // destroyed straight away, it gets it now.
    if (registry.left.erase(label) == 0)
        on_left(app, label);
}

void on_window(App& app, const desktop::WindowEvent& event)
{
    using enum desktop::WindowEvent::Kind;
    const std::string& label = event.label;
    if (desktop::view_of(label) == desktop::View::PopOut)
        on_popout_event(app, event);
    else if (label == desktop::preview_label)
        on_preview_event(app, event);
    else if (!desktop::is_plugin_window(label) && (event.kind == LinkRefused || event.kind == NewWindowRefused))
        route_external(app, event.detail);

    // This runs in addition to the chain above, not instead of it: a popout that is asked to close
    // goes to on_popout_event and is then closed here.
    if (event.kind == CloseRequested && label == poke_label)
        dismiss_poke(app);
    else if (event.kind == CloseRequested && label != "main") // that one is the shell's business
        app.close_window(label);
    else if (event.kind == Destroyed)
        on_destroyed(app, label);
    else if (event.kind == Focused && (label == "main" || label == poke_label))
        app.desktop.act(poke_label, WindowAction::KeepAbove);
}

// Their pages close them, unless something is written there that was not sent. The next tab may get the same id.
void unbind_windows(App& app, Tab& tab)
{
    // The entry is overwritten, not erased: without one the window could pass for one that follows
    // the active tab.
    for (auto& [label, connection] : app.part<Registry>().bindings)
        if (connection == tab.id)
            connection = ended;
}

void refresh_titles(App& app)
{
    for (const WindowSpec& kind : all_kinds()) {
        const desktop::WindowState* window = app.window(kind.label);
        // The titles of these two name a channel.
        if (!window || kind.title_key.empty() || kind.label == "channel-edit" || kind.label == "channel-files")
            continue;
        // The icon viewer has one label for two uses, and only its route tells which title it
        // needs.
        const bool selects = kind.label == "icon-viewer" && window->route.contains("select=1");
        app.desktop.set_title(std::string(kind.label), app.t(selects ? "iconViewer.selectTitle" : kind.title_key));
    }
    for (const std::string& label : app.part<Registry>().popouts)
        app.desktop.set_title(label, app.t("desktop.channelVideoTitle"));
}

} // namespace

const Commands commands = {
    {"updater:check", open_plain("updater")},
    {"app:open-updater-window", open_plain("updater")},
    {"app:open-connect-window", [](const Ctx& ctx) { open(*ctx.app, {.label = "connect", .child_of_main = true}); }},
    {"app:open-profiles-window", open_plain("profiles")},
    {"app:open-profile-create-window", open_plain("profile-create")},
    {"app:open-server-list-window", open_plain("server-list")},
    {"app:hide-main-window", [](const Ctx& ctx) { ctx.app->set_visible("main", false); }},
    {"app:hide-current-window", hide_left},
    {"app:focus-main-window", [](const Ctx& ctx) { show_main(*ctx.app); }},
    {"app:log-renderer-error", log_renderer_error},
};

const Feature feature = {
    .name = "windows",
    .commands = {&commands, &dialog_commands, &description_commands, &poke_commands, &view_commands, &popout_commands,
                 &link_commands},
    .start = restore_view,
    .on_window = on_window,
    .on_closed = unbind_windows,
    .on_language = refresh_titles,
    .on_launch = take_launch_links,
};

} // namespace orvane_yorn::features::windows
