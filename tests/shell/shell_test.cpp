/*
 * Plays the desktop and the page against a running app and checks how it quits, hides, fills its
 * tray and menus, and stores choices. The Shell fixture feeds deeds of the user or the desktop in
 * through person(), while calls of the page go through rig.get(). Results are read from the lines
 * the recording desktop collected, from events sent to the page and from the app's own state. Time
 * moves just when a test advances the loop's clock, so a delayed effect needs an advance and
 * mostly a settle before it can be seen. The icon tests need no app and look at single pixels.
 */
#include "features/shell/icons.hpp"
#include "features/shell/tray_images.hpp"
#include "rig/rig.hpp"
#include "session/audio.hpp"

namespace orvane_yorn::tests {
namespace {

using namespace features::shell;
using testing::ElementsAre;

// Has to run while the Setup is being prepared, as the app looks for a tray when it starts. The
// cast relies on the Rig having put a Recorder into setup.desktop.
void give_tray(Setup& setup)
{
    static_cast<Recorder*>(setup.desktop)->has_tray = true;
}

struct Shell : testing::Test {
    Shell()
    {
        // The handler writes to a member of the fixture, which is sound because ended is
        // initialised before the constructor's body runs.
        rig.desktop.on_exit = [this] { ended = true; };
        // Lets whatever is due at time zero run, so each test begins with an app that has finished
        // starting.
        rig.loop->advance(0s);
        rig.loop.settle();
    }

    // Hands the desktop one message, with the deed under "desktop" and details such as the tray
    // item beside it. It settles the loop before returning, so a test can check the effects on the
    // next line.
    void person(const char* deed, json more = json::object())
    {
        more["desktop"] = deed;
        rig.desktop.take(more);
        rig.loop.settle();
    }

    // Tells whether the app has exited after being given time to do so. It isn't a plain query: it
    // moves the clock by 2.8 seconds and waits for the store's writes, even where the expected
    // answer is no.
    bool ends()
    {
        // Two steps with a settle after each, so that a timer set during the first can run out in
        // the second.
        for (auto time : {2500ms, 300ms})
            rig.loop->advance(time), rig.loop.settle();
        rig.loop.wait(rig.app->store.written());
        rig.loop.settle();
        return ended;
    }

    std::size_t questions() { return rig.events("app:on-quit-confirm").size(); }

    // Returns the latest state of the tray. The clock has to move first, because changes reach the
    // tray with a delay; without the advance the line could be an older one.
    json tray()
    {
        rig.loop->advance(200ms);
        return rig.desktop_lines("tray").back();
    }

