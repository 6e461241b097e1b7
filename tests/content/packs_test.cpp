/*
 * Tests where sound packs come from and where they must not lead. An import reads an archive, a
 * folder or a single file, mostly from elsewhere, and leaves a pack in the soundpacks folder under
 * the rig's data folder; listing, choosing, deleting and fetching pictures then work on what lies
 * there. These go through rig as the page would ask for them, while the tests of the mapping and
 * of replaced packs call the code directly.
 */
#include "base/text.hpp"
#include "features/content/mapping.hpp"
#include "features/content/sound_packs.hpp"
#include "rig/rig.hpp"

#include <sys/stat.h>

namespace orvane_yorn::tests {
namespace {

using namespace features::content;
using testing::StartsWith;

// Made by the real tool.
void zip(const fs::path& folder, const fs::path& archive, const char* what = ".")
{
    // Changing into the folder first keeps its own path out of the archive, so the entries begin
    // below it. A failed ASSERT leaves only this function, not the test that called it.
    const std::string line =
        fmt::format("cd '{}' && 7zz a -tzip '{}' {} >/dev/null", folder.string(), archive.string(), what);
    ASSERT_EQ(std::system(line.c_str()), 0) << line;
}

struct Packs : testing::Test {
    fs::path put(const std::string& name, std::string_view bytes = "sound")
    {
        put_file(elsewhere.path / name, bytes);
        return elsewhere.path / name;
    }
    json import(const fs::path& path) { return rig.get("soundpack:import", {{"path", path.string()}}); }
    std::string import_error(const fs::path& path)
    {
        return rig.error_of("soundpack:import", {{"path", path.string()}});
    }
    fs::path kept(const std::string& name) { return rig.folder.path / "soundpacks" / name; }
    json active() { return rig.get("soundpack:get-active"); }

    TempFolder elsewhere;
    Rig rig;
};

TEST(Mapping, OfATeamSpeakPackTakesWhatIsThere)
{
    // Before a section nothing counts, and of repeated names the later wins, whatever its case. A
    // path is cut to its file name, ${ClientType} finds the neutral file, and the one server group
    // line fills two sounds. A missing file, a quote left open, a path out of the pack, a comment
    // and an unknown event give nothing.
    const std::string settings = "name = no section yet\r\n"
                                 "[INFO]\r\nName=Old\r\nname = Bells \r\nversion=\r\n"
                                 "[soundfiles]\r\n"
                                 "connection_connected = play(\"first.wav\")\r\n"
                                 "CONNECTION_CONNECTED = Play( \"sub/hello.wav\" ) and more\r\n"
                                 "SPECIAL_3D_TEST = play(\"gone.wav\")\r\n"
                                 "SPECIAL_SOUND_TEST = play(\"hello.wav\")\r\n"
                                 "CLIENT_SWITCHED_TO_CURRENT_CHANNEL_STAYS = play(\"${ClientType}_in.wav\")\r\n"
                                 "YOU_WERE_BANNED = play(\"hello.wav\r\n"
                                 "CHAT_SENT_MESSAGE = play(\"../outside.wav\")\r\n"
                                 "YOU_SERVERGROUP_ADDED_BY_USER = play(\"hello.wav\")\r\n"
                                 "# CHANNEL_MOVED_BY_YOU = play(\"hello.wav\")\r\n"
                                 "NOBODY_KNOWS = play(\"hello.wav\")\r\n";
    TempFolder folder;
    // Files that the settings don't name are matched by their own names: user.left.OGG and
    // you_were_moved.wav find a sound, loose.wav does not.
    for (const char* name : {"pack/hello.wav", "pack/neutral_in.wav", "pack/user.left.OGG", "pack/loose.wav",
                             "pack/whisper.list.empty.wav", "pack/you_were_moved.wav", "outside.wav"})
        put_file(folder.path / name, "sound");

    const IniInfo info = parse_ini_info(settings);
    EXPECT_EQ(info.name, "Bells");
    EXPECT_EQ(info.version, std::nullopt);
    EXPECT_EQ(build_mapping_from_ini(settings, folder.path / "pack"),
              (SoundMapping{{"connection.connected", "hello.wav"},
                            {"group.server.assigned", "hello.wav"},
                            {"group.server.assigned.self", "hello.wav"},
                            {"sound.test", "hello.wav"},
                            {"user.joined", "neutral_in.wav"},
                            {"user.left", "user.left.OGG"},
                            {"user.moved.self", "you_were_moved.wav"}}));
}

TEST_F(Packs, AreImportedFromArchivesFoldersAndFiles)
{
    put("Ünique/Bells/settings.ini",
        "[info]\nname=Bells\nauthor=Ann\n[soundfiles]\nSPECIAL_SOUND_TEST=play(\"a.wav\")");
    put("Ünique/Bells/a.wav", "ding");
    zip(elsewhere.path / "Ünique", elsewhere.path / "bells.ts3_soundpack");
    const json first = import(elsewhere.path / "bells.ts3_soundpack");
    EXPECT_EQ(first, R"({"id": "imported-bells", "name": "Bells", "author": "Ann", "source": "imported",
                         "files": {"sound.test": "a.wav"}})"_json);
    EXPECT_EQ(contents(kept("imported-bells/a.wav")), "ding");
    // One file out of a pack brings the pack's name with it, and since imported-bells is taken,
    // the second gets a longer id.
    EXPECT_THAT(text(import(elsewhere.path / "Ünique/Bells/a.wav"), "id"), StartsWith("imported-bells-"));

