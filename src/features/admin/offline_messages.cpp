/*
 * Lists, opens, sends and deletes offline messages. Rows carry only the sender's unique id, so
 * names are asked for separately and kept in the tab's Senders part, which the tab's requests
 * share. Listing collects the rows, asks about ids not seen before, waits briefly and answers with
 * the names that have come by then. Opening a message uses the same names but asks for none.
 */
#include "features/admin/commands.hpp"

namespace orvane_yorn::features::admin {
namespace {

// Who has written, by unique id; without a name while the server is being asked.
struct Senders {
    // The empty id is there from the start, so a row without a sender is never asked about.
    std::map<std::string, std::string> names = {{"", ""}};
};

json summary(const Ctx& ctx, const Row& row)
{
    const std::string& sender = arg(row, "cluid");
    const auto& names = ctx.tab->part<Senders>().names;
    const auto known = names.find(sender);
    return {{"id", arg(row, "msgid")},
            {"senderUid", sender},
            {"senderName", known == names.end() || known->second.empty() ? sender : known->second},
            {"subject", arg(row, "subject")},
            {"timestamp", leading_num(row, "timestamp")},
            {"read", flag(row, "flag_read")}};
}

// The unique id itself when the server doesn't know whose it is.
Task<> learn_names(TabRef tab, std::vector<std::string> unique_ids)
{
    std::vector<Later<Result<Rows>>> answers;
    // All questions are put before the first answer is awaited, so the waits overlap instead of
    // adding up; answers[at] belongs to unique_ids[at].
    for (const std::string& unique_id : unique_ids)
        answers.push_back(tab->ask({.name = "clientgetnamefromuid",
                                    .parameters = {{"cluid", unique_id}},
                                    .gather = {"notifyclientnamefromuid"},
                                    .is_by_itself = true}));
    for (std::size_t at = 0; at < answers.size(); ++at) {
        const Result<Rows> rows = co_await answers[at];
        const std::string name = rows && !rows->empty() ? either(rows->front(), "name", "client_nickname") : "";
        // A failed or nameless answer stores the id as its own name. Left empty, it would count as
        // still being asked, and its messages would stay incomplete.
        tab->part<Senders>().names[unique_ids[at]] = name.empty() ? unique_ids[at] : name;
    }
}

Task<Reply> list_messages(Ctx ctx)
{
    const Rows rows = CO_TRY(co_await gather(ctx, {.name = "messagelist", .identity = {"msgid"}}));
    std::vector<std::string> unknown;
    // try_emplace stores an empty name and tells whether the id was new, so an id that occurs
    // twice, or that an earlier listing is still asking about, is asked only once.
    for (const Row& row : rows)
        if (const std::string& sender = arg(row, "cluid"); ctx.tab->part<Senders>().names.try_emplace(sender).second)
            unknown.push_back(sender);
    // The wait is limited to one second; names still empty after it mark their messages as
    // incomplete below.
    if (!unknown.empty())
        co_await within(1s, ctx.tab->tasks.start(learn_names(ctx.tab, std::move(unknown))));
    json messages = json::array();
    for (const Row& row : rows) {
        json& message = messages.emplace_back(summary(ctx, row));
        if (const std::string& sender = arg(row, "cluid");
            !sender.empty() && ctx.tab->part<Senders>().names[sender].empty())
            message["incomplete"] = true;
    }
    co_return messages;
}

Task<Reply> get_message(Ctx ctx, json payload)
{
    const std::string id = CO_TRY(filled(payload, "id"));
    const Rows rows = CO_TRY(co_await gather(
        ctx,
        {.name = "messageget", .parameters = {{"msgid", id}}, .gather = {"notifymessage"}, .about = {{"msgid", id}}}));
    if (rows.empty())
        co_return fail("error.offlineMessageMissing");
    const Row& row = rows.front();
    // The row was fetched before the flag is set, so read is overwritten with true below. If
    // setting the flag fails, the whole request fails and the text isn't handed out.
    CO_TRY(co_await exec(ctx, "messageupdateflag", link::Parameters{{"msgid", id}, {"flag", "1"}}));
    json message = summary(ctx, row);
    message.update({{"id", id}, {"read", true}, {"message", arg(row, "message")}});
    co_return message;
}

} // namespace

const Commands offline_message_commands = {
    {"connection:list-offline-messages", list_messages},
    {"connection:get-offline-message", get_message},
    {"connection:send-offline-message",
     sends("messageadd",
           {{"recipientUid", filled, "cluid"}, {"subject", filled, "subject"}, {"message", filled, "message"}})},
    {"connection:delete-offline-message", deletes("messagedel", {{"id", filled, "msgid"}})},
};

} // namespace orvane_yorn::features::admin
