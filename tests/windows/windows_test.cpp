/*
 * Runs the app inside a Rig and plays both sides around it: requests from pages go in through
 * rig.get, and messages from the desktop through person or rig.desktop.take. The results are read
 * from the app's window states, from the events sent to pages and from the lines sent to the
 * desktop. Work may still be queued after a message, so the helpers settle the loop before they
 * look. The lines collect in the rig until told takes them, which makes the order of questions
 * matter.
 */
#include "base/text.hpp"
#include "features/windows/kinds.hpp"
#include "features/windows/windows.hpp"
#include "rig/rig.hpp"

namespace orvane_yorn::tests {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// GoogleTest builds a new fixture for each test, so tabs, windows and collected lines do not carry
// over from one to the next.
struct Windows : testing::Test {
    // Settles before returning, so a test sees the finished effect of the deed. A test that needs
    // messages to arrive back to back has to call rig.desktop.take itself.
    void person(const char* deed, const std::string& label, json more = json::object())
    {
        more.update({{"desktop", deed}, {"window", label}});
        rig.desktop.take(more);
        rig.loop.settle();
    }

    // What the desktop was told of that window since the last question.
    std::string told(std::string_view label)
    {
        rig.loop.settle();
        std::vector<std::string> deeds;
        // The exchange empties the whole list, not just the lines of this window. Asking about one
        // window thus discards what was collected for the others.
        for (const json& line : std::exchange(rig.lines, {}))
            if (text(line, "window") == label)
                deeds.push_back(text(line, "desktop"));
        return join(deeds, " ");
    }

    // Returns a copy, so a state kept by a test does not change with the window. A window that is
    // not open throws, which fails the test with its label instead of following a null pointer.
    desktop::WindowState window(std::string_view label)
    {
        rig.loop.settle();
        const desktop::WindowState* state = rig.app->window(label);
        return state ? *state : throw std::runtime_error(fmt::format("{} is not open", label));
    }

    // Gives the id of the pinned connection, "ended" when that connection was replaced, or an
    // empty text when there is none. Unlike told and window, it does not settle the loop first.
    std::string binding(std::string_view label) { return features::windows::pinned_connection(*rig.app, label); }

