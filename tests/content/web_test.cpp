/*
 * Checks what the program fetches from the web: the catalog of packs and themes, link previews and
 * pictures by strangers. Local WebServers play the other side, and their lists of requests show
 * what was asked for and what was not. Most tests go through a Rig whose services point at such a
 * server, while the page reader and the picture limits are called directly. Answers arrive through
 * the rig's loop, so a test has to run it until the callback has come before it can look at a
 * response.
 */
#include "base/text.hpp"
#include "features/content/link_preview.hpp"
#include "features/pictures.hpp"
#include "platform/pictures.hpp"
#include "rig/rig.hpp"
#include "support/web_server.hpp"

namespace orvane_yorn::tests {
namespace {

using namespace std::string_literals;

using namespace features::content;
using testing::HasSubstr;
using testing::StartsWith;

struct Catalog : testing::Test {
    // Each wish has the same catalog id, so a second download counts as a newer one of the same
    // pack.
    json wish(const std::string& path) { return {{"catalogId", "7"}, {"downloadUrl", server.address() + path}}; }
    // Packs a folder Bells with its settings and one sound into a zip and serves it as /p.zip. The
    // content of the sound tells the versions apart, and a later call replaces the archive under
    // the same address.
    void serve_pack(const std::string& sound)
    {
        TempFolder folder;
        put_file(folder.path / "Bells/settings.ini",
                 "[info]\nname=Bells\n[soundfiles]\nSPECIAL_SOUND_TEST=play(\"a.wav\")");
        put_file(folder.path / "Bells/a.wav", sound);
        const std::string line = fmt::format("cd '{}' && 7zz a -tzip p.zip Bells >/dev/null", folder.path.string());
        ASSERT_EQ(std::system(line.c_str()), 0);
        server.serve("/p.zip", contents(folder.path / "p.zip"));
    }
    desktop::SchemeResponse fetch(const std::string& address)
    {
        std::optional<desktop::SchemeResponse> response;
        rig.desktop.fetch({.address = address}, [&](desktop::SchemeResponse given) { response = std::move(given); });
        // The callback writes to a local variable, so the function may not return before it has
        // run.
        rig.loop.until([&] { return response.has_value(); });
        return *response;
    }
    std::size_t asked(std::string_view target)
    {
        const auto requests = server.requests();
        // Compares the whole target with its query, so /api/packs.php and
        // /api/packs.php?type=theme are counted apart.
        return std::ranges::count(requests, target, &WebServer::Request::target);
    }

    WebServer server;
    // Declared after the server because the setup reads its address. Members are built in order
    // and destroyed in reverse, so the server also outlives the program that talks to it.
    Rig rig{[this](orvane_yorn::Setup& setup) { setup.services = {{"*", ""}, {"catalog", server.address()}}; }};
};

TEST_F(Catalog, ListsWhatCanBeDownloaded)
{
    server.serve("/api/packs.php", R"({"items": [
        {"name": "Zebra", "download_url": "http://x/get?ID=77&v=2", "type": "Themes", "size_bytes": " 12 "},
        {"name": "äpfel", "download_url": "http://x/a", "id": 5, "size_bytes": true, "size": 3.9},
        {"name": " ", "download_url": "http://x/a"}, {"name": "no address"}, 7]})");
    const json list = rig.get("soundpack:list-available", {{"type", "theme"}});
    // The blank name, the item without an address and the bare 7 are dropped. Zebra has no id, so
    // 77 is taken from its address. " 12 " is read as a number, while true is no size, so 3.9 is
    // used and cut to 3. The order ignores that ä lies behind Z in bytes.
    EXPECT_EQ(list, R"([
        {"catalogId": "5", "type": "soundpack", "name": "äpfel", "downloadUrl": "http://x/a", "sizeBytes": 3},
        {"catalogId": "77", "type": "theme", "name": "Zebra", "downloadUrl": "http://x/get?ID=77&v=2", "sizeBytes": 12}
        ])"_json);
    // The wanted type goes to the server in the query. What comes back is not filtered again,
    // since a soundpack is in the list above.
    EXPECT_EQ(asked("/api/packs.php?type=theme"), 1u);
    server.serve("/api/packs.php", R"({"ok": false, "error": "", "message": "Wartung"})");
    // An empty error text is passed over in favour of the message.
    EXPECT_EQ(rig.error_of("soundpack:list-available"), "Wartung");
    server.serve("/api/packs.php", "<html>", 503);
    EXPECT_EQ(rig.error_of("soundpack:list-available"), "Pack-Katalog: ungültige Antwort (503)");
    server.serve("/api/packs.php", "");
    EXPECT_EQ(rig.get("soundpack:list-available"), json::array());
}

