#include "base/text.hpp"
#include "features/admin/commands.hpp"
#include "features/app.hpp"
#include "link/refusals.hpp"
#include "session/chat.hpp"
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

struct Outcome {
    std::vector<std::string> banned, missing, refused;
    std::optional<Error> refusal; // the first one
};

// The ban of a client may have brought some of these along, so one that the server has is no failure.
Task<Outcome> ban_traits(Ctx ctx, Traits traits, link::Parameters terms)
{
    Outcome outcome;
    for (const auto& [kind, value] : traits) {
        if (value.empty()) {
            outcome.missing.push_back(kind);
            continue;
        }
        link::Parameters pairs = terms;
        pairs.emplace(pairs.begin(), kind, value);
        const Result<Rows> answer = co_await ctx.ask({"banadd", pairs});
        const bool is_banned = answer || link::is_duplicate(answer.error());
        (is_banned ? outcome.banned : outcome.refused).push_back(kind);
        if (!is_banned && !outcome.refusal)
            outcome.refusal = answer.error();
    }
    co_return outcome;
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

bool has_gone(const Error& error)
{
    return session::has_left(error) || link::is_unknown_client(error);
}

// The server doesn't tell whether they are still there.
constexpr char unseen[] = "error.bannedUnseen";

struct Ban {
    session::Person person;
    bool of_identity;
    std::string reason;
    link::Parameters terms;
};

// Throws them out, with the ban of their identity where that is wanted. `is_seen`: the server has just known them.
Task<Reply> throw_out(Ctx ctx, Ban ban, bool is_seen)
{
    auto remove = [&](const session::Person& whom, bool banning) {
        return orvane_yorn::exec(ctx, removal(whom, banning, ban.reason, ban.terms));
    };
    Reply removed = is_seen ? co_await remove(ban.person, ban.of_identity) : Reply(fail("error.clientGone"));
    if ((removed && !ban.of_identity) || (!removed && !has_gone(removed.error())))
        co_return removed;
    // They may be out of sight, or back beside what is left of a lost connection.
    const Result<session::Person> other = co_await session::find_out_of_view(ctx.tab, ban.person.unique_id);
    if (other)
        removed = co_await remove(*other, ban.of_identity && !removed);
    if (removed || !has_gone(removed.error()))
        co_return removed;
    ban.terms.emplace(ban.terms.begin(), "uid", ban.person.unique_id);
    const Result<Rows> banned = ban.of_identity ? co_await ctx.ask({"banadd", ban.terms}) : Rows();
    if (!banned && !link::is_duplicate(banned.error()))
        co_return fail(banned.error());
    const bool has_left = !other && other.error().key == "error.partnerGone";
    co_return has_left ? Reply(nullptr) : fail(unseen, {{"name", ban.person.nickname}});
}

Task<Reply> ban_client(Ctx ctx, json payload)
{
    if (text(payload, "clientUniqueId").empty())
        CO_TRY(positive(payload, "clientId"));
    const Kinds kinds = chosen_kinds(payload);
    if (!kinds.uid && !kinds.ip && !kinds.hwid && !kinds.name)
        co_return fail("error.banKindNeeded");
    CO_TRY(ctx.connected_tab());
    Ban ban{session::person_in(*ctx.tab, payload), kinds.uid, trimmed(text(payload, "reason"))};
    const Result<Row> seen = co_await session::reach(
        ctx.tab, ban.person, [&](session::Person whom) { return session::client_row(*ctx.tab, whom); });
    if (!seen && (!has_gone(seen.error()) || ban.person.unique_id.empty()))
        co_return fail(seen.error());
    const Row client = seen.value_or(
        Row{{"client_unique_identifier", ban.person.unique_id}, {"client_nickname", ban.person.nickname}});
    if (ban.person.unique_id.empty())
        ban.person.unique_id = telling(client, {"client_unique_identifier"});

    const Traits traits = co_await find_traits(ctx, client, kinds);
    for (const auto& [kind, value] : traits)
        if (kind == "ip" && ban.person.client_id != ctx.tab->own_client_id)
            CO_TRY(co_await spare_user(ctx, payload, value));
    if (!kinds.uid && std::ranges::all_of(traits, [](const auto& trait) { return trait.second.empty(); }))
        co_return fail("error.banNothingKnown");

    ban.terms = {{"time", ban_seconds(payload)}};
    if (!ban.reason.empty())
        ban.terms.emplace_back("banreason", ban.reason);
    // First: whom the server doesn't let the user throw out keeps their address and computer, too.
    const Reply out = co_await throw_out(ctx, ban, seen.has_value());
    if (!out && out.error().key != unseen)
        co_return out;
    Outcome outcome = co_await ban_traits(ctx, traits, ban.terms);
    if (kinds.uid)
        outcome.banned.insert(outcome.banned.begin(), "uid");
    if (!outcome.banned.empty())
        ctx.tab->log(told(ctx, ban.person.client_id, client, outcome.banned));
    if (outcome.refusal)
        co_return fail("error.banFailed", {{"kind", join(outcome.refused, ", ")}, {"error", *outcome.refusal}},
                       outcome.refusal->id);
    co_return out ? Reply(json{{"banned", outcome.banned}, {"missing", outcome.missing}}) : out;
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
