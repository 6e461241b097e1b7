/*
 * Turns a server's complaints into json for the page. Only listing has code of its own; adding and
 * deleting are tables of payload member, reader and server parameter, which sends and deletes work
 * from.
 */
#include "features/admin/commands.hpp"

namespace orvane_yorn::features::admin {
namespace {

json complaint(const Row& row)
{
    // Unbekannt is used only for a property the row lacks; one that is present but empty stays
    // empty.
    auto name = [&](std::string_view property) { return row.contains(property) ? arg(row, property) : "Unbekannt"; };
    return {{"targetDatabaseId", num(row, "tcldbid")}, {"targetName", name("tname")},
            {"fromDatabaseId", num(row, "fcldbid")},   {"fromName", name("fname")},
            {"message", arg(row, "message")},          {"timestamp", leading_num(row, "timestamp")}};
}

Task<Reply> list_complaints(Ctx ctx, json payload)
{
    link::Command question{"complainlist"};
    // Missing, 0 or negative leaves the parameter out, so the question isn't limited to one
    // target; 12 asks with tcldbid=12.
    if (const std::int64_t target = integer(payload, "targetDatabaseId").value_or(0); target > 0)
        question.parameters = {{"tcldbid", target}};
    return list(ctx, question, complaint);
}

} // namespace

const Commands complaint_commands = {
    {"connection:list-complaints", list_complaints},
    {"connection:add-complaint",
     sends("complainadd", {{"targetDatabaseId", id, "tcldbid"}, {"message", filled, "message"}})},
    {"connection:delete-complaint",
     deletes("complaindel", {{"targetDatabaseId", id, "tcldbid"}, {"fromDatabaseId", id, "fcldbid"}})},
    {"connection:delete-complaints", deletes("complaindelall", {{"targetDatabaseId", id, "tcldbid"}})},
};

} // namespace orvane_yorn::features::admin