TEST_F(Catalog, APackReplacesItsEarlierDownloadOrLeavesItWhole)
{
    serve_pack("old");
    json wanted = wish("/p.zip");
    wanted["imageUrl"] = server.address() + "/cover";
    server.serve("/cover", small_picture(), 200, "Content-Type: image/jpeg");
    const json first = rig.get("soundpack:download", wanted);
    EXPECT_EQ(first["catalogId"], "7");
    // The address /cover has no ending, so .jpg can only come from the content type.
    EXPECT_EQ(first["imageFile"], "pack-image.jpg");
    EXPECT_EQ(fetch(first["imageUrl"]).body, small_picture());
    // A download alone does not switch the active pack, which is why it is activated by hand for
    // the check after the second download.
    EXPECT_EQ(rig.get("soundpack:get-active")["id"], "speech");
    rig.get("soundpack:set-active", first["id"]);
    const json last_step = rig.events("soundpack:on-download-progress").back();
    EXPECT_EQ(last_step, R"({"catalogId": "7", "message": "Soundpack wird installiert…", "progress": 1.0})"_json);

    const fs::path sound = rig.folder.path / "soundpacks/imported-bells/a.wav";
    server.serve("/p.zip", "<html>log in</html>");
    EXPECT_THAT(rig.error_of("soundpack:download", wish("/p.zip")), StartsWith("Download lieferte HTML"));
    EXPECT_EQ(rig.error_of("soundpack:download", wish("/gone")), "Download fehlgeschlagen (404)");
    // Neither the page sent in place of an archive nor the 404 may touch the pack that is already
    // installed.
    EXPECT_EQ(contents(sound), "old");
    serve_pack("new");
    EXPECT_EQ(rig.get("soundpack:download", wish("/p.zip"))["id"], first["id"]);
    EXPECT_EQ(contents(sound), "new");
    // The new version takes over the id of the old one, so the user's choice still points at it
    // and the list does not grow.
    EXPECT_EQ(rig.get("soundpack:get-active")["id"], first["id"]);
    EXPECT_EQ(rig.get("soundpack:list-imported").size(), 1u);
    for (const WebServer::Request& request : server.requests())
        EXPECT_THAT(request.headers, testing::Contains(StartsWith("User-Agent: Orvane-Yorn/"))) << request.target;

    // Bare sounds are called as the catalog calls them.
    const TempFolder folder;
    put_file(folder.path / "sound.test.wav", "ding");
    ASSERT_EQ(
        std::system(
            fmt::format("cd '{}' && 7zz a -tzip rain.zip sound.test.wav >/dev/null", folder.path.string()).c_str()),
        0);
    server.serve("/rain.zip", contents(folder.path / "rain.zip"));
    // This archive has no settings.ini to name it as Bells did, so the name given with the call is
    // used.
    EXPECT_EQ(rig.get("soundpack:download",
                      {{"catalogId", "8"}, {"downloadUrl", server.address() + "/rain.zip"}, {"name", "Rain"}})["name"],
              "Rain");

    EXPECT_EQ(rig.error_of("soundpack:download", {{"catalogId", " "}}), "Ungültige Katalog-ID");
    EXPECT_EQ(rig.error_of("theme:download", {{"catalogId", "7"}, {"downloadUrl", "ftp://x/"}}),
              "Ungültige Download-URL");
    // Looked at last, so that it covers the failed downloads as well as the successful ones.
    EXPECT_TRUE(fs::is_empty(rig.folder.path / "cache/unfinished"));
}

