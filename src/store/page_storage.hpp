#pragma once
#include "store/store.hpp"

namespace orvane_yorn::store {

// The page keeps contacts, hotkeys and most settings in the web view's local storage, a database that the web view
// deletes without a word when it finds it damaged. To be called before the first window opens.
void set_damaged_page_storage_aside(Store& store);

// Nor does the web view tell when it can't write. This tries in its place, in the data folder, and blocks.
Result<> try_room(const fs::path& folder);

} // namespace orvane_yorn::store
