/*
 * Runs a session against a local web server that plays the forum, and checks logins, badges and
 * the signed identity that connections present. A test first scripts the web server's answers,
 * then logs in or calls the session, and last compares results, events, stored files, the requests
 * the web server got and the commands the voice server was sent. Answers are signed with one RSA
 * key that all tests share, and its public half is given to each session at setup. Since much
 * happens after a call has returned, tests wait in the loop until the effect shows.
 */
#include "base/system.hpp"
#include "features/forum/account.hpp"
#include "features/forum/badges.hpp"
#include "features/forum/login.hpp"
#include "session/fixture.hpp"
#include "support/vectors.hpp"
#include "support/web_server.hpp"

#include <botan/auto_rng.h>
#include <botan/pubkey.h>
#include <botan/rsa.h>
#include <botan/x509_key.h>

namespace orvane_yorn::tests {
namespace {

using namespace features::forum;
using testing::Contains;
using testing::HasSubstr;

constexpr std::int64_t day = 86'400'000;

struct ForumKey {
    std::string sign(const std::string& text)
    {
        Botan::PK_Signer signer(key, random, "EMSA3(SHA-256)");
        const auto signature =
            signer.sign_message(reinterpret_cast<const std::uint8_t*>(text.data()), text.size(), random);
        return to_base64({reinterpret_cast<const char*>(signature.data()), signature.size()});
    }

    // The order of these members matters: the key is drawn from this generator, and the PEM text
    // is made from the key.
    Botan::AutoSeeded_RNG random;
    Botan::RSA_PrivateKey key{random, 2048};
    std::string pem = Botan::X509::PEM_encode(key);
};

// The first key is one that signs nothing here.
ForumKey& forum_key()
{
    // Making an RSA key is slow, so one serves the whole run; the sessions' setup and every
    // signature must use the same one.
    static ForumKey key;
    return key;
}
const std::string& other_key()
{
    // Only the public half outlives the temporary, so nothing can be signed with this key later.
    static const std::string pem = ForumKey().pem;
    return pem;
}

// Before the session, whose program needs its address.
struct Web {
    WebServer server;
};

// Bases are built in the order listed and destroyed in reverse, so the web server is there before
// the session starts and until it has ended.
struct Forum : Web, Session {
    Forum()
        : Session([this](orvane_yorn::Setup& setup) {
            setup.services = {{"*", ""}, {"forum", server.address()}};
            // The key that signs comes second, so a signature passes only if the keys after the
            // first are tried too.
            setup.forum_keys = other_key() + "\n" + forum_key().pem;
        })
    {
    }

    // Nothing is signed yet; reply() does that. The field data_age holds a point in time, not a
    // span: an age of 3 * day gives the time three days ago in milliseconds.
    json signed_data(std::int64_t age, json more = json::object())
    {
        more.update({{"user_id", 9}, {"user_name", "Ann"}, {"data_age", now_ms() - age}});
        return more;
    }

    // The signature covers the exact text of data, which therefore travels as a string within the
    // JSON and not as an object that could be written differently.
    json reply(const std::string& data, const std::string& key = "key-1")
    {
        return {
            {"status", "ok"}, {"success", true}, {"auth-key", key}, {"data", data}, {"sign", forum_key().sign(data)}};
    }

    // A login is a POST and a renewal a GET to the same path, so answers set for "GET /" stay in
    // force across this call.
    void log_in(const std::string& data, const std::string& key = "key-1")
    {
        server.serve("POST /", to_text(reply(data, key)));
        rig.get("forum:login", {{"username", "ann"}, {"password", "secret"}});
    }

    // What the next connection would present.
    std::optional<link::ForumIdentity> presented() { return rig.loop.wait(rig.app->part<Account>().fresh_identity()); }

