/*
 * Lists, creates, edits, deletes and uses privilege keys, and tells the page when a server wants
 * one. A listed key that names no group leads to a second question for its actions, from which
 * fill_group takes the group. Pages start the commands, while on_row is driven by what the server
 * sends and keeps its state in the tab's KeyRequest part.
 */
#include "base/text.hpp"
#include "features/admin/commands.hpp"
#include "features/app.hpp"
#include "link/refusals.hpp"

#include <cmath>

namespace orvane_yorn::features::admin {
namespace {

// What a key gives: its group is one of the server or, with a channel, of channels.
constexpr std::int64_t of_server = 0, of_channel = 1;

struct KeyRequest {
    // Whether the page has been told since the last initserver.
    bool asked = false;
};

// Apart from the token, properties are looked up under two spellings, with and without the
// underscore after token. A row without a token gives null instead of an entry.
json privilege_key(const Row& row)
{
    const std::string token = trimmed(arg(row, "token"));
    if (token.empty())
        return nullptr;
    json entry = {{"token", token},
                  {"type", leading_num(either(row, "token_type", "tokentype"))},
                  {"groupId", num(either(row, "token_id1", "tokenid1"))},
                  {"channelId", num(either(row, "token_id2", "tokenid2"))},
                  {"description", either(row, "token_description", "tokendescription")}};
    // -1 stands for no id, so that 0 still counts as one and is passed on.
    if (const std::int64_t id = num(either(row, "token_id", "tokenid"), -1); id >= 0)
        entry["tokenId"] = id;
    add_known(entry, {{"created", leading_num(either(row, "token_created", "tokencreated"))}});
    return entry;
}

json key_action(const Row& row)
{
    if (num(row, "action_id") <= 0)
        return nullptr;
    return {{"actionId", num(row, "action_id")},
            {"type", leading_num(row, "action_type")},
            {"id1", num(row, "action_id1")},
            {"id2", num(row, "action_id2")},
            {"text", arg(row, "action_text")}};
}

link::Command actions_of(const std::string& token)
{
    return {.name = "tokenactionlist", .parameters = {{"token", token}}, .gather = {"notifytokenactions"}};
}

// Newer keys name their group only in their actions.
void fill_group(json& key, const json& actions)
{
    constexpr int add_to_server_group = 1, set_channel_group = 3;
    // The first action that gives a group decides; the rest aren't looked at. Type 3 with id1 8
    // and id2 42 makes groupId 8, type 1 and channelId 42. Type 1 with id1 6 sets only groupId 6
    // and leaves the key's type as listed.
    for (const json& action : actions) {
        const bool sets_channel_group = action["type"] == set_channel_group;
        if ((action["type"] != add_to_server_group && !sets_channel_group) || action["id1"] <= 0)
            continue;
        key["groupId"] = action["id1"];
        if (sets_channel_group) {
            key["type"] = of_channel;
            key["channelId"] = action["id2"];
        }
        return;
    }
}

Task<Reply> list_keys(Ctx ctx)
{
    constexpr int most_questions = 50;
    json keys = CO_TRY(co_await list(ctx, {.name = "tokenlist", .identity = {"token"}}, privilege_key));
    const Moment moment;
    int asked = 0;
    for (json& key : keys) {
        // Keys that came with a group need no question. After fifty questions the rest of the list
        // stays as it was read.
        if (key["groupId"] > 0 || asked == most_questions)
            continue;
        ++asked;
        // There are two layers: no value at all marks the key incomplete, while a value may still
        // hold a refusal. A missing permission ends the asking; after another error the key stays
        // as it is and the next one is tried.
        const auto actions = co_await moment.wait_for(list(ctx, actions_of(key["token"]), key_action));
        if (!actions)
            key["incomplete"] = true;
        else if (*actions)
            fill_group(key, **actions);
        else if (link::lacks_permission(actions->error()))
            break; // of one key as of all
    }
    co_return keys;
}

Task<Reply> list_key_actions(Ctx ctx, json payload)
{
    const std::string token = CO_TRY(filled(payload, "token"));
    co_return co_await list(ctx, actions_of(token), key_action);
}

Task<Reply> create_key(Ctx ctx, json payload)
{
    const std::int64_t type = integer(payload, "type").value_or(of_server);
    if (type != of_server && type != of_channel)
        co_return invalid_value("type");
    const std::int64_t group = CO_TRY(positive(payload, "groupId"));
    // The channel counts only for a channel group; for a server group whatever the page gave is
    // dropped and 0 is sent.
    const std::int64_t channel = type == of_channel ? integer(payload, "channelId").value_or(0) : 0;
    const Rows rows = CO_TRY(co_await ctx.ask({"tokenadd",
                                               {{"tokentype", type},
                                                {"tokenid1", group},
                                                {"tokenid2", std::max<std::int64_t>(channel, 0)},
                                                {"tokendescription", trimmed(text(payload, "description"))}}}));
    // No row and a row with a blank token are treated alike: both fail, and no event is logged.
    const std::string token = rows.empty() ? "" : trimmed(arg(rows.front(), "token"));
    if (token.empty())
        co_return fail("error.noPrivilegeKey");
    ctx.tab->log(ctx.app->t("event.privilegeKeyCreated"));
    co_return json{{"token", token}};
}

// tokenedit token=… token_description=…|action_id=3|action_id=4: each of these actions is deleted
Task<Reply> edit_key(Ctx ctx, json payload)
{
    Result<link::Parameters> changes = parameters(payload, {{"token", filled, "token"}});
    if (const auto description = opt_text(payload, "description"); changes && description)
        changes->emplace_back("token_description", *description);
    // When the token is missing, changes holds the error: nothing is appended, the loop runs over
    // an empty json, and exec receives the error.
    for (const json& id : changes ? member(payload, "deleteActionIds") : json()) {
        if (!id.is_number() || id <= 0)
            continue;
        changes->emplace_back("|", "");
        changes->emplace_back("action_id", *integer(id, bare));
    }
    return exec(ctx, "tokenedit", changes, ctx.app->t("event.privilegeKeyChanged"));
}

Task<Reply> use_key(Ctx ctx, json payload)
{
    Reply used = co_await exec(ctx, "tokenuse", parameters(payload, {{"token", filled, "token"}}),
                               ctx.app->t("event.privilegeKeyUsed"));
    // A key the server calls invalid gets a text of its own, but the server's error id is kept;
    // other errors go back unchanged.
    if (!used && link::is_invalid_key(used.error()))
        co_return fail(verbatim("privilege-key-invalid", used.error().id));
    co_return used;
}

} // namespace

void on_row(Tab& tab, const codec::ParsedCommand& item)
{
    if (item.name != "initserver" && item.name != "notifyserveredited")
        return;
    KeyRequest& request = tab.part<KeyRequest>();
    // A new initserver starts over, so the page can be told again.
    if (item.name == "initserver")
        request.asked = false;
    // The exchange must come last: it runs only when the server asks for a key and the tab has
    // none. Rows that fail these tests therefore don't use up the one notice, and a later
    // notifyserveredited can still bring it.
    if (flag(item.row, "virtualserver_ask_for_privilegekey") && trim(tab.privilege_key).empty()
        && !std::exchange(request.asked, true))
        tab.emit_own("connection:on-privilege-key-requested", {{"serverName", tab.server_name}});
}

const Commands privilege_key_commands = {
    {"connection:list-privilege-keys", list_keys},
    {"connection:get-privilege-key-actions", list_key_actions},
    {"connection:create-privilege-key", create_key},
    {"connection:edit-privilege-key", edit_key},
    {"connection:delete-privilege-key",
     deletes("tokendelete", {{"token", filled, "token"}}, "event.privilegeKeyDeleted")},
    {"connection:use-privilege-key", use_key},
};

} // namespace orvane_yorn::features::admin
