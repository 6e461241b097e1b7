/*
 * Runs the HTTP client against a web server in the same process and checks what comes back. A test
 * registers answers by path, lets the loop run a request to its end, and then looks at the result,
 * at the file on disk or at the requests that the server recorded. Tests of failures turn the
 * error into plain text first and compare pieces of it. A second server, a proxy variable or a raw
 * answer with a wrong length stands in where an ordinary answer can't show the behaviour.
 */
#include "platform/http.hpp"

#include "base/text.hpp"
#include "i18n/i18n.hpp"
#include "platform/public_address.hpp"
#include "support/files.hpp"
#include "support/loop.hpp"
#include "support/web_server.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace platform;
using testing::HasSubstr;

struct Http : testing::Test {
    Http() { loop->advance(0s); }
    // The body of a destructor runs before the members are destroyed, so whatever is still open
    // finishes while server, pool and folder exist.
    ~Http() override { loop.settle(); }

    std::string at(const char* path) { return server.address() + path; }
    // Success gives an empty string. A HasSubstr on a message therefore fails too when the call
    // unexpectedly succeeds.
    template <typename T> std::string error_of(Task<Result<T>> call)
    {
        Result<T> result = loop.wait(std::move(call));
        return result ? "" : i18n::plain(result.error());
    }

    TestLoop loop;
    Pool pool{"test", 2};
    WebServer server;
    TempFolder folder;
    // Its initializer reads folder.path, so it has to be declared after folder.
    const fs::path file = folder.path / "file";
};

TEST_F(Http, FollowsRedirectsAndMendsBadBytes)
{
    // The address is relative: seen from /old, "deeper/new?x=1" means /deeper/new?x=1. The answer
    // there holds the byte 0xff, which can't occur in UTF-8 and has to come out as U+FFFD instead
    // of making the JSON unreadable.
    server.serve("/old", "", 302, "Location: deeper/new?x=1");
    server.serve("/deeper/new?x=1", " {\"a\": \"\xff\"} ");
    EXPECT_EQ(loop.wait(http_json(&pool, {.url = at("/old")})).value(), json({{"a", "\uFFFD"}}));
    EXPECT_THAT(server.requests()[0].headers, testing::Contains("Accept: */*"));
    EXPECT_THAT(server.requests()[0].headers, testing::Not(testing::Contains(HasSubstr("Accept-Encoding"))));
}

TEST_F(Http, NamesWhatWentWrong)
{
    server.serve("/broken", "{}", 500);
    server.serve("/odd", "{}", 599);
    server.serve("/nowhere", "", 302);
    server.serve("/circle", "", 301, "Location: /circle");
    server.serve("/file", "", 302, "Location: file:///etc/passwd");
    server.serve("/empty", "");
    server.serve("/more", "{} x");
    // Only the first element spells out std::pair: it fixes the element type, and the bare braces
    // after it convert to that. A redirect without a Location ends as its own status, and one that
    // leads to file: is refused like a forbidden address.
    for (auto [path, expected] : {std::pair{"/broken", "HTTP 500 Internal Server Error (http://"},
                                  {"/odd", "HTTP 599 <unknown status code>"},
                                  {"/nowhere", "HTTP 302 Found"},
                                  {"/circle", "too many redirects"},
                                  {"/file", "scheme is not allowed"},
                                  {"/empty", "EOF while parsing"},
                                  {"/more", "not JSON"}})
        EXPECT_THAT(error_of(http_json(&pool, {.url = at(path)})), HasSubstr(expected));
    // "{} x" has four bytes, one more than allowed.
    EXPECT_THAT(error_of(http({.url = at("/more"), .most_bytes = 3})), HasSubstr("too large"));
    EXPECT_THAT(error_of(http({.url = at("/more"), .https_only = true})), HasSubstr("scheme is not allowed"));
}

// The forum's key travels in a query.
TEST_F(Http, NoErrorHoldsASecret)
{
    server.serve("/renew", "{}", 500);
    // The word now stands in three places: the password, the query and the fragment. The three
    // calls below fail at different points, by a status, by a refused scheme and by a connection
    // to port 1. Each message must still name the path.
    std::string address = replace_all(at("/renew?auth_key=secret#secret"), "http://", "http://me:secret@");
    for (const std::string& text :
         {error_of(http_json(&pool, {.url = address})), error_of(http({.url = address, .https_only = true})),
          error_of(http({.url = replace_all(address, server.address().substr(7), "127.0.0.1:1")}))}) {
        EXPECT_THAT(text, HasSubstr("/renew"));
        EXPECT_THAT(text, testing::Not(HasSubstr("secret")));
    }
}