    put("add-on/package.ini", "Name = Chimes");
    put("add-on/sound/Chimes/settings.ini", "[info]\nname=Chimes\n[soundfiles]\nSPECIAL_SOUND_TEST=play(\"c.wav\")");
    put("add-on/sound/Chimes/c.wav");
    zip(elsewhere.path / "add-on", elsewhere.path / "chimes.ts3_soundpack");
    EXPECT_EQ(import(elsewhere.path / "chimes.ts3_soundpack")["id"], "imported-chimes");
    rig.get("soundpack:delete-imported", "imported-chimes");

    const json loose = import(put("loose/user.left.wav").parent_path());
    EXPECT_EQ(loose["name"], "loose");
    EXPECT_EQ(text(json::parse(contents(kept("imported-loose/pack.json"))), "author"), "Imported");
    EXPECT_EQ(rig.get("soundpack:list-imported").size(), 3u);
    EXPECT_EQ(active()["id"], "speech");

    const fs::path album = put("music/album.wav");
    // Growing the file leaves a hole in it, so the 2 GiB take hardly any disk space on the usual
    // Linux file systems.
    fs::resize_file(album, 2ULL << 30);
    EXPECT_EQ(import_error(album), "Ordner ist zu groß");

    // Opening a pipe that nobody writes to would normally wait without end, so it has to be
    // refused before it is read.
    ASSERT_EQ(mkfifo((elsewhere.path / "pipe").c_str(), 0600), 0);
    EXPECT_THAT(import_error(elsewhere.path / "pipe"), StartsWith("Unsupported soundpack format"));
    EXPECT_EQ(import_error(elsewhere.path / "missing"), "Pfad nicht gefunden");
    EXPECT_THAT(import_error(put("page.zip", " <!DOCTYPE html>")), StartsWith("Download lieferte HTML"));
    EXPECT_THAT(import_error(put("damaged.zip", "PK\3\4")), StartsWith("ZIP-Soundpack konnte nicht entpackt werden ("));
    EXPECT_THAT(import_error(put("sound.mp3")), StartsWith("Unsupported soundpack format"));
    // Without a path the program asks the desktop for one; an empty list in the reply means that
    // the person cancelled.
    rig.desktop.take({{"desktop", "choose"}, {"paths", json::array()}});
    EXPECT_EQ(rig.error_of("soundpack:import"), "Import abgebrochen");
    // None of the refused imports has left a pack behind.
    EXPECT_EQ(rig.get("soundpack:list-imported").size(), 3u);
}

TEST_F(Packs, KeepDifferentSoundsOfOneNameApart)
{
    put("p/pack.json", "{\"name\": \"P\", \"imageFile\": \"../../secret\"}");
    // The first and third keys name one file and the second another with the same file name; the
    // fourth leads out of the pack and is dropped, which leaves three.
    put("p/mapping.json", R"([{"key": "a", "file": "one/beep.wav"}, {"key": "b", "file": "two/beep.wav"},
                              {"key": "c", "file": "one/beep.wav"}, {"key": "d", "file": "../secret.wav"}])");
    put("p/one/beep.wav", "1");
    put("p/two/beep.wav", "2");
    put("secret.wav", "secret");
    const json files = import(elsewhere.path / "p")["files"];
    ASSERT_EQ(files.size(), 3u);
    EXPECT_EQ(contents(kept("imported-p") / text(files, "a")), "1");
    EXPECT_EQ(contents(kept("imported-p") / text(files, "b")), "2");
    EXPECT_EQ(files["a"], files["c"]);
}

