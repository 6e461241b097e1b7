/*
 * Plays the folder of an earlier client and imports identities, bookmarks and contacts from it.
 * The fixture points APPDATA at a temporary folder, and each test writes the files that the import
 * is to find below it. Identities have to be imported before bookmarks, because a bookmark's
 * identityId is translated to the id under which its key is now stored. Contacts come from a
 * LevelDB database that stays open during the test.
 */
#include "features/profiles/bookmarks.hpp"
#include "profiles/profiles_rig.hpp"

#include <leveldb/db.h>

namespace orvane_yorn::tests {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::StartsWith;

struct EarlierClient : testing::Test {
    // The variable holds for the whole process, so the destructor removes it again; otherwise
    // later tests would look into a folder that is gone.
    EarlierClient() { setenv("APPDATA", base.path.c_str(), 1); }
    ~EarlierClient() override { unsetenv("APPDATA"); }

    // Must stay the first member, since both paths below are built from it.
    TempFolder base;
    const fs::path settings = base.path / "Orvane 2/settings";
    const fs::path storage = base.path / "Orvane 2/Local Storage/leveldb";
};

TEST_F(EarlierClient, SaysWhatIsMissingOrBroken)
{
    Rig rig;
    EXPECT_THAT(rig.error_of("identity:import-legacy"), StartsWith("Keine Identitäten von Orvane 2 gefunden ("));
    EXPECT_THAT(rig.error_of("bookmarks:import-legacy"), StartsWith("Keine Favoriten von Orvane 2 gefunden ("));
    EXPECT_THAT(rig.error_of("contacts:read-legacy"), StartsWith("Keine Daten von Orvane 2 gefunden ("));
    // The same rig asks again, so the files are looked up at each request. A LevelDB folder with
    // only a stray file counts as unreadable, not as missing.
    put_file(settings / "identities_v2.json", "{");
    put_file(settings / "bookmarks.json", "{}");
    put_file(storage / "other", "");
    EXPECT_EQ(rig.error_of("identity:import-legacy"), "Identitätsdatei von Orvane 2 ist ungültig");
    EXPECT_EQ(rig.error_of("bookmarks:import-legacy"), "Favoritendatei von Orvane 2 ist ungültig");
    EXPECT_THAT(rig.error_of("contacts:read-legacy"), StartsWith("Daten von Orvane 2 nicht lesbar: "));
}

TEST_F(EarlierClient, IdentitiesAndTheirBookmarksComeOverOnce)
{
    put_file(settings / "identities_v2.json",
             "\uFEFF"
                 + identities_file({record("old", {{"uniqueId", nullptr}, {"keyOffset", nullptr}, {"isDefault", true}}),
                                    record("twin"), record("broken", {{"uniqueId", " "}, {"privateKey", "?"}})}));
    // "Same" is a double of "Home" once its address is trimmed and compared without case, and the
    // last entry has no address; these two are skipped. The result has no built-in entry beside
    // "Mine", whose address is the former default host.
    const json entries = {
        {{"label", "Home"}, {"address", "home"}, {"identityId", "twin"}},
        {{"label", "Same"}, {"address", " HOME "}},
        {{"label", "Home"}, {"address", "work"}, {"identityId", "broken"}},
        {{"label", "Mine"}, {"address", features::profiles::bookmarks::former_default_host}},
        {{"label", "No address"}},
    };
    put_file(settings / "bookmarks.json", to_text(entries));
    ProfilesRig rig;

    const json identities = rig.get("identity:import-legacy");
    EXPECT_THAT(column(identities["imported"], "name"), ElementsAre("old"));
    // Only "twin" counts, as its key came in with "old". "broken" is neither imported nor counted,
    // so a second run skips 2 and not 3.
    EXPECT_EQ(identities["skipped"], 1);
    const std::string id = rig.get("identity:list").at(1)["id"];
    EXPECT_EQ(rig.stored("identities.json")["identities"][1]["privateKey"], known::key);
    EXPECT_EQ(rig.get("identity:get-active")["name"], "Orvane Yorn");

    const json bookmarks = rig.get("bookmarks:import-legacy");
    EXPECT_THAT(column(bookmarks["bookmarks"], "label"), ElementsAre("Home", "Home (1)", "Mine"));
    // "twin" was not stored itself, so its bookmark gets the id of the identity with the same key.
    // The id of "broken" leads nowhere and becomes empty.
    EXPECT_THAT(column(rig.stored("bookmarks.json"), "identityId"), ElementsAre(id, "", ""));
    EXPECT_EQ(bookmarks["skipped"], 2);

    EXPECT_EQ(rig.get("identity:import-legacy"), json({{"imported", json::array()}, {"skipped", 2}}));
    EXPECT_EQ(rig.get("bookmarks:import-legacy")["imported"], 0);
}

TEST_F(EarlierClient, ContactsAreReadWhileItRuns)
{
    Rig rig;
    fs::create_directories(storage);
    leveldb::Options options;
    options.create_if_missing = true;
    leveldb::DB* opened = nullptr;
    ASSERT_TRUE(leveldb::DB::Open(options, storage, &opened).ok());
    // Stays open until the test ends. LevelDB lets one process at a time hold a database, so the
    // reader has to manage without its lock.
    const std::unique_ptr<leveldb::DB> database(opened);
    // The s suffix keeps the zero byte between origin and name, where a plain literal would end.
    auto put = [&](const std::string& origin, const char* name, const std::string& value) {
        database->Put({}, "_" + origin + "\0\1"s + name, value);
    };
    put("a", "orvane.contacts.v1", "\1[1]");
    put("b", "orvane.contacts.v1", "\1[\"J\xf6rg\"]");
    // A first byte of 1 marks Latin-1 and 0 marks little-endian UTF-16. Here D83D DE00 is one
    // emoji in quotes, and the odd byte at the end is ignored.
    put("a", "orvane.contacts.defaults.v1", "\0\"\0\x3d\xd8\x00\xde\"\0?"s);
    EXPECT_EQ(rig.get("contacts:read-legacy"), json({{"contacts", {"Jörg"}}, {"defaults", "😀"}}));

    // Half a surrogate pair isn't valid text. The answer is null and doesn't fall back to the
    // value under "a".
    put("b", "orvane.contacts.defaults.v1", "\0\"\0\x3d\xd8\"\0"s);
    EXPECT_EQ(rig.get("contacts:read-legacy")["defaults"], nullptr);
}

} // namespace
} // namespace orvane_yorn::tests
