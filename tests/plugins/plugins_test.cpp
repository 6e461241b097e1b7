/*
 * Runs the program with one enabled plugin and plays the plugin's page itself. Scripts that the
 * program sends to the page arrive in play, which records them and answers the calls. In the other
 * direction request and fetch post to the page's address with the host's token, and reply, ask and
 * refusal wrap operations for them. A new host isn't finished starting until its page has said
 * "host.ready", so start_page belongs to every start. Tests then look at the files, at what the
 * desktop was told, and at the sound that is heard or sent.
 */
#include "audio/studio.hpp"
#include "base/text.hpp"
#include "features/plugins/install.hpp"
#include "features/plugins/server.hpp"
#include "platform/process.hpp"
#include "voice/wav.hpp"

namespace orvane_yorn::tests {
namespace {

using namespace features;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

// The program with one enabled plugin, whose page is the test.
struct Plugins : testing::Test, Studio {
    static constexpr char all_permissions[] =
        R"(["connection.read", "connection.move", "voice.volume", "voice.spatial", " voice.sound ", "voice.whisper", "events.talk"])";

    Plugins()
        : Studio({}, files_of("own"))
    {
        // Studio is a base and is built before the members here. play writes to told and called,
        // so it is hooked up only in this body, when they exist.
        rig.desktop.on_script = [this](const std::string& window, const std::string& script) { play(window, script); };
        // The page may have been opened before anybody played it.
        start_page();
        rig.loop.until([&] { return host()->activated; });
    }

    // The files lie there before the program starts, and state.json has the plugin enabled, so it
    // starts without being asked.
    static std::map<std::string, std::string> files_of(const std::string& id)
    {
        const std::string folder = "plugins/" + id;
        return {{folder + "/manifest.json", manifest(id, all_permissions)},
                {folder + "/state.json", R"({"enabled": true})"},
                {folder + "/main.js", "export function activate() {}"}};
    }

    // The name has angle brackets in it: the page must show them escaped, while the label of a
    // whisper has them as they are.
    static std::string manifest(const std::string& id, const std::string& permissions)
    {
        return to_text({{"id", id},
                        {"name", "The <own>"},
                        {"version", "1"},
                        {"entry", "main.js"},
                        {"permissions", json::parse(permissions)}});
    }

    // Looked up anew each time, because a plugin that starts again gets another host. It is null
    // while the plugin is stopped.
    plugins::HostRef host() { return rig.app->part<plugins::Hosts>().by_id("own"); }

    void start_page()
    {
        rig.loop.until([&] { return host() != nullptr; });
        ask("host.ready");
    }

    // By choosing it in the menu, after its page has crashed.
    void start_again()
    {
        // Only begun and not waited for: the call can't end before the page has reported, and that
        // is done by the next line. The expected "no" is the trimmed answer that play gives to
        // "openUi", so it also shows that the call reached the new page.
        const int call = rig.begin("plugins:open-ui", "own");
        start_page();
        EXPECT_EQ(rig.finish(call).error().words, "no");
    }

    // Answers every call of the program; "openUi" fails.
    void play(const std::string& window, const std::string& script)
    {
        if (!window.starts_with("plugin-host-"))
            return;
        const std::string start = "window.__oynHost&&window.__oynHost.";
        ASSERT_TRUE(script.starts_with(start));
        const std::size_t open = script.find('(', start.size());
        // Behind the open bracket there are size - open - 1 characters, and the last two are the
        // closing bracket and the semicolon. The rest becomes a JSON array once it has brackets
        // around it.
        const json arguments = json::parse("[" + script.substr(open + 1, script.size() - open - 3) + "]");
        if (script.substr(start.size(), open - start.size()) == "event") {
            // An event is kept with all its arguments, so told[i][0] is its kind and told[i][1]
            // its content. Of a call only the name is kept.
            told.push_back(arguments);
        } else if (!is_silent) {
            called.push_back(arguments[1]);
            if (arguments[1] == "deactivate") // it tidies up after itself
                request("rpc", R"({"op": "voice.clearWhisper", "args": {}})", window);
            json reply = {{"id", arguments[0]}, {"ok", true}, {"value", {{"hasOpenUi", true}}}};
            if (arguments[1] == "openUi")
                reply = {{"id", arguments[0]}, {"error", " no "}};
            // The reply names the window that the script was meant for, as the host may be gone
            // from the list while it is being stopped.
            request("rpc", to_text({{"op", "host.reply"}, {"args", reply}}), window);
        }
    }

    // What the page gets. The request isn't waited for: a task may have sent the script that it answers.
    std::shared_ptr<std::optional<desktop::SchemeResponse>> request(const std::string& route, std::string body = "",
                                                                    std::string window = "")
    {
        // Shared with the callback, which may run long after this method has returned, even when
        // the caller has dropped the result.
        auto response = std::make_shared<std::optional<desktop::SchemeResponse>>();
        // Without a host the last known token is used, so a page that is being stopped can still
        // speak. The window must then be given, because the default label is read from the host.
        const std::string token = host() ? host()->token : last_token;
        last_token = token;
        rig.desktop.fetch({.window = window.empty() ? host()->label : window,
                           .method = "POST",
                           .address = "oynplugin://localhost/host/" + token + "/" + route,
                           .body = std::move(body)},
                          [response](desktop::SchemeResponse got) { *response = std::move(got); });
        return response;
    }

    // Runs the loop until the answer is there. It can't be used where the test itself has to do
    // something first, such as answering a dialog; request is for those.
    desktop::SchemeResponse fetch(const std::string& route, std::string body = "", std::string window = "")
    {
        auto response = request(route, std::move(body), std::move(window));
        rig.loop.until([&] { return response->has_value(); });
        return **response;
    }

    json reply(const std::string& op, const json& arguments = json::object())
    {
        return json::parse(fetch("rpc", to_text({{"op", op}, {"args", arguments}})).body);
    }

    // For operations that should succeed: a refusal fails the test and shows the whole answer.
    json ask(const std::string& op, const json& arguments = json::object())
    {
        const json answer = reply(op, arguments);
        EXPECT_TRUE(answer["ok"]) << op << answer;
        return answer["value"];
    }

    // "CODE: text"
    std::string refusal(const std::string& op, const json& arguments = json::object())
    {
        const json answer = reply(op, arguments);
        const std::string code = text(answer, "code");
        // The code stands in front only if there is one, so a plain error comes out as its text
        // alone.
        return (code.empty() ? "" : code + ": ") + text(answer, "error");
    }

    fs::path folder() { return rig.folder.path / "plugins/own"; }

