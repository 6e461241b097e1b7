#include "platform/http.hpp"
#include "support/loop.hpp"
#include "support/web_server.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace platform;
using testing::HasSubstr;

struct Http : testing::Test {
    Http() { loop->advance(0s); }
    ~Http() override { loop.settle(); }

    std::string at(const char* path) { return server.address() + path; }
    template <typename T> std::string error_of(Task<Result<T>> call)
    {
        Result<T> result = loop.wait(std::move(call));
        return result ? "" : result.error().text;
    }

    TestLoop loop;
    WebServer server;
};

TEST_F(Http, FollowsRedirectsAndMendsBadBytes)
{
    server.serve("/old", "", 302, "Location: deeper/new?x=1");
    server.serve("/deeper/new?x=1", " {\"a\": \"\xff\"} ");
    EXPECT_EQ(loop.wait(http_json(at("/old"))).value(), json({{"a", "\uFFFD"}}));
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
    for (auto [path, expected] : {std::pair{"/broken", "HTTP 500 Internal Server Error (http://"},
                                  {"/odd", "HTTP 599 <unknown status code>"},
                                  {"/nowhere", "HTTP 302 Found"},
                                  {"/circle", "too many redirects"},
                                  {"/file", "scheme is not allowed"},
                                  {"/empty", "EOF while parsing"},
                                  {"/more", "not JSON"}})
        EXPECT_THAT(error_of(http_json(at(path))), HasSubstr(expected));
    EXPECT_THAT(error_of(http({.url = at("/more"), .most_bytes = 3})), HasSubstr("too large"));
    EXPECT_THAT(error_of(fetch_file(at("/more"), {}, true)), HasSubstr("scheme is not allowed"));
}

TEST_F(Http, TheLimitCoversTheBody)
{
    server.serve_raw("/slow", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n[1,", true);
    auto run_out = [&](double) { loop->post([&] { loop->advance(12s); }); };
    EXPECT_THAT(error_of(http({.url = at("/slow"), .progress = run_out})), HasSubstr("timed out"));
}

TEST_F(Http, AnUnreadBodyHoldsNobodyUp)
{
    server.serve_raw("/gone", "HTTP/1.1 404 X\r\nContent-Length: 999\r\n\r\nabc", true);
    EXPECT_EQ(error_of(fetch_file(at("/gone"), {})), "Update-Download HTTP 404 Not Found (" + at("/gone") + ")");
}

TEST_F(Http, FetchesAFileWithProgressAndDigest)
{
    server.serve("/file", "abc");
    double last = 0;
    Fetched file = loop.wait(fetch_file(at("/file"), [&](double done) { last = done; })).value();
    EXPECT_EQ(file.bytes, "abc");
    EXPECT_EQ(file.sha256_hex, "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(last, 1);

    server.serve_raw("/short", "HTTP/1.1 200 OK\r\nContent-Length: 99999999999999\r\n\r\nabc");
    EXPECT_EQ(error_of(fetch_file(at("/short"), {})),
              "Download unvollständig (3/99999999999999 Bytes). Bitte erneut versuchen.");
}

TEST_F(Http, GoesThroughTheProxyOfTheEnvironment)
{
    server.serve("http://service.invalid/list", "[7]");
    for (const char* exceptions : {"NO_PROXY", "no_proxy"})
        g_unsetenv(exceptions);
    g_setenv("HTTP_PROXY", server.address().c_str(), true);
    Result<json> list = loop.wait(http_json("http://service.invalid/list"));
    g_unsetenv("HTTP_PROXY");
    EXPECT_EQ(list.value(), json::array({7}));
}

} // namespace
} // namespace orvane_yorn::tests
