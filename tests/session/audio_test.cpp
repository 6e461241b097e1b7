/*
 * Checks who hears the user's microphone when several servers are open, and what mute, deafen and
 * away do to each other. Keys are pressed on the active tab, and the outcome is read from three
 * sides: the flags the server was told, the view given to the voice engine, and the connection a
 * spoken frame reaches. Connections are counted in the order they were dialled, attempts to
 * reconnect included, so the digits that tests expect are positions in that list.
 */
#include "session/audio.hpp"
#include "session/fixture.hpp"

namespace orvane_yorn::tests {
namespace {

struct Microphone : Session {
    // m: mute, d: deafen, a: away; a capital letter takes it back.
    void press(std::string_view keys)
    {
        for (char key : keys) {
            // Small letters lie behind the capitals in ASCII, so one comparison tells switching on
            // from taking back.
            const bool on = key >= 'a';
            if (key == 'm' || key == 'M') {
                session::set_muted(directory, on);
            } else if (key == 'd' || key == 'D') {
                session::set_deafened(directory, on);
            } else {
                rig.get("connection:set-away", {{"away", on}});
            }
        }
    }

    // As that server was last told: microphone, then speakers.
    std::string told(std::size_t server)
    {
        std::string flags;
        // The last update that carries the flags wins. Others, such as those for away or a
        // nickname, are passed over.
        for (const codec::ParsedCommand& update : rig.connections.at(server)->asked("clientupdate"))
            if (update.row.contains("client_input_muted"))
                flags = arg(update.row, "client_input_muted") + arg(update.row, "client_output_muted");
        return flags;
    }

    // Which connection got the frame: "0", "1", or "" for none.
    std::string speak()
    {
        // Without an audience no frame is handed over, which is how a muted microphone gives "".
        if (const auto& audience = rig.voice->view.audience)
            rig.voice->speak(audience->connection_id, {{1}});
        std::string got;
        // Taking the frames out of each connection makes every call start from nothing. Frames
        // without sound only mark an end and don't count as being heard.
        for (std::size_t index = 0; index < rig.connections.size(); ++index)
            if (std::ranges::any_of(std::exchange(rig.connections[index]->frames, {}),
                                    [](const protocol::Uplink& frame) { return !frame.opus.empty(); }))
                got += std::to_string(index);
        return got;
    }

    TabRef second_tab() { return connect({{"address", "two.example"}, {"newTab", true}}); }

