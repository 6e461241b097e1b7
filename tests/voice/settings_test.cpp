#include "voice/hotkeys.hpp"
#include "voice/prefs.hpp"
#include "voice/spatial_ui.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace voice;

json differences(const AudioPrefs& prefs)
{
    json changed = json::object();
    for (const json& step : json::diff(to_json(AudioPrefs()), to_json(prefs)))
        changed[step["path"].get<std::string>().substr(1)] = step["value"];
    return changed;
}

TEST(Prefs, TheFileIsReadStrictly)
{
    const std::pair<const char*, const char*> cases[] = {
        {R"({"pushToTalk": true, "masterVolume": 500, "other": null})", R"({"pushToTalk": true, "masterVolume": 500})"},
        {R"(["a", "b"])", R"({"inputDeviceId": "a", "outputDeviceId": "b"})"},
        {R"({"pushToTalk": true, "activationThreshold": 1e39})", R"({"pushToTalk": true})"},
        {R"({"pushToTalk": true, "masterVolume": 80.0})", "{}"},
        {R"({"pushToTalk": true, "masterVolume": 1e2})", "{}"},
        {R"({"pushToTalk": true, "masterVolume": 4294967296})", "{}"},
        {R"({"pushToTalk": true, "autoGain": null})", "{}"},
        {R"({"pushToTalk": true, "pushToTalk": true})", "{}"},
        {R"({"pushToTalk": true} x)", "{}"},
        {R"(["a","","","","","",1,1,1,true,true,1,true,1,true,true,"",0])", "{}"},
    };
    for (const auto& [file, expected] : cases)
        EXPECT_EQ(differences(read_prefs(file)), json::parse(expected)) << file;
}

TEST(Prefs, TheFileKeepsItsOrderAndReadsBack)
{
    EXPECT_THAT(write_prefs({}),
                testing::AllOf(testing::StartsWith("{\n  \"inputDeviceId\": \"default\",\n  \"outputDeviceId\""),
                               testing::HasSubstr("false,\n  \"activationThreshold\": 50.0,\n  \"rnnoise\"")));
    const json changes = {{"inputDeviceName", "\"ä\""}, {"activationThreshold", 33.3}, {"echoCancellation", true}};
    EXPECT_EQ(differences(read_prefs(write_prefs(merged({}, changes)))), changes);
}

TEST(Prefs, APayloadIsTakenWholeOrNotAtAllAndHeldToItsRanges)
{
    const std::pair<const char*, const char*> cases[] = {
        {R"({"rnnoise": true})", R"({"rnnoise": true, "noiseSuppressionStrength": 70})"},
        {R"({"rnnoise": true, "noiseSuppressionStrength": 30})",
         R"({"rnnoise": true, "noiseSuppressionStrength": 30})"},
        {R"({"masterVolume": 250, "microphoneVolume": 350, "playbackBoost": 50})", R"({"microphoneVolume": 300})"},
        {R"({"rnnoise": true, "masterVolume": -1})", "{}"},
        {R"(["a"])", "{}"},
        {R"({"activationThreshold": 0.1})", R"({"activationThreshold": 62})"},
        {R"({"activationThreshold": 0.0001})", R"({"activationThreshold": 0})"},
        {R"({"activationThreshold": 1})", R"({"activationThreshold": 1})"},
        {R"({"activationThreshold": 150})", R"({"activationThreshold": 100})"},
        {R"({"activationThreshold": 1e39})", "{}"},
    };
    for (const auto& [payload, expected] : cases)
        EXPECT_EQ(differences(merged({}, json::parse(payload))), json::parse(expected)) << payload;
}

TEST(Bindings, NameKeys)
{
    using hotkeys::Binding;
    const std::pair<const char*, std::vector<Binding::Key>> cases[] = {
        {" Ctrl ++Shift+F05", {{17, 162, 163}, {16, 160, 161}, {116}}},
        {"f+numpad05+vk13+7+-", {{70}, {101}, {13}, {55}, {189, 109}}},
        {"Mouse4", {{5}}},
    };
    for (const auto& [text, keys] : cases)
        EXPECT_EQ(Binding::parse(text).value().keys, keys);
    for (const char* text : {"", "+", "f0", "f25", "numpad10", "mouse1", "vk65536", "ctrl+ab"})
        EXPECT_FALSE(Binding::parse(text)) << text;
    EXPECT_TRUE(Binding::parse("ctrl+mouse4")->mouse);
    EXPECT_FALSE(Binding::parse("Mouse4")->mouse);
    EXPECT_THAT(hotkeys::named_bindings(R"([{"id": " ", "binding": "f1"}, {"id": " mute ", "binding": "ctrl+m"},
                                            {"id": "x", "binding": "nothing"}, 7])"_json),
                testing::ElementsAre(testing::Key("mute")));
}

