/*
 * Turns the page's JSON description of a menu into native items, shows them at the given place and
 * answers with the id of the chosen entry. The whole tree is built first, entry by entry, since an
 * icon may need a question to the server or drawing on the pool. Drawn icons stay in a cache that
 * belongs to the app, so later menus find them there.
 */
#include "features/shell/commands.hpp"

#include "base/number.hpp"
#include "features/app.hpp"
#include "features/shell/icons.hpp"

// Native menus that the page asks for.
namespace orvane_yorn::features::shell {
namespace {

using desktop::MenuItem;

// Also remembers what gave no icon.
struct IconCache {
    std::map<std::string, Icon> by_key;
};

// The parameters are taken by value because the coroutine outlives the call that starts it.
Task<Icon> cached(App* app, std::string key, Icon (*draw)(std::string_view), std::string source)
{
    auto& icons = app->part<IconCache>().by_key;
    if (source.empty())
        co_return Icon();
    if (!icons.contains(key)) {
        // The map is asked again by key after this wait, so no iterator is held while other work
        // may change it.
        Icon icon = co_await on(app->pool, [draw, source] { return draw(source); });
        icons[key] = std::move(icon);
    }
    co_return icons[key];
}

// Not a coroutine itself: the name is copied into the parameters of cached before this returns.
Task<Icon> sprite_icon(App* app, const std::string& name)
{
    return cached(app, "sprite:" + name, from_sprite, name);
}

Task<Icon> data_icon(App* app, const std::string& url)
{
    // The digest stands in for a possibly long address as the key, and the prefix keeps it apart
    // from sprite names.
    return cached(app, "data:" + take_text(g_compute_checksum_for_string(G_CHECKSUM_SHA1, url.data(), std::ssize(url))),
                  from_data_url, url);
}

// Ids up to 1000 are no server's own; five of them are in our sheet.
Task<Icon> numbered_icon(Ctx ctx, std::uint32_t id, std::string server)
{
    // Id 0 becomes an empty name, for which cached gives no icon; id 300 becomes
    // "client-group_300".
    if (id <= 1000)
        co_return co_await sprite_icon(ctx.app, id == 0 ? "" : fmt::format("client-group_{}", id));
    if (server.empty())
        co_return Icon();
    const json found =
        (co_await ctx.app->call(ctx.window, "icons:resolve", {{"iconId", id}, {"serverUniqueId", server}}))
            .value_or(json());
    if (text(found, "status") != "loaded")
        co_return Icon();
    const Icon own = co_await sprite_icon(ctx.app, text(found, "spriteId"));
    co_return own ? own : co_await data_icon(ctx.app, text(found, "url"));
}

// The first source that applies wins: the entry's own data URL, then its numbered icon, then the
// sprite it names. A data URL that can't be drawn doesn't fall through to the others.
Task<Icon> resolve_icon(Ctx ctx, const json* item)
{
    if (const std::string url = text(*item, "iconDataUrl"); !url.empty())
        co_return co_await data_icon(ctx.app, url);
    const json& id = member(*item, "iconId");
    const Icon numbered =
        co_await numbered_icon(ctx, std::uint32_t(id.is_number() ? saturate(id) : 0), text(*item, "serverUniqueId"));
    co_return numbered ? numbered : co_await sprite_icon(ctx.app, text(*item, "icon"));
}

// Entries without a label are left out.
Task<std::vector<MenuItem>> build_items(Ctx ctx, const json* list)
{
    std::vector<MenuItem> items;
    if (!list->is_array())
        co_return items;
    // The list points into the payload, which the frame of show_context_menu keeps alive across
    // the waits.
    for (const json& entry : *list) {
        const std::string type = text(entry, "type");
        if (type == "separator")
            items.push_back({MenuItem::Kind::Separator});
        if (type == "separator" || text(entry, "label").empty())
            continue;
        MenuItem item{.id = text(entry, "id"),
                      .label = text(entry, "label"),
                      .enabled = boolean(entry, "enabled", true),
                      .checked = boolean(entry, "checked")};
        item.submenu = co_await build_items(ctx, &member(entry, "submenu"));
        // An entry with a submenu is never a check item, whatever its type says, and a check item
        // gets no icon.
        if (type == "checkbox" && item.submenu.empty())
            item.kind = MenuItem::Kind::Check;
        else
            item.icon = co_await resolve_icon(ctx, &entry);
        items.push_back(std::move(item));
    }
    co_return items;
}

int position(const json& value)
{
    // Clamped before the cast, since converting a double outside int's range is undefined: 40000.6
    // becomes 32767.
    return value.is_number() ? int(std::clamp(std::round(value.get<double>()), -32768.0, 32767.0)) : 0;
}

Task<Reply> show_context_menu(Ctx ctx, json payload)
{
    std::vector<MenuItem> items = co_await build_items(ctx, &member(payload, "items"));
    if (items.empty())
        co_return nullptr;
    // The asking window may have closed while icons were fetched; the menu then belongs to the
    // main one.
    const std::string chosen =
        co_await ctx.app->desktop.show_menu(ctx.app->window(ctx.window) ? ctx.window : "main", std::move(items),
                                            position(member(payload, "x")), position(member(payload, "y")));
    co_return chosen.empty() ? json() : json(chosen);
}

} // namespace

const Commands context_menu_commands = {{"context-menu:show", show_context_menu}};

} // namespace orvane_yorn::features::shell