TEST_F(Catalog, PicturesAreKeptAndAskedForAnewAfterAWeek)
{
    // The doubled braces are for fmt, which turns them into single ones. The fragment #part is not
    // sent on, as the count for /a.png shows below.
    server.serve("/api/packs.php",
                 fmt::format(R"({{"items": [{{"name": "A", "download_url": "http://x/",
        "image_url": "{}/a.png#part"}}]}})",
                             server.address()));
    server.serve("/a.png", small_picture('1'), 200, "Content-Type: image/png\r\nETag: \"1\"");
    const std::string address = rig.get("soundpack:list-available")[0]["imageUrl"];
    ASSERT_THAT(address, StartsWith("dvk-catalog-img://localhost/cache/"));
    const fs::path folder = rig.folder.path / "cache/catalog-images";
    // The pictures of items that the catalog no longer has make room.
    put_file(folder / "old.png", "old");
    // 257 << 20 is 269484032 bytes, or 257 MiB. Together with the older time stamp this makes the
    // file the one to give way when the next picture is stored.
    fs::resize_file(folder / "old.png", 257 << 20);
    fs::last_write_time(folder / "old.png", fs::file_time_type::clock::now() - 24h);
    EXPECT_EQ(fetch(address).body, small_picture('1'));
    EXPECT_EQ(fetch(address).body, small_picture('1'));
    EXPECT_FALSE(fs::exists(folder / "old.png"));
    // Two fetches but one request, so the second came from the cache.
    EXPECT_EQ(asked("/a.png"), 1u);

    // The last part of the address also names the files in the cache: the hash with .meta.json for
    // the record and with .png or .webp for the picture.
    const std::string hash = address.substr(address.rfind('/') + 1);
    // Rewrites only the time in the record. The default of 1 lies so far back that the picture is
    // due again, without a wait of a week.
    auto grow_old = [&](std::int64_t fetched_at = 1) {
        json record = json::parse(contents(folder / (hash + ".meta.json")));
        record["fetchedAt"] = fetched_at;
        put_file(folder / (hash + ".meta.json"), to_text(record));
    };
    grow_old();
    server.serve("/a.png", "<html>log in</html>", 200, "Content-Type: text/html");
    // A login page in answer to the renewed question must not replace the picture that is there.
    EXPECT_EQ(fetch(address).body, small_picture('1'));
    EXPECT_THAT(server.requests().back().headers, testing::Contains("If-None-Match: \"1\""));
    // A time in the future also counts as due. Otherwise such a record would keep its picture for
    // good.
    grow_old(99'999'999'999'999); // by a clock that was wrong
    server.serve("/a.png", small_picture('2'), 200, "Content-Type: image/webp");
    EXPECT_EQ(fetch(address).body, small_picture('2'));
    // The new content type changes the ending, so the file with the old ending has to go or it
    // would stay behind.
    EXPECT_FALSE(fs::exists(folder / (hash + ".png")));

    // Without the picture the server must send it whole.
    fs::remove(folder / (hash + ".webp"));
    EXPECT_EQ(fetch(address).body, small_picture('2'));
    // One name has the form of a hash but no record, the other not even the form. Both end in 404.
    EXPECT_EQ(fetch("dvk-catalog-img://localhost/cache/" + std::string(40, 'a')).status, 404);
    EXPECT_EQ(fetch("dvk-catalog-img://localhost/cache/x").status, 404);
}

