/*
 * Answers the commands that list a channel's folder and create, delete or rename what is in it.
 * They turn their payload into a Place through requested_place, which also checks the connection.
 * A listing arrives as separate rows, so collect_file_list watches for them and FolderRows picks
 * out those of the folder asked for. Listings keeps two things for each tab: a gate for each
 * folder, so that equal listings run one after another, and a count of changes that parts old
 * listings from new ones.
 */
#include "features/files/channel_files.hpp"

#include "base/text.hpp"
#include "features/app.hpp"
#include "features/coalesced.hpp"
#include "features/files/commands.hpp"
#include "features/files/remote.hpp"
#include "link/refusals.hpp"
#include "session/event_log.hpp"
#include "session/watch.hpp"

namespace orvane_yorn::features::files {
namespace {

// Only the first row of a listing says of which folder it is.
class FolderRows {
public:
    explicit FolderRows(const Place& folder)
        : folder(folder)
    {
    }

    // Rows that come before any path was named are refused, as nothing says yet whose they are.
    // After a first row with path=/docs and cid=5, a row with neither still counts for /docs in
    // channel 5, since both are remembered.
    bool is_row(const codec::ParsedCommand& item)
    {
        if (item.name != "notifyfilelist")
            return false;
        read_heading(item.row);
        return path && is_heading();
    }

    // The end row may name the folder itself or rely on the heading before it. Path and channel
    // are forgotten afterwards, even when the listing was of another folder, so that the next one
    // must bring its own heading.
    bool is_end(const codec::ParsedCommand& item)
    {
        if (item.name != "notifyfilelistfinished")
            return false;
        read_heading(item.row);
        const bool ends = is_heading();
        path.reset();
        cid.reset();
        return ends;
    }

private:
    void read_heading(const Row& row)
    {
        // A row without a path leaves the last one standing. Normalizing gives it the same form as
        // folder.dir, which the plain comparison in is_heading needs.
        if (const std::string& said = arg(row, "path"); !said.empty())
            path = paths::normalize_dir(said);
        if (row.contains("cid"))
            cid = num(row, "cid");
    }

    bool is_heading() const
    {
        // What has not been named counts as a match. That is why is_row asks for a path besides.
        return path.value_or(folder.dir) == folder.dir && cid.value_or(folder.channel) == folder.channel;
    }

