/*
 * Lists what the catalog offers and installs packs and themes from it. An archive is downloaded
 * into a temporary folder below the unfinished ones and then imported from there, for packs within
 * their turn at the gate, so that imports don't run into each other. Network waits stay outside
 * that turn. Pictures come through CatalogPictures and are copied into the pack's folder; when one
 * fails, that is logged and the pack stays.
 */
#include "base/log.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "features/content/catalog.hpp"
#include "features/content/catalog_pictures.hpp"
#include "features/content/commands.hpp"
#include "features/content/documents.hpp"
#include "features/short_texts.hpp"
#include "platform/build.hpp"
#include "platform/http.hpp"
#include "platform/paths.hpp"

namespace orvane_yorn::features::content {
namespace {

// 1 GiB, given to the request as its limit.
constexpr std::uint64_t largest_download = 1 << 30;

struct Wanted {
    std::string catalog_id, url, name;
};

// The archive lies inside the folder, so whoever imports it has to hold the whole Download until
// the import is done.
struct Download {
    platform::Temporary folder;
    fs::path archive;
};

Result<Wanted> read_wish(const json& payload)
{
    const std::string id = trimmed(id_text(payload, "catalogId")), url = trimmed(id_text(payload, "downloadUrl"));
    if (id.empty())
        return fail("error.invalid", {{"detail", "Ungültige Katalog-ID"}});
    // An address that can't be parsed has an empty scheme and is refused by the same test.
    const std::string scheme = Url::parse(url).value_or(Url{}).scheme;
    if (scheme != "http" && scheme != "https")
        return fail("error.invalid", {{"detail", "Ungültige Download-URL"}});
    return Wanted{id, url, text(payload, "name")};
}

// `tell` gets a fraction, after each piece and at the end. What has no name of its own is called after its archive.
Task<Result<Download>> download(App* app, Wanted wanted, std::string prefix, std::function<void(double)> tell)
{
    platform::Temporary folder = CO_TRY(platform::Temporary::folder(prefix, unfinished(app->store.folder())));
    const std::string name = short_name(trim(wanted.name));
    // The archive's name can become the pack's, so the wanted name is used when it can name a
    // folder: "Blue" gives "Blue.zip", while "a/b" gives "oyn-pack.zip" for a pack.
    const fs::path archive = folder.path / ((is_folder_name(name) ? name : prefix) + ".zip");
    auto progress = [tell](std::uint64_t received, std::uint64_t announced) {
        // Without an announced length there is nothing to divide by, so progress stays at 0 until
        // the end. 512 of 2048 bytes give 0.25, and more bytes than announced stay at 1.
        tell(announced ? std::min(double(received) / double(announced), 1.) : 0);
    };
    // A large archive on a slow line may take as long as it needs, so there is no limit on the
    // whole, just one of 60 seconds without any data.
    platform::HttpRequest request{.url = wanted.url,
                                  .headers = {{"Accept", "*/*"}, platform::user_agent()},
                                  .whole_limit = {},
                                  .silence_limit = 60s,
                                  .most_bytes = largest_download,
                                  .progress = progress};
    const Result<platform::Download> done = co_await platform::download(&app->pool, archive, std::move(request));
    if (!done)
        co_return platform::timed_out(done.error()) ? fail("error.downloadTimeout") : fail(done.error());
    // An answer such as 404 is a completed transfer too, with an error page in place of the
    // archive, so the status is checked apart from the transfer.
    if (!done->response.succeeded())
        co_return fail("error.downloadFailed", {{"status", done->response.status}});
    tell(1);
    co_return Download{std::move(folder), archive};
}

// In place of an earlier download of the same catalog item. It becomes the active pack when that one was, or when the
// active one is gone.
Result<ImportedPack> install(const SoundPacks& packs, const fs::path& archive, const std::string& catalog_id)
{
    const auto earlier = packs.find_by_catalog_id(catalog_id);
    // Taken before the import changes the folders, so that the comparison below tells whether the
    // replaced pack was the active one.
    const std::string active = packs.active().id;
    ImportedPack pack = TRY(earlier ? packs.import_over(earlier->id, archive) : packs.import(archive));
    // The manifest is where a later download finds this pack by its catalog id. The pack in hand
    // was read before this change, so it gets the id separately.
    patch_manifest(pack.folder, "catalogId", catalog_id);
    pack.catalog_id = catalog_id;
    // With "blue" active, a new download of "blue" is made active again, while one of "red" leaves
    // the choice alone unless "blue" is no longer available.
    if ((earlier && earlier->id == active) || !packs.is_available(active))
        TRY(packs.set_active(pack.id));
    return pack;
}

Task<Result<std::string>> add_picture(App* app, fs::path pack_folder, std::string url)
{
    const auto hash = app->part<CatalogPictures>().hash_of(url);
    // The picture is fetched before the turn below begins, so a slow server doesn't hold up other
    // changes to packs.
    const auto picture = hash ? co_await app->part<CatalogPictures>().load(*hash) : std::nullopt;
    if (!picture)
        co_return fail("error.pictureDownload");
    auto add = [pack_folder, picture = *picture](const SoundPacks&) -> Result<std::string> {
        const auto bytes = store::read_file(picture);
        // The first test is for a failed read, the second for a file that has gone since load
        // returned its path.
        if (!bytes || !*bytes)
            return fail("error.pictureDownload");
        std::string name = "pack-image" + pack_image_extension("", picture.filename().string());
        // Old pictures go first, as the new one may have another extension and would not replace
        // them: "pack-image.png" does not overwrite "pack-image.jpg". The manifest comes last, so
        // it names a file that has been written.
        clear_pack_images(pack_folder);
        TRY(store::write_atomic(pack_folder / name, **bytes));
        patch_manifest(pack_folder, "imageFile", name);
        return name;
    };
    co_return co_await in_turn<SoundPacks>(app, add);
}

// Packs of the catalog that have lost their picture, or never had one.
Task<> add_missing_pictures(App* app, std::vector<CatalogItem> items)
{
    auto list = [](const SoundPacks& packs) { return packs.list(); };
    // The turn for listing ends here. add_picture enters the same gate, so holding it through the
    // loop would leave both waiting for ever.
    const std::vector<ImportedPack> packs = co_await in_turn<SoundPacks>(app, list);
    for (const CatalogItem& item : items) {
        const auto pack = std::ranges::find(packs, item.id, &ImportedPack::catalog_id);
        // Skipped are items without a picture, those that aren't installed, and packs that have
        // one already, so usually no picture is fetched here.
        if (item.image_url.empty() || pack == packs.end() || pack->image_file)
            continue;
        const Result<std::string> added = co_await add_picture(app, pack->folder, item.image_url);
        if (!added)
            log::warn("[soundpack] image backfill failed for {}: {}", item.id, i18n::plain(added.error()));
    }
}

Task<Reply> list_available(Ctx ctx, json payload)
{
    const std::string type = text(payload, "type");
    // A type of "theme" asks for "/api/packs.php?type=theme"; without a type the query is left out
    // and the service is asked for everything.
    const std::string url =
        CO_TRY(platform::service_url(ctx.app->setup.services, "catalog",
                                     "/api/packs.php" + (type.empty() ? "" : "?" + form_encode({{"type", type}}))));
    platform::HttpRequest request{
        .url = url, .headers = {{"Accept", "application/json"}, platform::user_agent()}, .whole_limit = 20s};
    const Result<platform::HttpResponse> response = co_await platform::http(std::move(request));
    if (!response)
        co_return platform::timed_out(response.error()) ? fail("error.catalogSlow")
                                                        : fail(platform::without_id(response.error()));
    auto parse = [body = response->body, status = response->status] { return parse_catalog(body, status); };
    std::vector<CatalogItem> items = CO_TRY(co_await on(ctx.app->pool, parse));
    // The list is answered after this, so pictures that are missing delay it. Failures among them
    // don't, beyond the time they take.
    co_await add_missing_pictures(ctx.app, items);
    json list = json::array();
    for (CatalogItem& item : items) {
        // This also records the picture's source under its hash, without which a page's request
        // for the new address could find nothing.
        if (!item.image_url.empty())
            item.image_url = ctx.app->part<CatalogPictures>().address_for_page(item.image_url);
        list.push_back(to_json(item));
    }
    co_return list;
}

Task<Reply> download_pack(Ctx ctx, json payload)
{
    const Wanted wanted = CO_TRY(read_wish(payload));
    // Holds its own copies of the context and the id, since the download calls it long after this
    // line.
    auto tell = [ctx, id = wanted.catalog_id](const char* message, double progress) {
        ctx.emit("soundpack:on-download-progress", {{"catalogId", id}, {"message", message}, {"progress", progress}});
    };
    tell("Download wird gestartet…", 0);
    auto tell_progress = [tell](double progress) { tell("Soundpack wird heruntergeladen…", progress); };
    // Stays in scope until the import below is done, because put_in_place gets just the path, and
    // the file lies in this object's temporary folder.
    const Download downloaded = CO_TRY(co_await download(ctx.app, wanted, "oyn-pack", tell_progress));
    tell("Soundpack wird installiert…", 1);
    auto put_in_place = [path = downloaded.archive, id = wanted.catalog_id](const SoundPacks& packs) {
        return install(packs, path, id);
    };
    ImportedPack pack = CO_TRY(co_await in_turn<SoundPacks>(ctx.app, put_in_place));
    if (const std::string image_url = text(payload, "imageUrl"); !trim(image_url).empty()) {
        // The pack is already in place, so a failure here is logged and the command still
        // succeeds. On success the answer is given the picture's name by hand, as it was read
        // before the picture came.
        const Result<std::string> image = co_await add_picture(ctx.app, pack.folder, image_url);
        if (image)
            pack.image_file = *image;
        else
            log::warn("[soundpack] catalog image failed for {}: {}", wanted.catalog_id, i18n::plain(image.error()));
    }
    co_return to_json(pack);
}

Task<Reply> download_theme(Ctx ctx, json payload)
{
    const Wanted wanted = CO_TRY(read_wish(payload));
    // Themes report under the same event name as packs, without a message; listeners tell
    // downloads apart by catalogId.
    auto tell = [ctx, id = wanted.catalog_id](double progress) {
        ctx.emit("soundpack:on-download-progress", {{"catalogId", id}, {"progress", progress}});
    };
    const Download downloaded = CO_TRY(co_await download(ctx.app, wanted, "oyn-theme-dl", tell));
    // Awaited here and not handed on, so the temporary folder outlives the import of the archive
    // in it.
    co_return co_await add_theme(ctx, downloaded.archive, wanted.catalog_id, wanted.name);
}

} // namespace

const Commands download_commands = {
    {"soundpack:list-available", list_available},
    {"soundpack:download", download_pack},
    {"theme:download", download_theme},
};

} // namespace orvane_yorn::features::content
