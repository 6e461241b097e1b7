/*
 * Makes writes fail, stop halfway or kill the process, and checks that no private key disappears.
 * A wrapper around write acts on files whose path holds a chosen text, and FullDisk switches it on
 * for a scope. Afterwards the tests look at what is left in the folder: the old document
 * unchanged, or one exact copy set aside before it was replaced.
 */
#include "features/profiles/profiles.hpp"
#include "profiles/profiles_rig.hpp"

#include <csignal>

namespace {

// Files whose path holds this text take a few bytes; then the disk is full.
std::atomic<const char*> full_for = nullptr;
std::atomic<bool> dies_instead = false;

} // namespace

// The linker's --wrap=write option sends calls of write to __wrap_write and gives the system's
// function this name.
extern "C" ssize_t __real_write(int descriptor, const void* bytes, size_t count);

extern "C" ssize_t __wrap_write(int descriptor, const void* bytes, size_t count)
{
    std::error_code ignored;
    // Read once, since another thread may reset the pointer between the check and its use.
    const char* part = full_for;
    if (!part
        || !std::filesystem::read_symlink(fmt::format("/proc/self/fd/{}", descriptor), ignored).string().contains(part))
        return __real_write(descriptor, bytes, count);
    // At the start of a file half the bytes go through, which is a valid short write. The caller
    // goes on with the rest and only then meets the error, so a partly written file really exists.
    if (lseek(descriptor, 0, SEEK_CUR) == 0)
        return __real_write(descriptor, bytes, count / 2);
    if (dies_instead)
        raise(SIGKILL);
    errno = ENOSPC;
    return -1;
}