    // Updates without a client_badges property are skipped, so size() and back() speak of badges
    // alone. An empty text means that they were taken away.
    std::vector<std::string> told()
    {
        std::vector<std::string> texts;
        for (const auto& command : rig.server().asked("clientupdate"))
            if (command.row.contains("client_badges"))
                texts.push_back(command.row.at("client_badges"));
        return texts;
    }
};

// The capital ending and the query are there on purpose: the text for the servers must still say
// png.
const json gold = {{"id", 7}, {"name", "Early Bird"}, {"image_url", "http://x/a.PNG?v=2"}};
const json team = {{"id", 1}, {"name", "Orvane Team"}, {"image_url", "x.gif"}};

TEST(Badges, OfTheTeamAreToldByTheirNames)
{
    for (const json& one : known_answers("team-badges"))
        EXPECT_EQ(is_permanent(one), one["permanent"]) << one;
}

TEST(Badges, OfAnyFormBecomeRecords)
{
    // Ids may be text or fractions, so " 12 " gives 12 and 7.9 gives 7, while 0, "inf" and a bare
    // 5 give no record. A missing name is taken from the slug, a blank one becomes "Badge 7". The
    // result is ordered by slot, with the badge left without one at the end.
    const json list =
        R"([{"id": " 12 ", "name": " Gold ", "slot": "2"}, {"id": 7.9, "name": " ", "slug": "x", "slot": " 1"},
        {"id": 3, "slug": "silver", "image_url": "i", "slot": 1, "redeemed_at": "now"}, {"id": 0}, {"id": "inf"}, 5])"_json;
    EXPECT_EQ(normalize_badges(list, "http://f", true), R"([
        {"id": 3, "name": "silver", "imageUrl": "i", "slug": "silver", "slot": 1, "redeemedAt": "now"},
        {"id": 12, "name": "Gold", "imageUrl": "http://f/uploads/badges/badge-12.png", "slot": 2},
        {"id": 7, "name": "Badge 7", "imageUrl": "http://f/uploads/badges/badge-7.png", "slug": "x"}])"_json);

    // The name consists of separators alone and so comes out empty, and the .gif in the query
    // doesn't count as an ending. All 80 badges would take 4 + 80 * 8 + 79 = 723 characters, which
    // must be cut to 400.
    json many = json::array();
    for (int id = 100; id < 180; ++id)
        many.push_back({{"id", id}, {"name", ":=,"}, {"imageUrl", "a/b?x=1.gif"}});
    const std::string text = encode_client_badges(many);
    EXPECT_TRUE(text.starts_with("dvk=100::png,101::png")) << text;
    EXPECT_EQ(text.size(), 400u);
}

TEST_F(Forum, BadgesAreShownToTheServersAndReadByOthersAsTheyWere)
{
    const TabRef tab = connect({{"newTab", true}});
    // Set before the login, because logging in is what makes the session ask for badges.
    server.serve("/api/badges.php", to_text({{"badges", {team, gold}}, {"equip_max", 2}}));
    log_in(to_text(signed_data(0, {{"badges", {gold}}})));
    rig.loop.until([&] { return told().size() == 2; });
    // The first text comes from the badges in the signed login data, the second from the badge
    // service's answer, which adds the team's badge.
    EXPECT_EQ(told(), (Texts{"dvk=7:Early_Bird:png", "dvk=1:Orvane_Team:gif,7:Early_Bird:png"}));
    const json shown = rig.get("connection:get-user-info", "u-1")["badges"];
    ASSERT_EQ(shown.size(), 2u);
    EXPECT_EQ(shown[1]["name"], "Early Bird");
    // The text shown to others carries only id, name and ending, so the picture's address is built
    // anew from the forum's address and not taken from image_url.
    EXPECT_EQ(shown[1]["imageUrl"], server.address() + "/uploads/badges/badge-7.png");

    // A team badge can neither be chosen nor left out.
    server.serve("/api/badges.php", to_text({{"badges", {team}}, {"owned", {team, gold}}}));
    const json equipped = rig.get("forum:equip-badges", {{"badgeIds", {1, 7, 8}}});
    // Id 1 is the team's and is left out of the request; 8 is sent on although the session has no
    // such badge.
    EXPECT_EQ(json::parse(server.requests().back().body)["badge_ids"], json({7, 8}));
    EXPECT_EQ(equipped["badges"].size(), 2u);
    EXPECT_EQ(equipped["badges"][1]["slot"], 1);
    EXPECT_THAT(server.requests().back().headers, Contains("X-Forum-Auth: key-1"));

    // A reply that says nothing of them takes none away.
    for (const char* nothing : {"", "[]", R"({"owned": []})"}) {
        server.serve("/api/badges.php", nothing);
        EXPECT_EQ(rig.get("forum:sync-badges")["badges"].size(), 2u) << nothing;
    }

    rig.get("forum:logout");
    // The servers are told of the removal by an empty text, which may come after the logout call
    // has returned.
    rig.loop.until([&] { return told().back().empty(); });
    EXPECT_EQ(rig.get("forum:get-badges-state"), nullptr);
    EXPECT_EQ(rig.events("forum:on-identity-changed").back(), nullptr);
    rig.loop.until([&] { return !fs::exists(rig.folder.path / "forum-badges.json"); });
}

