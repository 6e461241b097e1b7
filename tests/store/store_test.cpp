/*
 * Tests the store on a real folder and with real write errors. Each Documents test gets a new
 * temporary folder and a Store upon it; a change returns a Later, which the loop runs until its
 * outcome is known, and then the files in the folder are compared as bytes. FullDisk makes writes
 * fail by limiting the size of files. Memory and disk are checked separately, because a change
 * counts in memory before it is written.
 */
#include "store/page_storage.hpp"
#include "support/files.hpp"
#include "support/full_disk.hpp"
#include "support/loop.hpp"

#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/inotify.h>
#include <sys/wait.h>

namespace orvane_yorn::tests {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

struct Documents : testing::Test {
    // Of the document and of all that lies beside it.
    std::vector<std::string> file_contents() const
    {
        std::vector<std::string> found;
        // Leftover temporary files and copies are found as well, so a comparison with one element
        // also proves that nothing else was left. The order is the folder's own, hence
        // UnorderedElementsAre where two are expected.
        for (const auto& entry : fs::directory_iterator(folder.path))
            if (entry.is_regular_file())
                found.push_back(contents(entry));
        return found;
    }

    // A missing "n" counts as 0, so "n" ends as the number of changes that took hold.
    Later<Result<>> count_up()
    {
        return documents.update("settings.json", [](json& document) { document["n"] = document.value("n", 0) + 1; });
    }