    Rig rig{give_tray};
    bool ended = false;
};

// A tab exists, but being disconnected it has nothing to lose, so it doesn't count as busy.
TEST_F(Shell, EndsWithoutAskingWhenNoTabIsBusy)
{
    rig.add_tab()->state = session::State::Disconnected;
    person("close");
    EXPECT_TRUE(ends());
    EXPECT_EQ(questions(), 0u);
}

// No tab is open here, so the recording alone is what brings up the question.
TEST_F(Shell, LetsThePageSaveARecordingFirst)
{
    rig.get("voice:start-recording");
    person("close");
    EXPECT_EQ(questions(), 1u);
}

TEST_F(Shell, AsksOnceWhileATabIsBusy)
{
    rig.add_tab();
    person("close");
    // A second wish to quit while the question is open adds no further question.
    person("tray", {{"item", "tray:quit"}});
    EXPECT_EQ(questions(), 1u);
    // The text "true" is not the boolean true, so this answer doesn't quit. The tray flag is
    // valid, and the window is hidden instead.
    rig.get("app:confirm-quit", {{"quit", "true"}, {"tray", true}});
    EXPECT_FALSE(rig.app->window("main")->visible);
    EXPECT_FALSE(ends());

    // The earlier question has been answered, so a new one is asked, and the hidden window is
    // shown again for it.
    rig.get("app:quit");
    EXPECT_EQ(questions(), 2u);
    EXPECT_TRUE(rig.app->window("main")->visible);
    // A second window is opened to show that quitting hides all of them at once, before the
    // connection has come to its end.
    rig.get("app:open-settings-window");
    rig.get("app:confirm-quit", {{"quit", true}});
    EXPECT_FALSE(rig.app->window("main")->visible || rig.app->window("settings")->visible);
    EXPECT_TRUE(ends()); // though the server never answers
}

// With a page listening, the tray merely passes the wish on and the tab stays. Without a listener
// nobody could act on the event, so the app closes the tab itself.
TEST_F(Shell, ThePageLeavesTheServerForTheTraySinceItKnowsWhatWouldBeLost)
{
    rig.add_tab();
    person("tray", {{"item", "tray:disconnect"}});
    EXPECT_EQ(rig.events("app:on-disconnect-wanted").at(0)["connectionId"], "tab-1");
    EXPECT_EQ(rig.app->directory.tabs.size(), 1u);
    rig.desktop.page_listens = false; // it comes anew after a crash
    person("tray", {{"item", "tray:disconnect"}});
    EXPECT_EQ(rig.app->directory.tabs.size(), 0u);
}

// A page that loads anew has lost its dialog, so the open question is forgotten and the next close
// asks again. After a crash there is no page to ask, and the app ends although the tab is still
// busy.
TEST_F(Shell, AQuestionGoesWithItsPage)
{
    rig.add_tab();
    person("close");
    person("load");
    person("close");
    EXPECT_EQ(questions(), 2u);
    person("crash");
    person("close");
    EXPECT_TRUE(ends());
}

// Once quitting has begun, a connect call opens no tab. A page loaded at that point isn't treated
// as recovered from the crash either: pictures stay allowed, unlike in the next test.
TEST_F(Shell, NothingBeginsWhileItEnds)
{
    person("crash"); // along with the user's session
    person("close");
    rig.get("connection:connect", {{"address", "voice.example"}});
    EXPECT_TRUE(rig.app->directory.tabs.empty());
    person("load");
    EXPECT_EQ(rig.get("pictures:are-withheld"), false);
}

// The crash alone changes nothing. Pictures are withheld from the moment a page loads after it.
TEST_F(Shell, APageThatEndedComesBackWithoutThePicturesOfOthers)
{
    person("crash");
    EXPECT_EQ(rig.get("pictures:are-withheld"), false);
    person("load");
    EXPECT_EQ(rig.get("pictures:are-withheld"), true);
}

// The first close leaves the app running even after 3 s here and 2.8 s in ends(). A second close
// that the page leaves unanswered too ends the app, so a hung page can't keep it open for good.
TEST_F(Shell, APageThatHangsIsGivenASecondChanceOnly)
{
    rig.add_tab();
    rig.desktop.page_hangs = true;
    person("close");
    rig.loop->advance(3s), rig.loop.settle();
    EXPECT_FALSE(ends());
    person("close");
    rig.loop->advance(3s), rig.loop.settle();
    EXPECT_TRUE(ends());
}

TEST_F(Shell, WithoutItsTrayAHiddenWindowComesBack)
{
    person("tray", {{"item", "tray:hide"}});
    EXPECT_FALSE(rig.app->window("main")->visible);
    person("lose-tray");
    EXPECT_FALSE(rig.app->window("main")->visible); // a panel that is started anew brings the tray back
    // Nothing brought the tray back within this time, so the window has to return or the user
    // would have no way to reach it.
    rig.loop->advance(15s), rig.loop.settle();
    EXPECT_TRUE(rig.app->window("main")->visible);
}

// The tab is busy, but a question without a listener would never be answered.
TEST_F(Shell, DoesNotWaitForAPageThatCannotAsk)
{
    rig.add_tab();
    rig.desktop.page_listens = false;
    person("close");
    EXPECT_TRUE(ends());
}

TEST(ShellStart, IsHiddenOnlyWhenAllSpeaksForIt)
{
    // The columns are the stored wish, whether there is a tray, the arguments, and whether the
    // window is expected to show. The first row meets all conditions; each of the others breaks
    // one, the last by bringing a server link to open.
    const std::tuple<bool, bool, std::vector<std::string>, bool> cases[] = {
        {true, true, {"--autostart"}, false},
        {false, true, {"--autostart"}, true},
        {true, false, {"--autostart"}, true},
        {true, true, {}, true},
        {true, true, {"--autostart", "ts3server://host"}, true},
    };
    for (const auto& [wish, tray, arguments, visible] : cases) {
        Rig rig([&](orvane_yorn::Setup& setup) {
            // The file must be there before the app starts, so it is written from within the
            // setup.
            put_file(setup.folder / "autostart.json", to_text({{"startHidden", wish}}));
            setup.arguments = arguments;
            if (tray)
                give_tray(setup);
        });
        rig.loop->advance(15s), rig.loop.settle(); // for a tray that comes late
        // The boolean counts as 1 or 0, so a visible start must show the window exactly once.
        EXPECT_EQ(rig.desktop_lines("show").size(), visible);
    }
}

// A hidden window couldn't be fetched back without a tray, so the same answer that hides it
// elsewhere minimises it here.
TEST(ShellStart, WithoutATrayTheWindowIsOnlyMinimised)
{
    Rig rig;
    rig.get("app:confirm-quit", {{"tray", true}});
    EXPECT_EQ(rig.desktop_lines("minimize").size(), 1u);
    EXPECT_TRUE(rig.app->window("main")->visible);
}

TEST(ShellStart, TellsOfDamagedDocumentsOnceAndTogether)
{
    Rig rig([](orvane_yorn::Setup& setup) { put_file(setup.folder / "settings.json", "{\"hwid\": "); });
    // Waits for writes from the start, which could otherwise replace the damage put in next.
    rig.loop.wait(rig.app->store.written());
    put_file(rig.folder.path / "settings.json", "?");
    rig.get("updater:set-channel", "release");
    put_file(rig.folder.path / "bookmarks.json", "?");
    rig.get("bookmarks:save", {{"label", "Home"}, {"address", "home.invalid"}});
    // The message is held back for a while so that several finds fit into one.
    rig.loop->advance(10s);
    ASSERT_EQ(rig.desktop_lines("message").size(), 1u);
    // settings.json was damaged twice but is named once. The names stand in the order of
    // discovery, not of the alphabet.
    EXPECT_THAT(text(rig.desktop_lines("message")[0], "text"), testing::EndsWith(".\n\nsettings.json\nbookmarks.json"));
}

TEST_F(Shell, TheTrayFollowsTabVoiceAndLanguage)
{
    // Condenses the menu into one character per entry: "-" for an entry with a type, such as a
    // separator, "1" for an enabled one and "0" for a disabled one. Positions match the indexes
    // used below, so 4 is disconnecting and 6 the microphone.
    auto enabled = [&] {
        std::string flags;
        // The tray's state is kept in a variable of the loop. Iterating over tray()["menu"]
        // directly could leave a reference into a temporary that is already gone.
        for (const json shown = tray(); const json& entry : shown["menu"])
            flags += entry.contains("type") ? '-' : boolean(entry, "enabled") ? '1' : '0';
        return flags;
    };
    // German is the language until the page reports another, as it does below.
    EXPECT_EQ(tray()["tooltip"], "Orvane Yorn\nNicht verbunden");
    EXPECT_EQ(enabled(), "11-10-000-1");

    TabRef tab = rig.add_tab();
    tab->label = "Home";
    rig.get("app:sync-application-language", {{"language", "en"}});
    person("tray", {{"item", "tray:mic"}});
    person("tray", {{"item", "tray:hide"}});
    EXPECT_TRUE(tab->input_muted());
    tab->away = true;
    EXPECT_EQ(tray()["tooltip"], "Orvane Yorn\nConnected: Home\nMicrophone muted");
    EXPECT_EQ(tray()["menu"][6]["label"], "Unmute microphone");
    // Compared with the flags above, entry 1 is off since the window is hidden, and entry 4 is on
    // since there is a tab to disconnect. The microphone at 6 is off while the user is away.
    EXPECT_EQ(enabled(), "10-11-010-1");

    // Whoever is heard on another server than the one in view can be silent there.
    tab->away = false;
    person("tray", {{"item", "tray:mic"}});
    rig.add_tab("two")->label = "Work";
    rig.app->directory.microphone = tab->id;
    tab->server_name = "Home";
    // The test changed the directory by hand, so it has to announce the change itself.
    session::audio_changed(rig.app->directory);
    EXPECT_THAT(text(tray(), "tooltip"), testing::EndsWith("\nYou are heard on Home"));
    EXPECT_EQ(tray()["menu"][6]["label"], "Mute microphone");
    // While it is lost nobody hears them, and those in view can.
    tab->state = session::State::Reconnecting;
    session::audio_changed(rig.app->directory);
    EXPECT_THAT(text(tray(), "tooltip"), testing::EndsWith("\nNobody hears you: not connected to Home"));
    EXPECT_EQ(tray()["menu"][4]["label"], "Disconnect (Work)");
    EXPECT_EQ(tray()["menu"][6]["label"], "Unmute microphone");
    // The same item that muted before now moves the microphone to the tab in view, since that is
    // where the user is silent.
    person("tray", {{"item", "tray:mic"}});
    EXPECT_EQ(rig.app->directory.transmit, "two");
    session::begin_whisper(rig.app->directory, {.asker = "menu", .tab = tab, .record = {{"nickname", "Kim"}}});
    EXPECT_THAT(text(tray(), "tooltip"), testing::EndsWith("Work\nNobody hears you: Kim can't be reached"));

    person("tray", {{"item", "tray:connect"}});
    EXPECT_TRUE(rig.app->window("main")->visible);
    EXPECT_TRUE(rig.app->window("connect"));
    // The colour is trimmed and put in lower case. The short form below isn't accepted, and the
    // answer is a fixed colour, not the last valid one.
    EXPECT_EQ(rig.get("app:sync-talk-glow-color", {{"color", " #FF00aa "}})["color"], "#ff00aa");
    EXPECT_EQ(rig.get("app:sync-talk-glow-color", {{"color", "#abc"}})["color"], "#4cbeff");
}

// Gives the four bytes of one pixel, row before column. In an image 16 wide, row 1 and column 2
// start at byte (1 * 16 + 2) * 4 = 72. The span points into the image, which must outlive it.
std::span<const std::uint8_t> pixel(const desktop::Rgba& image, int row, int column)
{
    return std::span(image.rgba).subspan((row * image.width + column) * 4, 4);
}

TEST(Icons, OfTheTray)
{
    // With no base image a round lamp is drawn in the given colour: lighter towards the upper
    // left, darker towards the bottom, and transparent in the corner.
    const desktop::Rgba red = icon_for({}, TrayState::Talking, "#ff0000");
    EXPECT_THAT(pixel(red, 16, 16), ElementsAre(217, 0, 0, 255));
    EXPECT_THAT(pixel(red, 12, 12), ElementsAre(236, 112, 112, 255));
    EXPECT_THAT(pixel(red, 24, 16), ElementsAre(168, 0, 0, 255));
    EXPECT_THAT(pixel(red, 0, 0), ElementsAre(0, 0, 0, 0));
    // One opaque white pixel and one transparent pixel with leftover colours. Muting darkens the
    // first, to 140 for the microphone and further to 102 for the speakers, and leaves its alpha
    // alone; the transparent one stays as it was.
    const desktop::Rgba base{2, 1, {255, 255, 255, 255, 9, 8, 7, 0}};
    EXPECT_THAT(icon_for(base, TrayState::MicrophoneMuted, "").rgba, ElementsAre(140, 140, 140, 255, 9, 8, 7, 0));
    EXPECT_EQ(icon_for(base, TrayState::SpeakersMuted, "").rgba[0], 102);
}

TEST(Icons, FromDataUrls)
{
    const std::string wide =
        R"(<svg xmlns="http://www.w3.org/2000/svg" width="4" height="2"><rect x="2" width="2" height="2" fill="%23f00" opacity=".5"/></svg>)";
    const desktop::Rgba stretched = from_data_url("data:image/svg+xml," + wide).value();
    // The 4 × 2 drawing fills the whole 16 × 16 square, so its right half reaches the bottom row;
    // keeping the proportions would leave that row empty. Red stays at 255 beside an alpha of 128,
    // so colours are not premultiplied.
    EXPECT_THAT(pixel(stretched, 15, 15), ElementsAre(255, 0, 0, 128));
    EXPECT_EQ(pixel(stretched, 0, 7)[3], 0);

    // 20 × 1: ten opaque blue pixels, then ten transparent red ones.
    const desktop::Rgba shrunk =
        from_data_url("data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAABQAAAABCAYAAADeko4lAAAAE0lEQVR42mNgYPj/"
                      "nxgMJBiIwQB9Gh3joGR6uQAAAABJRU5ErkJggg==")
            .value();
    EXPECT_THAT(pixel(shrunk, 15, 0), ElementsAre(0, 0, 255, 255));
    // Column 8 starts at source pixel 8 * 20 / 16 = 10, the first transparent red one. The result
    // is faint but purely blue: transparent pixels must not tint their neighbours.
    EXPECT_THAT(pixel(shrunk, 0, 8), ElementsAre(0, 0, 255, testing::Lt(128)));

    EXPECT_TRUE(from_data_url("data:image/"
                              "png;base64,iVBORw0KGgoAAAANSUhEUgAAE4gAAAABCAYAAAAyEUSIAAAAK0lEQVR42u3BIQEAAAACIP+"
                              "f1hsGIAUAAAAAAAAAAAAAAAAAAAAAAADgwgCfUtZkd6AkxgAAAABJRU5ErkJggg=="))
        << "5000 × 1";
    EXPECT_TRUE(from_data_url("data:image/gif;base64,R0lGODlhAQABAIAAAP8AAAAAACwAAAAAAQABAAACAkQBADs="));
    EXPECT_FALSE(from_data_url(R"(data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>)"));
}

TEST_F(Shell, ShowsAContextMenuAndAnswersTheChoice)
{
    // The call stays open until somebody chooses, so it is begun here and finished further down.
    const int call = rig.begin("context-menu:show", R"({"x": 10.5, "y": "3", "items": [
        {"label": "A", "id": "a", "iconId": 100}, {"id": "unlabelled"}, {"type": "separator"},
        {"label": "B", "iconId": 4000, "icon": "client-add", "submenu": [
            {"label": "C", "id": "c", "type": "checkbox", "checked": true, "icon": "client-add"},
            {"label": "D", "enabled": false, "iconDataUrl": "junk", "icon": "client-add"}]}]})"_json,
                               "gone");
    rig.loop.until([&] { return !rig.desktop_lines("menu").empty(); });
    // 10.5 is rounded to 11, and a y given as text counts as 0. The entry without a label is left
    // out, and a missing id becomes empty. C and D come without an icon although they name the
    // same one as B.
    EXPECT_EQ(rig.desktop_lines("menu")[0], R"({"desktop": "menu", "window": "main", "x": 11, "y": 0, "items": [
        {"label": "A", "id": "a", "enabled": true, "icon": [16, 16]}, {"type": "separator"},
        {"label": "B", "id": "", "enabled": true, "icon": [16, 16], "submenu": [
            {"label": "C", "id": "c", "enabled": true, "checked": true},
            {"label": "D", "id": "", "enabled": false}]}]})"_json);
    person("menu", {{"item", "c"}});
    EXPECT_EQ(*rig.finish(call), "c");
    // Items that aren't objects leave nothing to show, so the call answers null without waiting
    // for a choice.
    EXPECT_EQ(rig.get("context-menu:show", {{"items", {1, 2}}}), nullptr);
}