TEST_F(Forum, WhatTheBadgeServiceRefusesIsTold)
{
    // The blank code is refused before the login is looked at: nobody is logged in yet, and still
    // the first message is about the code.
    EXPECT_EQ(rig.error_of("forum:redeem-badge", {{"code", " "}}), "Incomplete request (Code fehlt)");
    EXPECT_EQ(rig.error_of("forum:sync-badges"), "Badges need a forum login");
    log_in(to_text(signed_data(0)));
    // Only a text is passed on as the service's own words. In the second row the error is a
    // number, and the message beside it isn't used instead; without a usable text the status is
    // told.
    const std::tuple<const char*, int, const char*> cases[] = {
        {R"({"ok": false})", 200, "Badge service: error (200)"},
        {R"({"ok": false, "error": 5, "message": "m"})", 200, "Badge service: error (200)"},
        {R"({"message": "Unbekannter Code"})", 404, "Unbekannter Code"},
        {"<html>", 502, "Badge service: invalid answer (502)"},
        {"", 302, "Badge service: error (302)"},
    };
    for (const auto& [body, status, text] : cases) {
        server.serve("/api/badges.php", body, status);
        EXPECT_EQ(rig.error_of("forum:redeem-badge", {{"code", "X"}}), text);
    }
    // One bad id refuses the whole list, though 3 alone would do.
    EXPECT_EQ(rig.error_of("forum:equip-badges", {{"badgeIds", {3, 2.5}}}), "Invalid request (Ungültige Abzeichen-ID)");
    // This is an array of nine ones; repeated ids count towards the limit.
    EXPECT_EQ(rig.error_of("forum:equip-badges", {{"badgeIds", json(9, 1)}}), "Too many badges");
}

TEST_F(Forum, TheKeyGoesNowhereElse)
{
    WebServer elsewhere("127.0.0.2");
    elsewhere.serve("/", "{}");
    // Three days is too old to present as it is, so presented() has to ask the forum and meets the
    // redirect.
    log_in(to_text(signed_data(3 * day)));
    // Set only after the login, whose own request goes to "/" as well. A client that follows a 307
    // repeats the request as it was, key included.
    for (const char* path : {"/api/badges.php", "/"})
        server.serve(path, "", 307, "Location: " + elsewhere.address() + "/");
    EXPECT_EQ(rig.error_of("forum:sync-badges"), "Badge service: error (307)");
    EXPECT_EQ(presented(), std::nullopt);
    EXPECT_TRUE(elsewhere.requests().empty());
}