    // Members end in reverse order: the store goes first, while its folder and the loop are still
    // there.
    TestLoop loop;
    TempFolder folder;
    const fs::path file = folder.path / "settings.json";
    store::Store documents{folder.path};
};

TEST_F(Documents, ChangesBuildOnEachOtherBeforeTheDiskHasThem)
{
    // Nobody waits for these four, yet the fifth must build on them: 4 + 1 = 5.
    for (int i = 0; i < 4; ++i)
        count_up();
    EXPECT_TRUE(loop.wait(count_up()));
    EXPECT_THAT(file_contents(), ElementsAre("{\n  \"n\": 5\n}"));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
}

TEST_F(Documents, TheLongestNameCanBeWritten)
{
    // 251 + 4 = 255 bytes is the longest file name Linux allows, so a temporary name made by
    // adding to this one would be too long.
    EXPECT_TRUE(store::write_atomic(folder.path / (std::string(251, 'n') + ".wav"), "sound"));
    EXPECT_THAT(file_contents(), ElementsAre("sound"));
}

TEST_F(Documents, AFullDiskTakesTheChangeBack)
{
    put_file(file, R"({"n":1})");
    // The comma keeps the FullDisk alive until the end of the statement: the limit covers the wait
    // and is lifted before the checks. The new text has 12 bytes, which is more than 4.
    const Result<> outcome = (FullDisk(4), loop.wait(count_up()));
    EXPECT_FALSE(outcome);
    // Memory must go back to 1 as well, or the next change would build on one that was reported as
    // failed.
    EXPECT_EQ(documents.read("settings.json"), json({{"n", 1}}));
    EXPECT_THAT(file_contents(), ElementsAre(R"({"n":1})"));
}

TEST_F(Documents, AFolderThatIsTakenAwayIsNeitherEmptyNorMadeAnew)
{
    put_file(file, R"({"n":1})");
    const fs::path away = folder.path.string() + "-away";
    fs::rename(folder.path, away);
    fs::create_directory(folder.path); // as below a file system that was there
    // The empty folder has the right path but is not the one the store was opened on. Writing here
    // would split the documents over two places.
    std::vector<std::string> refused;
    documents.listen({.on_not_written = [&](const std::string& name, auto&) { refused.push_back(name); }});
    EXPECT_FALSE(documents.read_text("identities.json"));
    EXPECT_FALSE(loop.wait(count_up()));
    EXPECT_FALSE(loop.wait(documents.write("bookmarks.json", json::array())));
    EXPECT_THAT(refused, ElementsAre("settings.json", "bookmarks.json"));
    EXPECT_THAT(file_contents(), ElementsAre());

    fs::remove(folder.path);
    fs::rename(away, folder.path);
    // 1 + 1 = 2: the refused change has left no trace, and the store works again without being
    // made anew.
    EXPECT_TRUE(loop.wait(count_up()));
    EXPECT_THAT(file_contents(), ElementsAre("{\n  \"n\": 2\n}"));
}

TEST_F(Documents, ADamagedOneIsReplacedOnlyOnceItsCopyIsMade)
{
    // 510 bytes. Under a limit of 200 the copy does not fit but a new document of 12 bytes would,
    // so the failure shows that the copy comes first.
    const std::string damaged = "{\"hwid\": \"" + std::string(500, 'x');
    put_file(file, damaged);
    const Result<> outcome = (FullDisk(200), loop.wait(count_up()));
    EXPECT_FALSE(outcome);
    EXPECT_THAT(file_contents(), ElementsAre(damaged));

    const json settings = documents.ensure_settings();
    loop.wait(documents.written());
    EXPECT_THAT(file_contents(), UnorderedElementsAre(damaged, to_pretty_text(settings)));
    // A second store has just the disk to go by, so equal settings show that they were saved.
    EXPECT_EQ(store::Store(folder.path).ensure_settings(), settings);
}

TEST_F(Documents, OfManyChangesInARowOnlyTheLastIsWritten)
{
    const int watch = inotify_init1(IN_NONBLOCK);
    // An atomic write ends with a rename into place, and each rename gives one event here.
    inotify_add_watch(watch, folder.path.c_str(), IN_MOVED_TO);
    documents.write_text("large.txt", std::string(40 << 20, 'x')); // keeps the disk busy meanwhile
    for (int i = 0; i < 19; ++i)
        count_up();
    EXPECT_TRUE(loop.wait(count_up()));
    EXPECT_EQ(contents(file), "{\n  \"n\": 20\n}");
    std::string events(4096, 0);
    // Without any event read() gives -1, which becomes an empty text and not a huge size.
    events.resize(std::max<ssize_t>(read(watch, events.data(), events.size()), 0));
    close(watch);
    // Names are padded with zeros to a multiple of 16: "large.txt" and "settings.json" with their
    // end take 10 and 14 bytes, so 16 each. Twenty changes thus made one rename.
    EXPECT_EQ(events.size(), 2 * (sizeof(inotify_event) + 16)); // one for each document
}

TEST_F(Documents, AFileOfTheUsersChoiceKeepsItsRightsAndItsLink)
{
    put_file(folder.path / "backup", "old");
    fs::permissions(folder.path / "backup", fs::perms(0640));
    fs::create_symlink("backup", folder.path / "link");
    // Replacing the file by a rename would turn the link into a plain file and lose the 0640. The
    // new text must land in the link's target.
    EXPECT_TRUE(store::write_chosen_file(folder.path / "link", "new"));
    EXPECT_TRUE(fs::is_symlink(folder.path / "link"));
    EXPECT_EQ(contents(folder.path / "backup"), "new");
    EXPECT_EQ(fs::status(folder.path / "backup").permissions(), fs::perms(0640));
}

TEST_F(Documents, OnlyACopyThatWasMadeIsReported)
{
    std::vector<std::string> told;
    documents.listen({.on_set_aside = [&](const std::string& name) { told.push_back(name); }});
    // There is no older file yet, so nothing is copied and nothing told. The second write finds
    // one.
    EXPECT_TRUE(loop.wait(documents.write("new.json", 1, store::CopyAside::Always)));
    EXPECT_TRUE(loop.wait(documents.write("new.json", 2, store::CopyAside::Always)));
    loop.settle();
    EXPECT_THAT(told, ElementsAre("new.json"));
}

TEST_F(Documents, AKillInTheMiddleOfAWriteLeavesTheOldDocument)
{
    put_file(file, "old");
    const pid_t writer = fork();
    if (writer == 0) {
        // The system ends the process when the file reaches this size.
        FullDisk full(1000);
        // This must follow the FullDisk, whose constructor sets the same signal to be ignored.
        // SIGKILL leaves the writer no chance to tidy up.
        std::signal(SIGXFSZ, [](int) { raise(SIGKILL); });
        // _exit keeps the child from running the rest of the tests. A child that gets this far was
        // not killed, and WIFSIGNALED fails.
        _exit(store::write_atomic(file, std::string(5000, 'n')).has_value());
    }
    int status = 0;
    waitpid(writer, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_EQ(contents(file), "old");
    // The old document and the half-written one beside it. The fixture's own store was opened
    // earlier, so it takes a new one to clear this away.
    EXPECT_EQ(file_contents().size(), 2u);
    store::Store next(folder.path); // the half-written file may hold keys
    EXPECT_THAT(file_contents(), ElementsAre("old"));
}

TEST(PageStorage, CanBeReadWhenTheDiskHasFilledUp)
{
    const TestLoop loop;
    const TempFolder folder;
    const fs::path database = folder.path / "webview/localstorage/app_localhost_0.localstorage";
    const fs::path reserve = folder.path / "webview/reserve";
    fs::create_directories(database.parent_path());
    sqlite3* opened = nullptr;
    sqlite3_open(database.c_str(), &opened);
    // In this mode SQLite needs two more files beside the database, even for reading. Closing the
    // last connection removes them, so the next reader must find room to make them again.
    sqlite3_exec(opened, "PRAGMA journal_mode=wal; CREATE TABLE ItemTable (key)", nullptr, nullptr, nullptr);
    sqlite3_close(opened);
    store::Store documents(folder.path);
    store::prepare_page_storage(documents);
    EXPECT_GT(fs::file_size(reserve), 100'000);
    {
        // With room for 0 bytes no file can grow. The second call must give up the reserve to make
        // room, and keep the database.
        const FullDisk full;
        store::prepare_page_storage(documents);
    }
    EXPECT_FALSE(fs::exists(reserve));
    EXPECT_TRUE(fs::exists(database));
}

} // namespace
} // namespace orvane_yorn::tests