    // The base class has built the rig by the time this reference is bound.
    session::Directory& directory = rig.app->directory;
};

TEST_F(Microphone, MuteDeafenAndAwayRememberWhatWasBefore)
{
    // The keys are followed by the flags expected for microphone and speakers. In "mdD" the
    // microphone was muted before deafening, so undeafening leads back to "10". In "mdM" unmuting
    // also ends the deafening, hence "00". In "aMD" the user is still away, so both stay off.
    const std::pair<std::string, std::string> cases[] = {
        {"m", "10"},   {"d", "11"},   {"dD", "00"},  {"mdD", "10"}, {"mdM", "00"}, {"dmD", "10"}, {"ddD", "00"},
        {"aMD", "11"}, {"aaA", "00"}, {"maA", "10"}, {"daA", "11"}, {"amA", "10"}, {"adA", "11"}, {"adAD", "00"},
    };
    connect();
    for (const auto& [keys, flags] : cases) {
        // Ending away and then unmuting brings any state left by the previous case back to "00".
        press("AM" + keys);
        const voice::AudioView& view = rig.voice->view;
        EXPECT_EQ(told(0), flags) << keys;
        EXPECT_EQ(fmt::format("{:d}{:d}", view.muted, view.deafened), flags) << keys;
        EXPECT_EQ(view.deafened_connections.size(), std::size_t(view.deafened)) << keys;
        EXPECT_EQ(speak(), flags == "00" ? "0" : "") << keys;
    }
}

TEST_F(Microphone, TheChoiceOutlastsTheProgram)
{
    press("m");
    rig.loop.wait(rig.app->store.written());
    const fs::path file = rig.folder.path / "audio-prefs.json";
    EXPECT_EQ(contents(file),
              "{\n  \"inputMuted\": true,\n  \"outputMuted\": false,\n  \"micMutedBeforeDeafen\": false\n}");
    // Forgetting the choice in memory and starting again stands in for a new run, so the muted tab
    // below can only come from the file.
    directory.preferred = {};
    directory.start();
    EXPECT_TRUE(dial()->input_muted());

    // One value of the wrong type makes the whole file count for nothing: the valid inputMuted is
    // not taken over either.
    put_file(file, R"({"inputMuted": true, "outputMuted": "yes"})");
    EXPECT_EQ(session::load_preferred_audio(rig.app->store), session::PreferredAudio());
}

TEST_F(Microphone, OnlyWhatTheUserSwitchedIsRemembered)
{
    auto starts_muted = [&] {
        rig.loop.wait(rig.app->store.written());
        return session::load_preferred_audio(rig.app->store).input_muted;
    };
    connect();
    // Opening the second tab closed the microphone of the first. That was not the user's doing,
    // and neither it nor the away that follows may be saved as a wish to start muted.
    directory.close_tab(second_tab()->id); // the first one is shown as closed now
    press("a");
    directory.close_all();
    EXPECT_FALSE(starts_muted());
    connect();
    // Connections 0 and 1 are used up, so the new one is 2, and it starts open.
    EXPECT_EQ(speak(), "2");
    press("m");
    EXPECT_TRUE(starts_muted());
}

TEST_F(Microphone, OnlyOneTabHasItOpen)
{
    TabRef one = connect(), two = second_tab();
    EXPECT_EQ(told(0), "10");
    EXPECT_EQ(speak(), "1");

    // Looking at another tab doesn't move the microphone. The view shows it as muted here and open
    // elsewhere, and speech still goes to connection 1.
    directory.set_active(one->id);
    EXPECT_TRUE(rig.voice->view.muted && rig.voice->view.mic_elsewhere);
    EXPECT_EQ(speak(), "1");
    press("M");
    EXPECT_TRUE(two->input_muted());
    EXPECT_EQ(speak(), "0");

    // A tab that was away and ends doesn't take the microphone from the one in use.
    press("a");
    directory.set_active(two->id);
    press("M");
    rig.connections[0]->say("notifyclientleftview clid=1 reasonid=5");
    rig.loop.settle();
    // The end of the connection takes back away, and with it the closed speakers, but the
    // microphone stays closed because the other tab has it.
    EXPECT_TRUE(one->input_muted() && !one->output_muted());
    EXPECT_EQ(speak(), "1");

    // A tab that is used again starts open, so the others close.
    connect({{"newTab", true}});
    EXPECT_TRUE(two->input_muted());
    EXPECT_EQ(speak(), "2");
}

TEST_F(Microphone, StaysWhereItIsUntilTheUserMeansOthers)
{
    const TabRef one = connect(), two = second_tab();
    directory.set_active(one->id);
    // Muting and unmuting at once gives the microphone back to the tab that had it, even though
    // another one is being looked at.
    press("mM"); // a cough
    EXPECT_EQ(speak(), "1");
    press("m");
    // Switching tabs between the two presses breaks that link, so unmuting now means the tab in
    // front.
    directory.set_active(two->id);
    directory.set_active(one->id);
    press("M");
    EXPECT_EQ(speak(), "0");
    press("m");
    // The state is set by hand: the tab is chosen while reconnecting and connected again by the
    // time the user unmutes, so it must get the microphone.
    two->state = session::State::Reconnecting; // it is back before they speak
    directory.set_active(two->id);
    two->state = session::State::Connected;
    press("M");
    EXPECT_EQ(speak(), "1");
    directory.set_active(one->id);
    press("M");

    auto notices = [&] { return std::size(rig.events("voice:on-notice")); };
    rig.lines.clear();
    // A tab still waiting for its server has no listener to offer. The microphone stays where it
    // is, also when that server answers after a lost attempt, and no notice is given.
    const TabRef three = dial({{"address", "three.example"}, {"newTab", true}, {"waitsForServer", true}});
    EXPECT_EQ(speak(), "0");
    fall_silent();
    pass(4s);
    EXPECT_EQ(speak(), "0");
    accept(); // which they no longer expect
    EXPECT_EQ(speak(), "0");
    EXPECT_EQ(notices(), 0u);

    fall_silent();
    directory.set_active(three->id);
    press("mM"); // nobody there could hear them
    EXPECT_EQ(speak(), "0");
    directory.close_tab(three->id);
    // A server entered at the first attempt does take the microphone over. Lost attempts have
    // added connections, so the newest is found by size - 1. The move is told by one notice.
    dial({{"address", "four.example"}, {"newTab", true}});
    accept();
    EXPECT_EQ(speak(), std::to_string(rig.connections.size() - 1));
    EXPECT_EQ(notices(), 1u);
}

TEST_F(Microphone, IsOnForNobodyWhenItsServerIsGone)
{
    // The connection that has the microphone ends in two ways, by a kick or by closing its tab.
    // Neither may open the microphone of the tab that remains until the user unmutes there.
    const std::function<void(const TabRef&)> ways[] = {
        [&](const TabRef&) { say("notifyclientleftview clid=1 reasonid=5"); },
        [&](const TabRef& tab) { directory.close_tab(tab->id); },
    };
    const TabRef one = connect();
    for (const auto& goes : ways) {
        const TabRef two = second_tab();
        goes(two);
        directory.set_active(one->id);
        EXPECT_EQ(speak(), "");
        EXPECT_EQ(session::microphone_of(*one), "waits");
        press("M");
        EXPECT_EQ(speak(), "0");
        directory.close_tab(two->id);
    }
}

TEST_F(Microphone, IsPowerlessWhereTheUserMayNotTalk)
{
    connect();
    // A needed talk power of 10 is more than the user has, so the microphone shows as powerless.
    // At 0 it is on again, with nothing pressed in between.
    for (const auto& [needed, shown] : {std::pair(10, "powerless"), {0, "on"}}) {
        say(fmt::format("notifychanneledited cid=1 channel_needed_talk_power={}", needed));
        EXPECT_EQ(last("connection:on-connections-changed")["connections"][0]["microphone"], shown);
    }
}

TEST_F(Microphone, OthersAreToldWhenThereIsNone)
{
    auto told_of_hardware = [this](std::size_t server) {
        std::vector<std::string> told;
        for (const codec::ParsedCommand& command : rig.connections.at(server)->asked("clientupdate"))
            if (command.row.contains("client_input_hardware"))
                told.push_back(arg(command.row, "client_input_hardware") + arg(command.row, "client_output_hardware"));
        return told;
    };
    connect();
    // Connection 0 is there for both changes and hears "01", then "11". Connection 1 is entered
    // without a microphone, is told so, and hears of its return. Connection 2 is entered when both
    // devices are there and needs no word.
    for (const bool microphone : {false, true}) {
        rig.voice->tell_hardware({.microphone = microphone});
        dial({{"address", "two.example"}, {"newTab", true}});
        accept();
    }
    EXPECT_THAT(told_of_hardware(0), ElementsAre("01", "11"));
    EXPECT_THAT(told_of_hardware(1), ElementsAre("01", "11"));
    EXPECT_THAT(told_of_hardware(2), ElementsAre());
}

TEST_F(Microphone, AFrameReachesOnlyTheServerThatItIsFor)
{
    const TabRef one = connect(), two = second_tab();
    auto got = [&](std::size_t server) { return std::exchange(rig.connections[server]->frames, {}).size(); };
    // The second tab has the microphone, so a frame for the first is dropped, while a whisper
    // through the second passes.
    rig.voice->speak(one->id, {{1}});
    rig.voice->speak(two->id, {{1}, protocol::WhisperTargets{{}, {2}}});
    EXPECT_EQ(got(0), 0u);
    EXPECT_EQ(got(1), 1u);
    directory.set_active(one->id);
    press("M");
    EXPECT_EQ(got(1), 1u); // the end of what it heard
    // A frame still on its way for the tab that lost the microphone must reach neither server.
    rig.voice->speak(two->id, {{1}, protocol::WhisperTargets{{}, {2}}});
    EXPECT_EQ(got(0) + got(1), 0u);

    rig.server().listener->on_voice({});
    EXPECT_EQ(rig.voice->frames_heard, 1);
    // Losing a connection has the voice engine drop what belongs to it, named by the tab's id.
    fall_silent();
    EXPECT_THAT(rig.voice->dropped, ElementsAre(two->id));
}

TEST_F(Microphone, WhoIsOnAServerTwiceDoesNotHearThemself)
{
    const TabRef one = connect(), two = second_tab();
    // The second tab is given an own client with number 9 and a known identity, so the two entries
    // below differ only in whether the identity matches.
    two->own_client_id = 9;
    two->clients.put({{"clid", "9"}, {"client_unique_identifier", "mine="}});
    const char* enters = "notifycliententerview ctid=1 clid=9 client_nickname=Me2 client_unique_identifier=";
    rig.connections.at(0)->say(enters + std::string("other=")); // on another server that may be anybody
    rig.loop.settle();
    // Client numbers mean something only together with the tab, so the number alone doesn't make a
    // client the user's own.
    const std::pair<std::string, std::int64_t> other{one->id, 9};
    EXPECT_FALSE(rig.voice->view.own_clients.contains(other));
    rig.connections.at(0)->say(enters + std::string("mine="));
    rig.loop.settle();
    EXPECT_TRUE(rig.voice->view.own_clients.contains(other));
}

TEST_F(Microphone, WhoMutesItIsHeardNowhere)
{
    const TabRef one = connect(), two = second_tab();
    directory.set_active(one->id);
    EXPECT_EQ(speak(), "1");
    // The mute is pressed on the first tab while the second has the microphone, and it must close
    // that one too.
    press("m");
    EXPECT_EQ(speak(), "");
    EXPECT_TRUE(two->input_muted());
    second_tab(); // nor on the next server
    EXPECT_EQ(speak(), "");
    // The newest tab is in front, so unmuting opens the microphone there.
    press("M");
    EXPECT_EQ(speak(), "2");
}

} // namespace
} // namespace orvane_yorn::tests
