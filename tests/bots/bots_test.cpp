#include "session/fixture.hpp"
#include "standin/direct.hpp"

namespace orvane_yorn::tests {
namespace {

// An admin on a server with the music bot "DJ" and two songs on its playlist. The bot's node is `bot`.
struct Bots : Session {
    // The world must exist before the base class, because the dial function given to Session needs
    // it while the member world is not yet initialised.
    Bots()
        : Bots(std::make_shared<standin::World>())
    {
    }

    void SetUp() override
    {
        // The dial comes after the bot and its songs, and the emptied log and the script come
        // after the dial, so what connecting alone causes is in neither rig.lines nor heard.
        Session::SetUp();
        const standin::Music::Bot& added = music().add_bot(*world, "DJ", 1);
        music().add_song(added.playlist, "Bell", "https://radio.example/bell.mp3", 60'000);
        music().add_song(added.playlist, "", "https://radio.example/stream", 0);
        bot = fmt::format("u-{}", added.client);
        tab = dial();
        pass(5s);
        rig.lines.clear();
        // The return code is dropped from a copy, so that heard can be compared literally while
        // scripted still gets the code it needs for a reply of its own.
        world->script = [this](standin::Client&, std::string_view name, const Row& row) {
            Row said = row;
            said.erase("return_code");
            if (!quiet.contains(name))
                heard.push_back(standin::line_of(name, {said}));
            return scripted && scripted(name, row);
        };
    }

    standin::Music& music() { return world->music; }
    json info(const char* command = "connection:load-bot-info") { return rig.get(command, bot); }
    json act(const std::string& channel, json payload)
    {
        payload["botId"] = bot;
        return rig.get("bot:" + channel, payload);
    }
    // Settles the loop before it returns, so the next request already finds what the line changed.
    void say(const std::string& line)
    {
        for (int id : world->real_clients())
            world->clients.at(id).seat->say(line);
        rig.loop.settle();
    }
    std::string database_id() { return std::to_string(music().bots.begin()->first); }

    const std::shared_ptr<standin::World> world;
    TabRef tab;
    std::string bot;
    std::vector<std::string> heard;
    // Not recorded in heard: with these in it, the exact lists that tests compare would not match.
    // The transparent comparison allows a lookup by string_view.
    std::set<std::string, std::less<>> quiet = {"clientinfo", "musicbotplayerinfo", "musicbotsetsubscription",
                                                "playlistsetsubscription", "playlistsonglist"};
    std::function<bool(std::string_view name, const Row& row)> scripted;

private:
    explicit Bots(const std::shared_ptr<standin::World>& made)
        : Session([made](orvane_yorn::Setup& setup) {
            setup.dial = [made](App&) { return standin::dial_directly(*made); };
        })
        , world(made)
    {
    }
};

TEST_F(Bots, TheBotPlaysPausesSkipsAndSeeks)
{
    // get-bot-info tells what is already known, so the playlist is empty until load-bot-info has
    // fetched the songs.
    EXPECT_EQ(info("connection:get-bot-info")["playlist"], json::array());
    const json asleep = info();
    EXPECT_EQ(asleep["state"], "Schläft");
    EXPECT_EQ(asleep["playlist"].size(), 2u);
    EXPECT_EQ(asleep["playlist"][1]["title"], "https://radio.example/stream");

    const json playing = act("player-action", {{"action", "play"}});
    EXPECT_EQ(playing["state"], "Wiedergabe");
    EXPECT_EQ(playing["currentTrack"], "Bell");
    EXPECT_EQ(playing["maxIndex"], 60'000);
    world->clock_ahead_ms += 10'000;
    EXPECT_GE(act("seek", {{"position", 30'000}})["replayIndex"], 29'900);
    EXPECT_EQ(act("player-action", {{"action", "pause"}})["state"], "Pausiert");
    EXPECT_EQ(act("player-action", {{"action", "next"}})["currentTrack"], "https://radio.example/stream");
    EXPECT_EQ(act("select-track", {{"trackId", playing["currentTrackId"]}})["currentTrack"], "Bell");
    EXPECT_EQ(act("set-volume", {{"volume", 33.333}})["volume"], 33);
    EXPECT_EQ(rig.error_of("bot:player-action", {{"botId", bot}, {"action", "Play"}}),
              "Invalid request (Ungültige Bot-Aktion)");
    EXPECT_EQ(rig.error_of("bot:seek", {{"botId", bot}, {"position", "30"}}), "Invalid request (Ungültige Position)");
}

TEST_F(Bots, QuickClicksTakeEffectInTheirOrder)
{
    act("player-action", {{"action", "play"}});
    // begin() does not wait for an answer, so the second seek can overlap the first; the last one
    // must win.
    for (int position : {40'000, 50'000})
        rig.begin("bot:seek", {{"botId", bot}, {"position", position}});
    rig.loop.settle();
    EXPECT_EQ(int(info()["replayIndex"]) / 1000, 50);

    heard.clear();
    scripted = [](std::string_view name, const Row&) { return name == "musicbotplayerinfo"; }; // keeps it waiting
    for (const char* action : {"next", "pause"})
        rig.begin("bot:player-action", {{"botId", bot}, {"action", action}});
    rig.loop.settle();
    // "next" sends 3 and "pause" sends 2: both go out in the order of the clicks, although no
    // player information comes back.
    EXPECT_THAT(heard, ElementsAre(HasSubstr("action=3"), HasSubstr("action=2")));
}

TEST_F(Bots, PeopleAndUnknownClientsAreNoBots)
{
    const std::string me = fmt::format("u-{}", tab->own_client_id);
    // The user's own number, one that nobody has, one with a sign, and nothing: reading gives null
    // for each, while the changes below fail with an error.
    for (const std::string& reference : {me, std::string("u-99"), std::string("u-+1"), std::string()})
        EXPECT_EQ(rig.get("connection:load-bot-info", reference), json()) << reference;
    EXPECT_EQ(rig.error_of("bot:delete", json::object()), "MusicBot not found");
    EXPECT_EQ(rig.error_of("bot:select-track", {{"botId", "u-99"}, {"trackId", 1}}),
              "The MusicBot's playlist was not found");
}

// Of the previous song neither the title nor the address is left, also when the client's row still names it.
TEST_F(Bots, ANewSongHasNothingOfTheOneBefore)
{
    act("player-action", {{"action", "play"}});
    say(fmt::format("notifyclientupdated clid={} player_title=Bell song_id=1", bot.substr(2)));
    // The song changes without a title, so nothing may be carried over from song 1, which the
    // client's row has just named.
    say(fmt::format("notifymusicplayersongchange bot_id={} song_id=77", database_id()));
    const json now = info("connection:get-bot-info");
    EXPECT_EQ(now["currentTrackId"], 77);
    EXPECT_EQ(now.value("currentTrack", "") + now.value("currentTrackUrl", ""), "");
    say(fmt::format("notifymusicplayersongchange bot_id={} song_id=77 player_title=News", database_id()));
    EXPECT_EQ(info("connection:get-bot-info")["currentTrack"], "News");
}

TEST_F(Bots, TheClientsNewerRowCountsWhenThePlayerIsNotTold)
{
    act("player-action", {{"action", "play"}});
    // The player's last word is a length of 0. With its information refused below, the client's
    // row, which comes later, is the only source of the 70'000.
    say(fmt::format("notifymusicstatusupdate bot_id={} player_max_index=0", database_id()));
    world->refusals["musicbotplayerinfo"] = verbatim("insufficient client permissions", 2568);
    scripted = [this](std::string_view name, const Row& row) {
        if (name == "clientinfo") {
            say(fmt::format("notifyclientinfo clid={} player_max_index=70000", bot.substr(2)));
            say("error id=0 msg=ok return_code=" + arg(row, "return_code"));
        }
        return name == "clientinfo";
    };
    EXPECT_EQ(rig.get("bot:refresh", {{"botId", bot}})["maxIndex"], 70'000);
}

TEST_F(Bots, AFailedReloadKeepsTheSongsAndIsToldOnce)
{
    info();
    world->refusals["playlistsonglist"] = verbatim("insufficient client permissions", 2568);
    world->refusals["musicbotplayerinfo"] = verbatim("insufficient client permissions", 2568);
    for (int time = 0; time < 3; ++time) {
        act("add-song", {{"url", "https://radio.example/new.mp3"}});
        EXPECT_GE(info()["playlist"].size(), 2u);
    }
    EXPECT_EQ(std::ranges::count_if(log(), [](const std::string& line) { return line.contains("playlist could not"); }),
              1);
    EXPECT_EQ(std::ranges::count_if(log(), [](const std::string& line) { return line.contains("information"); }), 1);
}

TEST_F(Bots, SongsThatComeAfterTheAnswerAreShown)
{
    // Ends the list without a single row, so the load is finished before any song is known.
    scripted = [this](std::string_view name, const Row& row) {
        if (name == "playlistsonglist")
            say("error id=0 msg=ok return_code=" + arg(row, "return_code"));
        return name == "playlistsonglist";
    };
    rig.begin("connection:load-bot-info", bot);
    pass(100ms);
    say("notifyplaylistsongadd playlist_id=1 song_id=3 song_title=New");
    say("notifyplaylistsongadd playlist_id=1 song_id=4 song_title=Wrong");
    // Once removed, song 4 must not return through a list row that was on its way before. Song 3
    // stays, and the late rows for 1 and 2 join it to make three.
    say("notifyplaylistsongremove playlist_id=1 song_id=4");
    say("notifyplaylistsonglist playlist_id=1 song_id=4 song_title=Wrong"); // from before
    pass(400ms);
    EXPECT_EQ(info("connection:get-bot-info")["playlist"].size(), 1u);
    say("notifyplaylistsonglist playlist_id=1 song_id=1 song_title=Bell");
    say("notifyplaylistsonglist playlist_id=1 song_id=2 song_title=News");
    EXPECT_EQ(info("connection:get-bot-info")["playlist"].size(), 3u);
}

TEST_F(Bots, AnotherPlaylistIsLoadedByItself)
{
    info();
    const int night = music().add_playlist("Night");
    music().add_song(night, "Owl", "https://radio.example/owl.mp3", 60'000);
    music().bots.begin()->second.playlist = night;
    world->update(std::stoi(bot.substr(2)), {{"client_playlist_id", std::to_string(night)}});
    EXPECT_EQ(act("refresh", json::object())["playlist"][0]["title"], "Owl");
}

TEST_F(Bots, AnEmptyPlaylistIsLoadedAgain)
{
    auto songs = std::exchange(music().playlists.at(1).songs, {});
    rig.begin("connection:load-bot-info", bot);
    pass(500ms);
    EXPECT_EQ(info("connection:get-bot-info")["playlist"], json::array());
    music().playlists.at(1).songs = std::move(songs);
    EXPECT_EQ(info()["playlist"].size(), 2u);
}

TEST_F(Bots, SongsComeFromAddressesAndFromTheChannelsFiles)
{
    act("add-song", {{"url", "https://radio.example/a b.mp3"}});
    // The channel, the folder and the file name become one escaped row that serves as the song's
    // address, with a slash put before the path; the title is the name read back out of it.
    act("add-file-song", {{"channelId", "ch-1"}, {"path", "my songs"}, {"name", "Evening bell.wav"}});
    EXPECT_EQ(music().playlists.at(1).songs.back().url, R"(cid=1 path=\/my\ssongs name=Evening\sbell.wav)");
    const json playlist = info()["playlist"];
    EXPECT_EQ(playlist.back()["title"], "Evening bell.wav");
    EXPECT_EQ(act("remove-song", {{"trackId", playlist.back()["id"]}})["playlist"].size(), 3u);
    // Escaped twice. Unescaping the line turns \s into a space and \\s into \s, which leaves cid=1
    // path=/ name=Night\swind.wav; the row inside then gives Night wind.wav.
    say(R"(notifyplaylistsongadd playlist_id=1 song_id=9 song_url=cid=1\spath=\/\sname=Night\\swind.wav)");
    EXPECT_EQ(info()["playlist"].back()["title"], "Night wind.wav");
    EXPECT_EQ(rig.error_of("bot:remove-song", {{"botId", bot}, {"trackId", 0}, {"songId", 1}}),
              "Invalid request (Ungültiger Titel)");
    EXPECT_EQ(log().back(), "Song deleted from the playlist");
}

TEST_F(Bots, SettingsAreReadAndOnlyWhatIsGivenIsSent)
{
    json settings = rig.get("bot:get-settings", {{"botId", bot}});
    EXPECT_EQ(settings["replayMode"], 1);
    EXPECT_EQ(settings["maxPlaylistSize"], 100);
    heard.clear();
    // The blank name and the text "yes" in place of a boolean are left out. The other two split
    // up: one belongs to the client, one to the playlist.
    act("edit-settings", {{"name", "  "}, {"channelCommander", true}, {"deletePlayed", "yes"}, {"replayMode", 3}});
    EXPECT_THAT(heard,
                ElementsAre(fmt::format("clientedit clid={} client_is_channel_commander=1", bot.substr(2)),
                            "playlistedit playlist_id=1 playlist_replay_mode=3"));
    settings = rig.get("bot:get-settings", bot);
    EXPECT_EQ(settings["channelCommander"], true);
    EXPECT_EQ(settings["replayMode"], 3);
}

TEST_F(Bots, RightsAreThePlaylistsOrOneClients)
{
    const std::string power = "i_playlist_song_needed_add_power";
    EXPECT_EQ(act("get-permissions", json::object())["general"][power], 25);
    // The value is cut to the largest signed 32-bit number, 2147483647, and the client's number
    // makes this a right of client 42 alone.
    act("set-permission", {{"permission", "i_playlist_view_power"}, {"value", 1e12}, {"clientDatabaseId", 42}});
    const json of_client = act("get-permissions", {{"client", " 42 "}});
    EXPECT_EQ(of_client["clientPermissions"], (json{{"i_playlist_view_power", 2147483647}}));
    EXPECT_EQ(rig.get("bot:list-permission-clients", {{"botId", bot}}), (json{42}));
    act("set-permission", {{"permission", power}, {"value", nullptr}});
    EXPECT_FALSE(rig.get("bot:playlist-permissions", {{"playlistId", 1}})["general"].contains(power));

    // What can't be read must not become a right for everybody.
    heard.clear();
    // Dropping an unreadable client number would turn the first two into general rights. All three
    // must fail before a command goes out.
    for (const json& wrong : {json{{"clientDatabaseId", "x"}, {"value", 1}},
                              json{{"clientDatabaseId", 0}, {"value", 1}}, json{{"value", "5"}}}) {
        json payload = wrong;
        payload.update({{"playlistId", 1}, {"permission", power}});
        EXPECT_NE(rig.error_of("bot:playlist-set-permission", payload), "");
    }
    EXPECT_THAT(heard, IsEmpty());
}

TEST_F(Bots, ABotIsFoundUnderItsNewNumberAndNoneTakesItsPlace)
{
    const std::int64_t database = *integer(rig.get("connection:load-bot-info", bot), "botDatabaseId");
    // The user's own number plays a stale one that now belongs to somebody else; the database id
    // decides.
    const std::string old_number = fmt::format("u-{}", tab->own_client_id);
    EXPECT_EQ(rig.get("bot:get-settings", {{"botId", old_number}, {"botDatabaseId", database}})["botId"], bot);
    // The other way round, a fitting number does not help when the database id names no bot: going
    // by the number alone would delete the wrong one.
    EXPECT_EQ(rig.error_of("bot:delete", {{"botId", bot}, {"botDatabaseId", database + 500}}), "MusicBot not found");
    EXPECT_EQ(music().bots.size(), 1u);
}

TEST_F(Bots, BotsAndPlaylistsAreMadeAndDeleted)
{
    rig.get("bot:create", {{"channelId", "ch-1"}});
    EXPECT_EQ(music().bots.size(), 2u);
    act("rename", {{"name", "Radio"}});
    rig.get("bot:delete", {{"botId", bot}});
    EXPECT_EQ(music().bots.size(), 1u);

    const json id = rig.get("bot:playlist-create");
    rig.get("bot:playlist-edit", {{"playlistId", id}, {"title", "Night"}});
    EXPECT_EQ(rig.get("bot:playlist-info", {{"playlistId", id}})["playlist_title"], "Night");
    EXPECT_EQ(rig.get("bot:playlist-list").back()["title"], "Night");
    rig.get("bot:playlist-delete", {{"playlistId", id}});
    EXPECT_EQ(rig.get("bot:playlist-list").size(), 2u);
    EXPECT_EQ(rig.error_of("bot:playlist-delete", {{"playlistId", 0}}), "Invalid request (Ungültige Playlist)");
    Texts own_lines = log();
    // Lines with a link in them are taken out first. Neither the edited playlist nor the refused
    // deletion has a line among the five left.
    std::erase_if(own_lines, [](const std::string& line) { return line.contains("[URL="); });
    EXPECT_THAT(own_lines,
                ElementsAre("MusicBot created", "MusicBot renamed to “Radio”", "MusicBot deleted", "Playlist created",
                            "Playlist deleted"));
}

} // namespace
} // namespace orvane_yorn::tests
