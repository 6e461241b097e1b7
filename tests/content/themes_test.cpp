/*
 * Calls the theme commands of a running program through a Rig and checks the answers, the events
 * and the files that land in its themes folder. Themes to import are laid out in a second
 * temporary folder, partly zipped with 7zz. Later checks in a test depend on what its earlier
 * steps created, activated or deleted.
 */
#include "base/text.hpp"
#include "rig/rig.hpp"

namespace orvane_yorn::tests {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

struct Themes : testing::Test {
    json import(const fs::path& path) { return rig.get("theme:import", {{"path", path.string()}}); }
    std::string import_error(const fs::path& path) { return rig.error_of("theme:import", {{"path", path.string()}}); }
    fs::path kept(const std::string& name) { return rig.folder.path / "themes" / name; }
    json active() { return rig.get("theme:get-active"); }

    TempFolder elsewhere;
    Rig rig;
};

TEST_F(Themes, MadeFromTheTemplateAreShownAtOnce)
{
    // The persisted flag tells "nothing chosen yet" from "default chosen": the id is empty both
    // times, but the flag is false here and true after set-active below.
    EXPECT_EQ(active(), R"({"id": "", "css": "", "persisted": false})"_json);
    const json made = rig.get("theme:create-from-template", " Mein Blau ");
    EXPECT_EQ(made["id"], "theme-mein-blau");
    const json shown = active();
    EXPECT_EQ(shown["name"], "Mein Blau");
    EXPECT_THAT(text(shown, "css"), HasSubstr("--yorn-accent: #5b9bff"));
    EXPECT_EQ(rig.events("theme:on-active-changed").back(), shown);
    const json description = json::parse(contents(kept("theme-mein-blau/theme.json")));
    EXPECT_FALSE(description.contains("template"));
    // A name inside an object is not taken, so the default name is used, whereas the plain string
    // above was trimmed and kept.
    EXPECT_EQ(rig.get("theme:create-from-template", {{"name", "x"}})["id"], "theme-mein-ui-theme");

    EXPECT_EQ(rig.get("theme:set-active", "default"), R"({"id": "", "ok": true})"_json);
    EXPECT_EQ(active(), R"({"id": "", "css": "", "persisted": true})"_json);
}

TEST_F(Themes, AreImportedWholeAndUnderTheirOwnName)
{
    put_file(elsewhere.path / "in/a/style.css", ":root{}");
    put_file(elsewhere.path / "in/a/pictures/p.png", "p");
    // Zipped from within the folder, so style.css lies at the top of the archive and no folder can
    // name the theme. The name then comes from Night.zip.
    const std::string line =
        fmt::format("cd '{0}/in/a' && 7zz a -tzip '{0}/Night.zip' . >/dev/null", elsewhere.path.string());
    ASSERT_EQ(std::system(line.c_str()), 0);
    EXPECT_EQ(import(elsewhere.path / "Night.zip")["name"], "Night");
    EXPECT_EQ(active()["css"], ":root{}");
    EXPECT_EQ(contents(kept("theme-night/pictures/p.png")), "p");
    EXPECT_EQ(import(elsewhere.path / "in")["id"], "theme-a");
    put_file(elsewhere.path / "mac/Day/theme.css", "");
    // The companion folder that macOS puts into archives must not count as a theme, or Day would
    // no longer be the one folder that gives the name.
    put_file(elsewhere.path / "mac/__MACOSX/Day/._theme.css", "notes");
    EXPECT_EQ(import(elsewhere.path / "mac")["name"], "Day");
    rig.get("theme:delete", "theme-day");
    rig.get("theme:set-active", "theme-a");
    // The way out of one that hides everything.
    rig.app->launched_again({"--standard-look"});
    rig.loop.until([&] { return active()["id"] == ""; });
    rig.get("theme:set-active", "theme-a");
    // Already there: only recognised.
    EXPECT_EQ(import(kept("theme-night/style.css"))["id"], "theme-night");
    // Recognising an installed theme leaves the active one as it was.
    EXPECT_EQ(active()["id"], "theme-a");
    EXPECT_EQ(rig.get("theme:list").size(), 2u);
    EXPECT_THAT(import_error(kept("")), StartsWith("Ordner erkannt, aber keine theme.css"));
    EXPECT_EQ(import_error(elsewhere.path / "in/a/pictures"), "Kein gültiges UI-Theme (theme.css / theme.json fehlt).");
    // Only the signature of a zip entry, so the file passes as a zip and fails when it is
    // unpacked.
    put_file(elsewhere.path / "damaged.zip", "PK\3\4");
    EXPECT_EQ(import_error(elsewhere.path / "damaged.zip"), "Theme-ZIP konnte nicht entpackt werden.");

    rig.get("theme:delete", "theme-a");
    EXPECT_EQ(active()["id"], "");
    EXPECT_EQ(rig.get("theme:list").size(), 1u);
}

// A stylesheet may lie in the home folder, above the program's own.
TEST_F(Themes, FromAFolderAboveTheirOwnAreRefused)
{
    put_file(rig.folder.path / "theme.css", ":root{}");
    EXPECT_THAT(import_error(rig.folder.path / "theme.css"), HasSubstr("sein eigenes Ziel"));
    // The refusal has to come before anything is copied.
    EXPECT_TRUE(fs::is_empty(kept("")));
}

TEST_F(Themes, AreDeletedByTheirOwnIdOnly)
{
    rig.get("theme:create-from-template");
    put_file(kept("_user_template/theme.css"), "");
    // The length keeps the zero byte. Without it the string would end there and repeat the case of
    // the single dot.
    const std::string with_zero(".\0", 2);
    for (const std::string& id : {std::string(), std::string("."), std::string(".."), std::string("a/b"),
                                  std::string("_user_template"), with_zero, std::string("a:b")})
        EXPECT_EQ(rig.error_of("theme:delete", id), "Ungültige Theme-ID") << id;
    EXPECT_EQ(rig.error_of("theme:delete", "gone"), "Theme nicht gefunden");
    EXPECT_EQ(rig.error_of("theme:set-active", "gone"), "Theme nicht gefunden: gone");
    EXPECT_EQ(rig.get("theme:list").size(), 1u);
}

} // namespace
} // namespace orvane_yorn::tests
