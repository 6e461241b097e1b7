/*
 * Reads and changes the permissions on playlists. The calls come in two families: one names a bot
 * and gets its playlist through require_playlist, the other gives the playlist's id itself. Both
 * end in the same helpers, permissions_of, clients_with_rights and set_on, which talk to the
 * server. Throughout, an optional client id decides whether the playlist as a whole or a single
 * client is meant.
 */
#include "features/permissions/permissions.hpp"
#include "base/number.hpp"
#include "base/text.hpp"
#include "features/bots/commands.hpp"
#include "link/refusals.hpp"

#include <algorithm>

// Who may do what with a playlist: rights of the playlist as a whole, and of single clients.
namespace orvane_yorn::features::bots {
namespace {

constexpr TextKey unknown_client = "error.databaseIdUnknown";

// The playlist's id alone addresses the whole playlist; the client's database id narrows it to
// that client. The command's name has to be chosen by the same optional, or the two won't fit
// together.
link::Parameters subject(std::int64_t playlist, std::optional<std::int64_t> client)
{
    link::Parameters parameters = {{"playlist_id", playlist}};
    if (client)
        parameters.emplace_back("cldbid", *client);
    return parameters;
}

// {"i_playlist_song_add_power": 75, …}
Task<Reply> permissions_of(Ctx ctx, std::int64_t playlist, std::optional<std::int64_t> client = {})
{
    const std::string name = client ? "playlistclientpermlist" : "playlistpermlist";
    const Rows rows = CO_TRY(co_await ctx.ask({.name = name,
                                               .parameters = subject(playlist, client),
                                               .flags = {"permsid"},
                                               .is_harmless = link::is_empty_or_shortened,
                                               .identity = {"permid", "permsid", "permname"}}));
    // Starts as an object, so that a playlist without permissions gives {} and not null.
    json permissions = json::object();
    // A row may carry its key as permsid or permname, and its value as permvalue or value; the
    // first of each pair is preferred. Rows without a key are skipped.
    for (const Row& row : rows)
        if (const std::string& key = arg(row, row.contains("permsid") ? "permsid" : "permname"); !key.empty())
            permissions[key] = leading_num(row, row.contains("permvalue") ? "permvalue" : "value");
    co_return permissions;
}

Task<Result<std::vector<std::int64_t>>> clients_with_rights(Ctx ctx, std::int64_t playlist)
{
    const Rows rows = CO_TRY(co_await ctx.ask({.name = "playlistclientlist",
                                               .parameters = subject(playlist, {}),
                                               .gather = {"notifyplaylistclientlist"},
                                               .is_harmless = link::is_empty_or_shortened,
                                               .identity = {"cldbid"}}));
    std::vector<std::int64_t> clients;
    // Rows without a positive id name no client and are left out.
    for (const Row& row : rows)
        if (const std::int64_t id = num(row, "cldbid"); id > 0)
            clients.push_back(id);
    co_return clients;
}

// Nothing stands for the playlist as a whole, and what can't be read doesn't.
Result<std::optional<std::int64_t>> client_in(const json& payload)
{
    if (member(payload, "clientDatabaseId").is_null())
        return std::optional<std::int64_t>();
    // Text, 0 and negative numbers end in an error. Taking them for nothing would change the
    // rights of the whole playlist instead of one client's.
    const std::optional<std::int64_t> id = integer(payload, "clientDatabaseId");
    return id && *id > 0 ? Result<std::optional<std::int64_t>>(id) : fail(unknown_client);
}

// A value sets the permission, none takes it away.
Task<Reply> set_on(Ctx ctx, std::int64_t playlist, json payload)
{
    const std::optional<std::int64_t> client = CO_TRY(client_in(payload));
    const std::string name = text(payload, "permission");
    if (name.empty())
        co_return fail("error.missing", {{"detail", "Berechtigung fehlt"}});
    const json& value = member(payload, "value");
    // Null means removal, so a value of the wrong type, such as "75" in quotes, has to be refused
    // before it is taken for either.
    if (!value.is_null() && !value.is_number())
        co_return invalid_value("value");
    link::Command command{client ? "playlistclient" : "playlist", subject(playlist, client)};
    // Completes the name: a client and null give "playlistclientdelperm", no client and 75 give
    // "playlistaddperm".
    command.name += value.is_null() ? "delperm" : "addperm";
    command.parameters.emplace_back("permsid", name);
    if (!value.is_null()) {
        // Held within 32 bits: 3000000000 is sent as 2147483647. The check above has made sure
        // that there is a number.
        const std::int64_t wanted = std::clamp<std::int64_t>(*integer(payload, "value"), INT32_MIN, INT32_MAX);
        command.parameters.emplace_back("permvalue", wanted);
        command.parameters.emplace_back("permskip", "0");
        command.parameters.emplace_back("permnegated", "0");
    }
    co_return co_await exec(ctx, std::move(command));
}

// The number itself, or somebody's unique id.
Task<Result<std::int64_t>> database_id(Ctx ctx, std::string client)
{
    // Digits are taken as the id without asking the server. An empty text would pass this test
    // too, so get_permissions sorts it out before.
    if (std::ranges::all_of(client, [](char c) { return g_ascii_isdigit(c); })) {
        const std::optional<std::int64_t> id = parse_integer(client);
        co_return id ? Result<std::int64_t>(*id) : fail(unknown_client);
    }
    co_return co_await permissions::client_database_id(ctx.tab, 0, client);
}

Task<Reply> get_permissions(Ctx ctx, json payload)
{
    const NamedBot bot = CO_TRY(co_await require_playlist(ctx, bot_in(payload), InfoMode::Load));
    json record = {{"botId", bot.reference}};
    // Fetched before the client is looked at, so the general rights are there with or without one.
    // An error about the client still fails the whole call.
    record["general"] = CO_TRY(co_await permissions_of(ctx, bot.playlist));
    const std::string client = trimmed(text(payload, "client"));
    if (client.empty())
        co_return record;
    const std::int64_t id = CO_TRY(co_await database_id(ctx, client));
    record["clientDatabaseId"] = id;
    record["clientPermissions"] = CO_TRY(co_await permissions_of(ctx, bot.playlist, id));
    co_return record;
}

Task<Reply> set_permission(Ctx ctx, json payload)
{
    const NamedBot bot = CO_TRY(co_await require_playlist(ctx, bot_in(payload), InfoMode::Load));
    // The payload is given away only now, after bot_in has read it; set_on takes the client,
    // permission and value from it.
    co_return co_await set_on(ctx, bot.playlist, std::move(payload));
}

Task<Reply> list_permission_clients(Ctx ctx, json payload)
{
    const NamedBot bot = CO_TRY(co_await require_playlist(ctx, bot_in(payload), InfoMode::Load));
    std::vector<std::int64_t> clients = CO_TRY(co_await clients_with_rights(ctx, bot.playlist));
    // Gives the page ascending ids, whatever order the server sent; playlist_permission_clients
    // keeps the server's order.
    std::ranges::sort(clients);
    co_return clients;
}

// The counterpart of get_permissions for a bare playlist id. The client has to be given by its
// database id here, as unique ids aren't resolved, and its rights come under "client" instead of
// "clientPermissions".
Task<Reply> playlist_permissions(Ctx ctx, json payload)
{
    const std::int64_t playlist = CO_TRY(playlist_in(payload));
    json record;
    record["general"] = CO_TRY(co_await permissions_of(ctx, playlist));
    if (const auto client = integer(payload, "clientDatabaseId"))
        record["client"] = CO_TRY(co_await permissions_of(ctx, playlist, *client));
    co_return record;
}

Task<Reply> playlist_set_permission(Ctx ctx, json payload)
{
    const std::int64_t playlist = CO_TRY(playlist_in(payload));
    co_return co_await set_on(ctx, playlist, std::move(payload));
}

Task<Reply> playlist_permission_clients(Ctx ctx, json payload)
{
    const std::int64_t playlist = CO_TRY(playlist_in(payload));
    const std::vector<std::int64_t> clients = CO_TRY(co_await clients_with_rights(ctx, playlist));
    co_return clients;
}

} // namespace

const Commands permission_commands = {
    {"bot:get-permissions", get_permissions},
    {"bot:set-permission", set_permission},
    {"bot:list-permission-clients", list_permission_clients},
    {"bot:playlist-permissions", playlist_permissions},
    {"bot:playlist-set-permission", playlist_set_permission},
    {"bot:playlist-permission-clients", playlist_permission_clients},
};

} // namespace orvane_yorn::features::bots
