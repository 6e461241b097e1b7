/*
 * Lists, creates and deletes temporary server passwords, which may come with a channel and its
 * password. Creating has a method of its own because of its optional parameters; listing needs
 * only a row reader and deleting only a table.
 */
#include "features/admin/commands.hpp"

namespace orvane_yorn::features::admin {
namespace {

json temporary_password(const Row& row)
{
    return {{"password", arg(row, "pw_clear")},   {"description", arg(row, "desc")},
            {"creatorUid", arg(row, "uid")},      {"creatorName", arg(row, "nickname")},
            {"start", leading_num(row, "start")}, {"end", leading_num(row, "end")},
            {"channelId", num(row, "tcid")}};
}

Task<Reply> create_password(Ctx ctx, json payload)
{
    Result<link::Parameters> wanted =
        parameters(payload, {{"password", filled, "pw"}, {"durationSeconds", id, "duration"}});
    // If reading failed, wanted holds the error and goes to exec as it is.
    if (wanted) {
        const std::int64_t channel = std::max<std::int64_t>(integer(payload, "channelId").value_or(0), 0);
        // Put second, so the parameters go out as pw, desc, duration, tcid, tcpw. begin() + 1 is
        // valid because two pairs have just been read.
        wanted->emplace(wanted->begin() + 1, "desc", text(payload, "description"));
        wanted->emplace_back("tcid", channel);
        wanted->emplace_back("tcpw", text(payload, "channelPassword"));
    }
    return exec(ctx, "servertemppasswordadd", wanted);
}

} // namespace

const Commands temporary_password_commands = {
    {"connection:list-temporary-server-passwords",
     [](Ctx ctx) { return list(ctx, {"servertemppasswordlist"}, temporary_password); }},
    {"connection:create-temporary-server-password", create_password},
    {"connection:delete-temporary-server-password", deletes("servertemppassworddel", {{"password", filled, "pw"}})},
};

} // namespace orvane_yorn::features::admin
