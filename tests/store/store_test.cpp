#include "store/store.hpp"
#include "support/files.hpp"
#include "support/full_disk.hpp"
#include "support/loop.hpp"

#include <gmock/gmock.h>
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
        for (const auto& entry : fs::directory_iterator(folder.path))
            if (entry.is_regular_file())
                found.push_back(contents(entry));
        return found;
    }

    Later<Result<>> count_up()
    {
        return documents.update("settings.json", [](json& document) { document["n"] = document.value("n", 0) + 1; });
    }

    TestLoop loop;
    TempFolder folder;
    const fs::path file = folder.path / "settings.json";
    store::Store documents{folder.path};
};

TEST_F(Documents, ChangesBuildOnEachOtherBeforeTheDiskHasThem)
{
    for (int i = 0; i < 4; ++i)
        count_up();
    EXPECT_TRUE(loop.wait(count_up()));
    EXPECT_THAT(file_contents(), ElementsAre("{\n  \"n\": 5\n}"));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
}

TEST_F(Documents, TheLongestNameCanBeWritten)
{
    EXPECT_TRUE(store::write_atomic(folder.path / (std::string(251, 'n') + ".wav"), "sound"));
    EXPECT_THAT(file_contents(), ElementsAre("sound"));
}

TEST_F(Documents, AFullDiskTakesTheChangeBack)
{
    put_file(file, R"({"n":1})");
    const Result<> outcome = (FullDisk(4), loop.wait(count_up()));
    EXPECT_FALSE(outcome);
    EXPECT_EQ(documents.read("settings.json"), json({{"n", 1}}));
    EXPECT_THAT(file_contents(), ElementsAre(R"({"n":1})"));
}

TEST_F(Documents, ADamagedOneIsReplacedOnlyOnceItsCopyIsMade)
{
    const std::string damaged = "{\"hwid\": \"" + std::string(500, 'x');
    put_file(file, damaged);
    const Result<> outcome = (FullDisk(200), loop.wait(count_up()));
    EXPECT_FALSE(outcome);
    EXPECT_THAT(file_contents(), ElementsAre(damaged));

    const json settings = documents.ensure_settings();
    loop.wait(documents.written());
    EXPECT_THAT(file_contents(), UnorderedElementsAre(damaged, to_pretty_text(settings)));
    EXPECT_EQ(store::Store(folder.path).ensure_settings(), settings);
}

TEST_F(Documents, AKillInTheMiddleOfAWriteLeavesTheOldDocument)
{
    put_file(file, "old");
    const pid_t writer = fork();
    if (writer == 0) {
        // The system ends the process when the file reaches this size.
        FullDisk full(1000);
        std::signal(SIGXFSZ, [](int) { raise(SIGKILL); });
        _exit(store::write_atomic(file, std::string(5000, 'n')).has_value());
    }
    int status = 0;
    waitpid(writer, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_EQ(contents(file), "old");
}

} // namespace
} // namespace orvane_yorn::tests
