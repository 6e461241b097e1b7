/*
 * Learns a server's permissions and their numbers on demand, and answers from them what the user
 * may do. learn_permissions fetches the whole list, look_up the numbers of single permissions;
 * each has a gate, so that callers come in one after the other and find what the one before has
 * learnt. own_value then joins such a number with the values that the server has told. It asks
 * nothing itself, so look_up has to run before it where the number may be unknown.
 */
#include "features/permissions/state.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "features/permissions/catalog.hpp"
#include "link/refusals.hpp"
#include "session/directory.hpp"

namespace orvane_yorn::features::permissions {

// Values told by name come first, and those told by number replace them where both lead to the
// same name. Numbers without a name are left out.
std::map<std::string, std::int64_t> Learnt::own_values() const
{
    std::map<std::string, std::int64_t> values = own_by_name;
    for (const auto& [id, value] : own)
        if (std::string name = names.of(id); !name.empty())
            values[std::move(name)] = value;
    return values;
}

// A value that isn't known counts as 0 and so as refused.
bool may(Tab& tab, const std::string& permission)
{
    const std::int64_t value = own_value(tab, permission).value_or(0);
    return value >= 1 || value == -1;
}

Task<> learn_permissions(TabRef tab)
{
    TabPermissions& state = tab->part<TabPermissions>();
    const Gate::Pass pass = co_await state.asking.enter();
    // Checked only behind the gate: who waited there finds the catalog, or the pause after a
    // refusal, and doesn't ask a second time.
    if (!state.learnt.catalog.is_null() || !tab->connected() || Loop::here().now() < state.learnt.silent_until)
        co_return;

    const link::Command question{.name = "permissionlist",
                                 .gather = {"notifypermissionlist"},
                                 .is_harmless = link::is_empty_or_shortened,
                                 .is_by_itself = true};
    const Result<Rows> rows = co_await tab->ask(question);
    if (!rows) {
        // For the next 60 seconds callers return at once, and get_catalog passes on the refusal
        // kept here.
        state.learnt.silent_until = Loop::here().now() + 60s;
        state.learnt.refusal = rows.error();
        co_return;
    }
    PermissionList list = read_permission_list(*rows);
    state.learnt.catalog = std::move(list.catalog);
    state.learnt.names = std::move(list.names);
    store_catalog(tab->directory.store, state.learnt.catalog);
    tell_own_changed(*tab);
}

std::optional<std::int64_t> own_value(Tab& tab, const std::string& permission)
{
    const Learnt& learnt = tab.part<TabPermissions>().learnt;
    const auto asked_for = learnt.numbers.find(permission);
    // Numbers from look_up go before those from the list. With neither, the search goes on with 0,
    // which finds nothing, and then by name.
    const auto number = asked_for == learnt.numbers.end() ? learnt.names.number_of(permission) : asked_for->second;
    if (const auto found = learnt.own.find(number.value_or(0)); found != learnt.own.end())
        return found->second;
    const auto named = learnt.own_by_name.find(permission);
    return named == learnt.own_by_name.end() ? std::nullopt : std::optional(named->second);
}

Task<> look_up(TabRef tab, std::vector<std::string> permissions)
{
    TabPermissions& state = tab->part<TabPermissions>();
    const Gate::Pass pass = co_await state.asking_for_numbers.enter();
    // The order matters: a permission with a known name isn't marked as asked about. For the
    // others the insertion fails if they were asked about before, even in vain, or stand twice in
    // the list, and they are dropped.
    std::erase_if(permissions, [&](const std::string& permission) {
        return state.learnt.names.number_of(permission) || !state.learnt.asked_about.insert(permission).second;
    });
    if (permissions.empty())
        co_return;

    link::Parameters all;
    for (const std::string& permission : permissions) {
        // Two names become permsid=a | permsid=b, one question with two parts.
        if (!all.empty())
            all.emplace_back("|", "");
        all.emplace_back("permsid", permission);
    }
    auto take = [&](const Rows& rows, const std::string& unnamed) {
        for (const Row& row : rows) {
            // The answer about a single permission may come without its name; it then belongs to
            // the one that was asked about.
            const std::string& permission = row.contains("permsid") ? arg(row, "permsid") : unnamed;
            const auto number = parse_integer(trim(arg(row, "permid")));
            if (number && *number > 0 && state.learnt.asked_about.contains(permission))
                state.learnt.numbers.try_emplace(permission, *number);
        }
    };
    auto ask = [tab](link::Parameters names) {
        return tab->ask({.name = "permidgetbyname", .parameters = std::move(names), .is_by_itself = true});
    };
    // A failed question counts as one without rows, which leads to the single questions below.
    const Rows rows = (co_await ask(all)).value_or(Rows());
    take(rows, permissions.front());
    // One that the server doesn't know spoils the answer for the others.
    if (rows.empty() && permissions.size() > 1)
        for (const std::string& permission : permissions)
            take((co_await ask({{"permsid", permission}})).value_or(Rows()), permission);
    // Who may not ask for single ones may still see the list.
    if (!std::ranges::all_of(permissions, [&](const auto& one) { return state.learnt.numbers.contains(one); }))
        co_await learn_permissions(tab);
}

void tell_own_changed(Tab& tab)
{
    // The first call queues the event and later ones return here until it has run, so ten rows in
    // a row make one event.
    if (std::exchange(tab.part<TabPermissions>().has_news, true))
        return;
    // The weak pointer doesn't keep a closed tab alive. The flag is cleared before the event goes
    // out, so that a change from then on queues a new one.
    Loop::here().first([weak = tab.weak_from_this()] {
        if (const TabRef alive = weak.lock()) {
            alive->part<TabPermissions>().has_news = false;
            alive->emit_own("permissions:on-own-changed", json::object());
        }
    });
}

} // namespace orvane_yorn::features::permissions
