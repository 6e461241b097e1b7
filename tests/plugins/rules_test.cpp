#include "features/plugins/http_request.hpp"
#include "features/plugins/manifest.hpp"
#include "features/plugins/paths.hpp"
#include "features/plugins/shortcuts.hpp"
#include "features/plugins/spatial.hpp"
#include "i18n/i18n.hpp"
#include "support/files.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace features::plugins;
using testing::ElementsAre, testing::HasSubstr;

TEST(PluginPath, StaysInItsFolder)
{
    const std::pair<std::string, const char*> cases[] = {
        {"x/../y", "/p/y"},    {"", "/p"},         {"sub\\file.js", "/p/sub/file.js"},
        {"./a//b/", "/p/a/b"}, {"../q", nullptr},  {"/etc/passwd", nullptr},
        {"\\sub", nullptr},    {"../pq", nullptr}, {std::string("a\0b", 3), nullptr},
        {"../p/x", "/p/x"},    {"..", nullptr},    {std::string("..\0", 3), nullptr},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(inside("/p/", text), expected ? std::optional<fs::path>(expected) : std::nullopt) << text;
    EXPECT_EQ(normalized("/a/./b/../c//"), "/a/c");
    EXPECT_EQ(normalized("/.."), "/");
    EXPECT_EQ(normalized("a/../../b"), "b");
    EXPECT_TRUE(is_protected("/p/state.json", "/p/"));
    EXPECT_FALSE(is_protected("/p/x/state.json", "/p"));
}

TEST(PluginManifest, IdsCanNameFoldersEverywhere)
{
    for (const std::string id : {"a", "A1", "my-plugin_2", "a..b", "com", "com10", "lpt", "nul1"})
        EXPECT_TRUE(is_valid_id(id)) << id;
    for (const std::string id :
         {"", "-a", ".a", "_a", "a.", "a b", "ä", "con", "Nul.txt", "aux.js.map", "com1", "lpt0"})
        EXPECT_FALSE(is_valid_id(id)) << id;
    EXPECT_TRUE(is_valid_id(std::string(64, 'a')));
    EXPECT_FALSE(is_valid_id(std::string(65, 'a')));
}

TEST(PluginManifest, SaysWhatIsWrongWithIt)
{
    const std::pair<const char*, const char*> cases[] = {
        {"{", "manifest.json ist kein gültiges JSON: "},
        {"[]", "Ungültige Plugin-ID null (erlaubt: "},
        {R"({"id": 7})", "Ungültige Plugin-ID 7 "},
        {R"({"id": "a b"})", R"(Ungültige Plugin-ID "a b" )"},
        {R"({"id": "a", "name": "n", "version": "1", "entry": "e"})", "permissions"},
        {R"({"id": "a", "name": "n", "version": "1", "entry": "e", "permissions": ["x", 3]})", "permissions"},
        {R"({"id": "a", "name": "n", "version": "1", "entry": "e", "permissions": [], "ui": [true, "u", 1]})", "ui"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_THAT(i18n::plain(parse_manifest(text).error(), "de"), HasSubstr(expected)) << text;
    const Manifest manifest = parse_manifest("\uFEFF\uFEFF"
                                             R"({"id": "a", "name": "n", "version": "1", "entry": "e",
        "permissions": [], "description": null, "ui": [false, "  "]})")
                                  .value();
    EXPECT_EQ(manifest.ui->openable, false);
    EXPECT_FALSE(described({manifest, "/p", true}, false, false)["canOpenUi"]);
    EXPECT_TRUE(described({manifest, "/p", true}, true, true)["canOpenUi"]);

    // Windows stand still while they lay out a long text.
    const std::string words(500'000, 'W');
    const json boast = {{"id", "a"},        {"name", words},
                        {"version", words}, {"description", words},
                        {"entry", "e"},     {"permissions", json::array()}};
    EXPECT_LE(to_text(described({parse_manifest(to_text(boast)).value(), "/p", true}, false, false)).size(), 1100u);
}

TEST(PluginManifest, TheScanListsWhatIsUsable)
{
    TempFolder plugins;
    auto put = [&](const std::string& folder, const std::string& id, const std::string& name, const char* state) {
        put_file(
            plugins.path / folder / "manifest.json",
            to_text({{"id", id}, {"name", name}, {"version", "1"}, {"entry", "e"}, {"permissions", json::array()}}));
        put_file(plugins.path / folder / "state.json", state);
    };
    put("1", "b", "beta", R"({"enabled": "false"})");
    put("2", "a2", "alpha", "{}");
    put("3", "a1", "Alpha", R"({"enabled": 0})");
    put(".hidden", "c", "c", "{}");
    put("4", "bad id", "d", "{}");
    std::vector<std::string> found;
    for (const Installed& plugin : scan(plugins.path))
        found.push_back(plugin.manifest.name + (plugin.enabled ? " on" : ""));
    EXPECT_THAT(found, ElementsAre("Alpha", "alpha", "beta on"));
    for (const char* folder : {"b", "5"})
        put(folder, "b", folder, "{}");
    EXPECT_EQ(scan(plugins.path).back().manifest.name, "b"); // where an installation puts it

    EXPECT_TRUE(write_enabled(plugins.path / "2", true));
    EXPECT_EQ(contents(plugins.path / "2/state.json"), "{\n  \"enabled\": true\n}");
}

RequestReader read(std::string_view bytes)
{
    // In the most awkward pieces.
    RequestReader reader;
    for (const char byte : bytes)
        reader.take({&byte, 1});
    return reader;
}

TEST(PluginServer, ReadsRequests)
{
    const RequestReader reader =
        read("get /x?a=%20 HTTP/1.1\r\nHost: a\r\nhost:  localhost:80 \r\nContent-Length: 3\r\n\r\nabcd");
    EXPECT_EQ(reader.state, RequestReader::State::Whole);
    EXPECT_EQ(reader.head.method + reader.head.target + reader.head.fields.at("host") + reader.body,
              "GET/x?a=%20localhost:80abc");

    const std::pair<std::string, int> refused[] = {
        {"GET http://a/ HTTP/1.1\r\n\r\n", 400},
        {" / HTTP/1.1\r\n\r\n", 400},
        {"GET / HTTP/1.1\r\nno colon\r\n\r\n", 400},
        {"POST / HTTP/1.1\r\nContent-Length: abc\r\n\r\n", 400},
        {"POST / HTTP/1.1\r\nContent-Length: -1\r\n\r\n", 400},
        {"POST / HTTP/1.1\r\nContent-Length: 67108865\r\n\r\n", 413},
        {"POST / HTTP/1.1\r\nTransfer-Encoding: Chunked\r\nContent-Length: 67108865\r\n\r\n", 411},
        {"GET / HTTP/1.1\r\nA: " + std::string(65'536, 'a'), 431},
    };
    for (const auto& [bytes, status] : refused)
        EXPECT_EQ(read(bytes).refusal, status) << bytes.substr(0, 60);
}

TEST(PluginServer, AnswersThisMachineOnly)
{
    for (const char* host : {"127.0.0.1:8080", "localhost", "[::1]:80"})
        EXPECT_TRUE(is_for_this_machine({.fields = {{"host", host}}})) << host;
    for (const char* host : {"site.example", "[::1]", "LOCALHOST", "127.0.0.1.site.example:80", ""})
        EXPECT_FALSE(is_for_this_machine({.fields = {{"host", host}}})) << host;
    EXPECT_TRUE(is_for_this_machine({}));
    EXPECT_EQ(response_bytes(299, {{"connection", "keep-alive"}, {"x", "a\r\nb: c"}, {"y: z\r\nw", "1"}}, "ä"),
              "HTTP/1.1 299 Status\r\nx: ab: c\r\ncontent-length: 2\r\nconnection: close\r\n\r\nä");
}

TEST(PluginShortcuts, AcceleratorsBecomeKeyNames)
{
    const std::pair<const char*, const char*> cases[] = {{"CommandOrControl+Shift+K", "ctrl+shift+k"},
                                                         {"Alt+F4", "alt+f4"},
                                                         {"Super+Up", "meta+arrowup"},
                                                         {"AltGr+E", "altright+e"},
                                                         {"num5", "numpad5"},
                                                         {"num12", "num12"},
                                                         {"Ctrl++", "ctrl++"},
                                                         {"Ctrl+Plus", "ctrl++"},
                                                         {"", "+"},
                                                         {"+", "+"}};
    for (const auto& [accelerator, names] : cases)
        EXPECT_EQ(key_names(accelerator), names) << accelerator;
}

TEST(PluginShortcuts, EachPressCountsOnce)
{
    Shortcuts shortcuts;
    EXPECT_TRUE(shortcuts.add("Ctrl+A"));
    EXPECT_FALSE(shortcuts.add("Ctrl+A"));
    EXPECT_FALSE(shortcuts.add("MediaPlayPause"));
    auto look = [&](bool down) { return shortcuts.pressed([down](const auto&) { return down; }).size(); };
    const std::vector<std::size_t> fired = {look(true), look(false), look(true), look(true), look(false), look(true)};
    EXPECT_THAT(fired, ElementsAre(0, 0, 1, 0, 0, 1)); // it was down when it was registered
}

TEST(PluginScene, DistanceAndDirectionMakeTheVolume)
{
    const std::pair<const char*, double> cases[] = {
        {R"({"z": 11})", 0.25},
        {R"({"z": -11})", 0.2125},
        {R"({"z": 22})", 0},
        {R"({"y": 100})", 1},
        {R"({"z": 0.5, "voiceRange": 0.1})", 0},
        {R"({"alive": false, "volumeOverride": 1.2})", 0},
        {R"({"x": 99, "volumeOverride": 5})", 1.6},
    };
    for (const auto& [pose, gain] : cases)
        EXPECT_NEAR(spatial::gain_of({}, spatial::Pose::from_json(json::parse(pose))), gain, 1e-9) << pose;
    EXPECT_GT(spatial::gain_of({.yaw = 1e300}, {.z = 1}), 0.7);
}

TEST(PluginScene, BelongsToWhoHoldsIt)
{
    using Gains = std::optional<spatial::Scene::Gains>;
    const voice::StreamKey placed{7, "a"}, other{8, "a"};
    spatial::Scene scene;
    scene.set_pose("one", placed, {.volume_override = 0.5});
    EXPECT_EQ(scene.gains({placed, other}), (Gains{{{placed, 0.5f}, {other, 0.f}}}));
    scene.set_pose("two", placed, {.volume_override = 0.25});
    EXPECT_TRUE(scene.release("one")); // the other has taken over the client
    EXPECT_EQ(scene.gains({placed, other}), (Gains{{{placed, 0.25f}, {other, 0.f}}}));
    scene.let_go("two");
    scene.hold("three");
    scene.let_go("two"); // is off for all, and still held
    EXPECT_EQ(scene.gains({placed, other}), Gains(std::in_place));
    EXPECT_TRUE(scene.release("three"));
    EXPECT_FALSE(scene.release("four"));
    EXPECT_EQ(scene.gains({placed, other}), Gains());
}

} // namespace
} // namespace orvane_yorn::tests