TEST_F(Forum, AnOldIdentityIsRenewedBeforeItIsPresented)
{
    EXPECT_EQ(presented(), std::nullopt);
    // The limits are one and two days. Each age is a minute off its limit, so the time the test
    // takes can't push it across.
    const std::string young = to_text(signed_data(day - 60'000)), aging = to_text(signed_data(day + 60'000)),
                      stale = to_text(signed_data(2 * day + 60'000)), fresh = to_text(signed_data(0));
    auto answer = [&](const json& renewal) { server.serve("GET /", to_text(renewal)); };
    const json gone = {{"code", "invalid_session"}};

    answer(gone);
    log_in(young);
    // Although the forum says the session is gone, data younger than two days is still presented,
    // and the aging login is kept: the next request renews it.
    EXPECT_EQ(presented().value().data, young);
    log_in(aging);
    EXPECT_EQ(presented().value().data, aging);

    answer(reply(fresh, "key-2"));
    EXPECT_EQ(presented().value().data, fresh);
    const json stored = rig.app->store.read("forum.json");
    // The renewal brought a new key, which must replace key-1 in the store.
    EXPECT_EQ(stored["raw"]["auth-key"], "key-2");
    EXPECT_EQ(rig.get("forum:verify-payload", {{"payload", fresh}, {"signature", stored["forumProof"]}}), true);
    // One added space is enough to void the signature.
    EXPECT_EQ(rig.get("forum:verify-payload", {{"payload", fresh + " "}, {"signature", stored["forumProof"]}}), false);

    log_in(stale);
    json forged = reply(fresh);
    forged["sign"] = forum_key().sign("something else");
    answer(forged);
    EXPECT_EQ(presented(), std::nullopt);
    // A wrongly signed renewal is not presented, but it doesn't end the login either. Only the
    // forum's invalid_session does that, as the last lines check.
    EXPECT_EQ(rig.get("forum:get-identity")["username"], "Ann");
    answer(gone);
    EXPECT_EQ(presented(), std::nullopt);
    EXPECT_EQ(rig.get("forum:get-identity"), nullptr);
}

TEST_F(Forum, ASilentForumIsNotAskedForEveryConnection)
{
    log_in(to_text(signed_data(3 * day)));
    server.serve("GET /", "", 503);
    EXPECT_EQ(presented(), std::nullopt);
    EXPECT_EQ(presented(), std::nullopt);
    // The first failure is remembered, so the second call gives up without a request. The login
    // was a POST and isn't counted.
    EXPECT_EQ(std::ranges::count(server.requests(), "GET", &WebServer::Request::method), 1);
}

// The forum takes each key once.
TEST_F(Forum, ACancelledConnectionLosesNoNewKey)
{
    const std::string fresh = to_text(signed_data(0));
    log_in(to_text(signed_data(3 * day)));
    server.serve("GET /", to_text(reply(fresh, "key-2")));
    dial({{"useForumIdentity", true}});
    rig.loop.until([&] { return !rig.connections.empty(); }); // which doesn't wait for the forum
    rig.get("connection:disconnect");
    // The renewal has to finish and be stored although its connection is gone; otherwise key-1
    // would be used up and key-2 lost.
    rig.loop.until([&] { return rig.app->store.read("forum.json")["forumData"] == fresh; });
    EXPECT_EQ(rig.app->store.read("forum.json")["raw"]["auth-key"], "key-2");
    dial({{"useForumIdentity", true}});
    rig.loop.until([&] { return rig.connections.size() == 2; });
    EXPECT_EQ(rig.server().params.forum.value().data, fresh);
    // The second connection took the stored identity and sent no request of its own.
    EXPECT_EQ(std::ranges::count(server.requests(), "GET", &WebServer::Request::method), 1);
}

TEST_F(Forum, ALoginThatSomebodyElseWritesOrRemovesIsNoticed)
{
    const fs::path file = rig.folder.path / "forum.json";
    put_file(file, R"({"identity": {"username": "Eve", "userId": 3}, "raw": {"key": "k"}})");
    // Tells three cases apart: "nobody" if no event has come, an empty text if the last event said
    // that the login is gone, and otherwise its name.
    auto username = [&] {
        const auto told = rig.events("forum:on-identity-changed");
        return told.empty() ? "nobody" : told.back().is_null() ? "" : text(told.back(), "username");
    };
    auto becomes = [&](const std::string& name) {
        rig.loop.until([&] {
            // Moves the loop's clock on with every try, so that timed work can come due.
            rig.loop->advance(50ms);
            return username() == name;
        });
    };
    becomes("Eve");
    fs::remove(file);
    becomes("");
}

TEST_F(Forum, AConnectionThatWantsItGetsTheIdentity)
{
    const std::string data = to_text(signed_data(0));
    log_in(data);
    dial({{"useForumIdentity", true}});
    rig.loop.until([&] { return !rig.connections.empty(); });
    EXPECT_EQ(rig.server().params.forum.value().data, data);
}

TEST_F(Forum, OnlyAGrantedLoginIsStored)
{
    const json login = {{"username", "Ann"}, {"password", "a&b"}};
    // The key in this answer must not count, since success is false.
    server.serve("/", R"({"success": false, "error_message": "Falsch", "auth-key": "k"})");
    EXPECT_EQ(rig.error_of("forum:login", login), "Falsch");
    server.serve("/", "{}");
    EXPECT_EQ(rig.error_of("forum:login", login), "The forum login failed");
    server.serve("/", "{}", 503);
    EXPECT_THAT(rig.error_of("forum:login", login), HasSubstr("doesn't answer"));
    EXPECT_FALSE(fs::exists(rig.folder.path / "forum.json"));

    // This form of answer has neither status nor success and calls the signature by another name.
    // It gives no user name, so the one typed in is stored.
    server.serve("POST /", R"({"user_id": 9, "auth-key": "k", "data": "{}", "signature": "s"})");
    EXPECT_EQ(rig.get("forum:login", login)["userId"], 9);
    EXPECT_EQ(json::parse(contents(rig.folder.path / "forum.json")), R"({"forumData": "{}", "forumProof": "s",
        "identity": {"username": "Ann", "userId": 9, "verified": true},
        "raw": {"user_id": 9, "auth-key": "k", "data": "{}", "signature": "s"}})"_json);
    rig.get("forum:logout");
    // The file stays and holds null, which read_login must take for no login.
    EXPECT_EQ(contents(rig.folder.path / "forum.json"), "null");
}

TEST(ForumLogin, IsReadFromWhatTheForumHasSent)
{
    // "{\"user_id\":\"+42\"}" in the alphabet of URLs, without padding.
    const std::optional<Login> login =
        read_login(R"({"forumData": null, "raw": {"auth-key": " ", "auth_key": " k ", "raw": "eyJ1c2VyX2lkIjoiKzQyIn0"},
                       "identity": {"username": "ann", "userId": 3}})"_json);
    // The blank "auth-key" is passed over for "auth_key". If nothing was read, value() throws
    // here, before the next line uses the login unchecked.
    EXPECT_EQ(login.value().auth_key, "k");
    // The id within the forum's data wins over the 3 of the stored identity, and "+42" is read as
    // a number.
    EXPECT_EQ(login->user_id, 42);
    const json data = R"({"user_groups": [1, "5"], "email": "no", "user_email": " a@b "})"_json;
    const json record = identity_record({.username = "ann", .data = data}, {});
    EXPECT_EQ(record["isPremium"], true);
    EXPECT_EQ(record["email"], "a@b");
    EXPECT_FALSE(read_login(nullptr));
}

} // namespace
} // namespace orvane_yorn::tests