// A person drops folders in, renames and removes them.
TEST_F(Packs, ThatLieInTheFolderAreRecognisedInPlace)
{
    put_file(kept("imported-my-sounds/user.left.wav"), "bye");
    const json found = rig.get("soundpack:list-imported");
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0]["name"], "my sounds");
    // A file that already lies in a pack gives that pack's id instead of a second pack.
    EXPECT_EQ(import(kept("imported-my-sounds/user.left.wav"))["id"], "imported-my-sounds");
    EXPECT_THAT(import_error(kept("")), StartsWith("Ordner erkannt, aber noch keine Sounds."));
    // An archive among the packs is one to unpack, not a part of the first pack.
    put("new/sound.test.wav");
    zip(elsewhere.path / "new", kept("new.zip"));
    EXPECT_EQ(import(kept("new.zip"))["id"], "imported-new");

    rig.get("soundpack:set-active", "imported-my-sounds");
    // The active pack is followed from imported-my-sounds to my-sounds. Once the folder is gone
    // the choice still stands, unlike after a deletion through the program.
    fs::rename(kept("imported-my-sounds"), kept("my-sounds"));
    EXPECT_EQ(active()["id"], "my-sounds");
    fs::remove_all(kept("my-sounds"));
    EXPECT_EQ(active()["id"], "my-sounds");
}