TEST(LinkPreview, ReadsTheHeadOfAPage)
{
    const Url page = *Url::parse("https://www.www.site.example/a/b?c");
    const LinkPreview full = read_preview(R"(<HEAD><title>Not this</title>
        <meta content='A &amp; "B"' property = "OG:Title" /><meta property=og:title content=second>
        <meta name=description content="  two
            lines  "><META property="og:image" content="../i.png"></head><meta name="og:site_name" content="body">)",
                                          page);
    // The og:title wins over the title element, and the first of two over the second. Tag and
    // attribute names match in upper or lower case, with or without quotes. The site name after
    // the closing head tag is not read, so the host is used.
    EXPECT_EQ(full.title, "A & \"B\"");
    EXPECT_EQ(full.description, "two lines");
    EXPECT_EQ(full.image, "https://www.www.site.example/i.png");
    EXPECT_EQ(full.site_name, "site.example");

    const LinkPreview bare = read_preview("<title lang=de>Hi &bogus; &#x41;&#+65;&nbsp;&#xD800;&ä</title>"
                                          "<meta property=og:image content='javascript:x'>",
                                          page);
    // Both number forms of 65 give A and nbsp becomes a space. Unknown names, the surrogate D800
    // and a lone & stay as they were written.
    EXPECT_EQ(bare.title, "Hi &bogus; AA &#xD800;&ä");
    EXPECT_EQ(bare.image, "");
    // The limit counts characters and includes the ellipsis: 159 + 1 = 160, although the ellipsis
    // takes three bytes in UTF-8.
    EXPECT_EQ(clip(std::string(200, 'x'), 160), std::string(159, 'x') + "…");
    for (const char* broken : {"<meta", "<meta =", "<title", "<title>", "<meta property='", "</title><title>"})
        EXPECT_EQ(read_preview(broken, page).title, "") << broken;
}

// Of two servers on this machine only the first counts as public.
struct Previews : testing::Test {
    json preview(const std::string& path)
    {
        return rig.get("chat:get-link-preview", {{"url", server.address() + path}});
    }

    WebServer server{"127.0.0.2"}, inside;
    Rig rig{[this](orvane_yorn::Setup& setup) { setup.services = {{"*", ""}, {"preview", server.address()}}; }};
};

TEST_F(Previews, NeverReachIntoTheUsersNetwork)
{
    const std::string html = "Content-Type: text/html";
    inside.serve("/", "<title>Router</title>", 200, html);
    for (const std::string& address :
         {inside.address(), std::string("http://localhost:1/"), std::string("http://[::1]/")})
        EXPECT_EQ(rig.get("chat:get-link-preview", address), nullptr) << address;
    // The first address is allowed, so this only holds if the target of a redirect is checked
    // again.
    server.serve("/redirects", "", 302, "Location: " + inside.address() + "/");
    EXPECT_EQ(preview("/redirects"), nullptr);
    server.serve("/picture", fmt::format("<title>T</title><meta property=og:image content='{}/off'>", inside.address()),
                 200, html);
    // The page itself may be read, so the preview stands and only its picture is dropped.
    EXPECT_EQ(preview("/picture")["image"], "");
    // Refusing the answer would not be enough: the request alone must not reach the inner server.
    EXPECT_TRUE(inside.requests().empty());
}

