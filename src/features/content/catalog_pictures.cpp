/*
 * Hands out catalog pictures under the hash of their web address and keeps them on the disk.
 * address_for_page remembers in memory which address a hash stands for; load looks that up,
 * answers from the disk while the copy is fresh, and else leaves it to fetch, which asks the
 * server whether the copy still holds. Next to the picture lies a record in .meta.json, from which
 * the address can be found again after a restart, when the map is empty.
 */
#include "features/content/catalog_pictures.hpp"

#include "base/log.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/content/catalog.hpp"
#include "features/disk_cache.hpp"
#include "platform/build.hpp"
#include "platform/http.hpp"

namespace orvane_yorn::features::content {
namespace {

// 604 800 000 ms, the same week that content.cpp gives pages as max-age=604800 in seconds.
constexpr std::int64_t fresh_for_ms = 7 * 24 * 60 * 60 * 1000LL;
constexpr std::size_t largest_picture = 5 << 20;
constexpr int not_modified = 304;

} // namespace

// An empty tag or modified leaves its condition out of the next request. A fetched_at of 0 counts
// as stale, so load asks the server again.
struct CatalogPictures::Record {
    std::string source, media_type, extension;
    std::string tag, modified; // the server's own words, for the next question
    std::int64_t fetched_at = 0;
};

fs::path CatalogPictures::file(const std::string& hash, std::string_view ending) const
{
    return app.store.folder() / "cache/catalog-images" / (hash + std::string(ending));
}

std::optional<CatalogPictures::Record> CatalogPictures::read_record(const std::string& hash) const
{
    const json stored = parse_json(store::bytes_of(file(hash, ".meta.json"))).value_or(json());
    Record record{text(stored, "url"),  text(stored, "contentType"),  text(stored, "ext"),
                  text(stored, "etag"), text(stored, "lastModified"), 0};
    // The extension becomes the end of a file name. A slash in it would make the path lead into
    // another folder, so such a record counts as none.
    if (record.source.empty() || !record.extension.starts_with('.') || record.extension.contains('/'))
        return {};
    if (record.media_type.empty())
        record.media_type = media_type_of(record.extension);
    record.fetched_at = integer(stored, "fetchedAt").value_or(0);
    return record;
}

Task<> CatalogPictures::write_record(std::string hash, Record record) const
{
    json stored = {{"url", record.source},
                   {"contentType", record.media_type},
                   {"ext", record.extension},
                   {"fetchedAt", record.fetched_at}};
    add_known(stored, {{"etag", record.tag}, {"lastModified", record.modified}});
    co_await on(app.pool, [path = file(hash, ".meta.json"), text = to_text(stored)] {
        (void)store::write_atomic(path, text); // without it the picture is only asked for again
    });
}

// A hash can't be turned back into its address, so it has to be looked up: in memory first, then
// in the record. The record's address goes through cacheable again, and nothing else is ever
// requested for it.
std::optional<std::string> CatalogPictures::source_of(const std::string& hash)
{
    if (const auto known = sources.find(hash); known != sources.end())
        return known->second;
    const std::optional<Record> record = read_record(hash);
    const auto source = record ? cacheable(record->source) : std::nullopt;
    if (source)
        sources[hash] = *source;
    return source;
}

std::string CatalogPictures::address_for_page(const std::string& url)
{
    const auto source = cacheable(url);
    if (!source)
        return trimmed(url);
    // Hashed without the fragment, so "a.png#x" and "a.png" share one file. Remembering the source
    // here is what lets load find it when the page asks for the hash.
    const std::string hash = address_hash(*source);
    sources[hash] = *source;
    return picture_address(hash);
}

std::optional<std::string> CatalogPictures::hash_of(const std::string& url)
{
    // A web address becomes one of our own on the way; one of our own isn't cacheable, comes back
    // as it is, and its hash is read from it.
    return picture_hash(address_for_page(url));
}

Task<std::optional<fs::path>> CatalogPictures::load(std::string hash)
{
    const std::optional<std::string> source = source_of(hash);
    if (!source)
        co_return {};
    std::optional<Record> known = read_record(hash);
    // A record whose picture is gone must not reach fetch: its conditions could bring a 304, and
    // there would be no file to serve.
    if (known && !store::is_file(file(hash, known->extension)))
        known.reset();
    // The absolute difference matters when the clock was set back. A record that lies ten days
    // ahead would give a negative age and pass as fresh; this way it is asked for again.
    if (known && known->fetched_at > 0 && std::abs(now_ms() - known->fetched_at) < fresh_for_ms)
        co_return file(hash, known->extension);
    co_return co_await fetch(hash, *source, known);
}

Task<std::optional<fs::path>> CatalogPictures::fetch(std::string hash, std::string source, std::optional<Record> known)
{
    // What failures below answer: the old file if there is one, else nothing.
    const auto kept = known ? std::optional(file(hash, known->extension)) : std::nullopt;
    platform::HttpRequest request{.url = source,
                                  .headers = {{"Accept", "image/*,*/*;q=0.8"}, platform::user_agent()},
                                  .whole_limit = 20s,
                                  .most_bytes = largest_picture};
    if (known && !known->tag.empty())
        request.headers.emplace_back("If-None-Match", known->tag);
    if (known && !known->modified.empty())
        request.headers.emplace_back("If-Modified-Since", known->modified);
    const Result<platform::HttpResponse> response = co_await platform::http(request);
    if (!response) {
        log::warn("[catalog-image-cache] fetch failed {}: {}", source, i18n::plain(response.error()));
        co_return kept;
    }
    if (known && response->status == not_modified) {
        // The picture stays as it is and just its time is renewed, so the next week is answered
        // from the disk again.
        known->fetched_at = now_ms();
        co_await write_record(hash, *known);
        co_return kept;
    }
    if (!response->succeeded()) {
        log::warn("[catalog-image-cache] bad status {} for {}", response->status_text(), source);
        co_return kept;
    }
    Record record{source, trimmed(response->header("content-type")), "", trimmed(response->header("etag")),
                  trimmed(response->header("last-modified"))};
    // The login page of a hotel, say.
    if (ascii_lower(record.media_type).starts_with("text/"))
        co_return kept;
    if (record.media_type.empty())
        record.media_type = "image/png";
    record.extension = image_extension(record.media_type, source);
    record.fetched_at = now_ms();

    const fs::path path = file(hash, record.extension);
    if (!co_await keep_on_disk(&app, path, response->body))
        co_return kept;
    std::error_code ignored;
    // After a change from .png to .webp, say, the old file would stay behind, as the record names
    // one extension. The record is written last: if the program ends before that, the old record
    // points to a missing file, and load then fetches anew.
    if (kept && *kept != path)
        fs::remove(*kept, ignored);
    co_await write_record(hash, record);
    co_return path;
}

} // namespace orvane_yorn::features::content
