/*
 * Checks how identities are stored, repaired, chosen and moved through files, and how their
 * security level is raised. Requests go in by channel name, while choosing for a connection and
 * raising the level are called directly. Most tests seed identities.json with records that share
 * one known key, then compare whole records, so that a lost or added member shows up too. The
 * private key belongs in the document and in exported files, but not in replies to the page.
 */
#include "features/profiles/profiles.hpp"
#include "profiles/profiles_rig.hpp"

namespace orvane_yorn::tests {
namespace {

using namespace features::profiles;
using testing::ElementsAre;
using testing::StartsWith;

const std::string document = "identities.json";

TEST(Identities, TheFirstStartMakesOneAndThePageNeverSeesItsKey)
{
    ProfilesRig rig;
    // No request has been sent yet, so the document must come from the start itself.
    const json stored = rig.stored(document);
    json first = stored["identities"].at(0);
    EXPECT_EQ(stored["activeId"], first["id"]);
    EXPECT_EQ(first["name"], "Orvane Yorn");
    EXPECT_EQ(first["isDefault"], true);
    EXPECT_GE(first["securityLevel"], 8);
    EXPECT_EQ(identity::Identity::parse(text(first, "privateKey")).value().unique_id, text(first, "uniqueId"));
    EXPECT_TRUE(only_owner_may_read(rig.folder.path / document));

    // Turns the stored record into what the page may see. Comparing the whole object also catches
    // a key that slips out under another name.
    first.erase("privateKey");
    first["hasPrivateKey"] = true;
    EXPECT_EQ(rig.get("identity:list"), json::array({first}));
    EXPECT_EQ(rig.get("identity:get-active"), first);
}

TEST(Identities, AreCreatedRenamedActivatedAndDeleted)
{
    // "colour" is a member the app has no use for. It must survive all the changes below and still
    // be there in the last comparison.
    ProfilesRig rig({{document, identities_file({record("a", {{"colour", "red"}})})}});
    const json made = rig.get("identity:create", "  ");
    EXPECT_EQ(made["name"], "Neue Identität");
    EXPECT_EQ(rig.get("identity:rename", {{"id", made["id"]}, {"name", " Work "}})["name"], "Work");
    // A blank name creates an identity under the default name, but in a rename it keeps the old
    // one.
    EXPECT_EQ(rig.get("identity:rename", {{"id", made["id"]}, {"name", " "}})["name"], "Work");
    // The id exists, but a rename takes an object; a bare id is answered as if nothing had been
    // found.
    EXPECT_EQ(rig.error_of("identity:rename", made["id"]), "Identität nicht gefunden");
    EXPECT_EQ(rig.error_of("identity:set-active", "nobody"), "Identität nicht gefunden");

    rig.get("identity:set-active", made["id"]);
    EXPECT_EQ(rig.get("identity:get-active")["name"], "Work");
    EXPECT_EQ(rig.get("identity:list")[0]["isDefault"], false);

    // The deleted identity was the active one, so "a" has to take over both the active id and the
    // default flag. As the last one it can't be deleted itself.
    EXPECT_THAT(column(rig.get("identity:delete", {{"id", made["id"]}}), "id"), ElementsAre("a"));
    EXPECT_EQ(rig.error_of("identity:delete", "a"), "Mindestens eine Identität muss erhalten bleiben");
    EXPECT_EQ(rig.stored(document),
              json::parse(identities_file({record("a", {{"colour", "red"}, {"isDefault", true}})})));
}

TEST(Identities, CallsThatOverlapAllTakeEffect)
{
    ProfilesRig rig;
    std::vector<int> calls;
    // All three are begun before the first is finished. Each must build on the result of the one
    // before, or the last write would drop the others.
    for (const char* name : {"1", "2", "3"})
        calls.push_back(rig.begin("identity:create", name));
    for (int call : calls)
        EXPECT_TRUE(rig.finish(call));
    EXPECT_THAT(column(rig.stored(document)["identities"], "name"), ElementsAre("Orvane Yorn", "1", "2", "3"));
}

TEST(Identities, OldRecordsAreCompleted)
{
    // Without a usable offset one is searched for: the old level 3 is raised to 8, and 20.5 is
    // brought down to 12. Usable offsets are kept, with 3.7 cut to 3 and 1e30 held at the largest
    // 64-bit value. The long number in text must not pass through a double, which can't hold it
    // exactly.
    const std::pair<json, std::uint64_t> cases[] = {
        {{{"keyOffset", nullptr}, {"securityLevel", 3}, {"uniqueId", ""}}, known::level_8.key_offset},
        {{{"keyOffset", -1}, {"securityLevel", " 20.5 "}}, known::level_12.key_offset},
        {{{"keyOffset", 3.7}}, 3},
        {{{"keyOffset", " 18446744073709551613 "}}, 18446744073709551613u},
        {{{"keyOffset", 1e30}}, UINT64_MAX},
    };
    const std::string public_key = identity::Identity::parse(known::key)->public_key;
    for (const auto& [old, offset] : cases) {
        ProfilesRig rig({{document, identities_file({record("a", old)})}});
        // The level is worked out from key and offset, whatever the old record claimed.
        EXPECT_EQ(rig.stored(document)["identities"][0],
                  record("a", {{"keyOffset", offset}, {"securityLevel", identity::security_bits(public_key, offset)}}));
    }
}

TEST(Identities, TheActiveOneIsAlwaysOneThatExists)
{
    // An id that matches nothing leads to the first record, even though "b" has the default flag.
    // A null activeId leads to the flagged "b" and also hides activeIdentityId, which otherwise
    // picks "c".
    const std::pair<json, const char*> cases[] = {
        {{{"activeId", "gone"}}, "a"},
        {{{"activeIdentityId", "c"}}, "c"},
        {{{"activeId", nullptr}, {"activeIdentityId", "c"}}, "b"},
    };
    for (const auto& [top, active] : cases) {
        ProfilesRig rig(
            {{document, identities_file({record("a"), record("b", {{"isDefault", true}}), record("c")}, top)}});
        EXPECT_EQ(rig.get("identity:get-active")["id"], active) << top;
    }
}

TEST(Identities, GoOutToAFileAndComeBack)
{
    ProfilesRig rig({{document, identities_file({record("a", {{"name", "Me/You"}})})}});
    const fs::path path = rig.folder.path / "me.ini";
    // Without a path the request opens a dialog and waits for an answer. The name offered there
    // has its slash replaced, since that would split it into folders.
    const int call = rig.begin("identity:export-file", {{"id", "a"}});
    EXPECT_EQ(rig.desktop_lines("dialog").at(0)["defaultPath"], "Me_You.ini");
    EXPECT_EQ(rig.get("identity:list").size(), 1u); // the open dialog holds nobody up
    rig.desktop.take({{"desktop", "choose"}, {"paths", {path}}});
    EXPECT_EQ(rig.finish(call).value(), ok());
    EXPECT_TRUE(only_owner_may_read(path));

    // The key is already stored under "a", yet each import adds a further record. Its name comes
    // from the file name or, for pasted text, from a fixed default.
    const std::string id = rig.get("identity:import-file", path)["id"];
    EXPECT_EQ(rig.stored(document)["identities"][1], record(id, {{"name", "Import me.ini"}}));
    const std::string pasted = rig.get("identity:import", {{"privateKey", contents(path)}})["id"];
    EXPECT_EQ(rig.stored(document)["identities"][2], record(pasted, {{"name", "Importierte Identität"}}));

    // No chosen path means that the dialog was cancelled, which gives null and no error. A blank
    // path counts as none, so it opens the dialog too.
    rig.desktop.take({{"desktop", "choose"}, {"paths", json::array()}});
    EXPECT_EQ(rig.get("identity:import-file", " "), nullptr);
    EXPECT_THAT(rig.error_of("identity:import-file", path / "none"), StartsWith("Datei konnte nicht gelesen werden: "));
    fs::resize_file(path, 2 << 20); // somebody's film with that name
    EXPECT_EQ(rig.error_of("identity:import-file", path), "Datei konnte nicht gelesen werden: File too large");
    EXPECT_EQ(rig.error_of("identity:export-file", {{"id", "x"}, {"path", path}}), "Identität nicht gefunden");
}

TEST(Identities, ConnectingSwitchesOnlyToAKnownOne)
{
    ProfilesRig rig({{document, identities_file({record("a"), record("b"), record("bad", {{"privateKey", "?"}})})}});
    EXPECT_EQ(choose_identity(*rig.app, "b").value().private_key, known::key);
    // Neither an empty nor an unknown id is an error; both use the active identity, which the call
    // above switched to "b".
    for (const char* id : {"", "nobody"})
        EXPECT_EQ(choose_identity(*rig.app, id).value().id, "b");
    EXPECT_EQ(rig.stored(document)["activeId"], "b");
    EXPECT_FALSE(choose_identity(*rig.app, "bad"));
    EXPECT_EQ(rig.stored(document)["activeId"], "b"); // later connections don't fail as well
}

TEST(SecurityLevel, IsRaisedAndKept)
{
    ProfilesRig rig({{document, identities_file({record("a")})}});
    auto improve = [&](const char* id, unsigned level) {
        // Runs the loop until the task is done, as the search itself happens on the pool.
        return rig.loop.wait(improve_security_level(rig.app.get(), id, level));
    };
    // The first offset that reaches 16 happens to reach 17, so 17 is the level stored. Asking for
    // 8 afterwards returns the same offset.
    EXPECT_EQ(improve("a", 16).value(), known::level_16.key_offset);
    EXPECT_EQ(improve("a", 8).value(), known::level_16.key_offset);
    EXPECT_EQ(rig.stored(document)["identities"][0]["securityLevel"], known::level_16.security_level);
    // 32 is the highest level that may be asked for; 33 is refused before the identity matters.
    EXPECT_EQ(improve("a", 33).error(), (Error{"error.securityLevelTooHigh", {{"level", 33}}}));
    EXPECT_EQ(improve("b", 8).error().key, "error.identityMissing");
}

TEST(SecurityLevel, ASearchEndsWithTheConnectionThatNeedsIt)
{
    const auto begun = std::chrono::steady_clock::now();
    {
        // The inner scope ends both objects before the clock is read. The tasks are declared last
        // and so go first, while the app that their search uses still exists.
        ProfilesRig rig({{document, identities_file({record("a")})}});
        Tasks connection;
        // The app is passed as a parameter because the lambda is a temporary that is gone once the
        // coroutine is suspended; a capture would dangle.
        connection.spawn(
            [](App* app) -> Task<> { std::ignore = co_await improve_security_level(app, "a", 32); }(rig.app.get()));
    }
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 60s);
}

TEST(SecurityLevel, ASearchThatEndsLateNeverLowersIt)
{
    ProfilesRig rig({{document, identities_file({record("a")})}});
    // This runs while the search is on the pool.
    rig.loop->post([&] {
        put_file(rig.folder.path / document,
                 identities_file({record("a", {{"keyOffset", known::level_16.key_offset}})}));
    });
    // The document gains offset 28135 during the search, while 7928 is enough for level 12. The
    // record has to be looked at again before the result is stored, or the higher level would be
    // lost.
    EXPECT_EQ(rig.loop.wait(improve_security_level(rig.app.get(), "a", 12)).value(), known::level_16.key_offset);
}

} // namespace
} // namespace orvane_yorn::tests
