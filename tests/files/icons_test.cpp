#include "features/disk_cache.hpp"
#include "features/files/avatar.hpp"
#include "features/files/icons.hpp"
#include "files/fixture.hpp"
#include "platform/pictures.hpp"
#include "protocol/hash.hpp"

namespace orvane_yorn::tests {
namespace {

using namespace std::string_literals;
namespace icons = features::files::icons;

// 16 by 16.
const std::string gif = small_picture();
// 23,000 by 23,000 dots, which would take two gigabytes.
const std::string vast = "GIF89a\xd8\x59\xd8\x59\0\0\0,\0\0\0\0\xd8\x59\xd8\x59\0\2\2\x44\1\0;"s;

// A picture that doesn't compress well.
std::string noisy_png(int width, int height)
{
    const Ref<GdkPixbuf> picture(gdk_pixbuf_new(GDK_COLORSPACE_RGB, false, 8, width, height));
    // The fixed seed gives the same noise in each run. The arithmetic wraps at 32 bits, and the
    // top byte is used because the low bits of such a generator soon repeat.
    std::uint32_t dice = 1;
    for (gsize at = 0; at < gdk_pixbuf_get_byte_length(picture); ++at)
        gdk_pixbuf_get_pixels(picture)[at] = std::uint8_t((dice = dice * 1664525 + 1013904223) >> 24);
    char* buffer = nullptr;
    gsize size = 0;
    gdk_pixbuf_save_to_buffer(picture, &buffer, &size, "png", nullptr, nullptr);
    const std::string bytes(buffer, size);
    g_free(buffer);
    return bytes;
}

struct Icons : FilesOfAServer {
    // Turns the loop until the answer is there, moving its clock on by 5 ms at each check. The
    // reply is unwrapped unchecked, so this suits only requests that succeed: an icon that can't
    // be had comes as a status in the JSON, not as a failed request.
    json resolve(std::uint32_t id, const std::string& server)
    {
        const int call = rig.begin("icons:resolve", {{"iconId", id}, {"serverUniqueId", server}});
        rig.loop.until([&] {
            rig.loop->advance(5ms);
            return rig.is_answered(call);
        });
        return *rig.finish(call);
    }
    json resolve(std::uint32_t id) { return resolve(id, tab->server_uid); }

    int downloads() { return int(std::ranges::count(asked, "ftinitdownload")); }

    void SetUp() override
    {
        FilesOfAServer::SetUp();
        world->script = [this](standin::Client&, std::string_view name, const Row&) {
            asked.emplace_back(name);
            return false;
        };
    }

