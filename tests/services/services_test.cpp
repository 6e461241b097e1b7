/*
 * Tests the program's dealings with web services: the server list, the update status, and the
 * download and installation of updates. A local web server plays the services, and calls go
 * through the rig as a page would make them. For updates, the environment is bent so that shell
 * scripts stand in for the system's programs and note how they were called; the tests then compare
 * these notes, the files on disk and the events. Environment variables belong to the whole
 * process, so the fixture has to put back those that later tests need.
 */
#include "base/system.hpp"
#include "base/text.hpp"
#include "platform/updates.hpp"
#include "rig/rig.hpp"
#include "support/web_server.hpp"

#include <fcntl.h>
#include <sys/file.h>

namespace orvane_yorn::tests {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// The server is declared first because the rig asks for its address while it is being built, and
// so that it outlives the rig. All services lead to it except "news", which has no address.
struct Services : testing::Test {
    WebServer server;
    Rig rig{[this](orvane_yorn::Setup& setup) { setup.services = {{"*", server.address()}, {"news", ""}}; }};
};

TEST(Placeholders, AreNeverAsked)
{
    if (!text(platform::build_record(), "updateApiBase").contains(".invalid"))
        GTEST_SKIP() << "this build has real services";
    // Replaces the whole table, including the rig's empty entry for "*", so that the other
    // services fall back to the addresses built into the program.
    Rig rig([](orvane_yorn::Setup& setup) { setup.services = {{"games", ""}}; });
    for (const char* channel : {"weblist:list-servers", "forum:login", "updater:download"})
        EXPECT_THAT(rig.error_of(channel), HasSubstr("nicht eingerichtet")) << channel;
    EXPECT_THAT(text(rig.get("updater:refresh"), "message"), HasSubstr("nicht eingerichtet"));
    const json outcome = rig.get("app:send-feature-request", {{"title", "T"}, {"description", "D"}});
    EXPECT_THAT(text(outcome, "message"), HasSubstr("nicht eingerichtet"));
    EXPECT_TRUE(rig.desktop_lines("open-external").empty());
    for (const char* service : {"news", "nicknames"})
        EXPECT_EQ(platform::service_address({}, service), "");
}

TEST(UpdateService, IsNotTrustedOverPlainHttpFromElsewhere)
{
    // The expected words are about the kind of address, so a mere failure to connect to that port
    // would not pass.
    Rig rig([](orvane_yorn::Setup& setup) { setup.services["updates"] = "http://127.0.0.2:1"; });
    EXPECT_THAT(rig.error_of("updater:install"), HasSubstr("diese Art von Adresse ist nicht erlaubt"));
}

TEST_F(Services, OfTheServerListWhatIsNoServerIsLeftOut)
{
    json lobby = {{"name", "Lobby"},
                  {"ip", "192.0.2.1"},
                  {"port", 9987},
                  {"max_clients", 32},
                  {"clients_online", 3},
                  {"has_password", true},
                  {"can_create_channels", false}};
    json nameless = lobby, unreachable = lobby, endless = lobby, nowhere = lobby;
    nameless["name"] = nullptr;
    unreachable["port"] = 70000;
    endless["name"] = nowhere["ip"] = std::string(500'000, 'W'); // windows would stand still while they lay it out
    const json listed = {lobby, nameless, unreachable, endless, nowhere, nullptr};
    server.serve("/api/servers", to_text({{"servers", listed}, {"generated_at", 5}}));
    // From here on these are the expected results: a null name becomes an empty one, and the name
    // of 500,000 letters is cut to 100. The port 70000 is beyond 65535, and an address cannot be
    // shortened and still be right, so those two entries go, as does the null.
    nameless["name"] = "";
    endless["name"] = std::string(100, 'W');
    EXPECT_EQ(rig.get("weblist:list-servers"), json({{"servers", {lobby, nameless, endless}}, {"generated_at", 5}}));
}

TEST_F(Services, TheStatusComparesVersionsOfTheChosenChannel)
{
    // Nothing is served yet, so the service cannot say which version there is.
    EXPECT_EQ(rig.get("updater:refresh")["phase"], "unavailable");
    EXPECT_EQ(rig.events("updater:on-status").at(0).size(), 5u);
    json same = platform::build_record()["clientVersion"], later = same;
    // The timestamp alone makes no version newer: with the other numbers equal, the status stays
    // "upToDate".
    same["timestamp"] = 9'000'000'000'000;
    // Larger than the present number whatever that is: 0 becomes 10, and 3 becomes 40.
    later["minor"] = later["minor"].get<int>() * 10 + 10;
    // In beta the later version is for arm64 and does not count here, while the entry without
    // "arch" does. In release the later one is for x64, so changing the channel turns "upToDate"
    // into "available".
    server.serve("/api.php",
                 to_text({{"beta",
                           {{{"platform", "linux"}, {"arch", "arm64"}, {"version", later}},
                            {{"platform", "linux"}, {"version", same}}}},
                          {"release", {{{"platform", "linux"}, {"arch", "x64"}, {"version", later}}}}}));
    EXPECT_EQ(rig.get("updater:refresh")["phase"], "upToDate");
    EXPECT_EQ(rig.error_of("updater:set-channel", "nightly"), "Ungültiger Wert: channel");
    rig.get("updater:set-channel", "release");
    EXPECT_EQ(rig.get("updater:get-channel")["channel"], "release");
    EXPECT_EQ(rig.get("updater:refresh")["phase"], "available");
}

// The only programs on the path are scripts that note their arguments.
struct Update : Services {
    Update()
    {
        rig.loop->advance(0s);
        // With only this folder on the path, a program exists for the updater just when a test has
        // put it there, whatever the machine has installed.
        setenv("PATH", tools.path.c_str(), 1);
        setenv("TMPDIR", tools.path.c_str(), 1);
        unsetenv("APPIMAGE");
        unsetenv("APPDIR");
        tool("sh", 0);
        server.serve("/api.php?type=update-info",
                     R"({"beta": [{"platform": "linux", "version": {"major": 5, "minor": 1}}]})");
        // Asked for a download, the service redirects to a file in the version's folder. The
        // packages lie beside that file, so their addresses come from its folder, without its name
        // and query. The version has no patch number, which counts as 0: hence 5.1.0 in the names.
        server.serve("/api.php", "", 302, "Location: /files/5/setup.exe?x=1");
        server.serve("/files/5/setup.exe", "other");
        // Each package begins with the bytes that mark its format, as a file without them is
        // refused. The first literal is split because E is a hexadecimal digit and would be read
        // as part of the escape before it.
        for (const auto& [ending, first] : {std::pair{"x86_64.AppImage",
                                                      "\x7f"
                                                      "ELF"},
                                            {"amd64.deb", "!<arch>\n"},
                                            {"x86_64.rpm", "\xed\xab\xee\xdb"}})
            server.serve(fmt::format("/files/5/OrvaneYorn-5.1.0-{}", ending), first);
    }
    ~Update() override
    {
        setenv("PATH", path_before.c_str(), 1);
        setenv("TMPDIR", g_get_tmp_dir(), 1);
    }

    // Writes a script that adds its arguments as a line to "<name>.calls" and ends with `status`.
    // Calling this again for the same name changes the status and keeps the notes.
    void tool(const char* name, int status)
    {
        put_file(tools.path / name, fmt::format("#!/bin/sh\necho \"$@\" >> \"$0.calls\"\nexit {}\n", status));
        fs::permissions(tools.path / name, fs::perms::owner_all);
    }

    // Runs what it is given, as root would: with programs of its own. `meanwhile` happens before the password is typed.
    void allow_root(const std::string& meanwhile = "")
    {
        for (const char* installer : {"apt-get", "rpm"}) {
            fs::create_directories(tools.path / "root");
            // The empty loop leaves the last argument in `last`, which is the package; its copy
            // shows afterwards what was really installed.
            put_file(tools.path / "root" / installer,
                     "#!/bin/sh\necho \"${0##*/} $@\" >> \"${0%/*}/calls\"\n"
                     "for last; do :; done\ncp \"$last\" \"${0%/*}/installed\"\n");
            fs::permissions(tools.path / "root" / installer, fs::perms::owner_all);
        }
        // Sets a path of its own, so that the installers from the "root" folder are found instead
        // of those in `tools`, and then becomes the command it was given.
        put_file(tools.path / "pkexec",
                 fmt::format("#!/bin/sh\nexport PATH={}/root:/usr/bin:/bin\n{}\nexec \"$@\"\n", tools.path.string(),
                             meanwhile));
        fs::permissions(tools.path / "pkexec", fs::perms::owner_all);
    }

    std::string restarted()
    {
        // `echo` ends its line with a line break, so waiting for that avoids reading a line half
        // written.
        rig.loop.until([&] { return contents(tools.path / "sh.calls").ends_with('\n'); });
        return trimmed(contents(tools.path / "sh.calls"));
    }

    // Initialised before the constructor's body changes PATH, and so still the old value.
    const std::string path_before = environment("PATH");
    const fs::path packages = rig.folder.path / "update";
    TempFolder tools;
};

TEST_F(Update, ReplacesItsOwnAppImageOnceAndEnds)
{
    const fs::path image = tools.path / "yorn.AppImage";
    put_file(image, "old");
    setenv("APPIMAGE", image.c_str(), 1);
    setenv("APPDIR", tools.path.c_str(), 1);
    // APPDIR names a folder in which the running program does not lie, so the image is some other
    // program's and must not be replaced. With the build folder it counts as its own.
    EXPECT_THAT(rig.error_of("updater:download"), StartsWith("Diese Installation kann nicht automatisch"));
    setenv("APPDIR", build_folder().c_str(), 1);
    server.serve("/files/5/OrvaneYorn-5.1.0-x86_64.AppImage", "");
    EXPECT_THAT(rig.error_of("updater:download"), HasSubstr("leer"));
    server.serve("/files/5/OrvaneYorn-5.1.0-x86_64.AppImage", R"({"error": "not found"})");
    EXPECT_THAT(rig.error_of("updater:download"), HasSubstr("kein Paket dieser Art"));
    EXPECT_EQ(contents(image), "old");
    EXPECT_TRUE(rig.events("updater:on-finish").empty());

    const std::string next = "\x7f"
                             "ELF new";
    server.serve("/files/5/OrvaneYorn-5.1.0-x86_64.AppImage", next);
    // Under this mask a new file would be closed to group and others, so the 0755 expected below
    // shows that the mode is set explicitly.
    const mode_t mask = umask(077);
    // The second call comes while the first is under way and joins it: both get the same answer,
    // but there is one finish event.
    const int first = rig.begin("updater:download"), second = rig.begin("updater:install");
    for (int call : {first, second})
        EXPECT_EQ(*rig.finish(call), json({{"ok", true}, {"version", "5.1.0"}}));
    EXPECT_EQ(rig.events("updater:on-finish").size(), 1u);
    EXPECT_THAT(to_text(rig.events("updater:on-log")), HasSubstr("AppImage SHA-256 "));
    umask(mask);
    EXPECT_EQ(contents(image), next);
    EXPECT_EQ(fs::status(image).permissions(), fs::perms(0755));
    EXPECT_THAT(restarted(), testing::EndsWith(fmt::format("orvane-yorn-restart {} {}", getpid(), image.string())));

    bool ended = false;
    rig.desktop.on_exit = [&] { ended = true; };
    // The end waits for a timer, so the clock has to be moved on in steps until it comes.
    rig.loop.until([&] { return rig.loop->advance(300ms), ended; });
}

TEST_F(Update, RestartsWhenTheUserHasFinished)
{
    const fs::path image = tools.path / "yorn.AppImage", calls = tools.path / "sh.calls";
    put_file(image, "old");
    setenv("APPIMAGE", image.c_str(), 1);
    // A connected tab is what makes the program ask before it ends.
    rig.add_tab();
    rig.get("updater:install");
    rig.loop.until([&] { return rig.events("app:on-quit-confirm").size() == 1; });
    EXPECT_EQ(rig.events("app:on-quit-confirm")[0], json({{"restart", true}}));
    // Nobody has answered, and quitting later on means quitting.
    rig.desktop.take({{"desktop", "load"}});
    rig.get("app:quit");
    rig.loop.until([&] { return rig.events("app:on-quit-confirm").size() == 2; });
    EXPECT_EQ(rig.events("app:on-quit-confirm")[1], json());
    rig.get("app:confirm-quit", {{"quit", false}});

    rig.get("updater:install");
    rig.loop.until([&] { return rig.events("app:on-quit-confirm").size() == 3; });
    // The restart script must not be started before the user agrees, or the program would come
    // back although the user chose to stay.
    EXPECT_FALSE(fs::exists(calls));
    rig.get("app:confirm-quit", {{"quit", true}});
    EXPECT_THAT(restarted(), testing::EndsWith(image.string()));
}

TEST_F(Update, WhatOneHasLeftGoesAtTheNextStart)
{
    // The unfinished download lies beside the image under a hidden name made from the image's own,
    // so it is found through APPIMAGE.
    const fs::path image = tools.path / "yorn.AppImage", half = tools.path / ".yorn.AppImage.update";
    put_file(image, "old");
    put_file(half, "half");
    put_file(packages / "OrvaneYorn-5.0.0-amd64.deb", "!<arch>");
    setenv("APPIMAGE", image.c_str(), 1);
    platform::clear_unfinished_updates(packages);
    EXPECT_FALSE(fs::exists(half));
    EXPECT_FALSE(fs::exists(packages));
}

TEST_F(Update, LeavesTheImageToAnotherProgramThatReplacesIt)
{
    const fs::path image = tools.path / "yorn.AppImage";
    put_file(image, "old");
    setenv("APPIMAGE", image.c_str(), 1);
    // A lock of `flock` belongs to the opened file and not to the process, so this second opening
    // can play another program. Closing it releases the lock, and the same call then succeeds.
    const int other = open(image.c_str(), O_RDONLY | O_CLOEXEC);
    ASSERT_EQ(flock(other, LOCK_EX), 0);
    EXPECT_THAT(rig.error_of("updater:install"), HasSubstr("kann nicht ersetzt werden"));
    close(other);
    EXPECT_EQ(text(rig.get("updater:install"), "version"), "5.1.0");
}

TEST_F(Update, InstallsThePackageOfItsKind)
{
    // The exit statuses decide the kind: `dpkg` fails and `rpm` succeeds, so the rpm package is
    // the one to install.
    tool("dpkg", 1);
    tool("rpm", 0);
    EXPECT_THAT(rig.error_of("updater:install"), StartsWith("pkexec nicht verfügbar"));
    // `pkexec` ends with 126 when the password dialog is dismissed, which is reported as cancelled
    // and not as failed.
    tool("pkexec", 126);
    server.serve("/files/5/OrvaneYorn-5.1.0-x86_64.rpm", "gone", 404);
    EXPECT_THAT(rig.error_of("updater:install"), StartsWith("Update abgebrochen")); // with the package that is there
    // After a real failure the package stays for the user, but the next attempt fetches it anew.
    // That is why it meets the 404, and leaves the folder empty.
    tool("pkexec", 1);
    EXPECT_THAT(rig.error_of("updater:install"), StartsWith("Installation fehlgeschlagen (exit status: 1)"));
    EXPECT_TRUE(fs::exists(packages / "OrvaneYorn-5.1.0-x86_64.rpm")); // the message has said so
    EXPECT_THAT(rig.error_of("updater:install"), HasSubstr("404"));
    EXPECT_TRUE(fs::is_empty(packages));

    tool("dpkg", 0);
    allow_root();
    auto offer = [this](int major) {
        const json version = {{"major", major}, {"minor", 1}};
        server.serve("/api.php?type=update-info", to_text({{"beta", {{{"platform", "linux"}, {"version", version}}}}}));
    };
    offer(4);
    EXPECT_EQ(rig.error_of("updater:install"), "Kein Update für Orvane Yorn"); // it would be an older one
    offer(5);
    rig.get("updater:install");
    EXPECT_THAT(contents(tools.path / "root/calls"), StartsWith("apt-get install --yes --reinstall /"));
    EXPECT_EQ(contents(tools.path / "root/installed"), "!<arch>\n");
    EXPECT_TRUE(fs::is_empty(packages));
    // Without an AppImage, the program's own executable is started again.
    EXPECT_THAT(restarted(), testing::EndsWith("test-services"));
}

TEST_F(Update, InstallsNoPackageThatWasSwappedAfterItCame)
{
    tool("dpkg", 1);
    tool("rpm", 0);
    // The swap happens inside `pkexec`, after the updater has handed over its command. That the
    // installer was never called shows that the package is checked once more on that side, right
    // before the installation.
    allow_root(fmt::format("for package in '{}'/*.rpm; do echo swapped > \"$package\"; done", packages.string()));
    EXPECT_THAT(rig.error_of("updater:install"), StartsWith("Installation fehlgeschlagen"));
    EXPECT_FALSE(fs::exists(tools.path / "root/calls"));
    // Without the swap the same steps succeed, so it was the changed content that stopped the
    // first attempt.
    allow_root();
    rig.get("updater:install");
    EXPECT_THAT(contents(tools.path / "root/calls"), StartsWith("rpm -U --replacepkgs /"));
}

} // namespace
} // namespace orvane_yorn::tests