namespace orvane_yorn::tests {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

const std::string document = "identities.json";
// The flag is text where a boolean belongs; the key itself is fine and so worth keeping.
const json not_understood = record("b", {{"isDefault", "true"}});

// Only the pointer is kept, so the text has to outlive the object; string literals do.
struct FullDisk {
    explicit FullDisk(const char* part) { full_for = part; }
    ~FullDisk() { full_for = nullptr; }
};

TEST(NoKeyIsLost, OnAFullDisk)
{
    const std::string before = identities_file({record("a"), record("b", {{"uniqueId", nullptr}})});
    // Comes before the rig, so the start already fails to store the id that "b" lacks. The export
    // goes to "elsewhere.ini", which the text doesn't match.
    const FullDisk full("/identities.");
    ProfilesRig rig({{document, before}});
    EXPECT_THAT(rig.error_of("identity:create", "new"), StartsWith("Datei konnte nicht geschrieben werden: "));
    EXPECT_THAT(column(rig.get("identity:list"), "id"), ElementsAre("a", "b"));
    EXPECT_EQ(rig.get("identity:export-file", {{"id", "b"}, {"path", rig.folder.path / "elsewhere.ini"}}), ok());
    EXPECT_THAT(rig.files_like("identities."), ElementsAre(before));
}

TEST(NoKeyIsLost, WhenTheFirstOneCannotBeStoredYet)
{
    std::optional<FullDisk> full("/identities.");
    ProfilesRig rig;
    // A connection may already use this key before it is on disk. The next request has to store
    // this very key and not a new one.
    const std::string used = features::profiles::choose_identity(*rig.app, "").value().private_key;
    EXPECT_EQ(rig.file(document), "");
    full.reset();
    rig.get("identity:list");
    EXPECT_EQ(rig.stored(document)["identities"][0]["privateKey"], used);
}

TEST(NoKeyIsLost, WhenTheFileCannotBeRead)
{
    // Rights don't stop every user; a link to itself does.
    Rig rig([](auto& setup) { fs::create_symlink(document, setup.folder / document); });
    for (const char* channel : {"identity:list", "identity:get-active", "identity:create"})
        EXPECT_THAT(rig.error_of(channel), StartsWith("Datei konnte nicht gelesen werden: "));
    EXPECT_FALSE(features::profiles::choose_identity(*rig.app, ""));
    // Waits for writes still under way; otherwise a replaced link could be missed. An unreadable
    // document must not be taken for a missing one, which would start a new identity over it.
    rig.loop.wait(rig.app->store.written());
    EXPECT_TRUE(fs::is_symlink(rig.folder.path / document));
}

TEST(NoKeyIsLost, WhenTheFileHoldsWhatThisVersionDoesNotUnderstand)
{
    for (const std::string& before : {
             // In order: cut-off text, an object instead of a list, one unclear record, the same
             // beside a good one, a null offset, and an unknown member at the top that holds a
             // key.
             identities_file({record("a")}).substr(0, 250),
             to_text({{"identities", {{"a", record("a")}}}}),
             identities_file({not_understood}),
             identities_file({record("a"), not_understood}),
             identities_file({record("default-test", {{"keyOffset", nullptr}})}),
             identities_file({record("a")}, {{"archive", record("b")}}),
         }) {
        SCOPED_TRACE(before);
        ProfilesRig rig({{document, before}});
        rig.get("identity:create", "one");
        rig.get("identity:create", "two");
        // Two changes, but one copy: the second finds a document that the app wrote itself. The
        // count of 3 is the two new ones and one from the start.
        EXPECT_THAT(rig.files_like(".corrupt-"), ElementsAre(before));
        EXPECT_EQ(rig.get("identity:list").size(), 3u);
    }
}

TEST(NoKeyIsLost, WhenThereIsNoRoomForTheCopy)
{
    const std::string before = identities_file({record("a"), record("c"), not_understood});
    ProfilesRig rig({{document, before}});
    // The final dot makes this match names that go on after "identities.json", as those of copies
    // do, and not the document itself. Choosing still works, but the document must stay as it is
    // while the unclear record has no copy.
    const FullDisk full("/identities.json.");
    // The second change builds on the first, which has already dropped the record.
    for (const char* id : {"c", "a"})
        EXPECT_TRUE(features::profiles::choose_identity(*rig.app, id));
    EXPECT_THAT(rig.files_like("identities."), ElementsAre(before));
}

TEST(NoKeyIsLost, WhenTwoRecordsShareAnId)
{
    // Deleting goes by id and would take both records, so two with one id count as the last one.
    ProfilesRig rig({{document, identities_file({record("a"), record("a")})}});
    EXPECT_EQ(rig.error_of("identity:delete", "a"), "Mindestens eine Identität muss erhalten bleiben");
}

void die_while_saving(const std::string& before)
{
    ProfilesRig rig({{document, before}});
    const FullDisk full("/identities.");
    // Set after the rig is ready, so the process dies in the save below and not while starting. No
    // reset is needed, as this runs in a process of its own.
    dies_instead = true;
    rig.get("identity:create", "new");
}

TEST(NoKeyIsLost, WhenTheProgramIsKilledInTheMiddleOfAWrite)
{
    const std::string before = identities_file({record("a")});
    // A killed process runs no destructors, so its folder stays behind. TMPDIR puts it in here,
    // where it can be searched and is then removed.
    const TempFolder remains; // of the process that dies
    const std::string usual = g_get_tmp_dir();
    setenv("TMPDIR", remains.path.c_str(), 1);
    // In this style the child starts the program anew and runs the test from its beginning,
    // instead of going on from a fork that has lost the other threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(die_while_saving(before), testing::KilledBySignal(SIGKILL), "");
    setenv("TMPDIR", usual.c_str(), 1);

    // Searched at any depth, since the child makes folders of its own. Exactly one document with
    // the old text must be found, so the broken write can't have gone into the document itself.
    std::vector<std::string> documents;
    for (const auto& entry : fs::recursive_directory_iterator(remains.path))
        if (entry.path().filename() == document)
            documents.push_back(contents(entry));
    EXPECT_THAT(documents, ElementsAre(before));
}

} // namespace
} // namespace orvane_yorn::tests
