/*
 * Carries out the page's commands on groups and keeps the tab's tables of them in step with the
 * server. A command that changes something asks the server, fetches the family's whole list again
 * and only then tells the page. Rows about groups come in through note_group, which compares them
 * with the names and sort ids last learnt and starts follow_groups to find out the rest. Both ways
 * share one Following per family, whose has_news keeps a change of one's own from being told
 * twice. Lists for the page, and the search for a new group, go through visible_groups and so
 * depend on the user's permissions, which have to be learnt first.
 */
#include "features/permissions/commands.hpp"

#include "base/sort.hpp"
#include "features/permissions/order.hpp"
#include "features/permissions/state.hpp"
#include "link/refusals.hpp"

#include <algorithm>

namespace orvane_yorn::features::permissions {
namespace {

constexpr std::int64_t template_group = 0, usual_group = 1, query_group = 2;

// A row in typed members, to filter and sort by; `record` is what the page gets of it.
struct Group {
    std::int64_t id = 0;
    std::string name;
    std::int64_t type = usual_group;
    std::int64_t sort_id = 0;
    json record;
};

// Nothing when the row names no group.
std::optional<Group> group_of(const Family& family, const Row& row)
{
    // family.id is the name of the member that holds the group's number, not a number itself.
    Group group{.id = num(row, family.id),
                .name = arg(row, "name"),
                .type = leading_num(row, "type", usual_group),
                .sort_id = leading_num(row, "sortid")};
    if (group.id <= 0 || group.name.empty())
        return {};
    // The icon's number may be written as a signed one; the cast keeps its 32 bits, so -1 becomes
    // 4294967295.
    group.record = {{"id", group.id},
                    {"name", group.name},
                    {"type", group.type},
                    {"iconId", std::uint32_t(leading_num(row, "iconid"))},
                    {"sortId", group.sort_id},
                    {"nameMode", leading_num(row, "namemode")},
                    {"savedb", flag(row, "savedb")}};
    return group;
}

// In their order, without those that the user can't manage anyway.
std::vector<Group> visible_groups(Tab& tab, const Family& family)
{
    const bool with_templates = may(tab, "b_serverinstance_modify_templates");
    const bool with_query = may(tab, "b_serverinstance_modify_querygroup");
    std::vector<Group> groups;
    for (const Row& row : tab.*family.groups)
        if (std::optional<Group> group = group_of(family, row))
            if ((group->type != template_group || with_templates) && (group->type != query_group || with_query))
                groups.push_back(std::move(*group));
    // The sort id decides first, then the name. The group's number comes last, so that two groups
    // of the same name keep a fixed order.
    sort_by(groups, [](const Group& group) { return std::tuple(group.sort_id, order_of(group.name), group.id); });
    return groups;
}

// The tab's groups become those that the server has now; if it doesn't tell, they stay.
Task<> fetch_groups(TabRef tab, const Family* family)
{
    const link::Command question{.name = family->stem + "list",
                                 .gather = {"notify" + family->stem + "list"},
                                 .is_harmless = link::is_empty_or_shortened};
    const Result<Rows> rows = co_await tab->ask(question);
    // Looked at before anything is cleared, since an answer without a single group would otherwise
    // empty the table.
    if (!rows || std::ranges::none_of(*rows, [&](const Row& row) { return group_of(*family, row).has_value(); }))
        co_return;
    tree::Table& groups = (*tab).*family->groups;
    groups.clear();
    auto& known = tab->part<TabPermissions>().learnt.groups;
    // The map holds the groups of other families too, so only this family's entries go.
    std::erase_if(known, [&](const auto& entry) { return entry.first.first == family->id; });
    for (const Row& row : *rows)
        if (const std::optional<Group> group = group_of(*family, row)) {
            // Table and learnt values are renewed together. A later row that says the same then
            // shows no difference in note_group.
            groups.put(row);
            known[{family->id, group->id}] = {group->sort_id, group->name};
        }
    tab->snapshot();
}

// Without a group's number, the page is told only that something in the family has changed.
void tell_changed(Tab& tab, const Family& family, std::string_view reason, std::int64_t group_id = 0)
{
    json change = {{"target", family.word}, {"reason", reason}};
    if (group_id > 0)
        change["groupId"] = group_id;
    tab.emit_own("permissions:on-groups-changed", std::move(change));
}

// follow_groups compares this text from before and after a fetch, which also shows that a group is
// gone. Sort ids are left out, since note_group tells of those itself.
std::string names_of(const Tab& tab, const Family& family)
{
    std::string names;
    for (const Row& row : tab.*family.groups)
        names += arg(row, family.id) + " " + arg(row, "name") + "\n";
    return names;
}

// The server tells all when somebody has changed groups. It names those that there are, not those that are gone.
Task<> follow_groups(TabRef tab, const Family* family)
{
    Following& following = tab->part<TabPermissions>().following[family->id];
    // One run for each family at a time. A row that comes meanwhile has already set has_news in
    // note_group, where the run under way finds it.
    if (std::exchange(following.under_way, true))
        co_return;
    // The pause falls back to the shortest only when the last run ended at least 5 seconds ago.
    if (Loop::here().now() >= following.late_until)
        following.pause = Following::shortest_pause;
    co_await sleep(following.pause); // more lines may follow
    const std::string before = names_of(*tab, *family);
    co_await fetch_groups(tab, family);
    // Some rows of the answer may come after its end and look like news. Those must not lead to questions without end.
    following.pause = std::min<Loop::Time>(following.pause * 2, 60s);
    // The exchange stands first so that the flag is cleared in either case. With news the pause
    // starts over; without, the doubling above remains, up to 60 seconds.
    if (std::exchange(following.has_news, false) || names_of(*tab, *family) != before) {
        following.pause = Following::shortest_pause;
        tell_changed(*tab, *family, "update");
    }
    // Rows that come within this time are met with the longer pause.
    following.late_until = Loop::here().now() + 5s;
    following.under_way = false;
}

// The server tells of it too, which is then no news.
void tell_own_change(Tab& tab, const Family& family, std::string_view reason, std::int64_t group_id)
{
    // A follow_groups that is waiting, or that the server's echo starts, then finds no flag. It
    // finds no changed names either if the table already has the change, which is why the callers
    // fetch first.
    tab.part<TabPermissions>().following[family.id].has_news = false;
    tell_changed(tab, family, reason, group_id);
}

// An id of 0 means a new group that takes its permissions from no other. Callers of change_group
// fill in the family and the id by position, so the order of the members matters.
struct Wanted {
    const Family* family = nullptr;
    std::int64_t id = 0; // of the group that is meant; for a new one, of the group whose permissions it gets
    std::string name;
    std::int64_t type = usual_group;
};

// Adds an empty group, or copies one when there is an id to copy from.
link::Command command_for(const Wanted& wanted)
{
    const link::Parameters what = {{"name", wanted.name}, {"type", wanted.type}};
    if (wanted.id <= 0)
        return {wanted.family->stem + "add", what};
    // 0 as the target makes a new one.
    const std::string& id = wanted.family->id;
    return {wanted.family->stem + "copy", {{"s" + id, wanted.id}, {"t" + id, "0"}, what[0], what[1]}};
}

// The one that the answer names; else the newest of that name and type, since a template may have the same name.
const Group* find_new(const std::vector<Group>& groups, const Wanted& wanted, const Rows& answer)
{
    // The result points into `groups`, which must outlive it.
    const std::int64_t named = answer.empty() ? 0 : num(answer.front(), wanted.family->id);
    const Group* found = nullptr;
    // Without a number in the answer, the highest one counts as the newest: of 7 and 12 with the
    // wanted name and type, it is 12, in whatever order they stand.
    for (const Group& group : groups)
        if (named > 0 ? group.id == named
                      : group.name == wanted.name && group.type == wanted.type && (!found || group.id > found->id))
            found = &group;
    return found;
}

// The common end of create_group and copy_group, which differ only in the reason told and the
// error text.
Task<Reply> make_group(Ctx ctx, Wanted wanted, std::string_view reason, TextKey not_found)
{
    CO_TRY(ctx.connected_tab());
    const Rows answer = CO_TRY(co_await ctx.ask(command_for(wanted)));
    // Comes before visible_groups, which would otherwise judge by permissions not yet known and
    // might leave out the new group.
    co_await learn_permissions(ctx.tab);
    co_await fetch_groups(ctx.tab, wanted.family);
    const std::vector<Group> groups = visible_groups(*ctx.tab, *wanted.family);
    const Group* made = find_new(groups, wanted, answer);
    // The server has accepted the command by now. The group can still be missing because the list
    // didn't come or because the user may not manage its type.
    if (!made)
        co_return fail(not_found);
    tell_own_change(*ctx.tab, *wanted.family, reason, made->id);
    co_return made->record;
}

// The common path of renaming and deleting: `verb` completes the command's name, and `more` holds
// the parameters besides the group's number. A refusal returns before the fetch, so the page hears
// only of changes that the server accepted.
Task<Reply> change_group(Ctx ctx, json payload, Wanted group, std::string verb, link::Parameters more,
                         std::string_view reason)
{
    CO_TRY(ctx.connected_tab());
    CO_TRY(co_await is_still_group(ctx.tab, payload, group.family, group.id));
    more.emplace(more.begin(), group.family->id, group.id);
    CO_TRY(co_await ctx.ask({group.family->stem + verb, more}));
    co_await fetch_groups(ctx.tab, group.family);
    tell_own_change(*ctx.tab, *group.family, reason, group.id);
    co_return nullptr;
}

Task<Reply> list_groups(Ctx ctx, json payload)
{
    const Family* family = CO_TRY(family_of(payload));
    if (!ctx.tab)
        co_return not_connected();
    // Which of them the user may manage depends on permissions that come by number.
    co_await learn_permissions(ctx.tab);
    // Otherwise the tab's own table is enough and the server isn't asked. If the fetch brings
    // nothing, the page gets what the tab has.
    if (boolean(payload, "live") || ((*ctx.tab).*family->groups).empty())
        co_await fetch_groups(ctx.tab, family);
    co_return list_of(visible_groups(*ctx.tab, *family), &Group::record);
}

Task<Reply> create_group(Ctx ctx, json payload)
{
    // Without a template the id is 0, and command_for makes a plain "add" of it.
    Wanted group{.family = CO_TRY(family_of(payload)), .id = integer(payload, "templateGroupId").value_or(0)};
    group.name = CO_TRY(group_name(payload));
    group.type = CO_TRY(group_type(payload));
    CO_TRY(ctx.connected_tab());
    // An id of 0 passes, since group_of lets no group with that number into the list.
    CO_TRY(co_await is_still_group(ctx.tab, payload, group.family, group.id));
    co_return co_await make_group(ctx, group, "create", "error.groupNotLoadedAfterCreate");
}

Task<Reply> copy_group(Ctx ctx, json payload)
{
    Wanted group{.family = CO_TRY(family_of(payload))};
    // Required here, unlike the template in create_group, so command_for turns this into a copy.
    group.id = CO_TRY(positive(payload, "sourceGroupId"));
    group.name = CO_TRY(group_name(payload));
    group.type = CO_TRY(group_type(payload));
    co_return co_await make_group(ctx, group, "copy", "error.groupNotLoadedAfterCopy");
}

Task<Reply> rename_group(Ctx ctx, json payload)
{
    const Family* family = CO_TRY(family_of(payload));
    const std::int64_t id = CO_TRY(positive(payload, "groupId"));
    const std::string name = CO_TRY(group_name(payload));
    co_return co_await change_group(ctx, payload, {family, id}, "rename", {{"name", name}}, "rename");
}

Task<Reply> delete_group(Ctx ctx, json payload)
{
    const Family* family = CO_TRY(family_of(payload));
    const std::int64_t id = CO_TRY(positive(payload, "groupId"));
    // Also when it has members.
    co_return co_await change_group(ctx, payload, {family, id}, "del", {{"force", "1"}}, "delete");
}

} // namespace

Task<Result<>> is_still_group(TabRef tab, json payload, const Family* family, std::int64_t id)
{
    // The payload says what the user saw, so it has to be compared with the server's present
    // names, not with a table that may be behind.
    if (payload.contains("seen"))
        co_await fetch_groups(tab, family);
    // A number that isn't among the visible groups passes here, and the server's answer to the
    // command decides.
    for (const Group& now : visible_groups(*tab, *family))
        if (now.id == id)
            CO_TRY(is_still(payload, now.name));
    co_return {};
}

void note_group(Tab& tab, const Family& family, const Row& row)
{
    // What the row lacks, the tab knows.
    const std::optional<Group> group = group_of(family, (tab.*family.groups)[num(row, family.id)]);
    if (!group)
        return;
    TabPermissions& state = tab.part<TabPermissions>();
    // A group not known before enters with its present sort id but no name. So it isn't told as a
    // reordering, yet its name differs from the empty one and counts as news.
    const Learnt::Group now{group->sort_id, group->name}, unnamed{group->sort_id};
    const auto known = state.learnt.groups.try_emplace({family.id, group->id}, unnamed).first;
    const Learnt::Group before = std::exchange(known->second, now);
    // What comes before the connection stands is only learnt, not told.
    if (!tab.connected())
        return;
    // A new sort id is told at once with the group's number; names wait for follow_groups.
    if (before.sort_id != group->sort_id)
        tell_changed(tab, family, "update", group->id);
    // While the list is awaited, rows may be part of its answer, and following them would ask for
    // the same list again.
    if (tab.awaits(family.stem + "list"))
        return;
    // Added to the flag, so that a row without news doesn't wipe out that of an earlier one.
    state.following[family.id].has_news |= before.name != group->name;
    // Started even without a new name, because a deleted group shows only in a fresh list. If a
    // run is under way, this one ends at once.
    tab.tasks.spawn(follow_groups(tab.shared_from_this(), &family));
}

void show_group_value(Tab& tab, const Subject& subject, std::string_view permission, double value)
{
    // From the permission's name to the member of the group's row that shows its value; others
    // change nothing in the tree.
    static const std::map<std::string_view, std::string_view> shown = {
        {"i_icon_id", "iconid"}, {"i_group_sort_id", "sortid"}, {"i_group_show_name_in_tree", "namemode"}};
    const auto property = shown.find(permission);
    if (!subject.family || property == shown.end())
        return;
    Row* row = (tab.*subject.family->groups).find(subject.group_id());
    if (!row)
        return;
    const std::string name(property->second);
    std::int64_t next = saturate(value), now = leading_num(*row, name);
    if (name == "iconid") {
        // Both sides are compared as unsigned 32 bits, so a row's -1 equals 4294967295.
        next = low_32_bits(value);
        now = std::uint32_t(now);
    } else if (name == "namemode") {
        // Kept from 0 to 2: a value of 5 is shown as 2.
        next = std::clamp<std::int64_t>(next, 0, 2);
    }
    // Without a difference there is nothing to write, and the page is spared a snapshot.
    if (next == now)
        return;
    (*row)[name] = std::to_string(next);
    // The server's echo is then no reordering by somebody else.
    if (name == "sortid")
        tab.part<TabPermissions>().learnt.groups[{subject.family->id, subject.group_id()}].sort_id = next;
    tab.snapshot();
}

const Commands group_commands = {
    {"permissions:list-groups", list_groups},   {"permissions:create-group", create_group},
    {"permissions:copy-group", copy_group},     {"permissions:rename-group", rename_group},
    {"permissions:delete-group", delete_group},
};

} // namespace orvane_yorn::features::permissions
