#pragma once
#include "store/store.hpp"

namespace orvane_yorn::store {

// The page keeps contacts, hotkeys and most settings in the web view's local storage, a database that the web view
// deletes without a word when it finds it damaged, and can't even read on a full disk. This sets a damaged one aside
// and makes room for reading. To be called before the first window opens.
void prepare_page_storage(Store& store);

// Where the web view keeps its data: in the data folder, or for this run in a copy when nothing can be written there.
// It can't read what it can't write.
fs::path page_storage(const fs::path& folder);

// Nor does the web view tell when it can't write. This tries in its place, in the data folder, and blocks.
Result<> try_room(const fs::path& folder);

} // namespace orvane_yorn::store
