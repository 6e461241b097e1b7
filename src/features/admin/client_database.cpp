#include "base/text.hpp"
#include "features/admin/commands.hpp"
#include "features/app.hpp"

namespace orvane_yorn::features::admin {
namespace {

constexpr std::int64_t largest_page = 200;
constexpr std::size_t most_listed = 2000, most_found = 50;

// Long listings, one at a time over all connections.
struct Listings {
    Gate gate;
};

json client_record(const Row& row)
{
    const std::int64_t id = num(either(row, "cldbid", "client_database_id", "cdb_id"), -1);
    if (id < 1)
        return nullptr;
    json record = {{"clientDatabaseId", id},
                   {"nickname", either(row, "client_nickname", "nickname")},
                   {"uniqueId", trimmed(either(row, "client_unique_identifier", "uid"))},
                   {"created", leading_num(either(row, "client_created", "created"))},
                   {"lastConnected", leading_num(either(row, "client_lastconnected", "lastconnected"))},
                   {"totalConnections", leading_num(either(row, "client_totalconnections", "totalconnections"))}};
    add_known(record,
              {{"lastIp", trimmed(either(row, "client_lastip", "lastip"))},
               {"description", trimmed(arg(row, "client_description"))}});
    return record;
}

// Null when the server doesn't know the client.
Task<Reply> fetch_record(Ctx ctx, std::int64_t id)
{
    const Rows rows = CO_TRY(co_await gather(ctx, {"clientdbinfo", {{"cldbid", id}}}));
    if (rows.empty())
        co_return nullptr;
    Row row = rows.front();
    row["cldbid"] = std::to_string(id);
    co_return client_record(row);
}

Task<Reply> list_client_db(Ctx ctx, json payload)
{
    const Gate::Pass pass = co_await ctx.app->part<Listings>().gate.enter();
    const std::int64_t page_size =
        std::clamp<std::int64_t>(integer(payload, "duration").value_or(largest_page), 1, largest_page);
    std::int64_t start = std::max<std::int64_t>(integer(payload, "start").value_or(0), 0);
    json records = json::array();
    for (std::set<json> known; records.size() < most_listed; start += page_size) {
        const std::size_t known_before = known.size();
        const json page =
            CO_TRY(co_await list(ctx, {"clientdblist", {{"start", start}, {"duration", page_size}}}, client_record));
        for (const json& record : page)
            if (known.insert(record["clientDatabaseId"]).second)
                records.push_back(record);
        // Some servers answer every question with the same page.
        if (std::ssize(page) < page_size || known.size() == known_before)
            break;
    }
    co_return records;
}

Task<Reply> find_client_db(Ctx ctx, json payload)
{
    const std::string pattern = trimmed(text(payload, "pattern"));
    if (pattern.empty())
        co_return json::array();
    link::Command question{.name = "clientdbfind", .parameters = {{"pattern", pattern}}, .flags = {"details"}};
    if (boolean(payload, "byUniqueId"))
        question.flags.emplace_back("uid");
    const Rows rows = CO_TRY(co_await gather(ctx, question));
    json records = json::array();
    const Moment moment;
    std::set<std::int64_t> known;
    for (const Row& row : rows) {
        json record = client_record(row);
        const std::int64_t id = integer(record, "clientDatabaseId").value_or(0);
        if (id < 1 || known.size() == most_found || !known.insert(id).second)
            continue;
        // Not every server gives the details at once.
        if (!row.contains("client_lastconnected")) {
            const auto whole = co_await moment.wait_for(fetch_record(ctx, id));
            if (whole && !*whole)
                co_return *whole;
            if (whole)
                record = **whole;
            else
                record["incomplete"] = true;
        }
        if (!record.is_null())
            records.push_back(std::move(record));
    }
    co_return records;
}

Task<Reply> get_client_db_info(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(positive(payload, "clientDatabaseId"));
    co_return co_await fetch_record(ctx, id);
}

Task<Reply> delete_client_db(Ctx ctx, json payload)
{
    const std::int64_t which = integer(payload, "clientDatabaseId").value_or(0);
    return remove(ctx, "clientdbdelete", parameters(payload, {{"clientDatabaseId", id, "cldbid"}}),
                  ctx.app->t("event.databaseClientDeleted", {{"id", which}}));
}

} // namespace

const Commands client_database_commands = {
    {"connection:list-client-db", list_client_db},
    {"connection:find-client-db", find_client_db},
    {"connection:get-client-db-info", get_client_db_info},
    {"connection:delete-client-db", delete_client_db},
};

} // namespace orvane_yorn::features::admin