    // When set, play leaves calls unanswered, like a page that hangs. Events are still recorded.
    bool is_silent = false;
    std::vector<json> told, called;
    std::string last_token;
};

TEST_F(Plugins, ThePageIsServedToItsHostAlone)
{
    const desktop::SchemeResponse page = fetch("index.html?x=1");
    EXPECT_THAT(page.body, HasSubstr("<title>The &lt;own&gt; (Plugin-Host)</title>"));
    // %61 is the letter a, so this is main.js.
    EXPECT_EQ(fetch("plugin/m%61in.js").media_type, "text/javascript; charset=utf-8");
    EXPECT_EQ(fetch("shim/fs.js").status, 200);
    // None of these may lead to a file: other capitals, dots and slashes in escaped form that
    // climb out of the folder, bytes that aren't UTF-8, a broken escape, a zero character, and an
    // rpc number for which no piece was sent.
    for (const char* route :
         {"Index.html", "", "shim/FS.js", "plugin/", "plugin/%2E%2E/own/main.js/..", "plugin/..%2f..%2fsettings.json",
          "plugin/%E4.js", "plugin/%G1.js", "plugin/a%00", "rpc/7"})
        EXPECT_EQ(fetch(route).status, 404) << route;
    EXPECT_EQ(fetch("key").body, host()->body_key);
    EXPECT_EQ(fetch("key").status, 404); // the plugin's own scripts come too late
    // The token is right, but the window isn't the one of this host. Both have to fit.
    EXPECT_EQ(fetch("rpc", R"({"op": "host.info"})", "plugin-host-99").status, 404);
    EXPECT_EQ(ask("host.info")["entryUrl"], "./plugin/main.js");
}

TEST_F(Plugins, OperationsNeedTheirPermissions)
{
    EXPECT_EQ(refusal("connection.nickname"), "Plugin own missing permission: connection.nickname");
    EXPECT_EQ(refusal("events.subscribe", {{"kind", "mute"}}), "Plugin own missing permission: events.mute");
    // The names of events are compared with their capitals, so "Talk" is unknown and not merely
    // forbidden.
    EXPECT_EQ(refusal("events.subscribe", {{"kind", "Talk"}}), "Unbekanntes Plugin-Ereignis: Talk");
    for (const char* op : {"", "Log", "fs.link", "connection.ban"})
        EXPECT_EQ(refusal(op), fmt::format("Unbekannte Plugin-Funktion: {}", op));
    // A body that can't be parsed is treated as a call of an operation without a name.
    EXPECT_EQ(json::parse(fetch("rpc", "no json").body)["error"], "Unbekannte Plugin-Funktion: ");
    EXPECT_EQ(ask("log", {{"text", "a\nb"}}), nullptr);
}

TEST_F(Plugins, FilesStayInThePluginsFolder)
{
    // This lies two folders above the plugin's own, which is where "../../secret" points.
    put_file(rig.folder.path / "secret", "x");
    const json data = {{"path", "a/b.txt"}, {"data", "QUI="}};
    // The folder "a" isn't there yet. Writing doesn't create it, but the recursive mkdir below
    // makes both "a" and "a/c".
    EXPECT_EQ(refusal("fs.writeFile", data).substr(0, 8), "ENOENT: ");
    ask("fs.mkdir", {{"path", "a/c"}, {"recursive", true}});
    ask("fs.writeFile", data);
    ask("fs.appendFile", data);
    // "QUI=" is AB, and after writing and appending the file has ABAB, which is "QUJBQg==". The
    // path goes up and down again but stays inside, so it is allowed.
    EXPECT_EQ(ask("fs.readFile", {{"path", "a/../a/b.txt"}}), "QUJBQg==");
    // With asBytes the content comes as it is and not as Base64 within JSON.
    const desktop::SchemeResponse bytes =
        fetch("rpc", R"({"op": "fs.readFile", "args": {"path": "a/b.txt", "asBytes": true}})");
    EXPECT_EQ(bytes.media_type + " " + bytes.body, "application/octet-stream ABAB");
    EXPECT_EQ(ask("fs.readdir", {{"path", "a"}})[0],
              json({{"isDirectory", false}, {"isFile", true}, {"name", "b.txt"}}));
    EXPECT_EQ(ask("fs.stat", {{"path", "a/b.txt"}})["size"], 4);
    ask("fs.copyFile", {{"from", "a/b.txt"}, {"to", "./a/b.txt"}}); // onto itself
    // A copy that emptied its target before reading would have destroyed the only content.
    EXPECT_EQ(contents(folder() / "a/b.txt"), "ABAB");

    for (const std::string path : {"../../secret", "/etc/passwd", "file:///etc/passwd"}) {
        EXPECT_THAT(refusal("fs.readFile", {{"path", path}}), HasSubstr("EACCES: Zugriff außerhalb")) << path;
        EXPECT_THAT(refusal("fs.writeFile", {{"path", path}}), HasSubstr("EACCES")) << path;
        // Asking whether such a file exists is not refused. The answer is false even for one that
        // is there.
        EXPECT_EQ(ask("fs.exists", {{"path", path}}), false);
    }
    const json whole = {{"path", "."}, {"recursive", true}, {"force", true}};
    // The plugin may remove what is in its folder, but not the folder itself.
    EXPECT_THAT(refusal("fs.rm", whole), HasSubstr("EACCES"));
    // These two files belong to the program. They can't be written, replaced by a rename or
    // removed, not even by a detour through a folder that doesn't exist.
    for (const char* own : {"state.json", "x/../manifest.json"}) {
        EXPECT_THAT(refusal("fs.writeFile", {{"path", own}}), HasSubstr("EACCES"));
        EXPECT_THAT(refusal("fs.rename", {{"from", "a"}, {"to", own}}), HasSubstr("EACCES"));
        EXPECT_THAT(refusal("fs.unlink", {{"path", own}}), HasSubstr("EACCES"));
    }
    // The explicit length keeps the zero character. Code that stopped at it would see "..", the
    // folder above, and remove that.
    const std::string cut("..\0", 3);
    EXPECT_THAT(refusal("fs.rm", {{"path", cut}, {"recursive", true}}), HasSubstr("EIO"));
    EXPECT_EQ(ask("fs.exists", {{"path", cut}}), false);
    // The code is there twice, because the text of the error begins with it too.
    EXPECT_EQ(refusal("fs.exists"), "ENOENT: ENOENT: no such file or directory, ''");
    // "QQ==" is the proper form of the letter A. "QR==" differs only in bits that belong to no
    // byte, and such leftovers are refused.
    EXPECT_EQ(refusal("fs.writeFile", {{"path", "x"}, {"data", "QR=="}}), "data is not valid Base64");

    // What the user picks may be read, and no more.
    rig.desktop.take({{"desktop", "choose"}, {"paths", {(rig.folder.path / "secret").string()}}});
    EXPECT_EQ(ask("dialog.open", {{"properties", {"multiSelections", "openDirectory"}}})["canceled"], false);
    // "eA==" is the x that was put into the file above. Outside of the plugin's folder the choice
    // opens it for reading alone, as the next line shows.
    EXPECT_EQ(ask("fs.readFile", {{"path", (rig.folder.path / "secret").string()}}), "eA==");
    EXPECT_THAT(refusal("fs.unlink", {{"path", (rig.folder.path / "secret").string()}}), HasSubstr("EACCES"));
}

TEST_F(Plugins, StorageLosesNothing)
{
    EXPECT_EQ(ask("storage.get", {{"key", "a"}}), json({{"found", false}}));
    // Sent without waiting, so that the next write overlaps with it. Both keys must be there
    // afterwards. As no value is given, null is stored, and this counts as found, unlike a key
    // that was never set.
    const auto first = request("rpc", R"({"op": "storage.set", "args": {"key": "a"}})");
    ask("storage.set", {{"key", "b"}, {"value", {1}}});
    EXPECT_EQ(ask("storage.get", {{"key", "a"}}), json({{"found", true}, {"value", nullptr}}));
    put_file(folder() / "storage.json", "{broken");
    ask("storage.set", {{"key", "c"}, {"value", 1}});
    int copies = 0;
    // A file that can't be read is not simply overwritten: one copy is put aside under another
    // name before the new one is written.
    for (const auto& entry : fs::directory_iterator(folder()))
        copies += entry.path().filename().string().starts_with("storage.json.corrupt-");
    EXPECT_EQ(copies, 1);
}

TEST_F(Plugins, ACallThatIsTooLongSpoilsNoOther)
{
    // Many that have begun use up the room as one long call does, and are quicker made.
    for (int call = 0; call < 1000; ++call)
        host()->begun[std::to_string(call)].add("x");
    const desktop::SchemeResponse refused = fetch("piece/late", "x");
    EXPECT_EQ(refused.status, 413);
    EXPECT_THAT(json::parse(refused.body)["error"], HasSubstr("too long"));
    host()->begun.erase("7");
    EXPECT_EQ(fetch("piece/late", R"({"op": )").status, 200); // a new one: of the other nothing is left
    // The two pieces make {"op": "host.info"}. If the refused "x" had been kept, it would stand in
    // front and nothing could be parsed.
    EXPECT_EQ(json::parse(fetch("rpc/late", R"("host.info"})").body)["ok"], true);
}

TEST_F(Plugins, NothingIsStoredThatCanNotBeReadAgain)
{
    ask("storage.set", {{"key", "settings"}, {"value", 1}});
    host()->most_stored = 100;
    // json(20, 7) is a list of twenty sevens. Written tightly that is 41 characters, well within
    // 100, but the file has each on an indented line and so goes over. What counts is the text
    // that would be stored.
    EXPECT_THAT(refusal("storage.set", {{"key", "list"}, {"value", json(20, 7)}}),
                HasSubstr("EIO: ")); // a line for each
    // The write was refused before it touched the file, so the earlier value is still there.
    EXPECT_EQ(ask("storage.get", {{"key", "settings"}})["value"], 1);
}

TEST_F(Plugins, AQuestionCanBeRefused)
{
    // The question is sent by request, since its answer has to be given while it is open.
    auto answer_to = [&](const json& deed) {
        const std::size_t before = rig.desktop_lines("message").size();
        const auto response = request(
            "rpc", to_text({{"op", "dialog.message"}, {"args", {{"buttons", {"Delete", "Keep"}}, {"cancelId", 1}}}}));
        // Waits for one message more than before. A deed that came ahead of the question would
        // have nothing to answer.
        rig.loop.until([&] { return rig.desktop_lines("message").size() > before; });
        rig.desktop.take(deed);
        rig.loop.until([&] { return response->has_value(); });
        return json::parse((*response)->body)["value"]["response"];
    };
    EXPECT_EQ(answer_to({{"desktop", "answer"}, {"button", 0}}), 0);
    // An answer without a button means that the user closed the question, and this gives the
    // cancelId.
    EXPECT_EQ(answer_to({{"desktop", "answer"}}), 1);

    // While the user reads it, the plugin isn't late.
    is_silent = true;
    // The page no longer answers "openUi" and the clock jumps by a second at each turn. The open
    // question keeps the call from failing as too late, so it has to end well.
    const int call = rig.begin("plugins:open-ui", "own");
    request("rpc", R"({"op": "dialog.message"})");
    rig.loop.until([&] {
        rig.loop->advance(1s);
        return rig.is_answered(call);
    });
    EXPECT_TRUE(rig.finish(call));
}

TEST_F(Plugins, NoArgumentUpsetsAnOperation)
{
    rig.add_tab("a");
    // All permissions are given, so that calls get past that check and the handlers see the
    // arguments.
    host()->permissions = {"connection.read", "connection.move", "connection.nickname", "voice.volume",
                           "voice.spatial",   "voice.sound",     "voice.whisper",       "events.talk"};
    const json extremes = {-1, 1e300, "\0", "..", std::string(5000, 'x'), json::array({json::object()})};
    // There are seven sets of arguments: null, and one object for each of the six extremes, in
    // which every name has that same value. An operation picks whichever names it knows.
    std::vector<json> all = {nullptr};
    for (const json& value : extremes) {
        json& arguments = all.emplace_back(json::object());
        for (const char* name : {"path", "from",     "to",      "data",       "alg",       "port",         "winId",
                                 "url",  "options",  "action",  "accel",      "kind",      "connectionId", "channelId",
                                 "name", "clientId", "volume",  "pose",       "clientIds", "file",         "filePath",
                                 "key",  "value",    "filters", "properties", "recursive"})
            arguments[name] = value;
    }
    int tried = 0;
    for (const plugins::Operations* some :
         {&plugins::file_operations, &plugins::storage_operations, &plugins::desktop_operations,
          &plugins::window_operations, &plugins::server_operations, &plugins::connection_operations,
          &plugins::voice_operations})
        for (const auto& [op, handler] : *some)
            for (const json& arguments : all) {
                // A file dialog would wait for the user, so an empty choice is laid ready before
                // each call. Questions are answered in the loop below in the same way.
                rig.desktop.take({{"desktop", "choose"}, {"paths", json::array()}});
                const auto response = request("rpc", to_text({{"op", op}, {"args", arguments}}));
                rig.loop.until([&] {
                    rig.desktop.take({{"desktop", "answer"}});
                    if (!rig.server().lines.empty())
                        rig.loop->advance(1s); // nobody answers the server's part
                    return response->has_value();
                });
                // Only the shape of the answer counts here. A refusal is as good as a success, as
                // long as there is one.
                tried += json::parse((*response)->body).contains("ok");
            }
    // Guards against lists that are empty: with seven sets of arguments it takes at least 43
    // operations to get above 300.
    EXPECT_GT(tried, 300);
    // Only the plugin's own folder may be there, so no operation left anything beside it.
    EXPECT_EQ(std::distance(fs::directory_iterator(rig.folder.path / "plugins"), {}), 1);
}

TEST_F(Plugins, ALongCallComesInPieces)
{
    const std::string call = to_text({{"op", "host.hash"}, {"args", {{"alg", "SHA-256"}, {"data", ""}}}});
    // Neither part is JSON by itself. The number in the route ties them together, and the rpc
    // request brings the last one.
    EXPECT_EQ(fetch("piece/1", call.substr(0, 10)).status, 200);
    EXPECT_EQ(json::parse(fetch("rpc/1", call.substr(10)).body)["value"],
              "47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU=");
    // Finishing the call used up its pieces, so the same number is unknown now.
    EXPECT_EQ(fetch("rpc/1", "").status, 404);
}

TEST_F(Plugins, LongBytesComeAheadOfTheirCall)
{
    // The call has no data of its own. The bytes sent to data/1 are used for it, and the 5 in that
    // route is the size of all of them: 2 from "ab" and 3 from "cde".
    const std::string call = R"({"op": "fs.writeFile", "args": {"path": "long"}})";
    EXPECT_EQ(fetch("data/1/5", to_base64("ab")).status, 200);
    EXPECT_EQ(fetch("data/1/5", to_base64("cde")).status, 200);
    EXPECT_EQ(json::parse(fetch("rpc/1", call).body)["ok"], true);
    EXPECT_EQ(ask("fs.readFile", {{"path", "long"}}), to_base64("abcde"));

    EXPECT_EQ(fetch("data/2/5", to_base64("abcdef")).status, 400); // more than announced
    EXPECT_EQ(fetch("data/3/5", "?").status, 400);
    // This is the largest number of 64 bits. Adding to it would wrap round and seem small, so it
    // has to be refused before any sum is made.
    EXPECT_EQ(fetch("data/4/18446744073709551615", to_base64("a")).status, 413);
    // A failure gives up the whole call. It must not run with the bytes that came before.
    for (const char* given_up : {"rpc/2", "rpc/3", "rpc/4"})
        EXPECT_EQ(fetch(given_up, call).status, 404);
}

TEST_F(Plugins, WindowsShowPagesOfThisMachine)
{
    for (const char* url :
         {"https://127.0.0.1/", "http://127.0.0.2/", "http://site.example\\@127.0.0.1/", "file:///x", ""})
        EXPECT_THAT(refusal("window.open", {{"winId", 1}, {"url", url}}), HasSubstr("nur lokale Seiten")) << url;
    const int port = ask("http.listen")["port"];
    const std::string url = fmt::format("http://LOCALHOST:{}/", port);
    ask("window.open", {{"winId", 1}, {"url", url}, {"options", {{"width", -5}, {"height", 1e9}, {"show", false}}}});
    const json opened = rig.desktop_lines("open").back();
    EXPECT_EQ(opened["url"], fmt::format("http://127.0.0.1:{}/", port)); // where its server is for certain
    // A size that makes no sense falls back to 800, and one that is too large is cut to 16384.
    EXPECT_EQ(opened["width"], 800);
    EXPECT_EQ(opened["height"], 16'384);
    const std::string label = opened["window"];

    rig.desktop.take({{"desktop", "load"}, {"window", label}});
    rig.desktop.take({{"desktop", "link"}, {"window", label}, {"url", "https://site.example/"}});
    rig.desktop.take({{"desktop", "link"}, {"window", label}, {"url", "ssh://site.example/"}});
    ask("window.action", {{"winId", 1}, {"action", "eval"}, {"code", "1"}});
    // Of the two links only the https one was passed on to the user's browser. The one with ssh
    // was dropped.
    EXPECT_EQ(rig.desktop_lines("open-external").size(), 1u);
    // Another program's page is none of its business.
    for (const std::string& other : {std::string("http://127.0.0.1:1/"), fmt::format("http://[::1]:{}/", port)}) {
        // The window shows a local page, but not one from this plugin's server: the first has
        // another port, the second the IPv6 address, where something else may listen on the same
        // port. Scripts are refused for both.
        ask("window.open", {{"winId", 1}, {"url", other}});
        EXPECT_THAT(refusal("window.action", {{"winId", 1}, {"action", "eval"}, {"code", "1"}}),
                    HasSubstr("eigener Server"));
    }
    EXPECT_EQ(refusal("window.action", {{"winId", 1}, {"action", "Show"}}), "Unbekannte Fensteraktion: Show");
    rig.desktop.take({{"desktop", "close"}, {"window", label}});
    rig.loop.settle();
    // The same call was an error while the window was open. Now that it is closed nothing is left
    // to act on, and the answer is simply null.
    EXPECT_EQ(ask("window.action", {{"winId", 1}, {"action", "Show"}}), nullptr);
    std::vector<std::string> events;
    for (const json& event : told)
        events.push_back(event[1]["event"]);
    EXPECT_THAT(events, testing::IsSupersetOf({"did-finish-load", "closed"}));
}

TEST_F(Plugins, AServerPassesRequestsToThePage)
{
    const int port = ask("http.listen")["port"];
    // The first call named no port and got a free one. The plugin holds it now, so asking for it
    // again fails.
    EXPECT_THAT(refusal("http.listen", {{"port", port}}), HasSubstr("EADDRINUSE: listen EADDRINUSE: "));
    // curl runs while the loop goes on, as the server that it talks to lives in this process.
    auto get = [&](const char* host) {
        return rig.loop
            .wait(platform::run_program(
                {"curl", "-s", "-i", "-H", fmt::format("Host: {}", host), fmt::format("http://127.0.0.1:{}/x", port)},
                platform::Streams::Captured))
            ->output;
    };
    // The page's reply has neither a status nor a body for the request, so the server fills in 200
    // and an empty body.
    EXPECT_THAT(get("localhost"), testing::StartsWith("HTTP/1.1 200 OK\r\ncontent-length: 0\r\n"));
    EXPECT_EQ(called.back(), "http");
    // The connection goes to the same address as before. The name in the Host header alone makes
    // the difference.
    EXPECT_THAT(get("site.example"), HasSubstr("403 Forbidden"));

    // Every program of the machine may connect as often as it likes, and gets only so many of our files.
    auto open_files = [] { return std::distance(fs::directory_iterator("/proc/self/fd"), {}); };
    // Listing the folder opens a file as well, but it is in both counts and so cancels out.
    const auto before = open_files();
    std::vector<Ref<GSocketConnection>> crowd;
    const Ref<GSocketClient> client(g_socket_client_new());
    for (int count = 0; count < 55; ++count) { // the system keeps ten more waiting, and then the caller too
        crowd.emplace_back(g_socket_client_connect_to_host(client, "127.0.0.1", port, nullptr, nullptr));
        // Both ends of a connection are in this process: each caller costs one file, and each
        // accepted one another, up to 50. With count 0 that is 2 more than before, with count 54
        // it is 55 + 50 = 105.
        rig.loop.until([&] { return open_files() >= before + count + 1 + std::min(count + 1, 50); });
    }
    rig.loop.settle();
    EXPECT_EQ(open_files(), before + 55 + 50);
    crowd.clear();
    ask("http.close", {{"port", port}});
    // Getting the port back shows that close has really let go of it.
    EXPECT_EQ(ask("http.listen", {{"port", port}})["port"], port);
}

TEST_F(Plugins, ConnectionsAreFoundByNameAndId)
{
    EXPECT_EQ(ask("connection.state")["connectionId"], nullptr);
    EXPECT_EQ(refusal("connection.move", {{"channelId", 1}}), "Nicht mit einem Server verbunden");
    const TabRef first = rig.add_tab("b"), second = rig.add_tab("c");
    first->label = " Home ";
    second->label = "B";
    second->clients.put({{"clid", "3"}, {"client_nickname", "Annabell"}});
    second->clients.put({{"clid", "4"}, {"client_nickname", "ann "}});
    second->clients.put({{"clid", "5"}, {"client_nickname", "Ann"}, {"client_type", "1"}});
    auto id_of = [&](const char* name) { return ask("connection.state", {{"connectionId", name}})["connectionId"]; };
    // "b" is the id of the first and, but for capitals, the label of the second. The exact id
    // wins. Labels are compared without regard to capitals and spaces around them.
    EXPECT_EQ(id_of("b"), "b");
    EXPECT_EQ(id_of(" hOme"), "b");
    // Client 4 has the whole name and is preferred to Annabell, who only begins with it. Client 5
    // fits as well but has another client_type and is passed over.
    EXPECT_EQ(ask("connection.findClient", {{"name", "ANN"}})["clientId"], 4);
    EXPECT_EQ(ask("connection.findClient", {{"name", "bell"}})["clientId"], 3);
    first->label = "b ";
    // "B" is nobody's id, and both labels now match it. Instead of taking one of them, the call is
    // refused.
    EXPECT_EQ(refusal("connection.state", {{"connectionId", "B"}}),
              "Mehrere Verbindungen für „B“ — connectionId angeben");
    EXPECT_EQ(refusal("connection.move", {{"channelId", "ch-0"}}), "Ungültige Channel-ID");
}

TEST_F(Plugins, TalkIsToldToWhoAskedForIt)
{
    const TabRef tab = rig.add_tab("a");
    tab->clients.put({{"clid", "3"}, {"client_nickname", "Ann"}});
    ask("events.subscribe", {{"kind", "talk"}});
    wait(200ms);
    // What was told about the time before isn't part of the test.
    told.clear();
    tab->talkers = {3};
    wait(200ms);
    // A second wait with nothing changed: only the beginning of the talk is told, not each look at
    // it.
    wait(200ms);
    EXPECT_THAT(told, ElementsAre(json{"talk", {{"clientId", 3}, {"name", "Ann"}, {"talking", true}}}));
}

TEST_F(Plugins, ThePageSeesTheSceneOfAPlugin)
{
    rig.add_tab("a")->clients.put({{"clid", "3"}});
    // The highest id of 16 bits is 65535. A larger one must be refused, or it would wrap round to
    // another client.
    EXPECT_EQ(refusal("voice.setClientPose", {{"clientId", 65536}}), "Ungültige Client-ID");
    // An id may also be written "u-3". The absurd values in the pose must neither upset the scene
    // nor keep the client out of it.
    ask("voice.setClientPose", {{"clientId", "u-3"}, {"pose", {{"x", 1e300}, {"voiceRange", "x"}}}});
    const json state = rig.get("voice:get-spatial-state");
    EXPECT_EQ(state["source"], "plugin");
    EXPECT_EQ(state["clients"][0]["clientId"], 3);
    wait(200ms);
    EXPECT_EQ(rig.events("voice:on-spatial-changed").back(), state);

    // However often somebody is moved, only the last place is told.
    const std::size_t before = rig.events("voice:on-spatial-changed").size();
    for (int x = 0; x < 50; ++x)
        ask("voice.setClientPose", {{"clientId", 3}, {"pose", {{"x", x}}}});
    wait(200ms);
    // Fifty moves make two messages at most, since changes are gathered for a while. The last
    // position must be among them.
    EXPECT_LE(rig.events("voice:on-spatial-changed").size(), before + 2);
    EXPECT_EQ(rig.events("voice:on-spatial-changed").back()["clients"][0]["pose"]["x"], 49);

    // Another plugin that placed people has ended.
    rig.app->part<plugins::Hosts>().scene.hold("another");
    rig.get("plugins:disable", "own");
    wait(200ms);
    // With the plugin gone its client 3 has to be gone too, and the window must be told so.
    EXPECT_THAT(rig.events("voice:on-spatial-changed").back()["clients"], IsEmpty());
}

TEST_F(Plugins, WhatItChangesStandsBesideWhatTheUserHasSet)
{
    connect("a");
    put_file(folder() / "long.wav", wav_file(std::vector<std::int16_t>(480'000, 9000)));
    // Clients 3 and 4 are silenced by the plugin alone. For 5 and 6 the user did it and the plugin
    // asks for the opposite, and for 7 both did it. The plugin's wishes are thus kept apart from
    // the user's settings: when it ends, 3 and 4 are heard again and the others stay silent.
    ask("voice.setClientVolume", {{"clientId", 3}, {"volume", 0}});
    ask("voice.setClientMuted", {{"clientId", 4}, {"muted", true}});
    rig.get("voice:set-client-local-audio", {{"clientId", 5}, {"muted", true}});
    ask("voice.setClientMuted", {{"clientId", 5}, {"muted", false}});
    rig.get("voice:set-client-local-audio", {{"clientId", 6}, {"volume", 0}});
    ask("voice.setClientVolume", {{"clientId", 6}, {"volume", 100}});
    ask("voice.setClientMuted", {{"clientId", 7}, {"muted", true}});
    rig.get("voice:set-client-local-audio", {{"clientId", 7}, {"muted", true}});
    ask("voice.playTransmitSound", {{"filePath", "long.wav"}, {"muteMic", true}, {"hearLocal", false}});
    const int port = ask("http.listen")["port"];
    ask("window.open", {{"winId", 1}, {"url", fmt::format("http://localhost:{}/", port)}});

    auto loudness_of = [&](std::uint16_t client) {
        hear("a", client, tone(6 * frame_size));
        return loudness(sound.listen(8 * frame_size));
    };
    // Loudness is never below zero, so a small sum means that both are silent.
    EXPECT_LT(loudness_of(3) + loudness_of(4), 0.001);
    EXPECT_LT(loudness_of(5) + loudness_of(6), 0.001); // whom the user had muted, and turned down
    rig.get("plugins:disable", {{"id", "own"}});
    EXPECT_GT(loudness_of(3), 0.01);
    EXPECT_GT(loudness_of(4), 0.01);
    EXPECT_LT(loudness_of(5) + loudness_of(6) + loudness_of(7), 0.001);
    EXPECT_FALSE(rig.app->window("plugin-ui-4"));
    EXPECT_EQ(rig.desktop_lines("close").size(), 2u);
    // Disabling must also end the server, so a request from outside has to fail to connect.
    const auto again = rig.loop.wait(platform::run_program({"curl", "-s", fmt::format("http://127.0.0.1:{}/", port)}));
    EXPECT_EQ(again->status, 7); // nobody listens
}

TEST_F(Plugins, WhoeverGetsAnIdNextIsSomebodyElse)
{
    connect("a");
    const TabRef tab = rig.app->directory.active_tab();
    // An id becomes free in two ways: its client leaves, or the connection is lost. Either way the
    // mute and the pose must be forgotten, or a newcomer with id 3 would inherit them.
    for (const bool is_lost : {false, true}) {
        ask("voice.setClientMuted", {{"clientId", 3}, {"muted", true}});
        ask("voice.setClientPose", {{"clientId", 3}, {"pose", {{"alive", false}}}});
        if (is_lost) {
            session::drop_voice(*tab);
            rig.app->directory.hooks.on_lost(*tab);
        } else {
            tab->deliver({{"notifyclientleftview", {{"clid", "3"}}}}, {});
        }
        EXPECT_THAT(rig.get("voice:get-spatial-state")["clients"], IsEmpty());
        wait(200ms);
        hear("a", 3, tone(6 * frame_size));
        EXPECT_GT(loudness(sound.listen(8 * frame_size)), 0.01);
    }
}

TEST_F(Plugins, APressedShortcutReachesIt)
{
    bool is_down = false;
    // Replaces the look at the real keyboard, so the test decides when the keys are down.
    rig.app->part<plugins::Hosts>().is_down = [&](const auto&) { return is_down; };
    EXPECT_EQ(ask("shortcut.register", {{"accel", "Ctrl+K"}}), true);
    told.clear();
    // Four looks: up, pressed, still held, released. Only the step from up to down is told, so one
    // event comes out.
    for (const bool down : {false, true, true, false}) {
        is_down = down;
        wait(200ms);
    }
    EXPECT_THAT(told, ElementsAre(json{"__shortcut", {{"accel", "Ctrl+K"}}}));
}

TEST_F(Plugins, AWhisperTakesOnlyWhatTheUserSays)
{
    const auto ear = connect("a");
    // Push-to-talk is on and the key isn't held, so the microphone is closed. A whisper of the
    // plugin must not open it.
    rig.get("voice:set-voice-activation", {{"enabled", false}, {"pushToTalk", true}});
    ask("voice.setWhisperTargets", {{"clientIds", {3, "4", 3, 0}}});
    // Of the four entries one is left: the text "4" and the 0 are no ids, and the second 3 is a
    // repetition. The label names the plugin, so that the user sees who is behind it.
    EXPECT_EQ(state()["whisperTarget"],
              json({{"channelIds", json::array()}, {"clientIds", {3}}, {"label", "The <own>"}}));
    sound.speak(tone(3 * frame_size));
    rig.get("voice:set-ptt-held", true);
    EXPECT_EQ(next_frame(*ear).whisper, (protocol::WhisperTargets{.clients = {3}}));
    // The three frames spoken before the key was held are not among those that were sent.
    EXPECT_EQ(ear->heard().size(), 1u);
    // Nothing usable is left of this list. It is refused and not taken as a whisper to nobody, and
    // the earlier targets stay in force.
    EXPECT_EQ(refusal("voice.setWhisperTargets", {{"clientIds", {"4"}}}), "Ungültige Client-IDs");
    EXPECT_EQ(next_frame(*ear).whisper, (protocol::WhisperTargets{.clients = {3}}));
    ask("voice.clearWhisper");
    EXPECT_EQ(next_frame(*ear).whisper, std::nullopt);

    // The user's own is none of its business.
    rig.get("voice:start-whisper", {{"clientIds", {5}}});
    // The user whispers now. The plugin can neither put its own targets in place nor end the
    // whisper: clearing passes without an error but changes nothing, as the next frame shows.
    rig.get("voice:set-whisper-held", true);
    EXPECT_THAT(refusal("voice.setWhisperTargets", {{"clientIds", {3}}}), HasSubstr("selbst"));
    ask("voice.clearWhisper");
    EXPECT_EQ(next_frame(*ear).whisper, (protocol::WhisperTargets{.clients = {5}}));

    // Nor is another plugin's.
    rig.get("voice:stop-whisper");
    // Made directly, since the fixture runs only one plugin. The name of the asker and
    // is_users_own tell whose whisper it is.
    session::Wish others{.asker = "plugin other",
                         .tab = rig.app->directory.active_tab(),
                         .record = json::object(),
                         .is_users_own = false};
    session::add_client(others, 7);
    session::begin_whisper(rig.app->directory, others);
    EXPECT_THAT(refusal("voice.setWhisperTargets", {{"clientIds", {3}}}), HasSubstr("anderes Plugin"));
    ask("voice.clearWhisper");
    EXPECT_EQ(next_frame(*ear).whisper, (protocol::WhisperTargets{.clients = {7}}));
}

TEST_F(Plugins, AWhisperRestsWhileTheUserSpeaksOnAnotherServer)
{
    const protocol::WhisperTargets friends{.clients = {3}};
    const auto first = connect("a");
    // With both off the microphone is open all the time, so each frame that is spoken gets sent.
    rig.get("voice:set-voice-activation", {{"enabled", false}, {"pushToTalk", false}});
    ask("voice.setWhisperTargets", {{"clientIds", {3}}});
    EXPECT_EQ(next_frame(*first).whisper, friends);

    const auto second = connect("b");
    // The whisper belongs to the first server. Its client ids mean other people here, so the frame
    // goes out without targets.
    EXPECT_EQ(next_frame(*second).whisper, std::nullopt);

    rig.get("connection:set-active", {{"connectionId", "a"}});
    rig.get("voice:set-muted", false);
    // The whisper was only resting: back on the first server it is in force again, without the
    // plugin having asked anew.
    EXPECT_EQ(next_frame(*first).whisper, friends);
}

TEST_F(Plugins, AWhisperEndsWhenTheUserEndsItAndIsUnheardWhenItCrashes)
{
    const protocol::WhisperTargets friends{.clients = {3}};
    const auto ear = connect("a");
    rig.get("voice:set-voice-activation", {{"enabled", false}, {"pushToTalk", false}});
    ask("voice.setWhisperTargets", {{"clientIds", {3}}});
    EXPECT_EQ(next_frame(*ear).whisper, friends);
    rig.desktop.take({{"desktop", "crash"}, {"window", host()->label}});
    rig.loop.settle();
    // Nothing is transmitted after the crash. If the whisper just ended, words meant for one
    // friend would go to everybody in the channel. Speech goes on once the user has stopped the
    // whisper.
    EXPECT_EQ(rig.app->directory.transmit, "");
    rig.get("voice:stop-whisper");
    EXPECT_EQ(next_frame(*ear).whisper, std::nullopt);

    start_again();
    ask("voice.setWhisperTargets", {{"clientIds", {3}}});
    EXPECT_EQ(next_frame(*ear).whisper, friends);
    rig.get("plugins:disable", "own");
    // Disabling is the user's own decision, unlike a crash, so ordinary speech follows at once.
    EXPECT_EQ(next_frame(*ear).whisper, std::nullopt);
}

TEST_F(Plugins, ACrashedPageKeepsNothingAndTheUserReadsWhy)
{
    connect("a");
    rig.app->directory.active_tab()->clients.put({{"clid", "3"}});
    // Keeps the old host within reach after the crash, for the late call and the look at its
    // servers.
    const plugins::HostRef before = host();
    ask("http.listen");
    ask("voice.setClientPose", {{"clientId", 4}, {"pose", {{"x", 1}}}});
    wait(200ms);
    hear("a", 3, tone(6 * frame_size));
    // As soon as a plugin has placed somebody, here client 4, all who have no place are silent,
    // and client 3 is one of them.
    EXPECT_LT(loudness(sound.listen(8 * frame_size)), 0.001); // nobody has placed them
    rig.desktop.take({{"desktop", "crash"}, {"window", before->label}});
    // What it had asked for and still waits is too late.
    rig.loop.wait(plugins::operate({rig.app.get(), before}, "voice.setListenerPose", {}));
    wait(200ms);
    hear("a", 3, tone(6 * frame_size));
    // Client 3 is heard again. The late call would have set up a scene anew and kept everybody
    // silent, so it must have had no effect.
    EXPECT_GT(loudness(sound.listen(8 * frame_size)), 0.01);
    EXPECT_TRUE(before->servers.empty());
    const json plugin = rig.events("plugins:on-changed").back()[0];
    EXPECT_EQ(plugin["running"], false);
    // The stopped plugin can still be opened from the menu, which is how the user starts it again.
    EXPECT_EQ(plugin["canOpenUi"], true);
    EXPECT_EQ(plugin["problem"], "Plugin own ist abgestürzt");
    start_again();
    EXPECT_FALSE(rig.get("plugins:list")[0].contains("problem"));
}

TEST_F(Plugins, CallsThatWereMadeTogetherAreAnsweredTogether)
{
    put_file(folder() / "a", "A");
    // As Base64 this is 1,200,000 characters, enough to fill an answer by itself.
    put_file(folder() / "long", std::string(900'000, 'x'));
    const json read = {{"op", "fs.readFile"}, {"args", {{"path", "a"}}}},
               none = {{"op", "fs.readFile"}, {"args", {{"path", "none"}}}},
               too_long = {{"op", "fs.readFile"}, {"args", {{"path", "long"}, {"most", 10}}}},
               whole = {{"op", "fs.readFile"}, {"args", {{"path", "long"}}}};
    // Each entry is answered on its own, so the missing file and the 7, which is no call at all,
    // leave their neighbours unharmed. With "most" a file that is longer gives null instead of its
    // content.
    const json answers = json::parse(fetch("rpc", to_text({read, none, too_long, 7, whole, read})).body);
    ASSERT_EQ(answers.size(), 5u); // then it is long enough, and the page asks for the rest again
    EXPECT_EQ(answers[0], R"({"ok": true, "value": "QQ=="})"_json);
    EXPECT_EQ(answers[1]["code"], "ENOENT");
    EXPECT_EQ(answers[2], R"({"ok": true, "value": null})"_json);
    EXPECT_EQ(answers[3]["ok"], false);
}

TEST_F(Plugins, CanBeStoppedWhateverItDoes)
{
    is_silent = true;
    const int call = rig.begin("plugins:disable", "own");
    // The page never answers "deactivate". The clock moves a second at each turn until the program
    // stops waiting for it.
    rig.loop.until([&] {
        rig.loop->advance(1s);
        return rig.is_answered(call);
    });
    EXPECT_EQ(rig.finish(call).value()[0]["running"], false);
    EXPECT_EQ(host(), nullptr);
    EXPECT_EQ(rig.error_of("plugins:open-ui", "own"), "Plugin disabled: own");
    // The decision is on disk as well, so the plugin stays off the next time.
    EXPECT_EQ(contents(folder() / "state.json"), "{\n  \"enabled\": false\n}");
}

TEST_F(Plugins, OneThatNeverFinishesStartingKeepsNobodyWaiting)
{
    rig.get("plugins:disable", "own");
    // Set only now, because the page had to answer "deactivate" for the line above. start_page
    // still works below, since the test sends "host.ready" itself; it is "activate" that stays
    // unanswered.
    is_silent = true;
    const int call = rig.begin("plugins:enable", "own");
    start_page();
    // Other calls are answered meanwhile, so one start that hangs doesn't hold up the rest.
    EXPECT_EQ(rig.error_of("plugins:enable", "other"), "Plugin not found: other");
    EXPECT_EQ(rig.get("plugins:disable", "own")[0]["running"], false);
    EXPECT_TRUE(rig.finish(call)); // the user has stopped it
}

TEST_F(Plugins, APackageReplacesThePluginButNotItsData)
{
    // The manifest is one folder further down than the one handed to the installation, which has
    // to find it there.
    const fs::path package = rig.folder.path / "package/inner";
    put_file(folder() / "storage.json", "mine");
    put_file(package / "manifest.json", manifest("own", "[]"));
    put_file(package / "main.js", "new");
    put_file(package / "storage.json", "theirs");
    put_file(package / "state.json", R"({"enabled": true})");
    fs::create_symlink("/etc/passwd", package / "link");
    // Its host starts again, and this page with it.
    const std::string before = host()->token;
    // The installation waits for the new page, so it is only begun here. Another token shows that
    // the host was replaced and isn't the old one.
    const int call = rig.begin("plugins:install", (rig.folder.path / "package").string());
    rig.loop.until([&] { return host() && host()->token != before; });
    ask("host.ready");
    EXPECT_EQ(rig.finish(call).value()[0]["enabled"], true);
    // The script comes from the package and the storage from the folder that was there: "new" and
    // "mine".
    EXPECT_EQ(contents(folder() / "main.js") + contents(folder() / "storage.json"), "newmine");
    EXPECT_FALSE(fs::exists(fs::symlink_status(folder() / "link")));

    // Another plugin with that id must not start by itself.
    put_file(package / "manifest.json", replace_all(manifest("own", "[]"), "The", "Not the"));
    // The id is the same but the name has changed. The package claims to be enabled in its
    // state.json, and this must not count. The problem names the plugin that was there before.
    const json renamed = rig.get("plugins:install", package.string())[0];
    EXPECT_EQ(renamed["enabled"], false);
    EXPECT_THAT(text(renamed, "problem"), HasSubstr("„The <own>“"));
    // The first 28 characters are the fixed part of the message; the reason behind them depends on
    // the reader.
    EXPECT_EQ(rig.error_of("plugins:install", rig.folder.path.string()).substr(0, 28), "manifest.json nicht lesbar: ");

    // Not one of those that are installed already.
    EXPECT_EQ(rig.error_of("plugins:install", (rig.folder.path / "plugins").string()),
              "Der Ordner enthält den Plugin-Ordner");

    // The program may end between taking the old version away and putting the new one there.
    fs::rename(folder(), rig.folder.path / "plugins/.old-own");
    // .old-own is the version taken away, and .install-1 a new one that is only half there.
    put_file(rig.folder.path / "plugins/.install-1/x", "");
    plugins::finish_installs(rig.folder.path / "plugins");
    // Finding "own" shows that the old version was put back. The empty folder below shows that the
    // leftovers are gone as well.
    EXPECT_THAT(rig.get("plugins:uninstall", {{"id", "own"}}), IsEmpty());
    EXPECT_EQ(std::distance(fs::directory_iterator(rig.folder.path / "plugins"), {}), 0);
}

TEST_F(Plugins, InstallingAndRemovingTouchOnlyThePluginThatTheyName)
{
    const fs::path plugins = rig.folder.path / "plugins", package = rig.folder.path / "package";
    auto put = [&](const fs::path& folder, const std::string& id, const std::string& script) {
        put_file(folder / "manifest.json", manifest(id, "[]"));
        put_file(folder / "main.js", script);
    };
    // The folder has a name that is also another plugin's id, while the plugin in it is called
    // com.maker.board. The package below asks for just that folder.
    put(plugins / "radio", "com.maker.board", "board");
    put_file(plugins / "radio/storage.json", "secret");
    put(package, "radio", "radio");
    EXPECT_EQ(rig.error_of("plugins:install", package.string()),
              "Der Plugin-Ordner „radio“ gehört einem anderen Plugin: com.maker.board");
    // The refusal came before any file was changed.
    EXPECT_EQ(contents(plugins / "radio/main.js") + contents(plugins / "radio/storage.json"), "boardsecret");

    // A folder may have another name than the plugin in it.
    put(package, "com.maker.board", "new");
    // The id leads to the folder "radio", where the plugin already lives, so it is updated there
    // and keeps its storage. The two in the list are this one and "own".
    EXPECT_EQ(rig.get("plugins:install", package.string()).size(), 2u);
    EXPECT_EQ(contents(plugins / "radio/main.js") + contents(plugins / "radio/storage.json"), "newsecret");
    EXPECT_EQ(rig.get("plugins:uninstall", "com.maker.board").size(), 1u);
    EXPECT_EQ(std::distance(fs::directory_iterator(plugins), {}), 1);
}

TEST_F(Plugins, CanBeStoppedWhateverBecameOfItsManifest)
{
    // The first can't be read, the second can but names another plugin. In both cases no manifest
    // on disk says "own" while its host still runs.
    const std::string broken = "{", anothers = manifest("newcomer", "[]");
    for (const std::string& text : {broken, anothers}) {
        put_file(folder() / "manifest.json", text);
        const json list = rig.get("plugins:list");
        // The running plugin is added to the list from its host, so the user can still see it and
        // stop it.
        EXPECT_EQ(list.back()["id"], "own");
        EXPECT_EQ(list.back()["running"], true);
        // Once stopped, it has neither a host nor a manifest of its own and drops out of the list.
        EXPECT_EQ(rig.get("plugins:disable", "own").size(), list.size() - 1);
        EXPECT_EQ(host(), nullptr);
        // Once it is mended, it starts when the user wants it.
        put_file(folder() / "manifest.json", manifest("own", all_permissions));
        // Only begun, since the test has to play the new page before the call can end.
        const int call = rig.begin("plugins:enable", "own");
        start_page();
        EXPECT_TRUE(rig.finish(call));
    }
    fs::remove_all(folder());
    EXPECT_THAT(rig.get("plugins:disable", "own"), IsEmpty());
    // Disabling usually writes state.json. Here that would bring back a folder which the user has
    // removed.
    EXPECT_FALSE(fs::exists(folder()));
}

} // namespace
} // namespace orvane_yorn::tests