// Windows stand still while they lay out a long text.
TEST_F(Packs, AreListedWithShortNamesWhateverTheyCallThemselves)
{
    const std::string name(500'000, 'W');
    put_file(kept("a/pack.json"), to_text({{"name", name}, {"author", name}, {"version", name}}));
    put_file(kept("a/mapping.json"), "[]");
    put_file(kept("b/settings.ini"), fmt::format("[info]\nname={0}\nauthor={0}\nversion={0}", name));
    put_file(rig.folder.path / "themes/c/theme.json", to_text({{"name", name}, {"author", name}, {"version", name}}));
    json listed = rig.get("soundpack:list-imported");
    listed.push_back(rig.get("theme:list").at(0));
    ASSERT_EQ(listed.size(), 3u);
    for (const json& package : listed) {
        // The first 60 characters are kept; the limit for the whole entry also catches an author
        // or a version left long.
        EXPECT_EQ(text(package, "name"), name.substr(0, 60)) << package["id"];
        EXPECT_LE(to_text(package).size(), 1100u) << package["id"];
    }
}

TEST_F(Packs, ThatAreDeletedLeaveTheDefaultAndNoOtherPackGone)
{
    const json created = rig.get("soundpack:create-folder", "Müll Eimer");
    // Capitals are made small, and the ü and the space each become a dash.
    EXPECT_EQ(created["id"], "imported-m-ll-eimer");
    EXPECT_THAT(contents(kept("imported-m-ll-eimer/settings.ini")), StartsWith("[info]\nname     = Müll Eimer\n"));
    rig.get("soundpack:set-active", created["id"]);
    // An empty id, a dot or a path could reach the folder of all packs or one outside it. None may
    // be deleted, nor may the string below, which C functions would read as a mere dot.
    for (std::string id : {"", ".", "..", "../soundpacks", "a/b", "a\\b", "imported-m-ll-eimer/"})
        EXPECT_EQ(rig.error_of("soundpack:delete-imported", id), "Soundpack nicht gefunden") << id;
    EXPECT_EQ(rig.error_of("soundpack:delete-imported", std::string(".\0", 2)), "Soundpack nicht gefunden");
    EXPECT_EQ(rig.error_of("soundpack:set-active", "a:b"), "Ungültige Soundpack-ID");
    EXPECT_EQ(active()["id"], created["id"]);
    rig.get("soundpack:delete-imported", created["id"]);
    EXPECT_EQ(active()["id"], "speech");
    EXPECT_EQ(rig.events("soundpack:on-active-changed").back(), R"({"id": "speech"})"_json);
}

TEST(ReplacedPacks, ComeBackUnlessTheNewOneIsWhole)
{
    TempFolder folder;
    const SoundPacks packs{folder.path};
    for (const char* name : {"cache/replaced-a/a.wav", "cache/replaced-b/a.wav", "cache/replaced-c/a.wav"})
        put_file(folder.path / name, "old");
    // For a there is no new pack and for b one without its two JSON files, so the old ones return.
    // Only c is whole, and there the old one is thrown away.
    put_file(packs.root() / "b/a.wav", "ne");
    put_file(packs.root() / "c/a.wav", "new");
    put_file(packs.root() / "c/pack.json", "{}");
    put_file(packs.root() / "c/mapping.json", "[]");
    packs.restore_replaced();
    EXPECT_EQ(contents(packs.root() / "a/a.wav"), "old");
    EXPECT_EQ(contents(packs.root() / "b/a.wav"), "old");
    EXPECT_EQ(contents(packs.root() / "c/a.wav"), "new");
    EXPECT_FALSE(fs::exists(folder.path / "cache/replaced-c"));
}

TEST_F(Packs, GiveTheirPicturesToThePageAndNothingElse)
{
    const std::string picture = small_picture();
    // Bytes after the end of the picture must not reach the page, and the media type must come
    // from the content: this GIF is called PNG.
    put_file(kept("my pack/pack-image.PNG"), picture + "and more");
    put_file(kept("my pack/sub/a.wav"), "a");
    put_file(rig.folder.path / "identities.json", "secret");
    auto fetch = [&](const std::string& path) {
        std::optional<desktop::SchemeResponse> response;
        rig.desktop.fetch({.address = "dvk-soundpack://localhost" + path},
                          [&](desktop::SchemeResponse given) { response = std::move(given); });
        rig.loop.until([&] { return response.has_value(); });
        return *response;
    };
    EXPECT_EQ(fetch("/imported/my%20pack/pack%2Dimage%2EPNG").body, picture);
    EXPECT_EQ(fetch("/my%20pack/pack-image.PNG").media_type, "image/gif");
    // A sound, a folder, encoded slashes that lead towards identities.json beside the soundpacks
    // folder, and an encoded null byte: each gets a 404.
    for (const char* path :
         {"/my%20pack/sub/a.wav", "", "/my%20pack", "/my%20pack/", "/my%20pack/..%2F..%2Fidentities.json",
          "/..%2F/identities.json", "/.%00/x/identities.json"})
        EXPECT_EQ(fetch(path).status, 404) << path;
}

} // namespace
} // namespace orvane_yorn::tests
