/*
 * Lists, picks, resolves, uploads and deletes the icons of a server. Uploading and deleting work
 * on the server first, then bring the icons kept here into line, and announce the change last, so
 * that a window acting on the event finds them up to date. Ids up to last_local_icon belong to
 * local icons, so they are neither listed nor uploaded nor deleted here.
 */
#include "features/app.hpp"
#include "features/coalesced.hpp"
#include "features/files/channel_files.hpp"
#include "features/files/commands.hpp"
#include "features/files/icons.hpp"
#include "features/files/local_file.hpp"
#include "features/files/remote.hpp"
#include "features/pictures.hpp"
#include "features/windows/windows.hpp"
#include "link/refusals.hpp"
#include "protocol/hash.hpp"

namespace orvane_yorn::features::files {
namespace {

constexpr std::size_t largest_icon = 262144;
constexpr char icon_viewer[] = "icon-viewer";

json icon_entries(const Rows& rows)
{
    json entries = json::array();
    std::set<std::uint32_t> seen;
    for (const Row& row : rows) {
        // A name that yields no icon number stands as 0 and goes through the same test as the
        // others.
        const std::optional<std::int64_t> number = paths::icon_id_from_name(arg(row, "name"));
        const std::uint32_t id = icons::icon_id(number.value_or(0));
        if (id > icons::last_local_icon && seen.insert(id).second)
            entries.push_back({{"id", id}, {"size", std::max<std::int64_t>(leading_num(row, "size"), 0)}});
    }
    return entries;
}

Task<Reply> fetch_icon_list(TabRef tab)
{
    // The icons are listed in channel 0 without a password. A refusal that has_nothing_to_show
    // accepts gives an empty list instead of an error.
    const Rows rows = CO_TRY(co_await collect_file_list(tab, {.channel = 0, .dir = "/icons", .password = ""},
                                                        link::has_nothing_to_show, 8s));
    co_return json{{"icons", icon_entries(rows)}, {"serverUniqueId", tab->server_uid}};
}

void tell_change(const Ctx& ctx, std::string_view action, std::uint32_t id, std::string_view done)
{
    ctx.emit("icons:on-changed", {{"action", action}, {"iconId", id}});
    ctx.tab->log(ctx.app->t(done, {{"id", std::to_string(id)}}));
}

Task<Reply> list_icons(Ctx ctx, json)
{
    const TabRef tab = CO_TRY(ctx.connected_tab());
    // The key names the server and not the tab, so two tabs on the same server can share one
    // answer.
    co_return co_await coalesced(ctx.app, "icon-list|" + tab->server_uid, fetch_icon_list(tab));
}

Reply pick_icon(const Ctx& ctx, const json& payload)
{
    const std::optional<std::int64_t> id = integer(payload, "iconId");
    // Checked before icon_id makes the number unsigned.
    if (!id || *id < 0)
        return fail("error.invalid", {{"detail", "Ungültige Icon-ID"}});
    // Without a window still waiting, the choice would reach nobody, so the viewer stays open and
    // gets an error.
    if (!windows::awaits_answer(*ctx.app, text(payload, "source")))
        return fail("error.askerGone");
    json picked = {{"iconId", icons::icon_id(*id)}};
    // Sent back so that the asker can tell its own answer from another's.
    if (const auto source = opt_text(payload, "source"))
        picked["source"] = *source;
    ctx.emit("icons:on-picked", picked);
    if (ctx.app->window(icon_viewer))
        ctx.app->close_window(icon_viewer);
    return ok();
}

Task<Reply> resolve_icon(Ctx ctx, json payload)
{
    co_return co_await icons::resolve(ctx, text(payload, "serverUniqueId"),
                                      icons::icon_id(integer(payload, "iconId").value_or(0)));
}

Task<Reply> upload_icon(Ctx ctx, json payload)
{
    const TabRef tab = CO_TRY(ctx.connected_tab());
    const std::string bytes =
        CO_TRY(co_await given_file(ctx.app, std::move(payload), "path", largest_icon, {"error.iconTooLarge"}));
    CO_TRY(pictures::read(pictures::icon, bytes));
    // Every client works out the same number for the same picture.
    const std::uint32_t id = protocol::crc32(bytes);
    // The id comes from the bytes alone, so the same picture is refused each time; a changed one
    // gets another number.
    if (id <= icons::last_local_icon)
        co_return fail("error.iconIdOfFile");
    const FtPath file = paths::resolve_args(icons::remote_paths(id).front());
    CO_TRY(co_await upload_bytes(ctx.app, tab, file, bytes));
    // Reached only after the server has taken the icon, and under the id that it was uploaded
    // with.
    co_await icons::keep(ctx.app, tab->server_uid, id, bytes);
    tell_change(ctx, "uploaded", id, "event.iconUploaded");
    co_return json{{"iconId", id}};
}

Task<Reply> delete_icon(Ctx ctx, json payload)
{
    const TabRef tab = CO_TRY(ctx.connected_tab());
    const std::uint32_t id = icons::icon_id(integer(payload, "iconId").value_or(0));
    if (id <= icons::last_local_icon)
        co_return fail("error.iconIsLocal");
    Result<> deleted;
    // An icon can be stored under more than one path. Only an unknown file leads on to the next
    // path; a success or another error ends the search. If the first is unknown and the second is
    // deleted, the whole counts as a success.
    for (const std::string& path : icons::remote_paths(id)) {
        deleted = co_await ft_delete(tab, paths::resolve_args(path), 0, "");
        if (deleted || !link::is_unknown_file(deleted.error()))
            break;
    }
    // Another administrator may have been quicker.
    if (!deleted && !link::is_unknown_file(deleted.error()))
        co_return fail(deleted.error());
    // Runs as well when the server knew none of the paths, so that an icon already gone there
    // doesn't stay here.
    co_await icons::forget(ctx.app, tab->server_uid, id);
    tell_change(ctx, "deleted", id, "event.iconDeleted");
    co_return nullptr;
}

} // namespace

const Commands icon_commands = {
    {"icons:list", list_icons},    {"icons:pick", pick_icon},     {"icons:resolve", resolve_icon},
    {"icons:upload", upload_icon}, {"icons:delete", delete_icon},
};

} // namespace orvane_yorn::features::files
