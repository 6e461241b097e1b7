/*
 * Sends bookmark requests by channel name to an app in a temporary folder and compares the reply,
 * the stored document and the copies set aside. A rig may start from given files, so a test can
 * begin with an old or damaged document and watch the first request repair it. Later requests in a
 * test build on the list that earlier ones left, so their order matters. Where no list of its own
 * is given, the built-in bookmark takes index 0 and a test's own entries start at 1.
 */
#include "features/profiles/bookmarks.hpp"
#include "features/profiles/profiles.hpp"
#include "profiles/profiles_rig.hpp"

namespace orvane_yorn::tests {
namespace {

using namespace features::profiles;
using testing::ElementsAre;
using testing::StartsWith;

const std::string document = "bookmarks.json";
const std::string built_in = "Official Orvane ]I[ Public Server -1-";

TEST(Bookmarks, TheBuiltInOneComesOnceInARun)
{
    ProfilesRig rig;
    const json first = rig.get("bookmarks:list");
    EXPECT_THAT(column(first, "label"), ElementsAre(built_in));
    EXPECT_EQ(rig.stored(document), first);
    // Deleting leaves an empty list on disk, not a missing document. That difference keeps the
    // built-in entry from being added again by the next request.
    rig.get("bookmarks:delete", first[0]["id"]);
    EXPECT_EQ(rig.get("bookmarks:list"), json::array());
    EXPECT_EQ(rig.file(document), "[]");
}

TEST(Bookmarks, TheFormerBuiltInOneGetsTodaysNames)
{
    // The blanks around the host show that the address is trimmed before it is compared. Label and
    // nickname change along with it, while the id stays "1".
    const json former = {{"id", "1"},
                         {"label", "Official Dralvenko ]I[ Public Server -1-"},
                         {"address", fmt::format(" {} ", bookmarks::former_default_host)},
                         {"nickname", "Another Dralvenko user"}};
    ProfilesRig rig({{document, to_text(json::array({former}))}});
    const json renamed = {
        {"id", "1"}, {"label", built_in}, {"address", bookmarks::default_host}, {"nickname", "Another Orvane user"}};
    EXPECT_EQ(rig.get("bookmarks:list"), json::array({renamed}));
}

TEST(Bookmarks, LabelsAreMadeUnique)
{
    ProfilesRig rig;
    // The cases share one rig, so each label meets all those saved before it. " HÖME " is trimmed
    // and equals "höme" when case is ignored, so it gets " (1)". "Höme (1)" is then taken too; its
    // count is replaced, not extended, which gives "Höme (2)". "A(2)" has no blank before the
    // bracket, so its 2 is part of the name and the second one becomes "A(2) (1)".
    const std::pair<const char*, const char*> cases[] = {
        {"höme", "höme"}, {" HÖME ", "HÖME (1)"}, {"Höme (1)", "Höme (2)"}, {" ", "Favorit"},
        {"A(2)", "A(2)"}, {"A(2)", "A(2) (1)"},   {"B ()", "B ()"},         {"B ()", "B () (1)"},
    };
    for (const auto& [wanted, stored] : cases)
        EXPECT_EQ(rig.get("bookmarks:save", {{"label", wanted}, {"address", "x"}}).back()["label"], stored);
    // Each entry above was saved with the address "x". The lookup trims, ignores case and returns
    // the first match.
    EXPECT_EQ(bookmark_label(*rig.app, " X"), "höme");
    EXPECT_EQ(bookmark_label(*rig.app, "y"), std::nullopt);
}

TEST(Bookmarks, SavingKeepsWhatIsLeftOutAndClearsWhatIsNull)
{
    ProfilesRig rig({{document, R"([{"id": "1", "label": "Home", "address": "a", "password": "secret",
                                     "defaultChannel": "Lobby", "lastUsed": 5}])"}});
    // A null password is removed, but a null lastUsed leaves the 5 in place, as leaving out
    // defaultChannel does for "Lobby". The nickname was never stored, so it is filled with the
    // default.
    const json edit = {{"id", "1"}, {"label", "Home"}, {"address", "b"}, {"password", nullptr}, {"lastUsed", nullptr}};
    EXPECT_EQ(rig.get("bookmarks:save", edit).at(1), json::parse(R"({"id": "1", "label": "Home", "address": "b",
              "nickname": "Orvane User", "defaultChannel": "Lobby", "lastUsed": 5})"));
    // Each flaw is laid over an edit that is valid by itself, so the refusal can only come from
    // that one field. A flag given as text gets the same message as an empty address.
    for (const json& flaw : {json{{"address", ""}}, json{{"nickname", ""}}, json{{"connectOnStartup", "yes"}}}) {
        json payload = edit;
        payload.update(flaw);
        EXPECT_EQ(rig.error_of("bookmarks:save", payload), "Ungültiger Favorit: Name und Adresse sind erforderlich");
    }
}

TEST(Bookmarks, WhatCannotBeReadIsCopiedAsideBeforeItGoes)
{
    // Three kinds of damage: the wrong type at the top, text that isn't JSON, and an entry without
    // an id. In each case the copy must hold the old bytes unchanged.
    for (const char* before : {"{}", "[{", R"([{"label": "no id", "address": "a"}])"}) {
        ProfilesRig rig({{document, before}});
        EXPECT_THAT(column(rig.get("bookmarks:list"), "label"), ElementsAre(built_in));
        EXPECT_THAT(rig.files_like(".corrupt-"), ElementsAre(before));
    }
}

TEST(Bookmarks, AMemberWithADamagedNameIsCopiedAsideBeforeItGoes)
{
    // The entry is still usable and stays in the list, but writing the list again would drop the
    // unknown member. The copy therefore has to be there although nothing else is wrong.
    const char* before = R"([{"id": "1", "label": "Home", "address": "a", "passwerd": "secret"}])";
    ProfilesRig rig({{document, before}});
    EXPECT_THAT(column(rig.get("bookmarks:list"), "label"), ElementsAre(built_in, "Home"));
    rig.get("bookmarks:delete", "1");
    EXPECT_THAT(rig.files_like(".corrupt-"), ElementsAre(before));
}

TEST(Bookmarks, MoveOutOfTheSettingsOfEarlierVersions)
{
    // "Old" has no id and is still taken over, while "Odd" is dropped for want of an address.
    // Because of that loss the whole settings text is copied aside before the bookmarks are cut
    // out of it.
    const std::string settings = R"({"hwid": "h", "bookmarks": [{"label": "Old", "address": "a"}, {"label": "Odd"}]})";
    ProfilesRig rig({{"settings.json", settings}});
    EXPECT_THAT(column(rig.get("bookmarks:list"), "label"), ElementsAre(built_in, "Old"));
    EXPECT_EQ(rig.stored("settings.json"), json({{"hwid", "h"}}));
    EXPECT_THAT(rig.files_like(".corrupt-"), ElementsAre(settings));
}

TEST(Bookmarks, GoOutToAFileAndComeBackWithoutDoubles)
{
    ProfilesRig rig;
    const fs::path path = rig.folder.path / "out.json";
    const json before = rig.get("bookmarks:save", {{"label", "Home"}, {"address", "a"}, {"password", "p"}});
    EXPECT_EQ(rig.get("bookmarks:export-file", path), json({{"count", 2}}));
    EXPECT_TRUE(only_owner_may_read(path));
    rig.get("bookmarks:delete", before[1]["id"]);
    // The import gives "Home" back with its old id and password. The built-in entry is in the file
    // as well as in the list and must not appear twice.
    EXPECT_EQ(rig.get("bookmarks:import-file", {{"path", path}}), before);

    // The 7 is passed over without failing the rest. Both other entries lack a label, so they
    // become "Favorit" and "Favorit (1)". A file can't make the app connect at startup, so that
    // flag is dropped.
    put_file(path, R"([{"address": "b", "connectOnStartup": true}, 7, {"address": "c"}])");
    const json merged = rig.get("bookmarks:import-file", path);
    EXPECT_THAT(column(merged, "label"), ElementsAre(built_in, "Home", "Favorit", "Favorit (1)"));
    EXPECT_FALSE(merged[2].contains("connectOnStartup"));
    // A list without one usable entry, a document that isn't a list, and bytes that don't parse
    // each get their own message.
    const std::pair<const char*, const char*> refused[] = {{"[1, {}]", "Keine gültigen Favoriten gefunden"},
                                                           {"{}", "Ungültiges Favoriten-Format"},
                                                           {"[\xff", "Ungültiges Favoriten-Format: parse error"}};
    for (const auto& [bytes, error] : refused) {
        put_file(path, bytes);
        EXPECT_THAT(rig.error_of("bookmarks:import-file", path), StartsWith(error));
    }
}

TEST(Bookmarks, AnImportedListTakesNoPasswordToAnotherServer)
{
    ProfilesRig rig;
    const json secrets = {{"password", "p"}, {"channelPassword", "c"}, {"useForumIdentity", true}};
    for (const char* id : {"clan", "home"}) {
        json bookmark = {{"id", id}, {"label", id}, {"address", "voice.example"}};
        bookmark.update(secrets);
        rig.get("bookmarks:save", bookmark);
    }
    // Both ids exist already. "clan" now points to another host and must lose its secrets; "home"
    // differs only in case, so it is the same server and keeps them.
    put_file(rig.folder.path / "in.json",
             R"([{"id": "clan", "label": "clan", "address": "elsewhere.example"},
                 {"id": "home", "label": "home", "address": "Voice.example"}])");
    const json merged = rig.get("bookmarks:import-file", rig.folder.path / "in.json");
    for (const auto& [key, value] : secrets.items()) {
        EXPECT_FALSE(merged[1].contains(key)) << key;
        EXPECT_EQ(merged[2][key], value);
    }
}

TEST(Bookmarks, AnImportCountsEqualLabelsAndFillsTheGapsThatItLeaves)
{
    ProfilesRig rig;
    json entries = json::array();
    // Entry 2 first becomes "a (1)" and entry 3 "A (2)". When id 2 comes again as "B", it replaces
    // the first in its place and frees the 1, which entry 4 takes. The last "A (2)" then finds 1
    // and 2 in use and becomes "A (3)".
    for (auto [id, label] : {std::pair("1", "A"), {"2", "a"}, {"3", "A"}, {"2", "B"}, {"4", "A"}, {"5", "A (2)"}})
        entries.push_back({{"id", id}, {"label", label}, {"address", "x"}});
    put_file(rig.folder.path / "in.json", to_text(entries));
    EXPECT_THAT(column(rig.get("bookmarks:import-file", rig.folder.path / "in.json"), "label"),
                ElementsAre(built_in, "A", "B", "A (2)", "A (1)", "A (3)"));
}

TEST(Bookmarks, ChangesToALongListDoNotOvertakeEachOther)
{
    json entries = json::array();
    for (int id = 0; id < 1500; ++id)
        entries.push_back({{"id", std::to_string(id)}, {"label", "A"}, {"address", fmt::format("host{}", id)}});
    ProfilesRig rig({{document, to_pretty_text(entries)}});
    // The save is still open when the delete is sent. If both started from the same old list, the
    // later write would undo the other change; the stored list must show both.
    const auto saving = rig.begin("bookmarks:save", {{"label", "New"}, {"address", "new"}});
    rig.get("bookmarks:delete", "0");
    EXPECT_TRUE(rig.finish(saving));
    const json stored = rig.stored(document);
    EXPECT_EQ(stored.at(1)["id"], "1");
    EXPECT_EQ(stored.back()["label"], "New");
    EXPECT_EQ(bookmark_label(*rig.app, "new"), "New");
}

TEST(Bookmarks, OnlyTheMainWindowConnectsAtTheStartAndOnlyOnce)
{
    Rig rig;
    // The third argument names the asking window. Its false answer must not use up the single true
    // that the main window gets next.
    EXPECT_EQ(rig.get("app:consume-startup-auto-connect", {}, "settings"), false);
    EXPECT_EQ(rig.get("app:consume-startup-auto-connect"), true);
    EXPECT_EQ(rig.get("app:consume-startup-auto-connect"), false);
}

} // namespace
} // namespace orvane_yorn::tests
