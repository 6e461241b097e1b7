/*
 * Speaks loudly where nobody may listen and quietly elsewhere, then measures what the connections
 * were sent: a peak under 3 * quiet means that nothing private got out. The parametrised tests
 * take their steps from tables of deeds, so a new case is mostly a new row. Order matters: deeds
 * often follow a private burst at once, while the encoder may still be behind, and a peak is
 * measured after say_openly has shown that the encoder caught up.
 */
#include "audio/studio.hpp"
#include "session/server.hpp"

namespace orvane_yorn::tests {
namespace {

using protocol::Uplink;
using Kind = desktop::WindowEvent::Kind;

// The microphone delivers in bursts, so the encoder always lags behind the user's keys, while others talk and the
// speakers play. What is said in private is loud, all else is quiet: the one can't hide in the other.
struct Private : Studio {
    static constexpr float quiet = 0.05f, loud = 0.8f;

    Private()
    {
        rig.get("voice:set-voice-activation", {{"enabled", false}, {"pushToTalk", true}});
        ear = connect();
    }

    void say_in_private()
    {
        // Thirty whole frames, so the silence after them fills a frame of its own and a microphone
        // that reopens there lets no loud sample out.
        sound.speak(tone(30 * frame_size, loud));
        // The frame in which the microphone opens is sent whole.
        sound.speak(Samples(frame_size));
    }

    // When this has arrived, the encoder is through with all that was said before.
    void say_openly(const Ear& listener)
    {
        // A pitch for each sentence, 1500 Hz for the first and 2000 for the second: the ear keeps
        // all its frames, and an earlier sentence must not pass for this one.
        const double hertz = 1000 + 500 * ++sentences;
        sound.speak(tone(5 * frame_size, quiet, hertz));
        rig.loop.until([&] { return loudness(decoded(listener.heard()), hertz) > quiet / 2; });
    }

    // Of what the whole channel hears.
    static float loudest(const Ear& listener)
    {
        std::vector<Uplink> frames = listener.heard();
        // A private whisper may be loud and still be right, so it must not count here.
        std::erase_if(frames, [](const Uplink& frame) { return frame.whisper.has_value(); });
        return peak(decoded(frames));
    }

    void whisper_to(const json& target)
    {
        rig.get("voice:start-whisper", target);
        rig.get("voice:set-whisper-held", true);
    }

    void happens(Kind kind, const std::string& window = "main")
    {
        features::audio::feature.on_window(*rig.app, {window, kind});
    }

