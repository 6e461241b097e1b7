/*
 * Runs the nickname directory against a local web server and a store in a temporary folder. The
 * tests cover a first fetch, a restart while the service fails, and stored copies that are too old
 * or dated in the future. What was fetched passes between Nicknames objects through the store's
 * file, which some tests write beforehand.
 */
#include "resolve/nicknames.hpp"
#include "support/files.hpp"
#include "support/loop.hpp"
#include "support/web_server.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::resolve {
namespace {

struct ServerNicknames : testing::Test {
    ServerNicknames() { loop->advance(0s); }

    std::string find(Nicknames& nicknames, const std::string& name)
    {
        const auto target = loop.wait(nicknames.find(name));
        return target ? fmt::format("{}:{}", target->host, target->port) : "none";
    }

    const std::string path = "/api/server-nickname.php";
    tests::TestLoop loop;
    tests::TempFolder folder;
    store::Store store{folder.path};
    tests::WebServer service;
};

TEST_F(ServerNicknames, AreFetchedOnAMissAndKeptForTheNextStart)
{
    // Names match without regard to case or outer spaces, and a port may be a string. 75523 must
    // be refused, not cut to 16 bits, which would give 75523 - 65536 = 9987.
    service.serve(path, R"({"ok": true, "items": {" My Clan": {"host": " voice.example", "port": "9988"},
                            "wide": {"host": "voice.example", "port": 75523}, "empty": {"port": 1}}})");
    Nicknames first(store, service.address());
    EXPECT_EQ(find(first, "MY CLAN"), "voice.example:9988");
    EXPECT_EQ(find(first, "wide"), "none");

    // The service now fails, so the second object can know the clan only from what the first one
    // stored.
    service.serve(path, R"({"ok": true})", 500);
    Nicknames second(store, service.address());
    EXPECT_EQ(find(second, "empty"), "none");
    EXPECT_EQ(find(second, "my clan"), "voice.example:9988");
}

TEST_F(ServerNicknames, AnOldCopyAnswersAtOnceAndIsRenewedBehind)
{
    tests::put_file(folder.path / "server-nickname-directory.json",
                    R"({"etag": "v1", "fetchedAt": 1, "items": {"clan": {"host": "old.example", "port": 1}}})");
    service.serve(path, R"({"ok": true, "items": {"clan": {"host": "new.example", "port": 1}}})");
    Nicknames nicknames(store, service.address());
    EXPECT_EQ(find(nicknames, "clan"), "old.example:1");
    // The old answer came before the renewal was stored, so wait for fetchedAt to move before
    // asking again.
    loop.until([&] { return store.read("server-nickname-directory.json")["fetchedAt"] != 1; });
    EXPECT_EQ(find(nicknames, "clan"), "new.example:1");
    EXPECT_THAT(service.requests().at(0).headers, testing::Contains("If-None-Match: \"v1\""));
}

TEST_F(ServerNicknames, ACopyFromTheFutureIsRenewedAndAWeakTagStaysWhole)
{
    tests::put_file(
        folder.path / "server-nickname-directory.json",
        R"({"etag": "W/\"v1\"", "fetchedAt": 99999999999999, "items": {"clan": {"host": "h", "port": 1}}})");
    // 304 has no body: the stored items must go on answering.
    service.serve(path, "", 304);
    Nicknames nicknames(store, service.address());
    EXPECT_EQ(find(nicknames, "clan"), "h:1");
    loop.until([&] { return !service.requests().empty(); });
    // The W/ prefix stands outside the quotes and has to be sent back with the tag.
    EXPECT_THAT(service.requests().at(0).headers, testing::Contains("If-None-Match: W/\"v1\""));
}

} // namespace
} // namespace orvane_yorn::resolve
