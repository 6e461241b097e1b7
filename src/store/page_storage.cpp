#include "store/page_storage.hpp"

#include <sqlite3.h>

namespace orvane_yorn::store {
namespace {

const std::string database_name = "webview/localstorage/app_localhost_0.localstorage";

// One that is missing, locked or on a full disk is not damaged.
bool is_damaged(const fs::path& path)
{
    auto stop_at_finding = [](void*, int, char** finding, char**) { return int(std::string_view(finding[0]) != "ok"); };
    sqlite3* database = nullptr;
    int outcome = sqlite3_open_v2(path.c_str(), &database, SQLITE_OPEN_READONLY, nullptr);
    if (outcome == SQLITE_OK)
        outcome = sqlite3_exec(database, "PRAGMA quick_check(1)", stop_at_finding, nullptr, nullptr);
    sqlite3_close(database);
    return outcome == SQLITE_ABORT || outcome == SQLITE_CORRUPT || outcome == SQLITE_NOTADB;
}

} // namespace

void set_damaged_page_storage_aside(Store& store)
{
    const fs::path path = store.folder() / database_name;
    if (!is_damaged(path))
        return;
    store.set_aside(database_name);
    // The newest changes stand in a journal beside it.
    const std::string journal = path.string() + "-wal";
    std::error_code ignored;
    fs::rename(journal, free_name_for_copy(journal), ignored);
}

Result<> try_room(const fs::path& folder)
{
    // About what one change adds to the database's journal.
    const std::string filling(16 << 10, ' ');
    const fs::path path = folder / "webview/room";
    Result<> written = write_atomic(path, filling);
    std::error_code ignored;
    fs::remove(path, ignored);
    return written;
}

} // namespace orvane_yorn::store
