#pragma once
#include "store/store.hpp"

namespace orvane_yorn::store {

// The page keeps contacts, hotkeys and most settings in the web view's local storage, a database that the web view
// deletes without a word when it finds it damaged, and can't even read on a full disk. This sets a damaged one aside
// and makes room for reading. To be called before the first window opens.
void prepare_page_storage(Store& store);

// Nor does the web view tell when it can't write. This tries in its place, in the data folder, and blocks.
Result<> try_room(const fs::path& folder);

} // namespace orvane_yorn::store
