#include "features/permissions/state.hpp"

#include "features/permissions/catalog.hpp"
#include "session/directory.hpp"

namespace orvane_yorn::features::permissions {

std::map<std::string, std::int64_t> Learnt::own_values() const
{
    std::map<std::string, std::int64_t> values = own_by_name;
    for (const auto& [id, value] : own)
        if (std::string name = names.of(id); !name.empty())
            values[std::move(name)] = value;
    return values;
}

bool is_granted(std::int64_t value)
{
    return value >= 1 || value == -1;
}

bool may(Tab& tab, const std::string& permission)
{
    const auto values = tab.part<TabPermissions>().learnt.own_values();
    const auto found = values.find(permission);
    return found != values.end() && is_granted(found->second);
}

Task<> learn_permissions(TabRef tab)
{
    TabPermissions& state = tab->part<TabPermissions>();
    const Gate::Pass pass = co_await state.asking.enter();
    if (!state.learnt.catalog.is_null() || !tab->connected() || Loop::here().now() < state.learnt.silent_until)
        co_return;

    const link::Command question{
        .name = "permissionlist", .gather = {"notifypermissionlist"}, .is_harmless = session::is_empty_or_shortened};
    const Result<Rows> rows = co_await session::collect(*tab, question);
    if (!rows) {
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

void tell_own_changed(Tab& tab)
{
    if (std::exchange(tab.part<TabPermissions>().has_news, true))
        return;
    Loop::here().first([weak = tab.weak_from_this()] {
        if (const TabRef alive = weak.lock()) {
            alive->part<TabPermissions>().has_news = false;
            alive->emit_own("permissions:on-own-changed", json::object());
        }
    });
}

} // namespace orvane_yorn::features::permissions
