/*
 * Asks the policy functions for plain yes or no answers, with no window or desktop involved. Each
 * question pairs a window label with an address, and the label decides which rules the address
 * meets. The same address can therefore pass for one window and fail for another.
 */
#include "desktop/policy.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::desktop {
namespace {

TEST(Policy, ThePreviewShowsNothingOfThisMachine)
{
    for (const char* address :
         {"http://LOCALHOST./", "http://a.localhost", "http://2130706433/", "http://0x7f000001", "http://127.9.9.9.",
          "http://0/", "http://[::1]:80", "http://[::]", "http://[::ffff:127.0.0.1]", "http://127.0.0.1\\@a.example/",
          "http://.../", "app://localhost/index.html", "file:///etc/passwd", "data:text/html,x"})
        EXPECT_FALSE(may_navigate("url-preview", address)) << address;
    // Surrounding spaces are tolerated, and an address in the local network passes, since only
    // this machine is off limits.
    for (const char* address :
         {" https://site.example ", "http://192.168.0.10", "http://[2001:db8::1]/", "about:blank"})
        EXPECT_TRUE(may_navigate("url-preview", address)) << address;
}

TEST(Policy, OurWindowsStayOnThePage)
{
    EXPECT_TRUE(may_navigate("settings", "app://localhost/index.html#x"));
    EXPECT_FALSE(may_navigate("main", "http://localhost/index.html"));
    EXPECT_FALSE(may_navigate("channel-video-1", "app://localhost/index.html"));
    EXPECT_TRUE(opens_popout("main", "app://localhost/popout.html?a#b"));
    EXPECT_FALSE(opens_popout("main", "https://site.example/popout.html"));
    EXPECT_FALSE(opens_popout("settings", "about:blank"));
}

TEST(Policy, PluginsStayAmongTheirOwnPages)
{
    EXPECT_TRUE(may_navigate("plugin-host-1", "oynplugin://localhost/host/1/index.html"));
    for (const char* address : {"http://127.0.0.1:4000/", "app://localhost/index.html", "https://player.example/"}) {
        EXPECT_FALSE(may_navigate("plugin-host-1", address)) << address;
        EXPECT_FALSE(may_be_framed("plugin-host-1", address, "https://player.example")) << address;
    }
    for (const char* address : {"http://127.0.0.1:4000/", "http://LOCALHOST/x", "http://[::1]:1/"})
        EXPECT_TRUE(may_navigate("plugin-ui-2", address)) << address;
    for (const char* address : {"http://127.0.0.2/", "https://127.0.0.1/", "http://site.example\\@127.0.0.1/",
                                "oynplugin://localhost/host/1/index.html", "file:///etc/passwd"})
        EXPECT_FALSE(may_navigate("plugin-ui-2", address)) << address;
    EXPECT_TRUE(may_be_framed("plugin-ui-2", "https://site.example/", ""));
    EXPECT_FALSE(may_be_framed("plugin-ui-2", "app://localhost/index.html", ""));
}

TEST(Policy, OnlyThePageMayCapture)
{
    // Label and address must both fit: localhost:5173 is granted to main by name, while [::1]:5173
    // is not.
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"main", "app://localhost/index.html", true}, {"channel-video-1", "app://localhost/popout.html", true},
        {"main", "http://localhost:5173/", true},     {"main", "http://[::1]:5173/", false},
        {"channel-video-1", "about:blank", false},    {"plugin-ui-x", "http://127.0.0.1:4000/", false},
        {"url-preview", "http://localhost/", false},
    };
    for (auto [label, address, granted] : cases)
        EXPECT_EQ(decide(label, address, Permission::Microphone), granted) << label << " " << address;
    EXPECT_FALSE(decide("main", "app://localhost/index.html", Permission::Other));
}

} // namespace
} // namespace orvane_yorn::desktop
