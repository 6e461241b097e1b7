/*
 * Answers the page's questions about autostart and about the items of the status bar, and stores
 * what it changes. Each call reads the stored document anew, so no copy is kept here that could
 * grow stale.
 */
#include "features/shell/commands.hpp"

#include "features/app.hpp"

// Two small documents of the user's choices.
namespace orvane_yorn::features::shell {
namespace {

constexpr char autostart_document[] = "autostart.json";
constexpr char status_bar_document[] = "status-bar-display-prefs.json";

// These are both the defaults for what isn't stored and the only names that a patch can change.
constexpr std::pair<const char*, bool> status_bar_items[] = {
    {"nickname", true}, {"identity", false}, {"ping", false}, {"connectionQuality", true}, {"serverAddress", false}};

// The program doesn't enter itself into the desktop's session; who does that by hand passes "--autostart".
Reply get_autostart(const Ctx& ctx)
{
    return json{{"enabled", false}, {"startHidden", starts_hidden(*ctx.app)}, {"supported", false}};
}

Task<Reply> set_autostart(Ctx ctx, json payload)
{
    const std::optional<bool> hidden = opt_boolean(payload, "startHidden");
    // Writes only on a real change; a payload without a boolean "startHidden" changes nothing.
    if (hidden && *hidden != starts_hidden(*ctx.app))
        std::ignore = co_await ctx.app->store.write(autostart_document, {{"startHidden", *hidden}});
    co_return get_autostart(ctx); // read again, so a failed write shows
}

Reply get_status_bar_preferences(const Ctx& ctx)
{
    json preferences = ctx.app->store.read(status_bar_document);
    // A document of another shape is treated as empty, since emplace throws on a JSON value that
    // is neither object nor null.
    if (!preferences.is_object())
        preferences = json::object();
    for (auto [item, shown] : status_bar_items)
        preferences.emplace(item, shown);
    return preferences;
}

Task<Reply> patch_status_bar_preferences(Ctx ctx, json payload)
{
    // Starts from the complete set, so the stored document, the event and the answer hold every
    // item and not just the patched ones.
    json preferences = *get_status_bar_preferences(ctx);
    for (auto [item, by_default] : status_bar_items)
        if (std::optional<bool> shown = opt_boolean(payload, item))
            preferences[item] = *shown;
    std::ignore = co_await ctx.app->store.write_text(status_bar_document, to_text(preferences));
    ctx.emit("app:on-status-bar-display-preferences-changed", preferences);
    co_return preferences;
}

} // namespace

bool starts_hidden(const App& app)
{
    return boolean(app.store.read(autostart_document), "startHidden");
}

const Commands preference_commands = {
    {"app:get-autostart", get_autostart},
    {"app:set-autostart", set_autostart},
    {"app:get-status-bar-display-preferences", get_status_bar_preferences},
    {"app:patch-status-bar-display-preferences", patch_status_bar_preferences},
};

} // namespace orvane_yorn::features::shell
