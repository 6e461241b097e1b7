#include "features/files/transfer.hpp"
#include "files/fixture.hpp"
#include "identity/identity.hpp"
#include "support/full_disk.hpp"

namespace orvane_yorn::tests {
namespace {

// The second term shifts the pattern, so that it doesn't simply repeat every 256 bytes and a lost
// or misplaced piece shows: byte 0 is 0, while byte 256 is 1792 + 1, which as a char is 1.
std::string some_bytes(std::size_t count)
{
    std::string bytes(count, 0);
    for (std::size_t at = 0; at < count; ++at)
        bytes[at] = char(at * 7 + at / 251);
    return bytes;
}

std::vector<std::string> names_in(const fs::path& folder)
{
    // The order of a directory's entries is unspecified, so compare more than one name without
    // regard to order.
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder))
        names.push_back(entry.path().filename());
    return names;
}

struct Transfers : FilesOfAServer {
    // Until its first bytes lie beside the target.
    void begin_slow_download()
    {
        files().put(1, "/song.mp3", some_bytes(2'000'000));
        files().delay = 50ms;
        rig.begin("connection:download-channel-file", song_to(target));
        while (names_in(local.path).empty()) {
            rig.loop->advance(50ms);
            rig.loop.settle();
        }
    }

    static json song_to(const fs::path& destination)
    {
        // With "replaces" false, a file that already has the name is kept and the download takes
        // another name.
        return {{"channelId", 1}, {"name", "song.mp3"}, {"destinationPath", destination}, {"replaces", false}};
    }

    // Must be declared before the target, whose path is built from it.
    TempFolder local;
    const fs::path target = local.path / "song.mp3";
};