    const Place folder;
    std::optional<std::string> path;
    std::optional<std::int64_t> cid;
};

// Rows don't say which of two equal questions they answer.
struct Listings {
    // Part of the key in list_channel_files. It only grows, so a key from before a change is not
    // used again.
    int changes = 0;
    // By channel and folder but not by password: FolderRows can't tell rows apart by one, so
    // listings with different passwords must wait for each other too.
    std::map<std::pair<std::int64_t, std::string>, Gate> gates;
};

Task<Reply> fetch_entries(TabRef tab, Place folder)
{
    const Rows rows = CO_TRY(co_await collect_file_list(tab, folder, link::is_empty, 12s));
    json entries = json::array();
    // A name that comes twice keeps its first entry, because insert reports false for the second.
    std::set<std::string> seen;
    for (const Row& row : rows)
        if (std::optional<json> entry = paths::file_entry(row, folder.dir, folder.channel);
            entry && seen.insert((*entry)["name"]).second)
            entries.push_back(std::move(*entry));
    co_return entries;
}

Task<Reply> list_channel_files(Ctx ctx, json payload)
{
    const Place place = CO_TRY(requested_place(ctx, payload));
    // A rename while the count is 3 raises it to 4, so the next request has another key and
    // doesn't join the listing under way. With the password in the key, a request doesn't share
    // the answer to a different password.
    const std::string key = fmt::format("files|{}|{}|{}|{}|{}", ctx.tab->id, place.channel, place.dir, place.password,
                                        ctx.tab->part<Listings>().changes);
    co_return co_await coalesced(ctx.app, key, fetch_entries(ctx.tab, place));
}

// Without blanks around it and slashes in it.
std::string clean_name(std::string_view name)
{
    std::string clean = trimmed(name);
    std::erase_if(clean, [](char c) { return c == '/' || c == '\\'; });
    return clean;
}

Task<Reply> create_channel_folder(Ctx ctx, json payload)
{
    const Place place = CO_TRY(requested_place(ctx, payload));
    const std::string name = clean_name(text(payload, "name"));
    // Checked after cleaning, since cleaning can produce these names: "/../" becomes "..".
    if (name.empty() || name == "." || name == "..")
        co_return fail("error.folderNameInvalid");
    co_return co_await create_folder(ctx, place, name);
}

Task<Reply> delete_channel_file(Ctx ctx, json payload)
{
    const Place place = CO_TRY(requested_place(ctx, payload));
    const std::string name = text(payload, "name");
    if (name.empty())
        co_return fail("error.nameInvalid");
    const FtPath file = paths::resolve_for_channel(place.channel, place.dir, name);
    // A failed delete returns here, so neither the count nor the event log takes note of it.
    CO_TRY(co_await ft_delete(ctx.tab, file, place.channel, place.password));
    files_changed(*ctx.tab);
    ctx.tab->log(ctx.app->t("event.fileDeleted", {{"name", session::without_client_links(name)}}));
    co_return nullptr;
}

Task<Reply> rename_channel_file(Ctx ctx, json payload)
{
    const Place place = CO_TRY(requested_place(ctx, payload));
    const std::string name = text(payload, "name"), new_name = clean_name(text(payload, "newName"));
    if (new_name.empty() || new_name == "." || new_name == "..")
        co_return fail("error.nameInvalid");
    const link::Command command{"ftrenamefile",
                                {{"cid", std::to_string(place.channel)},
                                 {"cpw", link::password_for("ftrenamefile", place.password)},
                                 {"oldname", paths::remote_path(place.dir, name)},
                                 {"newname", paths::remote_path(place.dir, new_name)}}};
    // An error is kept rather than returned at once, so that the change is counted either way.
    // After a failure that costs no more than a fresh listing.
    Reply renamed = co_await exec(ctx, command,
                                  ctx.app->t("event.fileRenamed",
                                             {{"name", session::without_client_links(name)},
                                              {"newName", session::without_client_links(new_name)}}));
    files_changed(*ctx.tab);
    co_return renamed;
}

} // namespace

Result<Place> requested_place(const Ctx& ctx, const json& payload)
{
    // Must come before known_password, which reads the tab.
    TRY(ctx.connected_tab());
    // Channel 0 is let through; a missing or negative one is not.
    const std::optional<std::int64_t> channel = channel_id(payload, "channelId");
    if (!channel || *channel < 0)
        return fail("error.invalid", {{"detail", "Ungültiger Channel"}});
    std::string password = text(payload, "password");
    if (password.empty())
        password = known_password(*ctx.tab, *channel);
    return Place{*channel, paths::normalize_dir(text(payload, "path")), std::move(password)};
}

std::string known_password(const Tab& tab, std::int64_t channel_id)
{
    return channel_id == tab.own_channel_id ? tab.channel_password : "";
}

Task<Result<Rows>> collect_file_list(TabRef tab, Place folder, bool (*is_empty)(const Error&), Loop::Time patience)
{
    // Held until this coroutine ends, whichever way it leaves. A second caller for the same folder
    // waits here, before its own watch begins, so it can't gather the first one's rows.
    const Gate::Pass pass = co_await tab->part<Listings>().gates[{folder.channel, folder.dir}].enter();
    // Shared by both lambdas, because the end test relies on the heading that the row test has
    // read.
    const auto rows = std::make_shared<FolderRows>(folder);
    // Watching starts before the question is sent; rows that come ahead of the answer would
    // otherwise be missed.
    const auto listing = session::watch(
        *tab, [rows](const auto& item) { return rows->is_row(item); },
        [rows](const auto& item) { return rows->is_end(item); });
    const Result<Rows> answer = co_await tab->ask({"ftgetfilelist",
                                                   {{"cid", std::to_string(folder.channel)},
                                                    {"path", folder.dir},
                                                    {"cpw", link::password_for("ftgetfilelist", folder.password)}}});
    if (!answer && !is_empty(answer.error()))
        co_return fail(answer.error());
    // After a refusal that means empty, no end row is awaited. Otherwise the waiting for it starts
    // once the server has taken the command.
    const bool is_whole = !answer || co_await session::ended(listing, patience);
    // Asked before the timeout, so that a lost connection isn't reported as a slow server.
    if (!tab->connected())
        co_return fail("error.connectionClosed");
    if (!is_whole)
        co_return fail("error.commandTimeout", {{"command", "ftgetfilelist"}});
    co_return listing->rows;
}

void files_changed(Tab& tab)
{
    ++tab.part<Listings>().changes;
}

Task<Reply> create_folder(Ctx ctx, Place parent, std::string name)
{
    const link::Command command{"ftcreatedir",
                                {{"cid", std::to_string(parent.channel)},
                                 {"cpw", link::password_for("ftcreatedir", parent.password)},
                                 {"dirname", paths::remote_path(parent.dir, name)}}};
    Reply made =
        co_await exec(ctx, command, ctx.app->t("event.folderCreated", {{"name", session::without_client_links(name)}}));
    // Counted after a refusal too, as in rename_channel_file.
    files_changed(*ctx.tab);
    co_return made;
}

const Commands channel_file_commands = {
    {"connection:list-channel-files", list_channel_files},
    {"connection:create-channel-folder", create_channel_folder},
    {"connection:delete-channel-file", delete_channel_file},
    {"connection:rename-channel-file", rename_channel_file},
};

} // namespace orvane_yorn::features::files