TEST_F(Shell, KeepsTheUsersChoices)
{
    // Autostart isn't supported in this setup, so enabled stays false whatever was asked, while
    // startHidden is stored regardless.
    EXPECT_EQ(rig.get("app:set-autostart", {{"startHidden", true}, {"enabled", true}}),
              R"({"enabled": false, "startHidden": true, "supported": false})"_json);
    EXPECT_EQ(contents(rig.folder.path / "autostart.json"), "{\n  \"startHidden\": true\n}");

    // The patch is merged into what the file holds: nickname keeps its stored value and the
    // unknown theme survives. From the patch itself, "yes" is no boolean and foo no known key, so
    // neither is taken over.
    put_file(rig.folder.path / "status-bar-display-prefs.json", R"({"nickname": false, "theme": "dark"})");
    const json patched =
        rig.get("app:patch-status-bar-display-preferences", {{"ping", true}, {"identity", "yes"}, {"foo", true}});
    // One event goes out, and it carries the same preferences as the answer.
    EXPECT_THAT(rig.events("app:on-status-bar-display-preferences-changed"), ElementsAre(patched));
    EXPECT_EQ(
        contents(rig.folder.path / "status-bar-display-prefs.json"),
        R"({"connectionQuality":true,"identity":false,"nickname":false,"ping":true,"serverAddress":false,"theme":"dark"})");
}

TEST_F(Shell, DescribesItsBuild)
{
    const json about = rig.get("app:get-about-info");
    EXPECT_EQ(about["version"], rig.get("app:get-version"));
    EXPECT_THAT(text(about, "shellVersion"), testing::StartsWith("3."));
    EXPECT_THAT(text(about["packages"]["opus"][0], bare), testing::StartsWith("1."));
    // The language is recognised by its first part and regardless of case, so "DE-at" gets German.
    // A language without a changelog of its own gets English.
    const std::string german = rig.get("app:get-changelog", "DE-at"), english = rig.get("app:get-changelog", "fr");
    EXPECT_NE(german, english);
    for (const std::string& changelog : {german, english})
        EXPECT_TRUE(changelog.starts_with("\uFEFF") && changelog.contains("\n" + text(about, "version") + ":\n"));
}

} // namespace
} // namespace orvane_yorn::tests