TEST_F(Previews, PicturesOfStrangersComeThroughTheBackEndInPlainFormatsOnly)
{
    // The s suffix keeps the zero bytes, at which a plain literal would end. Sizes have the low
    // byte first: b8 0b is 0x0bb8, or 3000.
    const std::string head = "GIF89a\x10\0\x10\0\x80\0\0RGBRGB"s, frame = ",\0\0\0\0\x10\0\x10\0\0\2\2\x44\1\0"s,
                      large_frame = ",\0\0\0\0\xb8\x0b\xb8\x0b\0\2\2\x44\1\0"s; // of 3000 by 3000
    const std::string gif = head + frame + ";";
    auto fetch = [&](const std::string& place, const std::string& address) {
        std::optional<desktop::SchemeResponse> response;
        rig.desktop.fetch({.address = "yorn-picture://localhost" + place + "?" + url_encode(address)},
                          [&](desktop::SchemeResponse answer) { response = std::move(answer); });
        rig.loop.until([&] { return response.has_value(); });
        return *response;
    };
    server.serve("/a.gif", gif);
    // The first ten bytes are the signature and the size. With ff in the four size bytes each side
    // claims 65535, though the file is tiny, so the refusal must come from the stated size.
    server.serve("/vast.gif", "GIF89a\xff\xff\xff\xff" + gif.substr(10));
    server.serve("/moving.gif", head + large_frame + large_frame + ";");
    server.serve("/a.svg", "<svg xmlns='http://www.w3.org/2000/svg'/>", 200, "Content-Type: image/svg+xml");
    server.serve("/moved", "", 302, "Location: " + inside.address() + "/a.gif");
    inside.serve("/a.gif", gif);
    for (const char* place : {"/card/", "/chat/", "/banner/", "/button/tab-1", "/song/tab-1"}) {
        SCOPED_TRACE(place);
        const desktop::SchemeResponse found = fetch(place, server.address() + "/a.gif");
        EXPECT_EQ(found.media_type, "image/gif");
        EXPECT_EQ(found.body, gif);
        for (const std::string& refused : {server.address() + "/vast.gif", server.address() + "/a.svg",
                                           server.address() + "/moved", inside.address() + "/a.gif"})
            EXPECT_EQ(fetch(place, refused).status, 404) << refused;
    }
    // Has to stand before the banner check at the end, which does reach the inner server.
    EXPECT_TRUE(inside.requests().empty());
    // Unpacking a photo would hold up all windows, so they get a smaller one.
    const Ref<GdkPixbuf> photo(gdk_pixbuf_new(GDK_COLORSPACE_RGB, true, 8, 3000, 1500));
    gdk_pixbuf_fill(photo, 0x336699ff);
    server.serve("/photo.png", platform::encode_picture(photo));
    const auto small = platform::read_picture(fetch("/card/", server.address() + "/photo.png").body);
    ASSERT_TRUE(small);
    // The shape of 2 to 1 is kept, and 1448 * 724 = 1048352 is just below 1024 * 1024 = 1048576,
    // the size that the film below is brought to.
    EXPECT_EQ(std::tuple(small->media_type, small->width, small->height), std::tuple("image/jpeg", 1448, 724));
    const auto still = platform::read_picture(fetch("/song/", server.address() + "/moving.gif").body);
    ASSERT_TRUE(still);
    EXPECT_EQ(std::tuple(still->frames, still->width, still->height), std::tuple(1, 1024, 1024));
    // A server in the user's own network may have its pictures there. What people write may not lead there even then.
    rig.add_tab("tab-1");
    rig.server().address = resolve::Address{"192.168.1.5"};
    EXPECT_EQ(fetch("/banner/tab-1", inside.address() + "/a.gif").body, gif);
    EXPECT_EQ(fetch("/chat/tab-1", inside.address() + "/a.gif").status, 404);
    // A place that is not known gets 404 even for a picture that the others deliver.
    EXPECT_EQ(fetch("/nowhere/", server.address() + "/a.gif").status, 404);
}

