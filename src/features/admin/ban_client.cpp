#include "base/text.hpp"
#include "features/admin/commands.hpp"
#include "features/app.hpp"
#include "link/refusals.hpp"
#include "session/event_log.hpp"
#include "session/people.hpp"
#include "session/texts.hpp"

namespace orvane_yorn::features::admin {
namespace {

constexpr int from_server = 5;

struct Kinds {
    bool uid, ip, hwid, name;
};

Kinds chosen_kinds(const json& payload)
{
    return {boolean(payload, "banUid", true), boolean(payload, "banIp", true), boolean(payload, "banHwid", true),
            boolean(payload, "banName")};
}

// Names of bans are regular expressions.
std::string exact_name_pattern(const std::string& nickname)
{
    std::string pattern = "^";
    for (char c : nickname) {
        if (std::string_view(R"(\^$.|?*+()[]{})").contains(c))
            pattern += '\\';
        pattern += c;
    }
    return pattern + "$";
}

std::string hardware_id(const Row& row)
{
    return telling(row, {"client_hwid", "client_hardware_id", "hwid"});
}

// The server's database may know it when the client's own record doesn't.
Task<std::string> find_hardware_id(Ctx ctx, Row client)
{
    const std::string unique_id = telling(client, {"client_unique_identifier"});
    if (std::string known = hardware_id(client); !known.empty() || unique_id.empty())
        co_return known;
    const Result<Rows> rows = co_await gather(
        ctx, {.name = "clientdbfind", .parameters = {{"pattern", unique_id}}, .flags = {"uid", "details"}});
    for (const Row& row : rows ? *rows : Rows()) {
        const std::string& whose = arg(row, "client_unique_identifier");
        if (std::string known = hardware_id(row); !known.empty() && (whose.empty() || whose == unique_id))
            co_return known;
    }
    co_return "";
}

// What the ban goes by, beside the unique id. A kind for which the server gives no value has none here either.
using Traits = std::vector<std::pair<std::string, std::string>>;

Task<Traits> find_traits(Ctx ctx, Row client, Kinds kinds)
{
    Traits traits;
    if (kinds.ip)
        traits.emplace_back("ip", telling(client, {"connection_client_ip", "client_ip"}));
    if (kinds.hwid)
        traits.emplace_back("hwid", co_await find_hardware_id(ctx, client));
    const std::string nickname = telling(client, {"client_nickname"});
    if (kinds.name)
        traits.emplace_back("name", nickname.empty() ? "" : exact_name_pattern(nickname));
    co_return traits;
}

// The ban of a client may have brought some of these along, so one that the server has is no failure.
Task<Result<>> ban_traits(Ctx ctx, Traits traits, link::Parameters terms)
{
    for (const auto& [kind, value] : traits) {
        if (value.empty())
            continue;
        link::Parameters pairs = terms;
        pairs.emplace(pairs.begin(), kind, value);
        if (const Result<Rows> banned = co_await ctx.ask({"banadd", pairs});
            !banned && !link::is_duplicate(banned.error()))
            co_return fail("error.banFailed", {{"kind", kind}, {"error", banned.error()}}, banned.error().id);
    }
    co_return {};
}

link::Command removal(const session::Person& person, bool banning, const std::string& reason,
                      const link::Parameters& terms)
{
    link::Command command{banning ? "banclient" : "clientkick", {{"clid", person}}};
    if (banning)
        command.parameters.insert(command.parameters.end(), terms.begin(), terms.end());
    else
        command.parameters.emplace_back("reasonid", from_server);
    if (!banning && !reason.empty())
        command.parameters.emplace_back("reasonmsg", reason);
    return command;
}

std::string told(const Ctx& ctx, std::int64_t client_id, const Row& client, const std::vector<std::string>& banned)
{
    std::string kinds = join(banned, ", ");
    std::ranges::transform(kinds, kinds.begin(), g_ascii_toupper);
    const std::string nickname = telling(client, {"client_nickname"});
    if (nickname.empty())
        return ctx.app->t("log.unnamedBannedKinds", {{"id", client_id}, {"kinds", kinds}});
    return ctx.app->t("log.clientBannedKinds",
                      {{"name", session::without_client_links(session::strip_bbcode(nickname))}, {"kinds", kinds}});
}

// Throws them out. Whoever has left by now still gets the ban of their identity.
Task<Reply> remove_client(Ctx ctx, session::Person person, bool banning, std::string reason, link::Parameters terms)
{
    Reply removed = co_await orvane_yorn::exec(ctx, removal(person, banning, reason, terms));
    if (removed || !(session::has_left(removed.error()) || link::is_unknown_client(removed.error())))
        co_return removed;
    if (!banning)
        co_return nullptr;
    if (person.unique_id.empty())
        co_return fail("error.clientGone");
    terms.emplace(terms.begin(), "uid", person.unique_id);
    const Result<Rows> banned = co_await ctx.ask({"banadd", terms});
    if (!banned && !link::is_duplicate(banned.error()))
        co_return fail(banned.error());
    co_return nullptr;
}

Task<Reply> ban_client(Ctx ctx, json payload)
{
    const std::int64_t id = CO_TRY(positive(payload, "clientId"));
    const Kinds kinds = chosen_kinds(payload);
    if (!kinds.uid && !kinds.ip && !kinds.hwid && !kinds.name)
        co_return fail("error.banKindNeeded");
    CO_TRY(ctx.connected_tab());
    session::Person person = session::person_in(*ctx.tab, payload);
    const Row client = CO_TRY(co_await session::client_row(*ctx.tab, person));

    const Traits traits = co_await find_traits(ctx, client, kinds);
    for (const auto& [kind, value] : traits)
        if (kind == "ip" && id != ctx.tab->own_client_id)
            CO_TRY(co_await spare_user(ctx, payload, value));
    std::vector<std::string> banned, missing;
    for (const auto& [kind, value] : traits)
        (value.empty() ? missing : banned).push_back(kind);
    if (banned.empty() && !kinds.uid)
        co_return fail("error.banNothingKnown");

    const std::string reason = trimmed(text(payload, "reason"));
    link::Parameters terms = {{"time", ban_seconds(payload)}};
    if (!reason.empty())
        terms.emplace_back("banreason", reason);
    if (kinds.uid)
        banned.insert(banned.begin(), "uid");
    if (person.unique_id.empty())
        person.unique_id = telling(client, {"client_unique_identifier"});
    // First: whom the server doesn't let the user throw out keeps their address and computer, too.
    CO_TRY(co_await remove_client(ctx, person, kinds.uid, reason, terms));
    CO_TRY(co_await ban_traits(ctx, traits, terms));
    ctx.tab->log(told(ctx, id, client, banned));
    co_return json{{"banned", banned}, {"missing", missing}};
}

} // namespace

Task<Result<>> spare_user(Ctx ctx, json payload, std::string address)
{
    if (address.empty() || boolean(payload, "banOwnAddress") || !ctx.connected_tab())
        co_return {};
    const Result<Row> own = co_await session::client_row(*ctx.tab, {.client_id = ctx.tab->own_client_id});
    if (own && telling(*own, {"connection_client_ip", "client_ip"}) == address)
        co_return fail(verbatim("bans-own-address"));
    co_return {};
}

const Commands ban_client_commands = {{"connection:ban-client", ban_client}};

} // namespace orvane_yorn::features::admin
