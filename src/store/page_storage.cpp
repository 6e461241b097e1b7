#include "store/page_storage.hpp"

#include <glib.h>
#include <sqlite3.h>
#include <unistd.h>

namespace orvane_yorn::store {
namespace {

const std::string database_name = "webview/localstorage/app_localhost_0.localstorage";

// What the database's reader needs to write is taken from here when the disk is full.
const std::string reserve_name = "webview/reserve";
constexpr std::size_t reserve_size = 1 << 20, ample_room = 64 << 20;

enum class Finding { Usable, Damaged, NoRoom };

// One that is missing or locked is as it should be.
Finding look_at(const fs::path& path)
{
    auto stop_at_finding = [](void*, int, char** finding, char**) { return int(std::string_view(finding[0]) != "ok"); };
    sqlite3* database = nullptr;
    int outcome = sqlite3_open_v2(path.c_str(), &database, SQLITE_OPEN_READONLY, nullptr);
    if (outcome == SQLITE_OK)
        outcome = sqlite3_exec(database, "PRAGMA quick_check(1)", stop_at_finding, nullptr, nullptr);
    sqlite3_close(database);
    if (outcome == SQLITE_ABORT || outcome == SQLITE_CORRUPT || outcome == SQLITE_NOTADB)
        return Finding::Damaged;
    return outcome == SQLITE_IOERR || outcome == SQLITE_FULL ? Finding::NoRoom : Finding::Usable;
}

void keep_reserve(const fs::path& folder)
{
    const fs::path reserve = folder / reserve_name;
    std::error_code problem, ignored;
    const fs::space_info space = fs::space(folder, problem);
    if (problem || space.available < ample_room || store::exists(reserve))
        return;
    if (!write_at(reserve, 0, std::string(reserve_size, ' ')))
        fs::remove(reserve, ignored);
}

} // namespace

void prepare_page_storage(Store& store)
{
    const fs::path path = store.folder() / database_name;
    const Finding finding = look_at(path);
    std::error_code ignored;
    if (finding == Finding::NoRoom)
        fs::remove(store.folder() / reserve_name, ignored);
    else
        keep_reserve(store.folder());
    if (finding != Finding::Damaged)
        return;
    store.set_aside(database_name);
    // The newest changes stand in a journal beside it.
    const std::string journal = path.string() + "-wal";
    fs::rename(journal, free_name_for_copy(journal), ignored);
}

fs::path page_storage(const fs::path& folder)
{
    const fs::path usual = folder / "webview", stored = usual / "localstorage";
    if (access(stored.c_str(), W_OK) == 0 || (errno != EROFS && errno != EACCES))
        return usual;
    const fs::path copy = fs::path(g_get_user_runtime_dir()) / "orvane-yorn-webview";
    std::error_code problem;
    fs::remove_all(copy, problem);
    fs::create_directories(copy, problem);
    fs::permissions(copy, fs::perms::owner_all, problem);
    fs::copy(stored, copy / "localstorage", fs::copy_options::recursive, problem);
    return problem ? usual : copy;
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
