#include "features/media/media.hpp"
#include "features/media/ownership.hpp"
#include "features/media/policy.hpp"
#include "info/fixture.hpp"
#include "support/web_server.hpp"

namespace orvane_yorn::tests {
namespace {

using namespace features::media;

struct Media : Info {
    json broadcasts()
    {
        pass(100ms); // only the newest list leaves, ten times a second
        return last("media:on-broadcasts")["broadcasts"];
    }
    // "1:0 2:1": who shows which kind.
    std::string shown()
    {
        Texts all;
        for (const json& entry : broadcasts())
            all.push_back(to_text(entry["clientId"]) + ":" + to_text(entry["type"]));
        return join(all, " ");
    }
    std::string viewers()
    {
        pass(100ms);
        Texts all;
        for (const json& entry : last("connection:on-own-stream-viewers-changed")["viewers"])
            all.push_back(text(entry, "nickname"));
        return join(all, " ");
    }
    // Without the questions about rights, which come before the first broadcast, and those about people, which can
    // wait.
    Texts video_lines()
    {
        Texts kept = all_sent();
        std::erase_if(
            kept, [](const std::string& line) { return line.starts_with("perm") || line.starts_with("clientinfo "); });
        return kept;
    }

    const std::string refused = "id=2568 msg=insufficient\\sclient\\spermissions";
};

TEST_F(Media, BroadcastsAreAnnouncedChangedAndStopped)
{
    const struct {
        std::string channel, payload, line, answer;
    } cases[] = {
        {"start-screen-share", R"({"ssrc": 5, "audioSsrc": 6})",
         "broadcastvideo type=1 ssrc=5 audio_ssrc=6 broadcast_bitrate_max=2500000 broadcast_keyframe_interval=5000",
         R"({"ok": true, "ssrc": 5, "bitrate": 2500000})"},
        {"start-screen-share", R"({"ssrc": "5", "audioSsrc": 5, "maxBitrate": 800000, "keyframeInterval": -1})",
         "broadcastvideo type=1 ssrc=5 broadcast_bitrate_max=800000 broadcast_keyframe_interval=0"},
        {"start-camera", R"({"ssrc": 7, "audioSsrc": 6, "maxBitrate": 600000})",
         "broadcastvideo type=0 ssrc=7 broadcast_bitrate_max=600000 broadcast_keyframe_interval=5000"},
        {"configure-broadcast", R"({"mode": "camera", "bitrate": 9000000})",
         "broadcastvideoconfigure bt=0 broadcast_bitrate_max=2500000",
         R"({"ok": true, "mode": "camera", "bitrate": 2500000})"},
        {"join-broadcast", R"({"broadcastId": 9, "type": 1})", "broadcastvideojoin bt=1 bid=9"},
        {"leave-broadcast", R"({"broadcastId": 9, "type": 1})", "broadcastvideoleave bt=1 bid=9"},
        {"stop-stream", R"({"mode": "camera"})", "broadcastvideo type=0 ssrc=0"},
        {"request-broadcasts", "{}", "requeststreaminfo"},
        {"rtc-description", R"({"mode": "offer", "sdp": "v=0\r\n"})", "rtcsessiondescribe mode=offer sdp=v=0\\r\\n"},
        {"rtc-ice-candidate", R"({"mediaLine": -3, "candidate": " a b"})",
         "rtcicecandidate media_line=0 candidate=\\sa\\sb"},
        {"rtc-ice-candidate", R"({"candidate": "  "})", "rtcicecandidate"},
        {"rtc-session-reset", "{}", "rtcsessionreset"},
    };
    for (const auto& [channel, payload, line, answer] : cases) {
        const json given = rig.get("media:" + channel, json::parse(payload));
        EXPECT_THAT(video_lines(), ElementsAre(line));
        if (!answer.empty())
            expect_members(given, answer);
    }
    rig.get("media:stop-stream");
    EXPECT_THAT(video_lines(), ElementsAre("broadcastvideo type=1 ssrc=0", "broadcastvideo type=0 ssrc=0"));
}

TEST_F(Media, ARefusedBitrateIsTriedOnceMoreAndThenExplained)
{
    outcomes["broadcastvideo"] = refused;
    EXPECT_EQ(
        rig.error_of("media:start-camera", {{"ssrc", 5}}),
        "The camera was refused (missing permissions). Check b_video_screen / b_video_camera and i_video_max_kbps "
        "(limit unknown).");
    EXPECT_THAT(video_lines(), ElementsAre(HasSubstr("max=2500000"), HasSubstr("max=1500000")));
    EXPECT_EQ(rig.error_of("media:start-camera", {{"ssrc", -1}}), "Invalid request (Ungültige SSRC)");
    outcomes["broadcastvideojoin"] = "id=2817 msg=Broadcast\\sdoes\\snot\\sexist";
    say("notifybroadcastvideo bid=9 bt=1 sclid=2");
    EXPECT_EQ(rig.error_of("media:join-broadcast", {{"broadcastId", 9}, {"type", 1}}), "video-broadcast-gone");
    EXPECT_EQ(shown(), "");
}

TEST(VideoPolicy, KeepsWithinTheServersLimit)
{
    const struct {
        std::int64_t wanted;
        Limit limit;
        std::int64_t sent;
        std::optional<std::int64_t> retried;
    } cases[] = {{4'000'000, 1200, 1'200'000, 720'000},
                 {0, 1200, 1'200'000, 720'000},
                 {4'000'000, -7, 4'000'000, 2'400'000},
                 {0, -1, 0, {}},
                 {4'000'000, 0, 0, {}},
                 {3'000'000, {}, 2'500'000, 1'500'000},
                 {150'000, {}, 150'000, {}}};
    for (const auto& [wanted, limit, sent, retried] : cases) {
        EXPECT_EQ(effective_bitrate(wanted, limit), sent);
        EXPECT_EQ(retry_bitrate(sent, wanted, limit), retried);
    }
    EXPECT_EQ(retry_bitrate(2'500'000, 4'000'000, 800), 800'000); // learned meanwhile
    EXPECT_EQ(retry_bitrate(2'500'000, 4'000'000, 90), std::nullopt);
}

TEST_F(Media, RightsComeFromTheServersPermissionsAndAreAskedForOnce)
{
    lines["permidgetbyname"] = {"permsid=b_video_screen permid=11|permsid=b_video_camera permid=12"
                                "|permsid=i_video_max_kbps permid=13"};
    lines["permget"] = {"permsid=i_video_max_kbps permvalue=-2|permsid=i_video_max_kbps permvalue=900"};
    say("notifyclientneededpermissions permid=11 permvalue=0|permid=12 permvalue=-1");
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(rig.get("media:get-video-permissions"),
                  json({{"camera", true}, {"maxKbps", 900}, {"screen", false}}));
    EXPECT_EQ(rig.server().asked("permidgetbyname").size(), 1);
    EXPECT_EQ(rig.server().asked("permget").size(), 1);
    say("notifyclientneededpermissions permid=13 permvalue=-5");
    EXPECT_EQ(rig.get("media:get-video-permissions")["maxKbps"], -1);
}

TEST_F(Media, RightsAreKnownAlsoWhereTheServerTellsNumbersOnlyInItsList)
{
    outcomes["permidgetbyname"] = refused;
    lines["permissionlist"] = {"notifypermissionlist permid=11 permname=b_video_screen|permid=13 "
                               "permname=i_video_max_kbps"};
    say("notifyclientneededpermissions permid=11 permvalue=0|permid=13 permvalue=700");
    EXPECT_EQ(rig.get("media:get-video-permissions"), json({{"camera", true}, {"maxKbps", 700}, {"screen", false}}));
}

TEST_F(Media, AStopThatOvertakesTheQuestionAboutRightsLeavesNothingRunning)
{
    unanswered = {"permidgetbyname"};
    const int start = rig.begin("media:start-camera", {{"ssrc", 5}});
    rig.get("media:stop-stream", {{"mode", "camera"}});
    pass(65s); // the question is asked in two ways
    EXPECT_TRUE(rig.is_answered(start));
    EXPECT_THAT(video_lines(), ElementsAre("broadcastvideo type=0 ssrc=0"));
}

TEST_F(Media, OneWindowDrivesASessionUntilItEndsItOrGoes)
{
    const json offer = {{"mode", "offer"}, {"sdp", "v=0"}}, ninth = {{"broadcastId", 9}, {"type", 0}};
    rig.get("media:rtc-description", offer);
    rig.get("media:join-broadcast", ninth);
    rig.get("media:join-broadcast", {{"broadcastId", 10}, {"type", 0}});
    const std::pair<std::string, json> others[] = {
        {"rtc-description", offer}, {"rtc-ice-candidate", {{"candidate", "x"}}},
        {"rtc-session-reset", {}},  {"join-broadcast", ninth},
        {"leave-broadcast", ninth}, {"start-camera", {{"ssrc", 5}}}};
    for (const auto& [channel, payload] : others)
        EXPECT_THAT(rig.error_of("media:" + channel, payload, "other"), testing::StartsWith("rtc-not-owner: "));
    all_sent();
    // A page that loads anew has forgotten what it watched.
    rig.desktop.take({{"desktop", "load"}, {"window", "main"}});
    rig.loop.settle();
    EXPECT_THAT(all_sent(),
                testing::IsSupersetOf(
                    {"broadcastvideoleave bt=0 bid=10", "broadcastvideoleave bt=0 bid=9", "rtcsessionreset"}));
    EXPECT_EQ(rig.error_of("media:rtc-description", offer, "other"), "");
    fall_silent();
    pass(3s);
    accept();
    EXPECT_EQ(rig.error_of("media:rtc-description", offer), "");
}

TEST_F(Media, TheListOfBroadcastsFollowsTheServerAndEndsWithTheConnection)
{
    say("notifybroadcastvideo bid=4 bt=1 sclid=2|bid=5 bt=0 sclid=2|bid=6 bt=2 sclid=3|bid=x streamid=7 bt=0 sclid=3");
    EXPECT_EQ(shown(), "2:0 2:1 3:0");
    EXPECT_EQ(broadcasts()[0]["nickname"], "Kim");
    EXPECT_EQ(rig.get("media:list-broadcasts"), broadcasts());
    say("notifyclientleftview cfid=3 ctid=0 reasonid=8 clid=3");
    EXPECT_EQ(shown(), "2:0 2:1");
    say("notifybroadcastvideo bid=4 bt=1 sclid=2");
    EXPECT_EQ(shown(), "2:1");
    pass(1s); // in a quiet channel a second list is a new one all the same
    say("notifybroadcastvideo");
    EXPECT_EQ(shown(), "");
    say("notifybroadcastvideo bid=4 bt=1 sclid=2");
    EXPECT_THAT(tab->screen_live_clients, testing::SizeIs(1));
    fall_silent();
    EXPECT_EQ(shown(), "");
    EXPECT_THAT(tab->screen_live_clients, IsEmpty());
}

TEST_F(Media, ViewersOutlastAListThatNamesOthersFirst)
{
    say("notifybroadcastvideo bid=4 bt=1 sclid=1");
    say("notifyrtcstreamassignment streamid=4 sclid=1 media=3");
    say("notifystreamjoined streamid=4 clid=2 clname=Kim|streamid=4 clid=7");
    EXPECT_EQ(viewers(), "Kim Client 7");
    pass(1s);
    say("notifybroadcastvideo bid=9 bt=0 sclid=3|bid=4 bt=1 sclid=1");
    say("notifystreamleft streamid=4 clid=7");
    EXPECT_EQ(viewers(), "Kim");
    say("notifybroadcastvideo bid=9 bt=0 sclid=3");
    say("notifyclientupdated clid=2 client_away=0");
    EXPECT_EQ(viewers(), "");
}

TEST_F(Media, BroadcastsFollowTheUserIntoTheNextChannel)
{
    rig.get("media:start-screen-share", {{"ssrc", 5}});
    rig.get("media:start-camera", {{"ssrc", 6}});
    all_sent();
    // Passing through a channel that allows nothing ends nothing.
    say("notifyclientmoved ctid=2 clid=1 reasonid=0");
    say("notifyclientmoved ctid=3 clid=1 reasonid=0");
    pass(300ms);
    EXPECT_THAT(
        video_lines(),
        ElementsAre("requeststreaminfo", "requeststreaminfo", HasSubstr("type=1 ssrc=5"), HasSubstr("type=0 ssrc=6")));
    outcomes["broadcastvideo"] = refused;
    say("notifyclientmoved ctid=1 clid=1 reasonid=0");
    pass(300ms);
    EXPECT_THAT(seen("media:on-local-broadcast-ended", "mode"), ElementsAre("screen", "camera"));
    EXPECT_THAT(seen("media:on-local-broadcast-ended", "reason"), ElementsAre("permission", "permission"));
    all_sent();
    say("notifyclientmoved ctid=2 clid=1 reasonid=0");
    pass(300ms);
    EXPECT_THAT(all_sent(), ElementsAre("requeststreaminfo"));
}

TEST_F(Media, WhatWasChosenForOneChannelIsNotShownInAnother)
{
    const json chosen = {{"ssrc", 5}, {"channel", 1}};
    rig.get("media:start-camera", chosen);
    // The server has moved the user before it hears of the screen.
    lines["broadcastvideo"] = {"notifyclientmoved ctid=2 clid=1 reasonid=1"};
    all_sent();
    EXPECT_THAT(rig.error_of("media:start-screen-share", chosen), HasSubstr("another channel"));
    EXPECT_THAT(video_lines(),
                ElementsAre(HasSubstr("type=1 ssrc=5"), "requeststreaminfo", "broadcastvideo type=1 ssrc=0"));
    EXPECT_THAT(rig.error_of("media:start-screen-share", chosen), HasSubstr("another channel"));
    EXPECT_THAT(video_lines(), ElementsAre());

    // Nor when it had to wait for its turn.
    say("notifyclientmoved ctid=1 clid=1 reasonid=1");
    lines.clear();
    outcomes["broadcastvideo"] = "id=524 msg=flooding";
    const int start = rig.begin("media:start-screen-share", chosen);
    all_sent();
    say("notifyclientmoved ctid=2 clid=1 reasonid=1");
    outcomes.clear();
    pass(2s);
    EXPECT_FALSE(rig.finish(start));
    EXPECT_THAT(video_lines(), Not(Contains(HasSubstr("type=1 ssrc=5"))));
}

TEST_F(Media, AllSharingCanBeStoppedWithoutThePage)
{
    rig.get("media:start-screen-share", {{"ssrc", 5}});
    EXPECT_TRUE(is_sharing(*rig.app));
    all_sent();
    stop_sharing(*rig.app);
    EXPECT_FALSE(is_sharing(*rig.app));
    EXPECT_THAT(video_lines(), ElementsAre("broadcastvideo type=1 ssrc=0"));
    EXPECT_THAT(seen("media:on-local-broadcast-ended", "mode"), ElementsAre("screen"));
}

TEST_F(Media, WatchMessagesAreCheckedInBothDirections)
{
    const std::pair<const char*, const char*> cases[] = {
        {R"({"type": "control"})", R"({"payload":{},"type":"control"})"},
        {R"({"type": "control", "payload": {"followingId": 7.0, "extra": 1, "guestControl": true}})",
         R"({"payload":{"followingId":7,"guestControl":true},"type":"control"})"},
        {R"({"type": "update-status", "payload": {"status": {"status": "playing", "time": 12, "x": 1}}})",
         R"({"payload":{"status":{"status":"playing","time":12.0}},"type":"update-status"})"},
        {R"({"type": "play"})", ""},
        {R"({"type": "control", "payload": 5})", ""},
        {R"({"type": "control", "payload": {"followingId": 7.5}})", ""},
        {R"({"type": "control", "payload": {"followingId": -1}})", ""},
        {R"({"type": "control", "payload": {"status": {"status": "paused", "time": -0.5}}})", ""},
    };
    for (const auto& [message, carried] : cases) {
        SCOPED_TRACE(message);
        const std::string error = rig.error_of("media:watch-together-send", json::parse(message));
        EXPECT_EQ(error, *carried ? "" : "Invalid request (Ungültige Watch-Together-Nachricht)");
        const auto commands = rig.server().asked("plugincmd");
        EXPECT_EQ(commands.size(), *carried ? 1u : 0u);
        if (!commands.empty())
            EXPECT_EQ(arg(commands[0].row, "data"), carried);
        rig.lines.clear();
        all_sent();
        const std::string data = replace_all(message, " ", "\\s");
        say("notifyplugincmd name=dozevaza-w2g invokerid=2 invokername=Kim invokeruid=kim= data=" + data);
        say("notifyplugincmd name=dozevaza-w2g invokerid=0 data=" + data);
        say("notifyplugincmd name=other invokerid=2 data=" + data);
        const std::vector<json> events = rig.events("media:on-watch-together");
        ASSERT_EQ(events.size(), *carried ? 1u : 0u);
        if (!events.empty())
            EXPECT_EQ(to_text(events[0]["message"]), carried);
    }
}

TEST_F(Media, WhoeverLeavesTheServerEndsTheirFilm)
{
    const json own = rig.get("media:watch-together-send", {{"type", "player-closed"}});
    EXPECT_EQ(own["clientId"], 1);
    EXPECT_EQ(own["clientName"], "Me");
    const struct {
        const char* leaves;
        std::size_t events;
    } cases[] = {{"cfid=1 ctid=0 reasonid=3", 1}, {"cfid=1 ctid=0 reasonid=8", 2}, {"cfid=1 ctid=0 reasonid=5", 2}};
    for (const auto& [leaves, events] : cases) {
        SCOPED_TRACE(leaves);
        rig.lines.clear();
        say("notifyplugincmd name=dozevaza-w2g invokerid=2 invokername=Kim invokeruid=kim= "
            R"(data={"type":"update-status"})");
        say(std::string("notifyclientleftview clid=2 ") + leaves);
        const std::vector<json> told = rig.events("media:on-watch-together");
        ASSERT_EQ(told.size(), events);
        EXPECT_EQ(told.back()["clientUniqueId"], "kim=");
        EXPECT_EQ(told.back()["message"]["type"], events == 2 ? "player-closed" : "update-status");
    }
}

TEST(VideoSearch, FindsEachVideoOnce)
{
    WebServer server;
    Rig rig([&](orvane_yorn::Setup& setup) { setup.services = {{"*", ""}, {"videoSearch", server.address()}}; });
    const std::string video =
        R"({"videoRenderer": {"videoId": "abcdefghi-_", "title": {"runs": [{"text": "A "}, {"text": "song"}]},
        "lengthText": {"simpleText": "3:20"}, "longBylineText": {"runs": [{"text": "Kim"}]}}})";
    server.serve("POST /youtubei/v1/search",
                 R"({"contents": [{"deep": [)" + video + "," + video
                     + R"(]}, {"videoRenderer": {"videoId": "short"}}]})");
    EXPECT_EQ(rig.get("media:watch-together-search", "  "), json::array());
    EXPECT_EQ(rig.get("media:watch-together-search", " a song "),
              json::parse(R"([{"videoId": "abcdefghi-_", "title": "A song", "channel": "Kim", "duration": "3:20",
                  "published": "", "views": ""}])"));
    EXPECT_THAT(server.requests().at(0).body, testing::HasSubstr(R"("query":"a song")"));
    server.serve("POST /youtubei/v1/search", "", 503);
    EXPECT_EQ(rig.error_of("media:watch-together-search", {{"query", "x"}}), "YouTube search failed (HTTP 503)");
}

} // namespace
} // namespace orvane_yorn::tests