    Rig rig;
};

TEST_F(Windows, EveryKindHasATitle)
{
    // A title equal to its key counts as untranslated. The preview is exempt because its title is
    // made from the site it shows.
    for (const auto& kind : features::windows::all_kinds())
        EXPECT_TRUE(kind.label == "url-preview" || rig.app->t(kind.title_key) != kind.title_key) << kind.label;
}

TEST_F(Windows, RoutesComeFromThePayload)
{
    // This tab supplies the connectionId=7 in those routes whose payload names no usable
    // connection.
    rig.add_tab("7");
    // Values are cleaned on the way into the route: " edit" loses its space, 123.0 becomes 123
    // while 7.25 stays, and a page or clientId of the wrong type is dropped. The name is kept
    // exactly, so " ä b" turns into +%C3%A4+b, with a plus for each space and two UTF-8 bytes for
    // the umlaut. Dialog parameters come out sorted by key, a before b.
    const std::tuple<std::string, const char*, const char*> cases[] = {
        {"settings", R"({"page": " audio "})", "settings?page=microphone"},
        {"settings", R"({"page": 3})", "settings"},
        {"icon-viewer", R"({"select": true, "iconId": 123.0, "source": 7.25})",
         "icon-viewer?select=1&iconId=123&source=7.25"},
        {"channel-edit", R"({"mode": " edit", "channelId": 4, "name": " ä b", "connectionId": " "})",
         "channel-edit?mode=edit&channelId=4&name=+%C3%A4+b&connectionId=7"},
        {"server-group-assignment", R"({"connectionId": " 9 ", "clientId": []})",
         "server-group-assignment?isSelf=0&connectionId=9"},
        {"dialog", R"({"view": " about ", "params": {"b": false, "a": "x"}})", "dialog/about?a=x&b=0"},
        {"channel-description", R"({"channelId": " 42 "})",
         "channel-description?mode=server&channelId=42&showPreview=1&connectionId=7&rev=1"},
    };
    for (const auto& [kind, payload, route] : cases) {
        EXPECT_EQ(rig.get("app:open-" + kind + "-window", json::parse(payload)), ok());
        // Dialogs share one kind, so the view becomes part of the label; the other kinds are
        // labelled by their own name.
        EXPECT_EQ(window(kind == "dialog" ? "dialog-about" : kind).route, route);
    }
    // Views are trimmed but compared with case: " about " was accepted above, "About" is not.
    EXPECT_EQ(rig.error_of("app:open-dialog-window", {{"view", "About"}}), "Unbekanntes Fenster");
}

TEST_F(Windows, AKindOpensOnceAndIsPointedElsewhereLater)
{
    auto open = [&](const char* mode) {
        rig.get("app:open-dialog-window", {{"view", "admin-tool"}, {"params", {{"mode", mode}}}});
    };
    open("other");
    EXPECT_EQ(told("dialog-admin-tool"), "open");
    person("minimize", "dialog-admin-tool");
    open("other");
    // The route is unchanged, so the page is not sent anywhere and keeps its contents. The window
    // is merely brought back, with unminimize first because the desktop had reported it minimized.
    EXPECT_EQ(told("dialog-admin-tool"), "unminimize show focus");
    open("complaintForm");
    // Another mode means another route, and title and size depend on it too, so all three are sent
    // before the window is shown.
    EXPECT_EQ(told("dialog-admin-tool"), "route title resize show focus");
    EXPECT_EQ(window("dialog-admin-tool").size, desktop::Size(620, 520));
    open("inbox");
    EXPECT_EQ(window("dialog-admin-tool").size, desktop::Size(900, 640));

    for (const char* name : {"Lobby", "Music"})
        rig.get("app:open-channel-edit-window", {{"name", name}});
    EXPECT_THAT(window("channel-edit").title, testing::HasSubstr("Music"));
}

TEST_F(Windows, LateNewsOfAClosedWindowDoesNotReachItsSuccessor)
{
    rig.get("app:open-settings-window");
    rig.desktop.take({{"desktop", "close"}, {"window", "settings"}});
    // The three messages are handed over without settling in between. The first close ends the old
    // window, this request opens a new one under the same label, and the second close is late news
    // of the old one. If it were matched by label alone, the answer below would end in another
    // close.
    rig.desktop.take({{"id", 0}, {"channel", "app:open-settings-window"}});
    rig.desktop.take({{"desktop", "close"}, {"window", "settings"}});
    EXPECT_EQ(told("settings"), "open close open");
}

TEST_F(Windows, ADialogStaysWithItsConnection)
{
    rig.add_tab("a");
    rig.get("app:open-channel-files-window");
    rig.add_tab("b");
    // Opened from a window that belongs to "a" while "b" is the newest tab: the opener's
    // connection wins over the active one.
    rig.get("app:open-permission-editor-window", {}, "channel-files");
    rig.get("app:open-icon-viewer-window", {}, "channel-files");
    EXPECT_EQ(binding("permission-editor") + binding("icon-viewer"), "aa");

    // Asked for from the main window, the same dialogs are bound afresh: the permission editor to
    // the active "b", the icon viewer to nothing.
    rig.get("app:open-permission-editor-window");
    rig.get("app:open-icon-viewer-window");
    person("close", "channel-files");
    EXPECT_EQ(binding("permission-editor"), "b");
    EXPECT_EQ(binding("icon-viewer") + binding("channel-files"), "");
}

TEST_F(Windows, ADialogNeverActsOnTheConnectionThatTakesThePlaceOfItsOwn)
{
    rig.add_tab("a");
    rig.get("app:open-server-edit-window");
    rig.add_tab("b");
    rig.get("app:open-permission-editor-window");
    // The new connection takes over the id "b", so comparing ids would not show that the server
    // behind it has changed. The dialog opened for the old one must therefore be marked as ended.
    rig.get("connection:connect", {{"address", "other.example"}});
    EXPECT_EQ(rig.app->directory.active, "b");
    EXPECT_EQ(binding("permission-editor"), "ended");
    // The request names "b", which exists again, and is still refused because the window it comes
    // from has lost its connection. Otherwise the ban would be deleted on the wrong server.
    EXPECT_THAT(rig.error_of("connection:delete-ban", {{"connectionId", "b"}, {"banId", 7}}, "permission-editor"),
                testing::HasSubstr("beendet"));
    EXPECT_EQ(binding("server-edit"), "a");
    // Its page closes it, which knows whether something is written there.
    EXPECT_TRUE(rig.app->window("permission-editor"));
}

TEST_F(Windows, TitlesFollowTheLanguage)
{
    rig.get("app:open-icon-viewer-window", {{"select", true}});
    rig.get("app:open-channel-edit-window", {{"name", "Lobby"}});
    // Both titles are copied before the switch. The icon viewer's comes from a translation key and
    // has to change; the channel editor's carries the given name and has to stay.
    const std::string german = window("icon-viewer").title, editor = window("channel-edit").title;
    rig.get("app:sync-application-language", {{"language", "en"}});
    EXPECT_NE(window("icon-viewer").title, german);
    EXPECT_EQ(window("icon-viewer").title, rig.app->t("iconViewer.selectTitle"));
    EXPECT_EQ(window("channel-edit").title, editor);
}

TEST_F(Windows, AnAppliedDescriptionClosesItsEditorAndItsPreview)
{
    rig.get("app:open-channel-description-window", {{"mode", "form"}, {"initialDescription", " Hi"}});
    EXPECT_EQ(rig.get("app:get-channel-description-window-state"),
              R"({"connectionId": null, "initialDescription": " Hi", "mode": "form", "showPreview": false})"_json);
    // No channel was named when the editor opened, so there is nothing to preview for.
    EXPECT_EQ(rig.error_of("app:preview-channel-description", {{"description", "x"}}), "Channel fehlt");
    // A missing description is an error, but an empty one is a valid text, as the next request
    // shows.
    EXPECT_EQ(rig.error_of("app:apply-channel-description"), "Beschreibung fehlt");
    rig.get("app:apply-channel-description", {{"description", ""}, {"source", ""}});
    EXPECT_THAT(rig.events("app:on-channel-description-applied"), ElementsAre(json{{"description", ""}}));
    EXPECT_EQ(rig.events("app:on-channel-description-preview-cleared").size(), 2u);
    EXPECT_EQ(rig.get("app:get-channel-description-window-state"), nullptr);
}

TEST_F(Windows, ATextOrIconForAWindowThatHasGoneStaysWhereItIs)
{
    rig.add_tab("a");
    const json text = {{"description", "long"}, {"source", "text"}}, icon = {{"iconId", 7}, {"source", "icon"}};
    // Puts everything back to the start: the channel editor on ch-1, and two helper windows opened
    // from it that owe it a text and an icon.
    auto ask = [&] {
        rig.get("app:open-channel-edit-window", {{"channelId", "ch-1"}});
        rig.get("app:open-channel-description-window", {{"mode", "form"}, {"source", "text"}}, "channel-edit");
        rig.get("app:open-icon-viewer-window", {{"select", true}, {"source", "icon"}}, "channel-edit");
    };
    ask();
    // Opening the editor again for the same channel does not count as leaving, so both answers are
    // still delivered.
    rig.get("app:open-channel-edit-window", {{"channelId", "ch-1"}});
    EXPECT_EQ(rig.get("app:apply-channel-description", text), ok());
    EXPECT_EQ(rig.get("icons:pick", icon), ok());

    // The asker can go in two ways, by being pointed at another channel or by being closed. In
    // both cases the answer must not land in a different channel's editor.
    for (const bool closes : {false, true}) {
        ask();
        if (closes)
            person("close", "channel-edit");
        else
            rig.get("app:open-channel-edit-window", {{"channelId", "ch-2"}});
        EXPECT_EQ(rig.get("app:apply-channel-description", text), (json{{"ok", false}}));
        EXPECT_NE(rig.error_of("icons:pick", icon), "");
        // The helper windows stay open, so what was written or picked in them is not lost.
        EXPECT_TRUE(rig.app->window("channel-description") && rig.app->window("icon-viewer"));
    }
}

TEST_F(Windows, PokesAreListedWithoutRepeats)
{
    auto count_after = [&](int invoker, std::int64_t time) {
        rig.get("app:open-poke-received-window", {{"invokerId", invoker}, {"message", "hi"}, {"timestamp", time}});
        return rig.get("app:get-poke-received-list").size();
    };
    // A repeat is the same poke less than 2000 apart: -1000 and 999 differ by 1999 and count once,
    // while 0 and 2000 are both listed. INT64_MAX is there because subtracting a negative time
    // from it would overflow.
    EXPECT_EQ(count_after(7, -1000), 1u);
    EXPECT_EQ(rig.desktop_lines("open").back()["parent"], "main");
    EXPECT_EQ(count_after(7, 999), 1u);
    EXPECT_EQ(count_after(7, INT64_MAX), 2u);
    EXPECT_EQ(count_after(8, 0), 3u);
    EXPECT_EQ(count_after(8, 2000), 4u);
    rig.loop->advance(100ms); // the newest list waits until the last one has been taken
    rig.loop.settle();
    EXPECT_EQ(
        rig.events("app:on-poke-received-updated").back()[0],
        R"({"invokerId": 8, "invokerName": "Unbekannt", "message": "hi", "serverName": "Server", "timestamp": 2000})"_json);
    // Four pokes are listed already and fifty more follow, so the list has reached its limit of 50
    // before the last one is added and must not grow further.
    for (int invoker = 10; invoker < 60; ++invoker)
        count_after(invoker, 0);
    EXPECT_EQ(count_after(1, 0), 50u);

    // Drops the lines of the earlier openings, so that told sees this one alone.
    rig.lines.clear();
    rig.get("app:open-poke-received-window");
    EXPECT_THAT(told("poke-received"), testing::Not(testing::HasSubstr("focus"))); // somebody may be typing
    person("close", "poke-received");
    // Closing merely hides this window, but its list is emptied as for a real close, so old pokes
    // do not come back with the next one.
    EXPECT_EQ(told("poke-received"), "stop-keeping-above hide");
    EXPECT_EQ(rig.get("app:get-poke-received-list"), json::array());
    rig.get("app:flash-frame");
    EXPECT_EQ(told("main"), "attention");
}

TEST_F(Windows, TheTreePopsOutAndDocksWhenItsWindowIsClosed)
{
    const json view = rig.get("app:patch-view-preferences", {{"channelTreePoppedOut", true}, {"compact", 1}});
    EXPECT_EQ(view["compact"], 1);
    EXPECT_EQ(view["showToolbar"], true);
    rig.get("app:open-channel-tree-window");
    rig.get("app:hide-main-window");
    // Saving runs in the background; reading the file before it has finished could give the
    // settings from before the tree popped out.
    rig.loop.wait(rig.app->store.written());
    const std::string popped_out = contents(rig.folder.path / "settings.json");

    rig.get("app:hide-current-window", nullptr, "channel-tree"); // its page still ends what was begun there
    EXPECT_EQ(rig.get("app:get-channel-tree-popout-state")["open"], false);
    rig.get("app:open-channel-tree-window");
    person("close", "channel-tree");
    // Two openings and two ways of closing, by the page and by the person, each reported once and
    // in order.
    EXPECT_THAT(rig.events("app:on-channel-tree-popout-changed"),
                ElementsAre(json{{"open", true}}, json{{"open", false}}, json{{"open", true}}, json{{"open", false}}));
    EXPECT_EQ(rig.get("app:get-view-preferences")["channelTreePoppedOut"], false);
    // The main window was hidden above. With the tree docked again it has to be visible, or the
    // tree could not be reached.
    EXPECT_TRUE(window("main").visible);

    // A second app starts with the settings saved while the tree was out, and has to open it again
    // by itself.
    Rig next([&](orvane_yorn::Setup& setup) { put_file(setup.folder / "settings.json", popped_out); });
    EXPECT_EQ(next.get("app:get-channel-tree-popout-state")["open"], true);
}

TEST_F(Windows, NoneFlashesDarkInTheLightScheme)
{
    for (const auto& [scheme, background] : {std::pair{"light", "#e6eaef"}, {"dark", "#23272e"}}) {
        rig.get("app:set-color-scheme", {{"scheme", scheme}});
        rig.get("app:open-settings-window");
        // The colour has to be in the open line itself, since the window is on screen before its
        // page has painted anything.
        EXPECT_EQ(rig.desktop_lines("open").back()["background"], background);
        // Without closing, the second round would just raise the existing window, and no new open
        // line would carry the dark colour.
        person("close", "settings");
    }
}

TEST_F(Windows, SizesStayWithinBounds)
{
    rig.get("app:open-settings-window");
    auto resized = [&](json width, json height) {
        rig.get("app:resize-current-window", {{"width", width}, {"height", height}}, "settings");
        return window("settings").size;
    };
    // The width of 50 is raised to 900 and the height of 1e300 cut to 16384. The limit has to be
    // applied before converting to an integer, because converting a double that is out of range is
    // undefined.
    EXPECT_EQ(resized(50, 1e300), desktop::Size(900, 16384));
    // A number written as text is not parsed, so the width stays at 900, and 600.5 is rounded up
    // to 601.
    EXPECT_EQ(resized("1000", 600.5), desktop::Size(900, 601));
    EXPECT_EQ(rig.get("app:resize-current-window", {}, "gone")["ok"], false);

    person("resize", "main", {{"width", 800}, {"height", 500}});
    rig.get("app:set-main-window-layout-mode", {{"mode", "tree-only"}});
    EXPECT_EQ(window("main").size, desktop::Size(1280, 540));
}

TEST_F(Windows, TheMainWindowSteersTheNewestVideoPopout)
{
    // The tuple holds ok, fullscreen and maximized, in that order.
    auto mode = [&](const char* action, const char* from = "main") {
        const json state = rig.get("app:set-channel-video-window-mode", {{"action", action}}, from);
        return std::tuple(boolean(state, "ok"), boolean(state, "fullscreen"), boolean(state, "maximized"));
    };
    EXPECT_EQ(mode("maximize"), std::tuple(false, false, false));
    person("popout", "main");
    person("popout", "main");
    person("document-title", "channel-video-2", {{"title", " Film "}});
    EXPECT_EQ(window("channel-video-2").title, "Film");
    EXPECT_EQ(window("channel-video-2").size, desktop::Size(1180, 700));

    // Video windows are open by now, yet the request fails, because it comes from settings and not
    // from the main window.
    EXPECT_EQ(mode("maximize", "settings"), std::tuple(false, false, false));
    EXPECT_EQ(mode("toggle-maximize"), std::tuple(true, false, true));
    // Fullscreen keeps the maximized flag underneath. The next toggle-maximize therefore just
    // leaves fullscreen and ends up maximized, instead of restoring the smaller size.
    EXPECT_EQ(mode("toggle-fullscreen"), std::tuple(true, true, true));
    EXPECT_EQ(mode("toggle-maximize"), std::tuple(true, false, true));
    EXPECT_TRUE(window("channel-video-1").maximized);
    EXPECT_EQ(rig.events("app:on-channel-video-window-state-changed").back(),
              R"({"fullscreen": false, "maximized": true, "ok": true})"_json);

    rig.get("app:hide-main-window");
    // One video window is still open, so the hidden main window stays hidden. It returns with the
    // last one, or no window would be left to use.
    person("close", "channel-video-2");
    EXPECT_FALSE(window("main").visible);
    person("close", "channel-video-1");
    EXPECT_TRUE(window("main").visible);
}

TEST_F(Windows, LinksGoToThePreviewOrTheMailProgramOrNowhere)
{
    for (const char* url : {"file:///etc/passwd", "http://127.1/", "word"})
        person("link", "main", {{"url", url}});
    EXPECT_EQ(rig.error_of("app:open-external", "smb://host/share"), "Nicht erlaubt");
    EXPECT_THAT(rig.desktop_lines("open-external"), IsEmpty());
    EXPECT_EQ(told("url-preview"), "");

    person("new-window", "main", {{"url", "https://site.example/a#1"}});
    EXPECT_EQ(told("url-preview"), "open show focus");
    rig.get("app:open-url-preview", {{"url", "https://site.example/a#2"}});
    // Only the part after # differs from the page shown. Navigating there would just move within
    // the page, so it is reloaded.
    EXPECT_EQ(told("url-preview"), "reload show focus");
    // This address points to this machine and is refused, so the single navigate below belongs to
    // the second link.
    person("new-window", "url-preview", {{"url", "http://localhost/"}});
    person("new-window", "url-preview", {{"url", "https://site.example/b"}});
    EXPECT_EQ(told("url-preview"), "navigate");
    // &amp; is first decoded to &, then each field is checked by its decoded name, so %41ttach is
    // recognised as Attach and dropped along with attachment. The semicolon in the body is encoded
    // as %3B, so that a mail program does not take it for a separator and read attach=x as a
    // field.
    person("link", "url-preview",
           {{"url", "mailto:a@site.example?subject=Hi&amp;body=a;attach=x&%41ttach=/etc/passwd&amp;attachment=x"}});
    EXPECT_EQ(rig.desktop_lines("open-external").at(0)["url"], "mailto:a@site.example?subject=Hi&body=a%3Battach=x");
}

TEST_F(Windows, APreviewNamesTheSiteWhateverItCallsItself)
{
    rig.get("app:open-url-preview", {{"url", "https://evil.example/login"}});
    // The title is far too long on purpose. It has to be shortened before the site is added,
    // because cutting the finished text would remove the site name.
    person("document-title", "url-preview", {{"title", "Your bank " + std::string(300, '.')}});
    EXPECT_THAT(text(rig.desktop_lines("title").back(), "title"), testing::EndsWith(". – evil.example"));
    EXPECT_LT(text(rig.desktop_lines("title").back(), "title").size(), 100u);
}

TEST(ConnectLinks, ArriveAsEventAndAreTakenOnce)
{
    Rig rig([](orvane_yorn::Setup& setup) {
        // Two of the four are links, recognised despite the leading space and the capitals. The
        // last is not valid UTF-8 and must not keep the app from starting.
        setup.arguments = {"oynserver://first", "--autostart", " TS3SERVER://last", "\xff"};
    });
    EXPECT_EQ(rig.events("app:on-connect-url").size(), 2u);
    // The settings window gets nothing and does not use the link up either: the main window still
    // receives it below, and of the two links the later one.
    EXPECT_EQ(rig.get("app:get-pending-connect-url", {}, "settings"), nullptr);
    EXPECT_EQ(rig.get("app:get-pending-connect-url")["address"], "last");

    rig.app->launched_again({"ts3server://other"});
    rig.app->launched_again({"oynserver://other", "--autostart"});
    EXPECT_EQ(rig.get("app:get-pending-connect-url"), nullptr);
    rig.app->launched_again({"oynserver://again"});
    EXPECT_EQ(rig.get("app:get-pending-connect-url")["address"], "again");
    EXPECT_EQ(rig.desktop_lines("focus").size(), 3u);
}

} // namespace
} // namespace orvane_yorn::tests