    std::shared_ptr<Ear> ear;
    int sentences = 0;
    // Declared last, so it is stopped and joined before the other members and the engine it uses
    // are destroyed.
    std::jthread others{[this, &voice = engine()](std::stop_token stop) {
        const std::vector<Packet> packets = encoded(tone(frame_size));
        for (std::uint16_t id = 0; !stop.stop_requested(); ++id) {
            voice.push_downlink("elsewhere", {id, std::uint16_t(id % 4), 4, false, false, packets[0]});
            sound.listen(block_size);
            std::this_thread::sleep_for(1ms);
        }
    }};
};

using Deed = std::function<void(Private&)>;

Deed command(std::string channel, json payload = {})
{
    return [=](Private& user) { user.rig.get(channel, payload); };
}

Deed event(Kind kind)
{
    return [=](Private& user) { user.happens(kind); };
}

// These two stand above the tables because the tables copy them, and globals of one file are
// initialised from top to bottom.
const Deed press = command("voice:set-ptt-held", true);
// Client 5 is named outright, so this whisper has a target even though nobody is known to be on
// the list.
const Deed whisper = [](Private& user) { user.whisper_to({{"clientIds", {5}}, {"listId", "friends"}}); };

struct Way {
    std::string name;
    // Three deeds are enough where closing undid the opening. Where it left the key down, as
    // muting does, the row gives a reopen that undoes the closing.
    Deed open, close, reopen = open;
};

void PrintTo(const Way& way, std::ostream* out)
{
    *out << way.name;
}

// The text "true" isn't the boolean, so it counts as letting go. In the two rows that close by
// starting a whisper, the microphone is open to all at first and the whisper has no listener,
// which must silence it rather than send the words to the channel.
const Way ways[] = {
    {"Muting", press, command("voice:set-muted", true), command("voice:set-muted", false)},
    {"MutingAWhisper", whisper, command("voice:set-muted", true), command("voice:set-muted", false)},
    {"Deafening", press, command("voice:set-deafened", true), command("voice:set-deafened", false)},
    {"GoingAway", press, [](Private& user) { user.rig.begin("connection:set-away", {{"away", true}}); },
     [](Private& user) { user.rig.begin("connection:set-away"); }},
    {"LettingGo", press, command("voice:set-ptt-held", false)},
    {"LettingGoWhileThePageHangs", press,
     [](Private& user) {
         // The page sends no voice:set-ptt-held here: the window's event and a second of loop
         // time, which wait has to pass because the clock stands still, must do.
         user.happens(Kind::Released);
         user.wait(1s);
     }},
    {"LettingGoWithoutABoolean", press, command("voice:set-ptt-held", "true")},
    {"SwitchingTheKeyOff", press, command("voice:configure-ptt", {{"enabled", false}})},
    {"ChoosingPushToTalk", command("voice:set-voice-activation", {{"enabled", false}, {"pushToTalk", false}}),
     command("voice:apply-startup-preferences", {{"pushToTalk", true}})},
    {"TestingTheMicrophone", press, command("voice:start-mic-level-test"), command("voice:stop-mic-level-test")},
    {"AReload", press, event(Kind::LoadStarted)},
    {"ACrash", press, event(Kind::PageCrashed)},
    {"AClosedWindow", press, event(Kind::Destroyed)},
    {"LettingGoOfAWhisper", whisper, command("voice:set-whisper-held", false)},
    {"StoppingAWhisper", whisper, command("voice:stop-whisper")},
    {"WhisperingToAListWithNobodyThere",
     command("voice:set-voice-activation", {{"enabled", false}, {"pushToTalk", false}}),
     [](Private& user) { user.whisper_to({{"listId", "friends"}}); }, command("voice:stop-whisper")},
    {"AWhisperKeyOfWhichABusyPageHasNotHeard",
     command("voice:set-voice-activation", {{"enabled", false}, {"pushToTalk", false}}),
     [](Private& user) {
         // The binding must equal the key of the event below, which begins the whisper before the
         // page has sent voice:set-whisper-key.
         const json hold = {{"id", "friends"}, {"binding", "ctrl+f8"}};
         user.rig.get("voice:configure-whisper-holds", {{"holds", json::array({hold})}});
         features::audio::feature.on_window(*user.rig.app, {"main", Kind::Pressed, {}, "ctrl+f8"});
     },
     command("voice:set-whisper-key", {{"listId", "friends"}, {"down", false}})},
    {"RemovingTheWhisperList", whisper, command("voice:configure-whisper-holds")},
    {"ACrashDuringAWhisper", whisper, event(Kind::PageCrashed)},
};

class ClosedMicrophone : public testing::TestWithParam<Way>, public Private {};

TEST_P(ClosedMicrophone, LetsNothingOut)
{
    GetParam().open(*this);
    say_openly(*ear);
    // Once the encoder has been through it before the microphone opens again, once it hasn't.
    for (bool in_a_hurry : {false, true}) {
        // Gives the encoder a backlog, so that closing comes while open speech may still be
        // queued.
        sound.speak(tone(10 * frame_size, quiet));
        GetParam().close(*this);
        say_in_private();
        // Waiting for this means the closing has taken effect. In the hurried round the microphone
        // reopens while loud frames may still be queued, and they must be dropped all the same.
        if (!in_a_hurry)
            rig.loop.until([&] { return state()["talking"] == false; });
        GetParam().reopen(*this);
        say_openly(*ear);
    }
    EXPECT_LT(peak(decoded(ear->heard())), 3 * quiet);
}

INSTANTIATE_TEST_SUITE_P(By, ClosedMicrophone, testing::ValuesIn(ways), testing::PrintToStringParamName());

// Here closing takes away the whisper's target while its key stays down. LostKey never calls
// reopen.
const Way ways_to_lose_the_key[] = {
    {"TheWindowLosesTheKeyboard", whisper, command("voice:lose-whisper-key")},
    {"AReload", whisper, event(Kind::LoadStarted)},
    {"ACrash", whisper, event(Kind::PageCrashed)},
    {"TheListIsDeleted", whisper, command("voice:configure-whisper-holds")},
    {"ThePageHangs", whisper,
     [](Private& user) {
         user.happens(Kind::Blurred);
         user.wait(1s);
     }},
    {"NobodyOnTheListIsThere", [](Private& user) { user.whisper_to({{"listId", "friends"}}); },
     command("voice:lose-whisper-key")},
};

class LostKey : public testing::TestWithParam<Way>, public Private {};

TEST_P(LostKey, LeavesTheRestOfTheSentenceUnheard)
{
    // Open without any key, so that words the lost whisper doesn't hold back would go to the whole
    // channel.
    rig.get("voice:set-voice-activation", {{"enabled", false}, {"pushToTalk", false}});
    GetParam().open(*this);
    say_in_private();
    GetParam().close(*this);
    EXPECT_EQ(rig.events("voice:on-whisper-error").back()["message"], rig.app->t("whisper.lost"));
    EXPECT_EQ(rig.app->directory.transmit, "");
    for (int words = 0; words < 3; ++words)
        say_in_private();
    // The key still counts as held, which keeps the rest of the sentence from going out until
    // voice:stop-whisper ends it.
    EXPECT_EQ(state()["whisperHeld"], true);
    rig.get("voice:stop-whisper");
    say_openly(*ear);
    EXPECT_LT(loudest(*ear), 3 * quiet);
    EXPECT_FALSE(ear->heard().back().whisper);
}

INSTANTIATE_TEST_SUITE_P(When, LostKey, testing::ValuesIn(ways_to_lose_the_key), testing::PrintToStringParamName());

struct Privacy : testing::Test, Private {};

TEST_F(Privacy, NothingSaidAfterLeavingReachesThisServerOrTheNext)
{
    press(*this);
    rig.get("voice:start-recording"); // keeps the device open
    for (const char* leave : {"connection:disconnect", "connection:disconnect-all"}) {
        say_openly(*ear);
        rig.get(leave);
        say_in_private();
        // The tab is named after the command, which gives each round a new id. The old ear is kept
        // to be measured too.
        const auto left = std::exchange(ear, connect(leave));
        say_openly(*ear);
        EXPECT_LT(std::max(loudest(*left), loudest(*ear)), 3 * quiet);
    }
}

TEST_F(Privacy, MutingInMidSentenceEndsTheBurstForThoseWhoHeardIt)
{
    whisper(*this);
    say_openly(*ear);
    rig.get("voice:set-muted", true);
    // An empty frame ends the burst. It must carry the whisper's target, and nothing waits here,
    // so it has to be out when the command returns.
    EXPECT_THAT(ear->heard().back(), testing::FieldsAre(testing::IsEmpty(), protocol::WhisperTargets{.clients = {5}}));
}

TEST_F(Privacy, OnlyTheWindowThatHoldsAKeyLetsGoOfItByClosing)
{
    press(*this);
    whisper(*this);
    happens(Kind::Destroyed, "settings");
    happens(Kind::Resized);
    EXPECT_EQ(state()["pttHeld"], true);
    EXPECT_EQ(state()["whisperHeld"], true);
}

TEST_F(Privacy, AWhisperThatTheEncoderHasNotReachedIsNotSaidAloud)
{
    press(*this);
    whisper(*this);
    // Push-to-talk is down as well, so the microphone is open to the channel once the whisper
    // stops. Frames queued before that must not change over with it.
    say_in_private();
    rig.get("voice:stop-whisper");
    say_openly(*ear);
    EXPECT_LT(loudest(*ear), 3 * quiet);
}

TEST_F(Privacy, WhoeverGetsTheIdOfOneWhoLeftDoesNotHearTheWhisperToHim)
{
    rig.server().say("notifycliententerview ctid=1 clid=5 client_nickname=Carl");
    settle();
    whisper(*this);
    say_openly(*ear);
    // From now on id 5 may be given to somebody else, so loud frames addressed to it would be a
    // leak; that is why the peak below includes whispers.
    rig.server().say("notifyclientleftview clid=5");
    settle();
    say_in_private();
    rig.get("voice:stop-whisper");
    press(*this);
    say_openly(*ear);
    EXPECT_LT(peak(decoded(ear->heard())), 3 * quiet);
}

struct Loss {
    std::string name;
    json target;
    Deed happens;
};

void PrintTo(const Loss& loss, std::ostream* out)
{
    *out << loss.name;
}

Deed line(std::string text)
{
    return [=](Private& user) { user.rig.server().say(text); };
}

void reconnect(Private& user)
{
    session::Directory& directory = user.rig.app->directory;
    session::Tab& tab = *directory.active_tab();
    // Plays a lost connection by hand: the tab forgets what it knew of the server, and
    // audio_changed passes each state on. The key must stay held in between.
    tab.state = session::State::Reconnecting;
    session::clear_remote(tab);
    session::audio_changed(directory);
    EXPECT_EQ(user.state()["whisperHeld"], true);
    tab.state = session::State::Connected;
    session::audio_changed(directory);
}

const Loss losses[] = {
    {"Leaves", {{"clientIds", {5}}}, line("notifyclientleftview clid=5 ctid=0")},
    {"GoesOutOfView", {{"clientIds", {5}}}, line("notifyclientleftview clid=5 ctid=7")},
    {"IsInAChannelThatIsUnsubscribed", {{"clientIds", {5}}}, line("notifychannelunsubscribed cid=3")},
    {"IsADeletedChannel", {{"channelIds", {3}}}, line("notifychanneldeleted cid=3")},
    {"LosesTheConnection", {{"clientIds", {5}}, {"channelIds", {3}}}, reconnect},
    {"LosesTheConnectionWithTheKeyDown", {{"clientIds", {5}}, {"listId", "friends"}}, reconnect},
};

class LostListener : public testing::TestWithParam<Loss>, public Private {};

TEST_P(LostListener, LeavesAWhisperThatNobodyHears)
{
    rig.get("voice:set-voice-activation", {{"enabled", false}, {"pushToTalk", false}});
    rig.server().say("notifychannelcreated cid=3 cpid=0 channel_name=Den");
    rig.server().say("notifycliententerview ctid=3 clid=5 client_nickname=Carl");
    settle();
    whisper_to(GetParam().target);
    EXPECT_TRUE(next_frame(*ear).whisper);
    GetParam().happens(*this);
    settle();
    EXPECT_EQ(state()["whisperHeld"], true);
    EXPECT_EQ(state()["whisperTarget"]["clientIds"], json::array());
    EXPECT_EQ(state()["whisperTarget"]["channelIds"], json::array());
    // One report for each loss, even where a client and a channel vanish together.
    EXPECT_THAT(rig.events("voice:on-whisper-error"), testing::SizeIs(1));
    say_in_private();
    rig.get("voice:stop-whisper");
    say_openly(*ear);
    EXPECT_LT(loudest(*ear), 3 * quiet);
}

INSTANTIATE_TEST_SUITE_P(Who, LostListener, testing::ValuesIn(losses), testing::PrintToStringParamName());

TEST_F(Privacy, AWhisperFindsNobodyAgain)
{
    auto enters = [this](int id, const std::string& name) {
        // The name with an equals sign added serves as the unique id: Carl becomes "Carl=", as in
        // the target below.
        rig.server().say(fmt::format(
            "notifycliententerview ctid=1 clid={} client_nickname={} client_unique_identifier={}=", id, name, name));
        settle();
    };
    for (const Deed& loss : {line("notifyclientleftview clid=5"), Deed(reconnect)}) {
        enters(5, "Carl");
        whisper_to({{"people", json::array({{{"clientId", 5}, {"clientUniqueId", "Carl="}}})}});
        EXPECT_EQ(state()["whisperTarget"]["clientIds"], json({5}));
        loss(*this);
        // The old id comes back with another person, then the old person with another id. Neither
        // may revive the target.
        for (const auto& [id, name] : {std::pair(5, "Vera"), {9, "Carl"}}) {
            enters(id, name);
            EXPECT_EQ(state()["whisperTarget"]["clientIds"], json::array());
        }
        rig.server().say("notifyclientleftview clid=5|clid=9");
        settle();
    }
    // Nor on another server, under the same tab's id.
    rig.app->directory.close_link("a");
    ear = connect("a");
    EXPECT_EQ(state()["whisperHeld"], false);
}

TEST_F(Privacy, AWhisperNeverReachesAnotherServer)
{
    const auto first = ear;
    const auto second = connect("b");
    press(*this);
    // The user looks at "b" while "a" hears them; the ids are those of "b".
    rig.get("connection:set-active", {{"connectionId", "a"}});
    rig.get("voice:set-muted", false);
    rig.get("connection:set-active", {{"connectionId", "b"}});
    say_openly(*first);
    whisper(*this);
    say_openly(*second);
    // The whisper was begun on "b" and stays there: switching to "a" with the key down must not
    // carry the loud words over.
    say_in_private();
    rig.get("connection:set-active", {{"connectionId", "a"}});
    say_in_private();
    rig.get("voice:set-whisper-held", false);
    say_openly(*first);

    for (const Uplink& frame : first->heard())
        EXPECT_FALSE(frame.whisper);
    for (const Uplink& frame : second->heard())
        EXPECT_TRUE(frame.whisper);
    EXPECT_LT(loudest(*first), 3 * quiet);
}

} // namespace
} // namespace orvane_yorn::tests