TEST_F(Http, TheLimitCoversTheBody)
{
    // Nine bytes are announced and three are sent, so the body never becomes complete.
    server.serve_raw("/slow", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n[1,", true);
    // The clock is moved by a posted task, so the progress callback returns first. As it runs once
    // bytes have arrived, the time runs out in the middle of the body and not before the response.
    auto run_out = [&](auto...) { loop->post([&] { loop->advance(12s); }); };
    Result<HttpResponse> response = loop.wait(http({.url = at("/slow"), .progress = run_out}));
    EXPECT_THAT(i18n::plain(response.error()), HasSubstr("timed out"));
    EXPECT_TRUE(timed_out(response.error()));
    // With keep_part the same timeout counts as success and hands over the three bytes that came.
    EXPECT_EQ(loop.wait(http({.url = at("/slow"), .keep_part = true, .progress = run_out}))->body, "[1,");
}

TEST_F(Http, SomeResponsesHaveNoBodyWhateverTheyAnnounce)
{
    // By the rules of HTTP neither a 304 nor an answer to HEAD has a body, whatever its
    // Content-Length says. A client that waited for the 1234 bytes would report a broken download.
    server.serve_raw("/kept", "HTTP/1.1 304 X\r\nConnection: close\r\nContent-Length: 1234\r\n\r\n");
    EXPECT_EQ(loop.wait(http({.url = at("/kept")}))->status, 304);
    server.serve_raw("/head", "HTTP/1.1 200 X\r\nConnection: close\r\nContent-Length: 1234\r\n\r\n");
    EXPECT_EQ(loop.wait(http({.url = at("/head"), .method = "HEAD"}))->status, 200);
}

TEST_F(Http, ARedirectWithinTheOriginKeepsItsSecrets)
{
    using enum HttpRequest::Redirects;
    WebServer other;
    other.serve("/new", "stolen");
    server.serve("/new", "kept");
    server.serve("/near", "", 307, "Location: /new");
    // The other server differs only in its port, which is enough to make another origin. The
    // redirect is then handed back as the 307 itself, and the empty request list below shows that
    // nothing was sent there.
    server.serve("/far", "", 307, "Location: " + other.address() + "/new");
    EXPECT_EQ(loop.wait(http({.url = at("/near"), .redirects = WithinOrigin}))->body, "kept");
    EXPECT_EQ(loop.wait(http({.url = at("/far"), .redirects = WithinOrigin}))->status, 307);
    EXPECT_EQ(loop.wait(http({.url = at("/near"), .redirects = None}))->status, 307);
    EXPECT_TRUE(other.requests().empty());
}

TEST_F(Http, ConnectsOnlyWhereItMay)
{
    server.serve("/page", "inside");
    EXPECT_THAT(error_of(http({.url = at("/page"), .may_connect = public_only({})})), HasSubstr("not allowed"));
    EXPECT_TRUE(server.requests().empty());
    // The exception names port 9, while the server listens on one of its own: the host decides,
    // not the port.
    EXPECT_EQ(
        loop.wait(http({.url = at("/page"), .may_connect = public_only({{"preview", "http://127.0.0.1:9"}})}))->body,
        "inside");
    for (const char* ip : {"10.1.2.3", "100.127.0.1", "172.31.0.1", "0.0.0.0", "::1", "fe80::1", "fd00::1",
                           "::ffff:192.168.1.1", "localhost", ""})
        EXPECT_FALSE(is_public({}, ip)) << ip;
    for (const char* ip : {"0.1.2.3", "100.128.0.1", "172.32.0.1", "198.18.0.1", "2001:db8::1", "::ffff:8.8.8.8"})
        EXPECT_TRUE(is_public({}, ip)) << ip;
}

TEST_F(Http, PutsABodyIntoAFile)
{
    server.serve("/file", "abc");
    std::pair<std::uint64_t, std::uint64_t> last;
    // An earlier file is there already, so the download has to replace it and not add to it.
    put_file(file, "earlier");
    auto progress = [&](std::uint64_t received, std::uint64_t announced) { last = {received, announced}; };
    Result<Download> got = loop.wait(download(&pool, file, {.url = at("/file"), .progress = progress}));
    EXPECT_EQ(contents(file), "abc");
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_EQ(got->size, 3u);
    EXPECT_EQ(got->sha256_hex, "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(last, std::pair(3ul, 3ul));
    server.serve("/empty", "");
    EXPECT_EQ(loop.wait(download(&pool, file, {.url = at("/empty")}))->size, 0u);
    EXPECT_TRUE(fs::exists(file));
}

TEST_F(Http, AFailedDownloadLeavesNoFile)
{
    // The size is beyond 32 bits, and the message must show it unharmed.
    server.serve_raw("/short", "HTTP/1.1 200 OK\r\nContent-Length: 99999999999999\r\n\r\nabc");
    EXPECT_EQ(error_of(download(&pool, file, {.url = at("/short")})),
              "The download is incomplete (3/99999999999999 bytes). Please try again.");
    server.serve("/long", "abcdef");
    EXPECT_THAT(error_of(download(&pool, file, {.url = at("/long"), .most_bytes = 5})), HasSubstr("too large"));
    // Its body is left unread, and holds nobody up.
    server.serve_raw("/gone", "HTTP/1.1 404 X\r\nContent-Length: 999\r\n\r\nabc", true);
    // A 404 is a response and no error, yet its body must not land in the file.
    EXPECT_EQ(loop.wait(download(&pool, file, {.url = at("/gone")}))->response.status, 404);
    EXPECT_FALSE(fs::exists(file));
    Result<Download> nowhere = loop.wait(download(&pool, folder.path / "no" / "file", {.url = at("/long")}));
    // The folder "no" doesn't exist, so the system's own words come back, marked as a failure to
    // store and not as one of the network.
    EXPECT_EQ(nowhere.error(), verbatim("No such file or directory", http_not_stored));
}

TEST_F(Http, GoesThroughTheProxyOfTheEnvironment)
{
    // A client asks a proxy for the whole address, so the answer is registered under that. Names
    // under .invalid never resolve, which means that the answer can only have come through the
    // proxy.
    server.serve("http://service.invalid/list", "[7]");
    for (const char* exceptions : {"NO_PROXY", "no_proxy"})
        g_unsetenv(exceptions);
    g_setenv("HTTP_PROXY", server.address().c_str(), true);
    Result<json> list = loop.wait(http_json(&pool, {.url = "http://service.invalid/list"}));
    // The environment belongs to the whole process. The variable goes before the result is
    // checked, or later tests would use the proxy too.
    g_unsetenv("HTTP_PROXY");
    EXPECT_EQ(list.value(), json::array({7}));
}

} // namespace
} // namespace orvane_yorn::tests
