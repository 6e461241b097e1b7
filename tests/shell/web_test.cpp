// Reports and news, with a server in place of the maker's web site.
#include "features/shell/logs.hpp"
#include "rig/rig.hpp"
#include "support/web_server.hpp"

namespace orvane_yorn::tests {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

// Keeps a local server in the place of the forms' site and a Rig whose app sends its reports
// there. Tests lay out logs of chosen ages, call the app as the page would and then look at what
// the server received.
struct Reports : testing::Test {
    Reports()
    {
        // The form is served with status 403, odd quoting and capitals in its markup, and two
        // cookies. Token and cookies must be picked up all the same.
        for (const char* page : {"/bug-report", "/feature-requests"})
            site.serve(page, R"(<input NAME='csrf_token'  value="t0k">)", 403,
                       "Set-Cookie: a=1; Path=/\r\nSet-Cookie: b=2");
    }

    // The age is set explicitly because it decides the order of the logs in a report, from oldest
    // to newest.
    void put_log(const char* name, const std::string& text, std::chrono::hours age)
    {
        put_file(logs / name, text);
        fs::last_write_time(logs / name, fs::file_time_type::clock::now() - age);
    }

    // Stands before rig, whose setup asks for the address while it is being constructed. The
    // members after rig depend on it in turn.
    WebServer site;
    Rig rig{[this](orvane_yorn::Setup& setup) { setup.services["forms"] = site.address(); }};
    const fs::path logs = features::shell::logs_dir(rig.folder.path);
    const json problem = {{"description", " It broke "}, {"email", "a@b.c"}, {"attachLogs", true}};
    const json wish = {{"title", "T"}, {"description", "D"}};
};

TEST_F(Reports, AreCheckedBeforeAnythingIsSent)
{
    // Sends the valid report with one field changed. A refusal can come as a reply with an error
    // code or as a failed call, and the text of whichever occurs is returned.
    auto with = [&](const char* key, json value) {
        json changed = problem;
        changed[key] = value;
        const Reply reply = rig.call("app:send-problem-report", changed);
        return reply ? text(*reply, "error") : reply.error().words;
    };
    EXPECT_EQ(with("description", " \n"), "description_required");
    EXPECT_EQ(with("description", std::string(7001, 'x')), "Beschreibung zu lang");
    for (const char* address : {"", "a@b", "@b.c", "a b@c.d", "a@b@c.d", "a@.b", "a@b."})
        EXPECT_EQ(with("email", address), "email_invalid") << address;
    EXPECT_EQ(with("attachLogs", "true"), "logs_required");
    // 6999 letters and an "ä" are 7000 characters but 7001 bytes. The limit counts characters, so
    // the text passes and the missing logs are the next thing to be refused.
    EXPECT_EQ(with("description", std::string(6999, 'x') + "ä"), "no_files");
    EXPECT_EQ(rig.error_of("app:send-feature-request", {{"title", std::string(161, 'x')}, {"description", "D"}}),
              "Text zu lang");
    // Not even the form's page was fetched, so the checks come before the first request.
    EXPECT_TRUE(site.requests().empty());
}

TEST_F(Reports, CarryWhatThePreviewShowed)
{
    // The name holds a quote and a line break, which would break the header of the upload if they
    // were sent as they are.
    put_log("client-\"old\n.log", "host=a token=x " + std::string(3000, '='), 3h);
    put_log("client-short.log", "host=b host=A", 2h);
    put_log("client-empty.log", "", 1h);
    // Neither a folder nor a link is taken, nor the empty log above, which leaves two files of
    // five.
    fs::create_directory(logs / "client-folder.log");
    fs::create_symlink("client-short.log", logs / "client-link.log");
    const json files = rig.get("app:preview-problem-report-logs")["files"];
    ASSERT_EQ(files.size(), 2u);
    // The size is that of the redacted text, 15 + 1 + 15 = 31, and not the 13 bytes on disk.
    // Numbers run across the files: b comes first here yet is second, as the older log already
    // names a, which equals A.
    EXPECT_EQ(
        files[1],
        json(
            {{"name", "client-short.log"}, {"content", "host=<server-2> host=<server-1>"}, {"from", 0}, {"size", 31}}));

    site.serve("POST /bug-report", "", 303, "Location: done\r\nSet-Cookie: c=3");
    site.serve("/done", R"(<DIV class="fr-success">Danke</div>)");
    EXPECT_EQ(rig.get("app:send-problem-report", problem),
              json({{"ok", true}, {"files", {files[0]["name"], files[1]["name"]}}}));
    const auto requests = site.requests();
    // The form, the upload and the page it redirects to. The preview asked the site for nothing.
    ASSERT_EQ(requests.size(), 3u);
    EXPECT_THAT(requests[1].headers, Contains("Cookie: a=1; b=2"));
    EXPECT_THAT(requests[2].headers, Contains("Cookie: c=3"));
    // The boundary's dashes are part of the expected text, so nothing may follow the value; for
    // the description below this also proves the trimming.
    EXPECT_THAT(requests[1].body, HasSubstr("name=\"csrf_token\"\r\n\r\nt0k\r\n--"));
    EXPECT_THAT(requests[1].body, HasSubstr("name=\"actual_behavior\"\r\n\r\nIt broke\r\n--"));
    // Quote and line break have become underscores, and the content is the very text the preview
    // returned.
    EXPECT_THAT(
        requests[1].body,
        HasSubstr("filename=\"client-_old_.log\"\r\nContent-Type: text/plain\r\n\r\n" + text(files[0], "content")));
}

TEST_F(Reports, OfALongLogOnlyTheEndIsTaken)
{
    // The cut falls inside the long first line, and the rest of that line is dropped so that the
    // excerpt starts with a whole one.
    put_log("client-long.log", std::string(10 << 20, '=') + "\nthe end", 1h);
    EXPECT_EQ(rig.get("app:preview-problem-report-logs")["files"][0]["content"],
              "[log shortened: only the end of this session is included]\nthe end");
    put_log("client-large.log", std::string(1 << 20, '=') + "\nthe end", 0h);
    std::string read;
    // Reads the log backwards: each piece ends where the one before it began, until one starts at
    // 0. The first offset is the file's full size, 1 MiB plus the 8 bytes of "\nthe end". Nothing
    // in the text gets redacted, so the joined pieces must equal the file.
    for (json piece = {{"from", (1 << 20) + 8}}; piece["from"] > 0;) {
        const json before = {{"name", "client-large.log"}, {"before", piece["from"]}};
        piece = rig.get("app:preview-problem-report-logs", before)["files"][0];
        read.insert(0, text(piece, "content"));
    }
    EXPECT_EQ(read, std::string(1 << 20, '=') + "\nthe end");
}

TEST_F(Reports, AreSentOnlyWhenTheSiteSaysSo)
{
    // The page's words outweigh its status: a 500 can be a success, and a 200 with an error box is
    // a failure despite its "danke". "could not be submitted" must not count as submitted. A
    // redirect to another host isn't followed. The error's text loses its tags and is converted
    // from the page's charset.
    const std::tuple<int, const char*, const char*, json> cases[] = {
        {200, "SUBMITTED", "", ok()},
        {500, "<b>Report is in</b>", "", ok()},
        {500, "could not be submitted", "", {{"ok", false}, {"error", "unknown"}, {"message", "HTTP 500"}}},
        {302, "", "Location: http://127.0.0.2:1/", {{"ok", false}, {"error", "unknown"}, {"message", "HTTP 302"}}},
        {200,
         "danke <div class=\"fr-error\"> zu <b>sp\xe4t</b></div>",
         "Content-Type: text/html; charset=iso-8859-1",
         {{"ok", false}, {"error", "server"}, {"message", "zu spät"}}},
    };
    for (const auto& [status, body, headers, answer] : cases) {
        site.serve("POST /feature-requests", body, status, headers);
        EXPECT_EQ(rig.get("app:send-feature-request", wish), answer);
    }
    // The three failures each opened something outside the app for the user; the two successes did
    // not.
    EXPECT_EQ(rig.desktop_lines("open-external").size(), 3u);

    // Forgets those openings, so that the indexes below count from here.
    rig.lines.clear();
    put_log("client-1.log", "x", 1h);
    // The token is there but no cookie comes with it, so the form can't be sent. The folder of
    // logs and the form's page are opened instead, which lets the user send the report by hand.
    site.serve("/bug-report", R"(name="csrf_token" value="without a cookie")");
    EXPECT_EQ(rig.get("app:send-problem-report", problem)["error"], "csrf_failed");
    EXPECT_EQ(rig.desktop_lines("open-external").at(0)["url"], "file://" + logs.string());
    EXPECT_EQ(rig.desktop_lines("open-external").at(1)["url"], site.address() + "/bug-report");
}

TEST(News, AreKeptThroughFailuresAndSpareTheServices)
{
    // Both servers are declared before the rig, whose setup needs their addresses and whose app
    // talks to them until it is gone.
    WebServer site, updates;
    updates.serve("/api.php", R"({"beta": [{"platform": "linux", "version": {"major": 99, "timestamp": 5}}]})");
    site.serve("/api/news-ticker", R"({"ok": true, "items": [{"id": 3, "sort_order": 1, "text": " c ", "url": " "},
        {"id": 2, "sort_order": 1, "text": "b", "url": "https://site.example"}, {"id": 1, "sort_order": 0, "text": " "}]})");
    Rig rig([&](orvane_yorn::Setup& setup) {
        // The address gets surplus slashes at its end, which must not show up in the request's
        // target checked below.
        setup.services = {{"*", ""}, {"news", site.address() + "//"}, {"updates", updates.address()}};
    });
    rig.loop->advance(0s);
    rig.loop.until([&] { return !rig.events("app:on-status-news-changed").empty(); });
    const json news = rig.get("app:get-status-news");
    // The update comes first. Items 2 and 3 share a sort order, so the lower id leads; item 1 has
    // a blank text and is left out. A blank url leaves an item without an action.
    EXPECT_EQ(news, R"([
        {"id": "dvk2-update:99.0.0:5", "action": "open-updater",
         "text": "*** Orvane Yorn 99.0.0 ist verfügbar — hier klicken zum Aktualisieren ***"},
        {"id": "dvk2-news:2", "text": "b", "action": "open-external", "url": "https://site.example"},
        {"id": "dvk2-news:3", "text": "c", "action": "none"}])"_json);

    // An item without a sort order makes the answer unusable, and the update service fails
    // outright. The news from before must survive both.
    site.serve("/api/news-ticker", R"({"ok": true, "items": [{"id": 1, "text": "no sort order"}]})");
    updates.serve("/api.php", "", 500);
    std::vector<int> asked_at;
    // The page asks twice a minute for more than 17 minutes, and the test notes at which of these
    // calls the site was really contacted.
    for (int second = 0; second <= 1050; second += 30, rig.loop->advance(30s)) {
        const std::size_t before = site.requests().size();
        EXPECT_EQ(rig.get("app:refresh-status-news", {{"lang", "en"}}), news);
        if (site.requests().size() > before)
            asked_at.push_back(second);
    }
    // After each failure the pause doubles, 30, 60, 120 and 240 seconds, and then stays at 300.
    EXPECT_THAT(asked_at, ElementsAre(0, 30, 90, 210, 450, 750, 1050));
    EXPECT_EQ(site.requests().back().target, "/api/news-ticker?lang=en");
    // Once at the start and once more in the loop: the failing update service isn't asked again in
    // all that time.
    EXPECT_EQ(updates.requests().size(), 2u);

    site.serve("/api/news-ticker", R"({"ok": true, "items": []})");
    updates.serve("/api.php", "{}");
    // Long enough for both services to be due again. Valid answers without content do clear the
    // news, unlike the failures before.
    rig.loop->advance(600s);
    EXPECT_EQ(rig.get("app:refresh-status-news"), json::array());

    // The clock stands still from here on, so changing the channel has to fetch the updates
    // without waiting for the next turn. A version with nothing but its major number is enough.
    updates.serve("/api.php", R"({"release": [{"platform": "linux", "version": {"major": 99}}]})");
    rig.get("updater:set-channel", "release");
    EXPECT_EQ(rig.get("app:refresh-status-news").size(), 1u);
}

} // namespace
} // namespace orvane_yorn::tests
