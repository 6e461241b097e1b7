#include "features/admin/commands.hpp"
#include "features/admin/readers.hpp"

namespace orvane_yorn::features::admin {
namespace {

json complaint(const Row& row)
{
    auto name = [&](std::string_view property) { return row.contains(property) ? arg(row, property) : "Unbekannt"; };
    return {{"targetDatabaseId", num(row, "tcldbid")}, {"targetName", name("tname")},
            {"fromDatabaseId", num(row, "fcldbid")},   {"fromName", name("fname")},
            {"message", arg(row, "message")},          {"timestamp", leading_num(row, "timestamp")}};
}

Task<Reply> list_complaints(Ctx ctx, json payload)
{
    link::Command question{"complainlist"};
    if (const std::int64_t target = integer(payload, "targetDatabaseId").value_or(0); target > 0)
        question.parameters = {{"tcldbid", target}};
    return list(ctx, question, complaint);
}

Task<Reply> add_complaint(Ctx ctx, json payload)
{
    return exec(ctx, "complainadd",
                parameters(payload, {{"targetDatabaseId", id, "tcldbid"}, {"message", filled, "message"}}));
}

Task<Reply> delete_complaint(Ctx ctx, json payload)
{
    return remove(ctx, "complaindel",
                  parameters(payload, {{"targetDatabaseId", id, "tcldbid"}, {"fromDatabaseId", id, "fcldbid"}}));
}

Task<Reply> delete_complaints(Ctx ctx, json payload)
{
    return remove(ctx, "complaindelall", parameters(payload, {{"targetDatabaseId", id, "tcldbid"}}));
}

} // namespace

const Commands complaint_commands = {
    {"connection:list-complaints", list_complaints},
    {"connection:add-complaint", add_complaint},
    {"connection:delete-complaint", delete_complaint},
    {"connection:delete-complaints", delete_complaints},
};

} // namespace orvane_yorn::features::admin
