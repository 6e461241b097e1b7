#include "features/admin/commands.hpp"

namespace orvane_yorn::features::admin {
namespace {

json summary(const Row& row, const std::string& sender_name)
{
    return {{"id", arg(row, "msgid")},
            {"senderUid", arg(row, "cluid")},
            {"senderName", sender_name},
            {"subject", arg(row, "subject")},
            {"timestamp", leading_num(row, "timestamp")},
            {"read", flag(row, "flag_read")}};
}

// The unique id itself when the server doesn't know whose it is.
Task<std::string> name_of(Ctx ctx, std::string unique_id)
{
    const Result<Rows> rows = co_await gather(
        ctx,
        {.name = "clientgetnamefromuid", .parameters = {{"cluid", unique_id}}, .gather = {"notifyclientnamefromuid"}});
    if (!rows || rows->empty())
        co_return unique_id;
    const Row& row = rows->front();
    const bool has_name = row.contains("name") || row.contains("client_nickname");
    co_return has_name ? either(row, "name", "client_nickname") : unique_id;
}

Task<Reply> list_messages(Ctx ctx)
{
    const Rows rows = CO_TRY(co_await gather(ctx, {.name = "messagelist", .identity = {"msgid"}}));
    std::map<std::string, std::string> names = {{"", ""}};
    json messages = json::array();
    for (const Row& row : rows) {
        const std::string& sender = arg(row, "cluid");
        if (!names.contains(sender))
            names[sender] = co_await name_of(ctx, sender);
        messages.push_back(summary(row, names[sender]));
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
    CO_TRY(co_await exec(ctx, "messageupdateflag", link::Parameters{{"msgid", id}, {"flag", "1"}}));
    json message = summary(row, co_await name_of(ctx, arg(row, "cluid")));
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
