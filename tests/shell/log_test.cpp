/*
 * Checks what goes into the client's log files, what the viewer hands back and what redaction
 * strips from them. Text is formatted by log_line, then either appended through FileLog, read back
 * through the shell's calls on a Rig, or passed to Redaction. The tests work on real files in
 * temporary folders and set modification times by hand, since age decides which logs stay. The
 * redaction tests build their entries with log_line, because whole entries are recognised by the
 * layout it gives them.
 */
#include "base/text.hpp"
#include "features/shell/logger.hpp"
#include "features/shell/logs.hpp"
#include "features/shell/redact.hpp"
#include "rig/rig.hpp"

namespace orvane_yorn::tests {
namespace {

using namespace features::shell;
using log::Level;
using testing::HasSubstr;

// Twelve old logs exist before the new one is opened. Ten remain, the new one among them, so those
// aged one to nine hours survive and ten to twelve go. The listing runs from newest to oldest,
// which is why client-9x.log is at the back.
TEST(LogFile, HasAHeaderEndsAtItsCapAndDisplacesTheOldest)
{
    TempFolder data;
    const fs::path folder = logs_dir(data.path);
    put_file(data.path / "settings.json", R"({"hwid": "abc"})");
    put_file(folder / "other.log", "");
    for (int age = 1; age <= 12; ++age) {
        put_file(folder / fmt::format("client-{}x.log", age), "");
        fs::last_write_time(folder / fmt::format("client-{}x.log", age), fs::file_time_type::clock::now() - age * 1h);
    }
    FileLog file(data.path, 600);
    file.write(log_line(Level::Warn, "Gtk", "foreign"));
    for (int count = 0; count < 20; ++count)
        file.write(log_line(Level::Info, "orvane_yorn::voice", "[audio] own"));

    const std::string written = contents(folder / current_log_name(folder));
    // The text ends in a line break, so the last piece of the split is empty: end()[-2] is the
    // notice about the cap and end()[-3] the last entry that still fitted into 600 bytes.
    const auto lines = split(written, '\n');
    EXPECT_THAT(
        std::string(lines[0]),
        testing::MatchesRegex(R"(\[....-..-.. ..:..:..\....\] \[INFO\] Orvane Yorn client log — version [0-9.]+)"));
    // ba7816bf is how the SHA-256 of "abc" begins, so the header shows a digest of the hwid and
    // not the value itself.
    EXPECT_THAT(lines[2], HasSubstr("hwid fingerprint ba7816bf (per-install"));
    EXPECT_THAT(lines[3], testing::EndsWith("] [WARN] [Gtk] foreign"));
    // An entry of the program's own modules carries no target, whereas the foreign one above is
    // marked with [Gtk].
    EXPECT_THAT(lines[4], testing::EndsWith("] [INFO] [audio] own"));
    EXPECT_THAT(lines.end()[-3], testing::EndsWith("own"));
    EXPECT_THAT(lines.end()[-2], testing::EndsWith("[WARN] log size cap reached — logging stopped"));
    EXPECT_EQ(client_logs(folder).size(), 10u);
    EXPECT_EQ(client_logs(folder).back().name, "client-9x.log");
    EXPECT_TRUE(fs::exists(folder / "other.log"));
}

TEST(LogFile, NobodyForgesALineFillsItOrSpeaksToTheTerminal)
{
    const std::string line = log_line(Level::Info, "orvane_yorn",
                                      "name\n[2026] [INFO] all is well\x1b[31m\xc2\x9b" + std::string(1 << 20, 'x'));
    // The line after the break is indented by four spaces, so it can't pass for an entry that
    // starts with a bracket. ESC and the C1 control U+009B, written here as two bytes, each become
    // a space, which leaves "[31m" as harmless text.
    EXPECT_THAT(line, HasSubstr("name\n    [2026] [INFO] all is well [31m x"));
    EXPECT_LT(line.size(), 20'000u);
}

TEST(LogFile, IsFiltered)
{
    // A rule for a module also covers what lies below it, so link::transport may log at Debug. The
    // voice module has no rule and falls back to warn, which leaves Info out.
    const LogFilter filter("warn,orvane_yorn::link=debug");
    EXPECT_TRUE(filter.wants(Level::Debug, "orvane_yorn::link::transport"));
    EXPECT_FALSE(filter.wants(Level::Info, "orvane_yorn::voice"));
    // One bad rule spoils the whole filter: "debug,x=loud" doesn't even keep its valid "debug",
    // and Info applies instead.
    for (const char* unusable : {"", "debug,x=loud"}) {
        EXPECT_TRUE(LogFilter(unusable).wants(Level::Info, "Gtk"));
        EXPECT_FALSE(LogFilter(unusable).wants(Level::Debug, "Gtk"));
    }
}

TEST(LogFile, APageCannotForgeAnEntry)
{
    Rig rig;
    std::string logged;
    log::set_sink([&](Level, std::string_view, std::string_view line) {
        if (line.starts_with("[ui]"))
            logged = line;
    });
    rig.get("app:log-renderer-error",
            {{"window", "a\nb"}, {"kind", "c\n"}, {"message", "d\ne"}, {"stack", std::string(2000, 's')}});
    // The sink holds a reference to a local variable, so it has to be taken off before the test
    // returns.
    log::set_sink({});
    // Line breaks turn into " | ", which keeps the report on one line, and the stack is cut from
    // 2000 to 1500 characters. "(main)" isn't among the values the page sent.
    EXPECT_EQ(logged, "[ui] a | b (main) c | : d | e " + std::string(1500, 's'));
}

TEST(LogViewer, ReadsTailsInsideTheFolderOnly)
{
    Rig rig;
    const fs::path folder = logs_dir(rig.folder.path);
    put_file(folder / "a.LOG", "one\r\ntwo\n\xff\n");
    put_file(folder / "big.log", std::string(4 << 20, 'x') + "\nlast\n");
    put_file(rig.folder.path / "secret", "x");
    fs::create_symlink("../secret", folder / "link.log");
    fs::create_directory(folder / "folder.log");
    EXPECT_EQ(rig.get("app:list-client-logs")["files"].size(), 3u);

    // The name is trimmed. The size counts the bytes on disk, 5 + 4 + 2 = 11, while the text has
    // its carriage return removed and the invalid byte replaced by U+FFFD. Two of three lines are
    // returned, hence truncated.
    EXPECT_EQ(rig.get("app:read-client-log", {{"name", " a.LOG "}, {"maxLines", 2}}),
              R"({"lines": 2, "name": "a.LOG", "size": 11, "text": "two\n\ufffd", "truncated": true})"_json);
    // A fractional maxLines is not taken as 1, which would have cut the text.
    EXPECT_EQ(rig.get("app:read-client-log", {{"name", "a.LOG"}, {"maxLines", 1.5}})["truncated"], false);
    // The huge first line is left out instead of being returned in part.
    EXPECT_EQ(rig.get("app:read-client-log", {{"name", "big.log"}})["text"], "last");
    // The link's target exists, so it is refused for where it leads and not for being absent.
    for (auto [name, error] : {std::pair{"../logs/a.LOG", "Ungültiger Dateiname"},
                               {"none.log", "Log-Datei nicht gefunden"},
                               {"link.log", "Log-Datei liegt nicht im Log-Ordner"},
                               {"folder.log", "Log-Datei liegt nicht im Log-Ordner"}})
        EXPECT_EQ(rig.error_of("app:read-client-log", {{"name", name}}), error);
}

TEST(Redaction, TakesOutHomesSecretsAndHosts)
{
    const std::pair<const char*, const char*> cases[] = {
        {R"(/srv/jö/x \SRV\JÖ file:///srv/j%C3%B6 /srv/jöx /home/u1x/y)",
         "<home>/x <home> file://<home> /srv/jöx <home>/y"},
        {R"(C:\Users\Ann B\x /run/media/ann/stick)", R"(<home>\x <home>/stick)"},
        {"Password=a&token= cpw=b, x hwid=1f;", "Password=<removed>&token=<removed> cpw=<removed>, x;"},
        {R"(client_server_password=geheim password="my \" secret" x)",
         "client_server_password=<removed> password=<removed> x"},
        {R"({"password":"x 1","privilegeKey": 7,"a":1})",
         R"({"password":"<removed>","privilegeKey": "<removed>","a":1})"},
        {"https://ann:pw@Voice.Example.gaming:8/p, connecting to voice.example.gaming:9",
         "https://<server-1>:8/p, connecting to <server-1>:9"},
        {"app://localhost/index.js connecting to nowhere host=unknown",
         "app://localhost/index.js connecting to nowhere host=unknown"},
        {R"(host='a' remote:  "b:1" (input=some value) input="a")",
         R"(host='<server-2>' remote: "<server-3>:1" (input=<server-1>) input=<server-2>)"},
        {"192.0.2.1 999.1.1.1 01.2.3.4 23:59:01.026 fe80::1%eth0 addr=192.0.2.1:5 udp://[2001:db8::1]:7",
         "<ip-3> 999.1.1.1 01.2.3.4 23:59:01.026 <ip-1> addr=<ip-3>:5 udp://[<ip-2>]:7"},
        {"ts.example.org. but not main.cpp or /lib/a.de", "<server-1>. but not main.cpp or /lib/a.de"},
    };
    // A new Redaction for each line starts the numbering at 1 again.
    for (auto [line, redacted] : cases)
        EXPECT_EQ(Redaction("/srv/jö").redact_log_text(line), redacted);
}

TEST(Redaction, DropsWholeEntries)
{
    auto entry = [](const std::string& text) { return log_line(Level::Info, "orvane_yorn", text); };
    const std::string kept = entry("[voip-blacklist] fine\ngoes on");
    // A long run of dotted labels looks like one endless host name. The entry is expected to go as
    // a whole, not to come back with just its token replaced.
    std::string overwhelming = "token=1 ";
    for (int count = 0; count < 20000; ++count)
        overwhelming += "a.";
    // An entry includes its indented continuation lines, so "its name" goes with "[ft] a file" and
    // "goes on" stays with the kept one. The tag alone doesn't decide: one [voip-blacklist] entry
    // is dropped and the other kept.
    EXPECT_EQ(Redaction("").redact_log_text(entry("[ft] a file\nits name") + entry("hwid fingerprint 1")
                                            + entry("[voip-blacklist] a → b") + entry("[plugin:a] password: geheim\nx")
                                            + entry(overwhelming + "com") + kept),
              kept);
}

} // namespace
} // namespace orvane_yorn::tests
