#pragma once
#include "base/json.hpp"
#include "base/row.hpp"
#include "features/permissions/names.hpp"
#include "store/store.hpp"

namespace orvane_yorn::features::permissions {

// What the answer to "permissionlist" says.
struct PermissionList {
    // {"permissions": [{"id", "name", "description"}], "groups": [{"id", "name", "permissions", "children"}]}, the
    // groups being chapters to browse them by.
    json catalog;
    Names names;
};

PermissionList read_permission_list(const Rows& rows);

// The last catalog of any server, to show something until the server's own has come; null when there is none. Its
// numbers may be another server's.
json stored_catalog(const store::Store& store);
void store_catalog(store::Store& store, const json& catalog);

} // namespace orvane_yorn::features::permissions