    std::vector<std::string> asked;
};

TEST_F(Icons, AnIconIsFetchedOnceAndKept)
{
    const std::uint32_t id = files().put_icon(gif);
    const json loaded = {{"status", "loaded"}, {"url", "data:image/gif;base64," + to_base64(gif)}};
    EXPECT_EQ(resolve(id), loaded);
    EXPECT_EQ(resolve(id), loaded);
    EXPECT_EQ(downloads(), 1);
    // With the connection gone, the icon can only come from the kept copy. Copies belong to one
    // server: the same number under another server's ID finds nothing.
    rig.get("connection:disconnect");
    EXPECT_EQ(resolve(id), loaded);
    EXPECT_EQ(resolve(id, "elsewhere"), (json{{"status", "empty"}}));
    EXPECT_EQ(resolve(500), (json{{"status", "loaded"}, {"spriteId", "client-group_500"}}));
    EXPECT_EQ(resolve(400), (json{{"status", "empty"}}));
}

TEST_F(Icons, OtherServersWriteTheNumberWithASign)
{
    // An icon's number has 32 bits. Read as signed, 3,000,000,000 becomes 3,000,000,000 -
    // 4,294,967,296 = -1,294,967,296.
    files().put(0, "/icons/icon_-1294967296", gif);
    EXPECT_EQ(resolve(3'000'000'000)["status"], "loaded");
}

TEST_F(Icons, AMissingIconIsAskedForAgainOnlyWhenTheServerNamesIt)
{
    EXPECT_EQ(resolve(5000)["errorMessage"], "Icon 5000 (/icon_5000): file not found");
    files().put(0, "/icons/icon_5000", gif);
    // The failure is remembered: the file is there by now, yet the answer stays an error and no
    // second download is begun.
    EXPECT_EQ(resolve(5000)["status"], "error");
    EXPECT_EQ(downloads(), 1);
    world->edit_channel(1, {{"channel_icon_id", "5000"}});
    rig.loop.settle();
    EXPECT_EQ(resolve(5000)["status"], "loaded");
}

TEST_F(Icons, TheUsersIconsGoUpAreListedAndGoAgain)
{
    TempFolder local;
    // One byte more than 256 * 1024 = 262,144. It is no picture either, so the message also shows
    // that the size is checked before the format.
    put_file(local.path / "big.png", std::string(262'145, 'x'));
    EXPECT_EQ(rig.error_of("icons:upload", {{"path", (local.path / "big.png").string()}}),
              "The icon is too large (256 KiB at most)");
    put_file(local.path / "text.png", "no picture");
    EXPECT_THAT(rig.error_of("icons:upload", {{"path", (local.path / "text.png").string()}}),
                testing::StartsWith("Not a supported picture format"));
    put_file(local.path / "a.gif", gif);
    const json id = rig.get("icons:upload", {{"path", (local.path / "a.gif").string()}})["iconId"];
    EXPECT_EQ(id, protocol::crc32(gif));
    EXPECT_EQ(rig.get("icons:list"),
              (json{{"icons", {{{"id", id}, {"size", gif.size()}}}}, {"serverUniqueId", tab->server_uid}}));
    EXPECT_EQ(resolve(id)["status"], "loaded");
    // The upload has left a kept copy, so showing the icon costs no download.
    EXPECT_EQ(downloads(), 0);
    rig.get("icons:delete", {{"iconId", id}});
    EXPECT_EQ(rig.get("icons:list")["icons"], json::array());
    // Deleting must drop the kept copy too, or the icon would still be shown from it.
    EXPECT_EQ(resolve(id)["status"], "error");
    EXPECT_THAT(seen("icons:on-changed", "action"), ElementsAre("uploaded", "deleted"));
    EXPECT_EQ(rig.error_of("icons:delete", {{"iconId", id}}), ""); // it is gone, as was wanted
}

TEST_F(Icons, APickedIconIsToldToAllAndClosesTheViewer)
{
    rig.get("app:open-icon-viewer-window", {{"select", true}});
    EXPECT_EQ(rig.error_of("icons:pick", {{"iconId", -1}}), "Invalid request (Ungültige Icon-ID)");
    // A number beyond 32 bits is wrapped, not refused: 5,000,000,000 - 4,294,967,296 =
    // 705,032,704.
    rig.get("icons:pick", {{"iconId", 5'000'000'000}, {"source", "channel-7"}});
    EXPECT_EQ(last("icons:on-picked"), (json{{"iconId", 705'032'704}, {"source", "channel-7"}}));
    EXPECT_EQ(rig.app->window("icon-viewer"), nullptr);
}

TEST_F(Icons, AnAvatarIsMadeToFitAndOthersSeeIt)
{
    TempFolder local;
    const fs::path photo = local.path / "photo.png";
    // The noise is 900 * 450 * 3 = 1,215,000 bytes and hardly shrinks as a PNG, so the client has
    // to reduce it to get down to 200,000.
    put_file(photo, noisy_png(900, 450));
    const json sent = rig.get("connection:upload-avatar", {{"filePath", photo.string()}});
    const std::string hash = sent["avatarHash"],
                      uid = arg(tab->clients[tab->own_client_id], "client_unique_identifier");
    const std::string& stored = files().stored.at({0, "/avatar_" + standin::avatar_name(uid)}).bytes;
    EXPECT_LE(stored.size(), 200'000u);
    const Ref<GdkPixbuf> picture = platform::decode_picture(platform::read_picture(stored).value(), 1000).value();
    EXPECT_EQ(gdk_pixbuf_get_width(picture), 2 * gdk_pixbuf_get_height(picture));
    EXPECT_EQ(arg(world->clients.at(int(tab->own_client_id)).row, "client_flag_avatar"), hash);

    const json who = {{"uniqueId", uid}, {"avatarHash", hash}};
    // Without the kept copy the next request must load the avatar from the server, and that leaves
    // a new copy. It is this one that still answers after the avatar has been deleted.
    fs::remove_all(rig.app->store.folder() / "avatars");
    EXPECT_EQ(rig.get("connection:resolve-avatar", who), (json{{"status", "loaded"}, {"url", sent["avatarUrl"]}}));
    rig.get("connection:delete-avatar");
    EXPECT_EQ(rig.get("connection:resolve-avatar", who)["status"], "loaded");
    // Copies are found by user and hash together, so another hash misses the one just used.
    EXPECT_EQ(rig.get("connection:resolve-avatar", {{"uniqueId", uid}, {"avatarHash", "1"}})["status"], "error");
}

TEST_F(Icons, AnAvatarThatMovesStaysAsItIsAndOneThatNobodyCouldSeeIsRefused)
{
    TempFolder local;
    const fs::path file = local.path / "avatar";
    // The first copy loses its closing byte and the second its first 19, so that the second one's
    // frame follows under the first one's header.
    const std::string moving = gif.substr(0, gif.size() - 1) + gif.substr(19);
    std::string film = gif.substr(0, gif.size() - 1);
    // Adds frames until the film has just over 205,000 bytes, the 200.2 KiB of the message. The
    // 195.3 KiB allowed are the default of 200,000 bytes.
    while (film.size() < 205'000)
        film += gif.substr(19, gif.size() - 20);
    // Begins as a WebP does, so it passes the check of the format and fails only when it is
    // decoded.
    const std::string damaged = "RIFF\x16\0\0\0WEBPVP8L\x0a\0\0\0\x2f\x0f\xc0\3\0xxxxx"s;
    const std::pair<std::string, std::string> cases[] = {
        {moving, ""},
        {film + ";",
         "The avatar is too large: 200.2 KiB after scaling, 195.3 KiB allowed (i_client_max_avatar_filesize). Please "
         "raise the permission's value or set it to -1."},
        {"no picture", "Not a supported picture format (PNG, JPEG, GIF, WebP)"},
        {damaged, "The picture is damaged and can't be read"},
        {vast, "The picture is too large (134 MP at most)"}};
    for (const auto& [bytes, problem] : cases) {
        files().stored.clear();
        put_file(file, bytes);
        EXPECT_EQ(rig.error_of("connection:upload-avatar", {{"filePath", file.string()}}), problem);
        // The bool counts as 1 or 0: one file is stored if there was no problem, otherwise none.
        EXPECT_EQ(files().stored.size(), problem.empty());
        for (const auto& [place, stored] : files().stored)
            EXPECT_EQ(stored.bytes, moving);
    }
}

TEST_F(Icons, APictureThatWouldFillTheMemoryIsNone)
{
    EXPECT_EQ(resolve(files().put_icon(vast))["status"], "error");
    files().put(0, "/avatar_" + standin::avatar_name("AAAA"), vast);
    const json who = {{"uniqueId", "AAAA"}, {"avatarHash", "1"}};
    EXPECT_EQ(rig.get("connection:resolve-avatar", who), (json{{"status", "empty"}}));
    files().put(1, "/chat-images/vast.png", vast);
    EXPECT_EQ(rig.get("chat:fetch-image", {{"cid", 1}, {"path", "/chat-images"}, {"name", "vast.png"}}), json());
    // One that was kept before is looked at as well.
    put_file(rig.app->store.folder() / "avatars/BBBB-1.bin", vast);
    // The kept file, named by user and hash, is turned down and the server is asked instead. It
    // has no such avatar, hence "file not found" rather than an empty status.
    EXPECT_EQ(rig.get("connection:resolve-avatar", {{"uniqueId", "BBBB"}, {"avatarHash", "1"}}),
              (json{{"status", "error"}, {"errorMessage", "file not found"}}));
}

TEST_F(Icons, TheOldestPicturesOnTheDiskMakeRoomForNewOnes)
{
    const fs::path folder = rig.app->store.folder() / "avatars", old = folder / "old", young = folder / "young";
    for (const fs::path& path : {old, young}) {
        put_file(path, "");
        // Each file gets 200 MiB (200 << 20 = 209,715,200 bytes). Both together must exceed what
        // the folder may hold, while one of them and the new picture must fit.
        fs::resize_file(path, 200 << 20);
    }
    fs::last_write_time(old, fs::last_write_time(young) - 1h);
    rig.loop.wait(keep_on_disk(rig.app.get(), folder / "new", "picture"));
    EXPECT_FALSE(fs::exists(old));
    EXPECT_TRUE(fs::exists(young) && fs::exists(folder / "new"));
}

// No value means 200,000 bytes. With -1 only the ceiling of 1,048,576 applies, and larger values
// are cut to it: 5,000,000 becomes 1,048,576. For 0 and -2 there is no size at all.
TEST(Avatars, TheRightDecidesHowLargeTheyMayBe)
{
    using features::files::avatar::effective_max;
    EXPECT_EQ(effective_max({}), 200'000u);
    EXPECT_EQ(effective_max(-1), 1'048'576u);
    EXPECT_EQ(effective_max(500'000), 500'000u);
    EXPECT_EQ(effective_max(5'000'000), 1'048'576u);
    for (std::int64_t refused : {0, -2})
        EXPECT_FALSE(effective_max(refused));
}

TEST_F(Icons, PicturesInTheChatAreFilesOfTheChannel)
{
    const json bytes = {{"__bytes", std::vector<std::uint8_t>(gif.begin(), gif.end())}};
    const json place = rig.get("chat:upload-image", {{"channelId", "ch-1"}, {"data", bytes}});
    EXPECT_EQ(place["path"], "/chat-images");
    EXPECT_THAT(place["name"].get<std::string>(), testing::MatchesRegex("img-[0-9]+-[0-9a-f]{6}\\.gif"));
    // The reply to an upload can be used as it stands as the request that fetches the image.
    EXPECT_EQ(rig.get("chat:fetch-image", place), "data:image/gif;base64," + to_base64(gif));
    files().put(1, "/chat-images/notes.txt", "text");
    EXPECT_EQ(rig.get("chat:fetch-image", {{"cid", 1}, {"path", "/chat-images"}, {"name", "notes.txt"}}), json());
    EXPECT_EQ(rig.error_of("chat:upload-image", {{"channelId", 1}, {"data", {{"__bytes", {1}}}}}),
              "Not a supported picture format (PNG, JPEG, GIF, WebP)");

    // One that was dropped on the chat is read by its path.
    TempFolder local;
    put_file(local.path / "wide.png", noisy_png(2400, 300));
    const json sent =
        rig.get("chat:upload-image", {{"channelId", 1}, {"filePath", (local.path / "wide.png").string()}});
    const std::string& stored = files().stored.at({1, "/chat-images/" + sent["name"].get<std::string>()}).bytes;
    const Ref<GdkPixbuf> picture = platform::decode_picture(platform::read_picture(stored).value(), 3000).value();
    EXPECT_EQ(gdk_pixbuf_get_width(picture), 1920);
    EXPECT_TRUE(stored.starts_with("RIFF"));
}

TEST_F(Icons, NoPictureTellsWhereItWasTaken)
{
    // As a phone writes them: held sideways, at home.
    const std::string notes = "Exif\0\0II*\0\x08\0\0\0\2\0\x12\1\3\0\1\0\0\0\6\0\0\0\x25\x88\4\0\1\0\0\0home"s;
    const Ref<GdkPixbuf> view(gdk_pixbuf_new(GDK_COLORSPACE_RGB, false, 8, 40, 30));
    gdk_pixbuf_fill(view, 0);
    // The notes go in behind the JPEG's start mark, so the encoded picture loses its own first two
    // bytes. A segment's length includes its two length bytes: 40 + 2 = 42. The high byte is fixed
    // at zero, so the notes must stay below 254 bytes.
    const std::string photo =
        "\xff\xd8\xff\xe1\0"s + char(notes.size() + 2) + notes + platform::encode_picture(view, 90).substr(2);
    // A GIF comment block, placed before the closing byte: its mark, the length 4, the text and a
    // zero.
    const std::string drawing = gif.substr(0, gif.size() - 1) + "!\xfe\4home\0;"s;
    TempFolder local;
    const fs::path file = local.path / "picture";
    for (const std::string& bytes : {photo, drawing}) {
        files().stored.clear();
        put_file(file, bytes);
        rig.get("chat:upload-image", {{"channelId", 1}, {"filePath", file.string()}});
        rig.get("chat:upload-image",
                {{"channelId", 1}, {"data", {{"__bytes", std::vector<std::uint8_t>(bytes.begin(), bytes.end())}}}});
        rig.get("connection:upload-avatar", {{"filePath", file.string()}});
        int pictures = 0;
        for (const auto& [place, stored] : files().stored)
            if (const auto picture = platform::read_picture(stored.bytes)) {
                ++pictures;
                EXPECT_FALSE(stored.bytes.contains("home")) << place.path;
                // The orientation must outlive the notes it stood in, or the photo would be shown
                // lying on its side.
                EXPECT_EQ(picture->orientation, bytes == photo ? 6 : 1);
            }
        EXPECT_EQ(pictures, 3);
    }
}

} // namespace
} // namespace orvane_yorn::tests