TEST(Spatial, APositionGivesEachEarItsShare)
{
    const std::array<double, 4> cases[] = {{0, -5, 0.4727, 0.4727}, {5, 0, 0.0874, 0.4372},   {-5, 0, 0.4372, 0.0874},
                                           {0, 10, 0.1195, 0.1195}, {10, 10, 0.0463, 0.1065}, {0, 0, 1, 1}};
    for (const auto& [x, z, left, right] : cases) {
        EXPECT_NEAR(spatial_ui::gain_at({x, z}).left, left, 1e-4);
        EXPECT_NEAR(spatial_ui::gain_at({x, z}).right, right, 1e-4);
    }
}

TEST(Spatial, PlacesAreRememberedByNicknameAndSeedingMovesNobody)
{
    spatial_ui::Room room(R"({"enabled": "true", "placements": [{"nickname": " ÄNNE ", "uiX": 3, "uiZ": -20}]})"_json);
    EXPECT_FALSE(room.apply(R"({"seed": true, "clients": [{"clientId": 1, "nickname": "Änne", "uiX": 9, "uiZ": 9},
        {"clientId": 2, "nickname": "Bo", "uiX": 1}, {"clientId": 70000}, {"clientId": 3.0}]})"_json,
                            "a"));
    EXPECT_FALSE(room.apply(R"({"seed": true, "clients": [{"clientId": 2, "uiX": 5, "uiZ": 5}]})"_json, ""));
    EXPECT_EQ(room.state()["clients"], R"([{"clientId": 1, "nickname": "Änne", "uiX": 3, "uiZ": -10},
        {"clientId": 2, "nickname": "Bo", "uiX": 1, "uiZ": 0}])"_json);
    EXPECT_TRUE(room.gains().empty());

    EXPECT_TRUE(room.apply(R"({"prune": true, "clients": [{"clientId": 2, "uiX": 5, "uiZ": 0}]})"_json, ""));
    EXPECT_TRUE(room.apply({{"enabled", true}}, ""));
    EXPECT_EQ(room.document(), R"({"enabled": true, "placements": [{"nickname": "bo", "uiX": 5, "uiZ": 0},
        {"nickname": "änne", "uiX": 3, "uiZ": -10}]})"_json);
    EXPECT_THAT(room.gains(), testing::ElementsAre(testing::Key(StreamKey{2, "a"})));
}

TEST(Spatial, NobodyInheritsThePlaceOfWhoHadTheSameIdOnAnotherServerOrLeft)
{
    spatial_ui::Room room(R"({"placements": [{"nickname": "Bo", "uiX": 3, "uiZ": 4}]})"_json);
    auto seeded = [&](const char* nickname, const char* connection) {
        room.apply({{"seed", true}, {"clients", {{{"clientId", 1}, {"nickname", nickname}}}}}, connection);
        return room.state()["clients"][0]["uiX"];
    };
    room.apply(R"({"clients": [{"clientId": 1, "nickname": "Ann", "uiX": 9, "uiZ": 9}]})"_json, "a");
    EXPECT_EQ(seeded("Cleo", "b"), 0);
    EXPECT_EQ(seeded("Ann", "b"), 9);
    EXPECT_EQ(seeded("Bo", "b"), 3);
}

TEST(Spatial, ClientsAreArrangedFromTheFrontToTheRight)
{
    spatial_ui::Room room(nullptr);
    room.apply(
        R"({"clients": [{"clientId": 1}, {"clientId": 2}], "arrangeAroundMe": {"angleStep": 90, "radius": 99}})"_json,
        "");
    EXPECT_EQ(room.state()["clients"][0]["uiZ"], -10);
    EXPECT_EQ(room.state()["clients"][1]["uiX"], 10);
    room.apply({{"centerAll", true}}, "");
    EXPECT_EQ(room.state()["clients"][1]["uiX"], 0);
    room.apply({{"reset", true}}, "");
    EXPECT_TRUE(room.state()["clients"].empty());
}

} // namespace
} // namespace orvane_yorn::tests
