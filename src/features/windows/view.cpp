/*
 * Holds together the stored view settings and the windows they describe, above all the channel
 * tree's. A change can start at either end: patch_view_preferences stores first and then opens or
 * closes the tree window, while opening or closing that window stores the setting through
 * tree_popout_changed. That one writes only on a difference, so the two ways don't set each other
 * off. The rest sizes the windows and picks their background.
 */
#include "features/windows/commands.hpp"

#include "features/windows/kinds.hpp"
#include "features/windows/open.hpp"

// What the main window shows, the channel tree in a window of its own, sizes and colours.
namespace orvane_yorn::features::windows {
namespace {

constexpr char popped_out[] = "channelTreePoppedOut";
constexpr desktop::Size main_size{1280, 720}, least_main_size{900, 540};
constexpr char dark_background[] = "#1f2329", light_background[] = "#e6eaef";

// A patch that isn't an object changes nothing; otherwise its keys replace those of the view.
json patched_view(json view, const json& patch)
{
    if (patch.is_object())
        view.update(patch);
    return view;
}

json view_preferences(App& app)
{
    json defaults = {{popped_out, false}};
    for (const char* key : {"showToolbar", "showServerTabs", "showStatusBar", "showMasterVolume", "showHostBanner",
                            "showInfoPanel", "showSeasonalEffects"})
        defaults[key] = true;
    // Stored values lie over the defaults, so a setting that was never stored reads as its
    // default.
    return patched_view(defaults, member(app.store.ensure_settings(), "view"));
}

json store_view(App& app, const json& patch)
{
    const json view = patched_view(view_preferences(app), patch);
    app.store.update(store::settings_document, [&](json& settings) { settings["view"] = view; });
    app.emit("app:on-view-preferences-changed", view);
    return view;
}

void tree_popout_changed(App& app, bool open)
{
    if (boolean(view_preferences(app), popped_out) != open)
        store_view(app, {{popped_out, open}});
    app.outbox.emit_to("main", "app:on-channel-tree-popout-changed", {{"open", open}});
}

bool is_tree_popped_out(App& app)
{
    // One that its user closed may still exist while its page winds up, and no longer counts.
    return app.window(tree_label) && !app.part<Registry>().left.contains(tree_label);
}

void open_channel_tree(App& app)
{
    // Asked before open(), which makes the window and takes its label out of left; afterwards the
    // answer would be different.
    const bool is_new = !is_tree_popped_out(app);
    open(app, {tree_label});
    if (is_new)
        tree_popout_changed(app, true);
}

int side_length(const json& wanted, int current, int least)
{
    // Clamped while still a double, so that huge numbers fit an int. With a least of 120, 99.6
    // gives 120 and 50000 gives 16384; anything but a number keeps the present length.
    return wanted.is_number() ? int(std::clamp<double>(std::round(wanted.get<double>()), least, 16384)) : current;
}

// Context and payload are copies, since the coroutine outlives the call once it waits.
Task<Reply> patch_view_preferences(Ctx ctx, json payload)
{
    const bool before = boolean(view_preferences(*ctx.app), popped_out);
    const json view = store_view(*ctx.app, payload);
    if (const bool after = boolean(view, popped_out); after && !before)
        open_channel_tree(*ctx.app);
    else if (before && !after)
        ctx.app->close_window(tree_label);
    co_await ctx.app->store.written();
    co_return view;
}

// The same rules hold for every mode.
Reply set_layout_mode(const Ctx& ctx)
{
    const desktop::WindowState* main = ctx.app->window("main");
    if (!main || main->maximized || main->fullscreen)
        return ok();
    // 800 by 500 becomes 1280 by 540: a narrow window gets the full standard width, a low one just
    // the least height.
    const desktop::Size size{main->size.width < least_main_size.width ? main_size.width : main->size.width,
                             std::max(main->size.height, least_main_size.height)};
    if (size != main->size)
        ctx.app->desktop.resize("main", size);
    return ok();
}

Reply resize_current(const Ctx& ctx, const json& payload)
{
    const desktop::WindowState* window = ctx.app->window(ctx.window);
    if (!window)
        return json{{"ok", false}};
    const WindowSpec* kind = find_kind(ctx.window);
    const desktop::Size least = kind ? kind->least_size : desktop::Size{120, 100};
    ctx.app->desktop.resize(ctx.window,
                            {side_length(member(payload, "width"), window->size.width, least.width),
                             side_length(member(payload, "height"), window->size.height, least.height)},
                            desktop::Anchor::Centre);
    if (ctx.window == poke_label)
        ctx.app->desktop.act(poke_label, WindowAction::KeepAbove);
    return ok();
}

void set_color_scheme(const Ctx& ctx, const json& payload)
{
    const bool light = text(payload, "scheme") == "light";
    // For the dark scheme this is empty, which makes open() use the kind's own background.
    ctx.app->part<Registry>().background = light ? light_background : "";
    ctx.app->desktop.set_colours(light, light ? light_background : dark_background);
}

} // namespace

void restore_view(App& app)
{
    // The shell decides whether it shows.
    app.open_window({.label = "main",
                     .title = "Orvane Yorn",
                     .size = main_size,
                     .least_size = least_main_size,
                     .background = dark_background,
                     .visible = false});
    // The setting is already true here, so opening stores nothing and only tells the main window.
    if (boolean(view_preferences(app), popped_out))
        open_channel_tree(app);
}

void tree_window_closed(App& app)
{
    // Clears the setting too, so the next start doesn't open the tree again.
    tree_popout_changed(app, false);
    show_main_if_hidden(app);
}

const Commands view_commands = {
    {"app:get-view-preferences", [](const Ctx& ctx) { return view_preferences(*ctx.app); }},
    {"app:patch-view-preferences", patch_view_preferences},
    {"app:open-channel-tree-window", done(open_channel_tree)},
    {"app:close-channel-tree-window", done([](App& app) { app.close_window(tree_label); })},
    {"app:get-channel-tree-popout-state", [](const Ctx& ctx) { return json{{"open", is_tree_popped_out(*ctx.app)}}; }},
    {"app:set-main-window-layout-mode", set_layout_mode},
    {"app:resize-current-window", resize_current},
    {"app:set-color-scheme", set_color_scheme},
};

} // namespace orvane_yorn::features::windows