TEST_F(Transfers, AFileGoesUpAndComesBackTheSame)
{
    const std::string bytes = some_bytes(300'000);
    put_file(target, bytes);
    for (const bool early : {false, true}) {
        // The second round runs over the results of the first: the upload replaces the file on the
        // server, and the download, which doesn't set "replaces", overwrites "copy". That is why
        // only two names remain below.
        files().starts_first = early;
        EXPECT_EQ(upload(target, "/"), "");
        EXPECT_EQ(download("song.mp3", local.path / "copy"), "");
        EXPECT_TRUE(contents(local.path / "copy") == bytes);
    }
    EXPECT_THAT(names_in(local.path), testing::UnorderedElementsAre("song.mp3", "copy"));
    EXPECT_THAT(listed(), ElementsAre("song.mp3"));
    EXPECT_THAT(cues(),
                ElementsAre("file.upload.finished", "file.download.finished", "file.upload.finished",
                            "file.download.finished"));
    EXPECT_EQ(log().back(), "File “song.mp3” downloaded");
    const json end = last("connection:on-file-transfer-progress");
    // Two rounds of an upload and a download make four transfers, so the last one has the ID 4.
    EXPECT_EQ(end, json::parse(R"({"id": 4, "connectionId": ")" + tab->id + R"(", "direction": "download",
        "name": "song.mp3", "path": "/song.mp3", "bytesTransferred": 300000, "totalBytes": 300000, "percent": 100,
        "status": "finished"})"));
}

TEST_F(Transfers, NoFileTakesThePlaceOfAnother)
{
    put_file(target, "mine");
    std::vector<int> calls;
    // All eight run at the same time, and none may take a name that another has claimed. With
    // "song.mp3" in place they become "song (2).mp3" to "song (9).mp3", nine files in all.
    for (int number = 0; number < 8; ++number) {
        files().put(1, "/song.mp3", std::to_string(number));
        calls.push_back(rig.begin("connection:download-channel-file", song_to(target)));
    }
    for (const int call : calls)
        EXPECT_TRUE(rig.finish(call));
    EXPECT_EQ(contents(target), "mine");
    EXPECT_TRUE(store::exists(local.path / "song (9).mp3"));
    EXPECT_EQ(names_in(local.path).size(), 9u);
}

TEST_F(Transfers, OnlyAFileThatTheDialogHasAskedAboutIsReplaced)
{
    auto choose = [&] {
        // The user's choice is handed in before the dialog is asked for. "replaces" then tells
        // whether the chosen file existed at that moment.
        rig.desktop.take({{"desktop", "choose"}, {"paths", {target.string()}}});
        return rig.get("app:show-download-dialog", {{"title", ""}});
    };
    EXPECT_EQ(choose(), json({{"destinationPath", target.string()}, {"replaces", false}}));
    put_file(target, "old");
    EXPECT_EQ(choose(), json({{"destinationPath", target.string()}, {"replaces", true}}));
}

TEST_F(Transfers, WhatHasComeUnderTheNameMeanwhileStays)
{
    begin_slow_download();
    // The name was free when the download began and is taken before it ends. The finished file
    // must therefore go to the next free name instead of over the newcomer.
    put_file(target, "quicker");
    const fs::path beside = local.path / "song (2).mp3";
    while (!store::exists(beside)) {
        rig.loop->advance(50ms);
        rig.loop.settle();
    }
    EXPECT_EQ(contents(target), "quicker");
    EXPECT_EQ(contents(beside), some_bytes(2'000'000));
}

TEST_F(Transfers, ATransferThatBreaksOffLeavesTheOldFileWhole)
{
    files().put(1, "/song.mp3", some_bytes(200'000));
    put_file(target, "old");
    // The server hangs up after 70,000 of 200,000 bytes. The old content survives because the
    // bytes are gathered beside the target and not in it.
    files().breaks_off_after = 70'000;
    EXPECT_EQ(download("song.mp3", target), "file transfer incomplete (70000/200000 bytes)");
    EXPECT_EQ(contents(target), "old");
    EXPECT_EQ(progress().back(), "error");
    EXPECT_EQ(log().back(), "“song.mp3” was not downloaded: file transfer incomplete (70000/200000 bytes)");

    files().breaks_off_after.reset();
    {
        // The block ends the shortage of space before the next steps write large files. 100,000
        // bytes are too few for a download of 200,000.
        const FullDisk full(100'000);
        EXPECT_NE(download("song.mp3", target), "");
    }
    // Neither failed download may leave its half file behind.
    EXPECT_THAT(names_in(local.path), ElementsAre("song.mp3"));
    EXPECT_EQ(contents(target), "old");

    put_file(target, some_bytes(20'000'000));
    files().breaks_off_after = 70'000;
    // The client could only tell that the connection broke. The server's own reason is what has to
    // reach the user.
    EXPECT_EQ(upload(target), "file input/output error") << "the server knows why it hung up";
    EXPECT_EQ(log().back(), "“song.mp3” was not uploaded: file input/output error");
    files().breaks_off_after.reset();

    put_file(target, some_bytes(100'000));
    files().loses_uploads = true;
    EXPECT_EQ(upload(target), "file input/output error");
    // The size is still that of the file put there at the start, so neither failed upload has
    // touched it: the last one would have had 100,000 bytes.
    EXPECT_EQ(files().stored.at({1, "/song.mp3"}).bytes.size(), 200'000u);
    EXPECT_THAT(cues(), IsEmpty());
}

// All bytes wait in sockets long before a slow server has taken them, and it alone knows how that ends.
TEST_F(Transfers, AnUploadIsDoneWhenTheServerSaysSo)
{
    put_file(target, some_bytes(1 << 20)); // which sockets take at once
    files().delay = 200ms;
    for (const bool breaks_off : {false, true}) {
        // The first round takes the whole file, the second stops at half of it, 524,288 of
        // 1,048,576 bytes.
        files().breaks_off_after = breaks_off ? std::optional(1 << 19) : std::nullopt;
        rig.lines.clear();
        const int call = rig.begin("connection:upload-channel-file",
                                   {{"channelId", 1}, {"path", "/"}, {"sourcePath", target.string()}});
        // Real time passes here while the loop's clock isn't moved on. After 3.5 seconds the call
        // must still be open, although the bytes have long been handed to the sockets.
        const auto gives_up = std::chrono::steady_clock::now() + 3500ms;
        if (breaks_off)
            rig.loop.until([&] { return std::chrono::steady_clock::now() > gives_up; });
        EXPECT_FALSE(rig.is_answered(call));
        while (!rig.is_answered(call)) {
            rig.loop->advance(50ms);
            rig.loop.settle();
        }
        const Reply end = rig.finish(call);
        EXPECT_EQ(end ? "" : end.error().words, breaks_off ? "file input/output error" : "");
        EXPECT_EQ(progress().back(), breaks_off ? "error" : "finished");
        // The file from the first round is still there after the second has broken off.
        EXPECT_EQ(files().stored.count({1, "/song.mp3"}), 1u);
    }
}

TEST_F(Transfers, AnUploadThatIsCutOffIsNotDoneAlsoWhenTheServerSaysNothing)
{
    put_file(target, some_bytes(1 << 20));
    files().delay = 200ms;
    files().breaks_off_after = 1 << 19;
    // Here the server gives no reason, so the client must conclude from the cut connection alone
    // that the upload has failed.
    files().is_silent = true;
    const int call =
        rig.begin("connection:upload-channel-file", {{"channelId", 1}, {"path", "/"}, {"sourcePath", target.string()}});
    while (!rig.is_answered(call)) {
        rig.loop->advance(50ms);
        rig.loop.settle();
    }
    EXPECT_FALSE(rig.finish(call));
    EXPECT_EQ(progress().back(), "error");
}

TEST_F(Transfers, LeavingTheServerOrQuittingLeavesNoHalfFile)
{
    begin_slow_download();
    rig.get("connection:disconnect");
    // The half file goes while the loop runs, not necessarily before the request is answered, so
    // this waits for it.
    rig.loop.until([&] { return names_in(local.path).empty(); });

    // The former connection is gone, so a new one is dialled and given the same time as in the
    // fixture's set-up. The folder is empty again, as the slow download requires.
    tab = dial();
    pass(5s);
    begin_slow_download();
    rig.get("app:confirm-quit", {{"quit", true}});
    rig.loop.until([&] { return names_in(local.path).empty(); });
}

TEST_F(Transfers, TheNextStartRemovesTheHalfFileThatACrashHasLeft)
{
    begin_slow_download();
    const fs::path own = local.path / "own.mp3", notes = rig.folder.path / "unfinished";
    put_file(own, "not ours");
    rig.loop.until([&] { return fs::exists(notes); });
    // An entry among the notes that points to the user's own file. Clearing up must not follow it
    // and delete "own.mp3".
    fs::create_symlink(own, notes / "0123abcd");
    // No restart takes place: the clean-up is called on the running app, with the unfinished
    // download standing for what a crash would leave.
    features::files::transfer::clear_up(*rig.app); // as it does
    rig.loop.until([&] { return names_in(local.path) == std::vector<std::string>{"own.mp3"}; });
}

TEST_F(Transfers, ARefusalIsToldWhicheverWayItComes)
{
    for (const bool late : {false, true}) {
        // Both ways must look the same to the user: one message, no progress and no file at the
        // target.
        files().refuses_late = late;
        rig.lines.clear();
        EXPECT_EQ(download("missing", target, "/docs"), "File not found");
        EXPECT_THAT(log(), ElementsAre("“missing” was not downloaded: File not found"));
        EXPECT_THAT(progress(), IsEmpty());
        EXPECT_FALSE(fs::exists(target));
    }
}

TEST_F(Transfers, AServerThatKnowsFoldersWithASlashIsAskedAgain)
{
    files().put(1, "/docs/a.txt", "text");
    std::vector<std::string> asked;
    world->script = [&](standin::Client& sender, std::string_view name, const Row& row) {
        if (name != "ftinitdownload")
            return false;
        asked.push_back(arg(row, "path"));
        if (arg(row, "path") != "/docs")
            return false;
        world->tell(sender, "error", {{{"id", "2051"}, {"msg", "fehlt"}, {"return_code", arg(row, "return_code")}}});
        return true;
    };
    EXPECT_EQ(download("a.txt", target, "/docs"), "");
    EXPECT_THAT(asked, ElementsAre("/docs", "/docs/"));
    EXPECT_EQ(contents(target), "text");
}

TEST_F(Transfers, WhatCannotBeUploadedNeverReachesTheServer)
{
    // This file on the server has the same name as the local folder. Trying to upload the folder
    // must fail before the server's file is replaced.
    files().put(1, "/" + local.path.filename().string(), "precious");
    put_file(target, "");
    EXPECT_EQ(upload(target), "The file is empty");
    EXPECT_NE(upload(local.path), "");
    EXPECT_NE(upload(local.path / "missing"), "");
    EXPECT_EQ(files().stored.size(), 1u);
    EXPECT_THAT(progress(), IsEmpty());
}

TEST_F(Transfers, DroppedBytesKeepTheirNameAndOddNamesWork)
{
    // The name has 251 + 4 = 255 bytes, the most that usual Linux file systems allow. A half file
    // beside it therefore can't be named by adding to the name.
    const std::string emoji = "👩‍💻 ü.txt", name = std::string(251, 'x') + ".txt";
    put_file(local.path / emoji, "code");
    EXPECT_EQ(upload(local.path / emoji, "/docs"), "");
    EXPECT_EQ(download(listed("/docs").at(0), local.path / "copy", "/docs"), "");
    EXPECT_EQ(contents(local.path / "copy"), "code");

    rig.get("connection:upload-channel-file",
            {{"channelId", 1}, {"path", "/"}, {"name", name}, {"data", {{"__bytes", {72, 105}}}}});
    EXPECT_EQ(files().stored.at({1, "/" + name}).bytes, "Hi");
    EXPECT_EQ(download(name, local.path / name), "");
    EXPECT_EQ(contents(local.path / name), "Hi");

    std::string sentence;
    // The character takes 3 bytes, so the loop ends at 100 of them, and with ".txt" that makes 304
    // bytes, too many for a file name. The expected name keeps 150 bytes, which are 50 whole
    // characters, and the ending.
    while (sentence.size() < 300)
        sentence += "语";
    files().put(1, "/" + sentence + ".txt", "long");
    EXPECT_EQ(download(sentence + ".txt", local.path / (sentence + ".txt")), "");
    EXPECT_EQ(contents(local.path / (sentence.substr(0, 150) + ".txt")), "long");
}

// In homes of many years are names in the encodings of then.
TEST_F(Transfers, ChosenFilesMayHaveNamesThatAreNoText)
{
    // The byte is written in octal because a hex escape would swallow the "c" that follows. Alone
    // it isn't valid UTF-8.
    const fs::path folder = local.path / "B\374cher";
    fs::create_directory(folder);
    put_file(folder / "f\374r Oma.txt", "story");
    auto choose = [&](const char* dialog, const fs::path& path) {
        rig.desktop.take({{"desktop", "choose"}, {"paths", json::array({path.string()})}});
        // The path comes back from the dialog as text and is passed on unchanged. It must lead to
        // the same bytes on the disk, though the server sees the odd byte as U+FFFD.
        return text(rig.get(dialog, {{"title", ""}}), bare);
    };
    EXPECT_EQ(upload(choose("app:show-open-dialog", folder / "f\374r Oma.txt")), "");
    EXPECT_THAT(listed(), ElementsAre("f\uFFFDr Oma.txt"));
    EXPECT_EQ(download("f\uFFFDr Oma.txt", choose("app:show-save-dialog", folder / "copy")), "");
    rig.get("app:write-binary-file",
            {{"path", choose("app:show-save-dialog", folder / "song.wav")}, {"data", {{"__bytes", {72, 105}}}}});
    // Text may also be appended to a folder's path from a dialog, and the result must still find
    // the folder.
    EXPECT_EQ(download("f\uFFFDr Oma.txt", choose("app:show-open-dialog", folder) + "/one of several"), "");
    EXPECT_EQ(contents(folder / "copy") + contents(folder / "song.wav"), "storyHi");
    EXPECT_EQ(contents(folder / "one of several"), "story");
    // A second entry would mean that a folder with a changed name had been made.
    EXPECT_EQ(names_in(local.path).size(), 1u);
}

// Each start names something that would make the client speak to a third party, or lose the user's file.
TEST_F(Transfers, AServerCannotUseTheClientAgainstTheUser)
{
    put_file(target, "old");
    for (const char* start : {"ftkey=GET\\s/ size=4", "ftkey size=4", "ftkey=k", "ftkey=k size=x"}) {
        world->script = [&](standin::Client& sender, std::string_view name, const Row& row) {
            if (name == "ftinitdownload")
                sender.seat->say(fmt::format("notifystartdownload clientftfid={} port={} {}", arg(row, "clientftfid"),
                                             files().port, start));
            return false;
        };
        files().starts_first = false;
        files().put(1, "/a", "text");
        EXPECT_THAT(download("a", target), HasSubstr("unusable answer"));
        // The answer has to be refused before anything is written over the target.
        EXPECT_EQ(contents(target), "old");
    }
}

// Whoever was let in with a password shares files there without typing it again.
TEST_F(Transfers, TheOwnChannelsPasswordIsKnown)
{
    const int vault = world->add_channel("Vault", 0, {{"channel_password", identity::hash_password("sesame")}});
    const std::string gif = small_picture();
    const json list = {{"channelId", vault}}, bytes = {{"__bytes", std::vector<std::uint8_t>(gif.begin(), gif.end())}},
               picture = {{"channelId", vault}, {"data", bytes}};
    // Before joining, the same request fails, which shows that it is the join that makes the
    // password known.
    EXPECT_NE(rig.error_of("connection:list-channel-files", list), "");
    rig.get("connection:join-channel", {{"channelId", vault}, {"password", "sesame"}});
    EXPECT_EQ(rig.get("connection:list-channel-files", list), json::array());
    EXPECT_THAT(text(rig.get("chat:fetch-image", rig.get("chat:upload-image", picture)), bare),
                HasSubstr("data:image/gif"));
}

TEST_F(Transfers, FoldersAreMadeRenamedAndDeleted)
{
    // The slash in the name is removed and the blanks around it are cut, while the one inside
    // stays: " N/e w " becomes "Ne w".
    const json in_docs = {{"channelId", 1}, {"path", "docs/"}, {"name", " N/e w "}, {"newName", "New"}};
    rig.get("connection:create-channel-folder", {{"channelId", 1}, {"name", "docs"}});
    rig.get("connection:create-channel-folder", in_docs);
    EXPECT_THAT(listed("/docs"), ElementsAre("Ne w"));
    rig.get("connection:rename-channel-file",
            {{"channelId", 1}, {"path", "/docs"}, {"name", "Ne w"}, {"newName", "b"}});
    EXPECT_THAT(listed("/docs"), ElementsAre("b"));
    rig.get("connection:delete-channel-file", {{"channelId", 1}, {"path", "/docs"}, {"name", "b"}});
    EXPECT_THAT(listed("/docs"), IsEmpty());
    EXPECT_THAT(
        log(),
        ElementsAre("Folder “docs” created", "Folder “Ne w” created", "“Ne w” renamed to “b”", "File “b” deleted"));

    // Of " / " nothing is left after the same treatment, and ".." would mean the folder above.
    for (const char* name : {" / ", ".."})
        EXPECT_EQ(rig.error_of("connection:create-channel-folder", {{"channelId", 1}, {"name", name}}),
                  "Invalid folder name");
    EXPECT_EQ(rig.error_of("connection:list-channel-files", {{"channelId", -3}}),
              "Invalid request (Ungültiger Channel)");
}

// "path" and "cid" stand only in the first row, and another folder's listing may come in between.
TEST_F(Transfers, AListingTakesOnlyItsOwnRowsHoweverLateTheyCome)
{
    std::vector<std::string> codes;
    // Answers each request for a listing with "ok" but sends no rows, so that the test alone
    // decides when rows come and in which order.
    world->script = [&](standin::Client& sender, std::string_view name, const Row& row) {
        if (name == "ftgetfilelist")
            world->tell(sender, "error", {{{"id", "0"}, {"msg", "ok"}, {"return_code", arg(row, "return_code")}}});
        return name == "ftgetfilelist";
    };
    auto say_all = [&](std::initializer_list<const char*> lines) {
        for (int id : world->real_clients())
            for (const char* line : lines)
                world->clients.at(id).seat->say(line);
        rig.loop.settle();
    };
    const int one = rig.begin("connection:list-channel-files", {{"channelId", 1}, {"path", "/a"}}),
              two = rig.begin("connection:list-channel-files", {{"channelId", 1}, {"path", "/b"}});
    // The second line has neither path nor channel and belongs to the listing begun before it,
    // which makes 2 + 1 = 3 entries. "/b/" and "/b" count as the same folder.
    say_all({"notifyfilelist cid=1 path=\\/b\\/ name=x size=1 type=1|name=y size=1 type=1", "notifyfilelist name=z",
             "notifyfilelistfinished cid=1 path=\\/b"});
    EXPECT_FALSE(rig.is_answered(one));
    EXPECT_EQ(rig.finish(two)->size(), 3u);
    say_all({"notifyfilelist cid=1 path=\\/a name=only size=1 type=1", "notifyfilelistfinished cid=1 path=\\/a"});
    EXPECT_EQ(rig.finish(one)->size(), 1u);

    // What is asked after a change isn't answered with what was asked before it.
    const json a = {{"channelId", 1}, {"path", "/a"}, {"name", "new"}};
    const int before = rig.begin("connection:list-channel-files", a);
    rig.get("connection:create-channel-folder", a);
    // This equals the request before it, but a folder has been created in between. It must wait
    // for a listing of its own, with two entries, and not share the one with the old state.
    const int after = rig.begin("connection:list-channel-files", a);
    say_all({"notifyfilelist cid=1 path=\\/a name=only size=1 type=1", "notifyfilelistfinished cid=1 path=\\/a"});
    EXPECT_EQ(rig.finish(before)->size(), 1u);
    say_all({"notifyfilelist cid=1 path=\\/a name=only size=1 type=1|name=new size=0 type=0",
             "notifyfilelistfinished cid=1 path=\\/a"});
    EXPECT_EQ(rig.finish(after)->size(), 2u);

    const int half = rig.begin("connection:list-channel-files", {{"channelId", 1}, {"path", "/a"}});
    say_all({"notifyfilelist cid=1 path=\\/a name=first size=1 type=1"});
    // The end of the listing never comes. After 13 seconds the request must have failed, naming
    // the command, instead of returning the one row it has.
    rig.loop->advance(13s);
    EXPECT_THAT(rig.finish(half).error().words, HasSubstr("ftgetfilelist")) << "a part isn't shown as the whole";
}

} // namespace
} // namespace orvane_yorn::tests