TEST(Pictures, ThatWouldMoveForTooLongOrTakeTooMuchMemoryStandStill)
{
    auto frames = [](std::string_view bytes) { return pictures::read(pictures::chat, bytes).value().frames; };
    // Cuts off the first 19 bytes and the closing semicolon, which leaves one frame that can be
    // repeated at will.
    const std::string gif = small_picture(), dot = gif.substr(19, gif.size() - 20);
    // Writes one dot for each frame and then swaps the dots for the frame's bytes, so film(3) is
    // the header, three frames and the semicolon.
    auto film = [&](int count) { return gif.substr(0, 19) + replace_all(std::string(count, '.'), ".", dot) + ";"; };
    EXPECT_EQ(frames(film(5000)), 5000u);
    // One frame more than the limit, and the picture is not refused but read as a still one.
    EXPECT_EQ(frames(film(5001)), 1u);

    // Four bytes with the highest first, as PNG wants them. The upper two are fixed at zero, which
    // is enough below 65536: 900 is 0x0384 and gives 0, 0, 3, 0x84.
    auto big = [](int number) { return std::string{0, 0, char(number >> 8), char(number)}; };
    auto chunk = [&](const std::string& name, const std::string& body) {
        // Length, name, body, and four zero bytes where PNG has a checksum. The frame count below
        // relies on the reader taking them.
        return big(int(body.size())) + name + body + "\0\0\0\0"s;
    };
    auto moving = [&](int side) {
        const std::string size = big(side) + big(side), place = size + big(0) + big(0) + "\0\1\0\x0a\0\0"s;
        std::string png = "\x89PNG\r\n\x1a\n" + chunk("IHDR", size + "\x08\2\0\0\0"s) + chunk("acTL", big(9) + big(0))
            + chunk("fcTL", big(0) + place) + chunk("IDAT", "packed");
        // Frame controls and frame data share one row of numbers. The first control has 0, and the
        // steps 1, 3 to 15 add eight frames with two numbers each, which makes the nine that acTL
        // announces.
        for (int number = 1; number < 17; number += 2)
            png += chunk("fcTL", big(number) + place) + chunk("fdAT", big(number + 1) + "packed");
        return png + chunk("IEND", "");
    };
    EXPECT_EQ(frames(moving(900)), 9u);
    // Same nine frames, larger sides: 900 * 900 * 9 = 7290000 pixels may move, 1000 * 1000 * 9 =
    // 9000000 may not.
    EXPECT_EQ(frames(moving(1000)), 1u);
}

TEST_F(Previews, AServerThatKeepsChangingItsBannerHasItFetchedOnlyNowAndThen)
{
    constexpr int changes = 600;
    int answered = 0;
    for (int change = 1; change <= changes; ++change) {
        const std::string address = fmt::format("{}/{}", server.address(), change);
        rig.desktop.fetch({.address = "yorn-picture://localhost/banner/tab-1?" + url_encode(address)},
                          [&](const desktop::SchemeResponse&) { ++answered; });
        // 600 changes at 20 ms each make the twelve seconds that the limit below is measured
        // against.
        rig.loop->advance(20ms);
        rig.loop.settle();
    }
    rig.loop->advance(5s);
    // Calls that lead to no request are answered too, or the count would not reach 600. It also
    // keeps the counter alive until the last callback has run.
    rig.loop.until([&] { return answered == changes; });
    const auto asked = server.requests();
    EXPECT_LE(asked.size(), 6u); // in twelve seconds
    // Whatever is skipped, the newest banner must be the one fetched last, or an old one would
    // stay on show.
    EXPECT_EQ(asked.back().target, fmt::format("/{}", changes));
}

TEST_F(Previews, AreFetchedOnceAndOnlyFromPages)
{
    const std::string html = "Content-Type: text/html; charset=utf-8";
    // A chain from /1 to /6. Starting at /2 takes four redirects, starting at /1 takes five, which
    // is one too many.
    for (int step = 1; step <= 5; ++step)
        server.serve(fmt::format("/{}", step), "", 301, fmt::format("Location: /{}", step + 1));
    // The padding of 2 << 20 bytes, or 2 MiB, comes after the title, so a page this long must not
    // fail for its length.
    server.serve("/6", "<title>There</title>" + std::string(2 << 20, ' '), 200, html);
    EXPECT_EQ(preview("/2")["title"], "There");
    EXPECT_EQ(preview("/2")["url"], server.address() + "/6");
    // The redirects /2 to /5 and the page /6 make five requests, so the second call for the same
    // link added none.
    EXPECT_EQ(server.requests().size(), 5u);
    EXPECT_EQ(preview("/1"), nullptr);
    server.serve("/text", "<title>T</title>", 200, "Content-Type: text/plain");
    EXPECT_EQ(preview("/text"), nullptr);
    EXPECT_EQ(preview("/gone"), nullptr);
    EXPECT_EQ(rig.error_of("chat:get-link-preview", "ftp://x/"), "Nur http(s)-Links");
    EXPECT_EQ(rig.error_of("chat:get-link-preview"), "Ungültige URL");
}

} // namespace
} // namespace orvane_yorn::tests
