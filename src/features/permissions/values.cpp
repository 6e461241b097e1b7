/*
 * Lists, sets, removes and copies the permission values of groups, channels and clients.
 * list_values asks for the rows, has missing names filled in by with_permission_names, and lets
 * assigned join each permission with its grant. set_value and remove_value both read an Edit from
 * the page and hand it to change, which builds the command from the subject's stem and a verb.
 * copy_values goes its own way, as it needs two groups of one family.
 */
#include "features/permissions/commands.hpp"

#include "base/either.hpp"
#include "base/sort.hpp"
#include "features/permissions/order.hpp"
#include "features/permissions/state.hpp"
#include "link/refusals.hpp"

#include <algorithm>

namespace orvane_yorn::features::permissions {
namespace {

std::string name_of(const Row& row)
{
    return either(row, "permsid", "permname", "name");
}

// Each permission once: its value and its grant come as rows of their own.
json assigned(const Rows& rows, const Names& names)
{
    // A row with i_channel_join_power=75 and one with
    // i_needed_modify_power_i_channel_join_power=50 end in one record with value 75 and granted
    // 50, whichever comes first.
    std::map<std::string, json> records;
    for (const Row& row : rows) {
        const std::string name = name_of(row);
        if (name.empty())
            continue;
        const bool is_grant = Names::is_grant(name);
        // A grant under its cut name finds its permission only if the names are learnt; otherwise
        // it gets a record under the bare rest.
        const std::string permission = is_grant ? names.granted_by(name) : name;
        json& record = records[permission];
        // The defaults stay when only the grant has a row, so "granted" can stand beside a value
        // of 0. Without a grant row there is no "granted" at all.
        if (record.is_null())
            record = {{"name", permission}, {"value", 0}, {"negated", false}, {"skip", false}};
        const std::int64_t value = leading_num(either(row, "permvalue", "value"));
        if (is_grant) {
            record["granted"] = value;
            continue;
        }
        record["value"] = value;
        record["negated"] = flag(row, "permnegated") || flag(row, "negated");
        record["skip"] = flag(row, "permskip") || flag(row, "skip");
    }
    std::vector<json> sorted;
    for (auto& [name, record] : records)
        sorted.push_back(std::move(record));
    // The map had them in the order of their bytes; the page gets them in that of order_of.
    sort_by(sorted, [](const json& record) { return order_of(text(record, "name")); });
    return sorted;
}

struct Edit {
    Subject subject;
    std::string name;
    bool is_grant;
};

// Checks the subject, the name and the mode, in this order, and the first fault is the one told.
// The value isn't read here, since removing needs none.
Result<Edit> edit_of(const json& payload)
{
    const Subject subject = TRY(subject_of(member(payload, "subject")));
    const std::string name = text(payload, "name"), mode = text(payload, "mode");
    if (name.empty())
        return fail("error.missing", {{"detail", "Berechtigungsname fehlt"}});
    if (mode != "value" && mode != "grant")
        return fail("error.invalid", {{"detail", "Ungültiger Berechtigungsmodus"}});
    return Edit{subject, name, mode == "grant"};
}

// stemVERB cid=7 permsid=i_channel_join_power …
Task<Reply> change(Ctx ctx, Edit edit, std::string verb, link::Parameters more, double shown)
{
    CO_TRY(ctx.connected_tab());
    // How the grant is called depends on the server.
    if (edit.is_grant)
        co_await learn_permissions(ctx.tab);
    const Names& names = ctx.tab->part<TabPermissions>().learnt.names;
    link::Parameters pairs = edit.subject.ids;
    pairs.emplace_back("permsid", edit.is_grant ? names.grant_of(edit.name) : edit.name);
    std::ranges::move(more, std::back_inserter(pairs));
    // The subject's ids go first, then permsid, then what the caller adds. An error ends the
    // change here, so nothing is shown that the server has refused.
    CO_TRY(co_await ctx.ask({edit.subject.stem + verb, pairs}));
    if (!edit.is_grant)
        show_group_value(*ctx.tab, edit.subject, edit.name, shown);
    co_return nullptr;
}

Task<Reply> list_values(Ctx ctx, json payload)
{
    const Subject subject = CO_TRY(subject_of(payload));
    const Result<Rows> rows = co_await ctx.ask({.name = subject.stem + "permlist",
                                                .parameters = subject.ids,
                                                .flags = {"permsid"},
                                                .is_harmless = link::is_empty_or_shortened});
    // This has to come before the rows are unwrapped below, which would pass on the server's plain
    // error. Only groups have a text of their own for being gone; the plain error goes along in
    // it.
    if (!rows && subject.family && link::is_unknown_group(rows.error()))
        co_return fail(Error{subject.family == &server_family ? TextKey("error.serverGroupGone")
                                                              : TextKey("error.channelGroupGone"),
                             {{"id", subject.group_id()}, {"error", rows.error()}}});
    const Rows named = co_await with_permission_names(ctx.tab, CO_TRY(rows));
    co_return assigned(named, ctx.tab->part<TabPermissions>().learnt.names);
}

Task<Reply> set_value(Ctx ctx, json payload)
{
    const Edit edit = CO_TRY(edit_of(payload));
    const std::optional<double> value = number(payload, "value");
    if (!value)
        co_return fail("error.invalid", {{"detail", "Ungültiger Berechtigungswert"}});
    // A grant has neither flag, so both are sent as false whatever the page says.
    auto flag = [&](std::string_view name) { return !edit.is_grant && boolean(payload, name); };
    // The signed type brings negative values back: 4294967295 from the page is sent as -1, just
    // like -1 itself.
    co_return co_await change(ctx, edit, "addperm",
                              {{"permvalue", std::int32_t(low_32_bits(*value))},
                               {"permnegated", flag("negated")},
                               {"permskip", flag("skip")}},
                              *value);
}

Task<Reply> remove_value(Ctx ctx, json payload)
{
    const Edit edit = CO_TRY(edit_of(payload));
    co_return co_await change(ctx, edit, "delperm", {}, 0);
}

// Copying onto a group that there is gives it the other one's permissions.
Task<Reply> copy_values(Ctx ctx, json payload)
{
    const Family* family = CO_TRY(family_of(payload));
    const std::int64_t source = CO_TRY(positive(payload, "sourceGroupId"));
    const std::int64_t target = CO_TRY(positive(payload, "targetGroupId"));
    if (source == target)
        co_return fail("error.sameGroup");
    // Both groups are checked before the copy, because it overwrites the target. The source is
    // checked only if the page sent what it had seen of it, which is put under "seen" for that.
    CO_TRY(ctx.connected_tab());
    CO_TRY(co_await is_still_group(ctx.tab, payload, family, target));
    if (payload.contains("sourceSeen")) {
        const json seen = {{"seen", payload["sourceSeen"]}};
        CO_TRY(co_await is_still_group(ctx.tab, seen, family, source));
    }
    const std::string& id = family->id;
    // For server groups 6 and 9 this makes servergroupcopy ssgid=6 tsgid=9.
    co_return co_await exec(ctx, {family->stem + "copy", {{"s" + id, source}, {"t" + id, target}}});
}

} // namespace

Task<Rows> with_permission_names(TabRef tab, Rows rows)
{
    auto lacks_name = [](const Row& row) { return name_of(row).empty() && row.contains("permid"); };
    // When no row lacks a name, the rows go back as they came and the list of permissions isn't
    // asked for.
    if (std::ranges::none_of(rows, lacks_name))
        co_return rows;
    co_await learn_permissions(tab);
    const Names& names = tab->part<TabPermissions>().learnt.names;
    // A number that is still unknown gets an empty name, and assigned leaves such rows out.
    for (Row& row : rows)
        if (lacks_name(row))
            row["permsid"] = names.of(num(row, "permid"));
    co_return rows;
}

const Commands value_commands = {
    {"permissions:list-values", list_values},
    {"permissions:set-value", set_value},
    {"permissions:remove-value", remove_value},
    {"permissions:copy-values", copy_values},
};

} // namespace orvane_yorn::features::permissions
