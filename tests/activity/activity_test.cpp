/*
 * Checks how an activity is written, detected and shared. The first two tests call the record
 * functions and the game lookup directly. The `Activities` tests run a session against a server
 * that the test scripts, with a shell script in place of the music player and a clock that is
 * moved by hand. The last one starts the program twice against a local web server.
 */
#include "features/activity/detect.hpp"
#include "session/fixture.hpp"
#include "support/full_disk.hpp"
#include "support/web_server.hpp"

#include <sys/stat.h>

namespace orvane_yorn::tests {
namespace {

using namespace features::activity;

const char* const dota = R"({"orvAct":{"d":"","k":"game","n":"Dota 2"}})";

TEST(ActivityRecords, AreWrittenInOneFormAndReadLeniently)
{
    EXPECT_EQ(encode({}), "");
    EXPECT_EQ(encode(Activity{"game", "  Dota 2 ", ""}), dota);
    EXPECT_EQ(decode(encode(Activity{"music", "Spotify", std::string(100, 'x')}))["detail"], std::string(80, 'x'));
    const json game = {{"kind", "game"}, {"name", "X"}, {"detail", nullptr}};
    // The expected {} is null, for no activity. Padding is trimmed and a detail that is no string
    // becomes null, but a kind with a capital letter or a blank name voids the record.
    const std::pair<const char*, json> cases[] = {
        {R"( {"other":1,"orvAct":{"k":" game ","n":"X","d":7}} )", game},
        {"", {}},
        {"orvAct", {}},
        {R"({"orvAct":"game"})", {}},
        {R"({"orvAct":{"k":"Game","n":"X"}})", {}},
        {R"({"orvAct":{"k":"game","n":"  "}})", {}},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(decode(text), expected) << text;
    // So many open brackets could exhaust the stack of a parser that recurses for each.
    EXPECT_EQ(decode(R"({"orvAct":)" + std::string(100'000, '[')), json());
}

TEST(Games, AreKnownByNameCatalogAndFolder)
{
    // Both entries fit a path that ends in bin\win64\game.exe, and the longer one has to win.
    // Case, the kind of slash and the padding of names must not matter.
    const Catalog catalog(
        json::parse(R"([{"n": " Foo ", "x": ["Foo.EXE", "bin\\win64\\game.exe"]}, {"n": "Bar", "x": ["game.exe"]}])"));
    // CS2 isn't in this catalog and has to be known without it. "game.exe" must not match the tail
    // of mygame.exe. Below steamapps/common the folder gives the name, with underscores and dots
    // as spaces, but runtimes, Proton and uninstallers are no games.
    const std::pair<const char*, const char*> cases[] = {
        {"/opt/x/CS2.EXE", "Counter-Strike 2"},
        {"C:\\Games\\bin\\win64\\game.exe", "Foo"},
        {"/x/game.exe", "Bar"},
        {"/x/mygame.exe", ""},
        {"/home/u/SteamApps/Common/Half_Life.Remastered/hl.exe", "Half Life Remastered"},
        {"/s/steamapps/common/SteamLinuxRuntime_sniper/pressure-vessel/bin/x", ""},
        {"/s/steamapps/common/Proton 8.0/proton", ""},
        {"/s/steamapps/common/Tool.Launcher/lutris/games/Foo2/a", ""},
        {"/h/.config/heroic/tools/wine/x/bin/wine64-preloader", ""},
        {"Z:\\h\\Games\\Heroic\\Some Game\\hero.exe", "Some Game"},
        {"/s/steamapps/common/Foo2/unins000.exe", ""},
        {"/s/steamapps/common/Foo2", ""},
    };
    for (const auto& [path, game] : cases)
        EXPECT_EQ(game_at(path, catalog).value_or(""), game) << path;
}

// A folder that comes first in PATH, with a program "playerctl" that answers as the test likes.
struct Activities : Session {
    Activities()
        : Session([this](const auto&) {
            rig.loop->advance(0s);
            began = rig.loop->now();
        })
    {
        // Kept as a copy before setenv changes the environment, for the destructor to put back.
        path = getenv("PATH");
        setenv("PATH", (tools.path.string() + ":" + path).c_str(), 1);
        player("echo Playing", "echo 'Artist - Song'");
    }
    ~Activities() override { setenv("PATH", path.c_str(), 1); }

    void player(const std::string& status, const std::string& metadata)
    {
        const fs::path file = tools.path / "playerctl";
        // Any question but the one for the status leaves a mark in `asked`, before the answer is
        // given. So a test can tell that the player was reached, however slow it is.
        put_file(file,
                 fmt::format("#!/bin/sh\nif [ \"$2\" = status ]; then {}; else echo asked >>{}; {}; fi\n", status,
                             asked().string(), metadata));
        chmod(file.c_str(), 0700);
    }
    fs::path asked() const { return tools.path / "asked"; }

    // The program looks every ten seconds. Time stops right there: it must not run out while the player answers.
    void let_it_look()
    {
        fs::remove(asked());
        // On to the next multiple of ten seconds since `began`: 3 s after it this adds 7 s, and
        // right on a multiple a full 10 s.
        rig.loop->advance(10s - (rig.loop->now() - began) % 10s);
        rig.loop.until([&] { return fs::exists(asked()); });
        // The mark comes before the answer, so some more turns are given for the answer to arrive.
        rig.loop.until([&, turns = 0]() mutable { return ++turns > 50; });
    }

    std::vector<std::string> published()
    {
        std::vector<std::string> records;
        for (const auto& command : rig.server().asked("clientupdate"))
            if (command.row.contains("client_meta_data"))
                records.push_back(arg(command.row, "client_meta_data"));
        return records;
    }

    TempFolder tools;
    std::string path;
    Loop::Time began;
};

TEST_F(Activities, MusicIsPublishedOnceAndWithdrawnAtOnce)
{
    const TabRef tab = connect();
    rig.server().on_command = [&](const codec::ParsedCommand& command) { rig.server().answer(command); };
    let_it_look();
    rig.loop.until([&] { return !published().empty(); });
    const std::string song = R"({"orvAct":{"d":"Artist - Song","k":"music","n":"Spotify"}})";
    // The second look finds the same song and must not publish it again.
    let_it_look();
    EXPECT_THAT(published(), ElementsAre(song));
    EXPECT_EQ(arg(tab->clients[1], "client_meta_data"), song);

    // However slow the player is, and though the server never answers.
    player("sleep 5", "echo x");
    rig.server().on_command = {};
    rig.begin("activity:set-settings", {{"share", false}});
    // No wait stands in between: the empty record that withdraws the song must not depend on the
    // player or on the server's answers.
    EXPECT_THAT(published(), ElementsAre(song, ""));
    EXPECT_EQ(rig.get("activity:get-settings"), (json{{"share", false}, {"games", true}, {"music", true}}));
    EXPECT_EQ(rig.get("activity:get-current"), json());
}

TEST_F(Activities, SharingStaysOffThoughTheDiskIsFull)
{
    connect();
    {
        // The setting can't be saved and the caller gets an error, yet it has to take effect.
        const FullDisk full(0);
        EXPECT_NE(rig.error_of("activity:set-settings", {{"share", false}}), "");
    }
    EXPECT_EQ(rig.get("activity:get-settings")["share"], false);
    EXPECT_EQ(rig.get("activity:get-current"), json());
}

TEST_F(Activities, WhatOthersDoIsAskedForOnceAndAgainWhenTheyComeBack)
{
    const TabRef tab = dial();
    accept();
    rig.server().on_command = [&](const codec::ParsedCommand& command) {
        // `\s` is the protocol's escape for a space, so the record reads "Dota 2" once it is
        // parsed.
        rig.server().answer(command,
                            {fmt::format("clid={} client_unique_identifier=kim+= client_meta_data={}",
                                         arg(command.row, "clid"), R"({"orvAct":{"k":"game","n":"Dota\s2"}})")});
    };
    pass(12s);
    EXPECT_EQ(rig.server().asked("clientinfo").size(), 2u);
    EXPECT_EQ(arg(tab->clients[2], "client_meta_data"), R"({"orvAct":{"k":"game","n":"Dota 2"}})");
    pass(200ms);
    EXPECT_THAT(to_text(last("connection:on-tree-changed")), HasSubstr("Dota 2"));
    say("notifyclientleftview cfid=1 ctid=0 clid=2 reasonid=8");
    say("notifycliententerview ctid=1 clid=2 client_nickname=Kim client_unique_identifier=kim+=");
    pass(3s);
    EXPECT_EQ(rig.server().asked("clientinfo").size(), 3u);
}

TEST(GameCatalog, IsFetchedOnceAndKept)
{
    WebServer web;
    json applications = json::array();
    for (int number = 0; number < 100; ++number)
        applications.push_back({{"name", fmt::format("Game {}", number)},
                                {"executables", {{{"os", "linux"}, {"name", fmt::format("Game{}.x86", number)}}}}});
    web.serve("/api/v9/applications/detectable", to_text(applications));
    TempFolder data;
    for (int start = 0; start < 2; ++start) {
        Rig rig([&](orvane_yorn::Setup& setup) {
            setup.folder = data.path;
            setup.services["games"] = web.address();
        });
        // In the second round the file is there from the first, so this wait is over at once;
        // settle() then leaves room for a request that must not come.
        rig.loop.until([&] { return fs::exists(data.path / "game-catalog.json"); });
        rig.loop.settle();
    }
    EXPECT_EQ(web.requests().size(), 1u);
    const json kept = parse_json(contents(data.path / "game-catalog.json")).value();
    // Kept in a short form, with the program's name in lower case.
    EXPECT_EQ(kept["games"][99], (json{{"n", "Game 99"}, {"x", {"game99.x86"}}}));
}

} // namespace
} // namespace orvane_yorn::tests
