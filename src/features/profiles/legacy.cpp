/*
 * Brings identities, bookmarks and contacts over from the earlier client's folder. Identities are
 * matched by unique id, because imported ones get new ids here; bookmarks that point to an
 * identity are redirected through the same unique id. So identities have to be imported before the
 * bookmarks for those links to survive. The earlier client's files are read on the pool, and
 * import_identities loads this client's list only after that wait, so that no change made
 * meanwhile is lost.
 */
#include "features/profiles/legacy.hpp"

#include "base/encodings.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/profiles/bookmarks.hpp"
#include "features/profiles/identities.hpp"
#include "features/profiles/legacy_storage.hpp"

namespace orvane_yorn::features::profiles::legacy {
namespace {

using identities::StoredIdentity;
using IdMap = std::map<std::string, std::string>;

struct ListFile {
    std::string_view name;
    TextKey missing, invalid;
};

constexpr ListFile identity_file{"identities_v2.json", "error.oldNoIdentities", "error.oldIdentitiesInvalid"};
constexpr ListFile bookmark_file{"bookmarks.json", "error.oldNoBookmarks", "error.oldBookmarksInvalid"};

fs::path client_folder()
{
    fs::path base = environment("APPDATA");
    // Used only when APPDATA gives nothing; with both empty the path is relative to the working
    // directory.
    if (const fs::path home = environment("HOME"); base.empty() && !home.empty())
        base = home / ".config";
    return base / "Orvane 2";
}

Result<json> read_list(const ListFile& file)
{
    const fs::path path = client_folder() / "settings" / file.name;
    const auto bytes = store::read_file(path);
    // A file that can't be read is reported like one that isn't there.
    if (!bytes || !*bytes)
        return fail(file.missing, {{"path", valid_utf8(path.string())}});
    std::optional<json> value = parse_json(without_byte_order_marks(**bytes));
    if (!value)
        return fail(file.invalid);
    return std::move(*value);
}

Result<json> read_identity_entries()
{
    const json file = TRY(read_list(identity_file));
    const json& entries = member(file, "identities");
    // A missing list counts as an empty one, so the import succeeds with nothing; for bookmarks,
    // merge_bookmarks fails instead.
    return entries.is_array() ? entries : json::array();
}

// The one it states, else its key's, else "".
std::string unique_id_of(const json& entry)
{
    if (std::string stated = text(entry, "uniqueId"); !trim(stated).empty())
        return stated;
    const auto key = identity::Identity::parse(text(entry, "privateKey"));
    return key ? key->unique_id : "";
}

Result<std::vector<StoredIdentity>> read_candidates()
{
    const json entries = TRY(read_identity_entries());
    std::vector<StoredIdentity> candidates;
    for (const json& entry : entries) {
        std::optional<StoredIdentity> record = identities::read_record(entry);
        if (!record)
            continue;
        record->id = random_uuid();
        record->name = identities::non_empty(record->name, identities::imported_name);
        record->private_key = trimmed(record->private_key);
        record->unique_id = unique_id_of(entry);
        // An imported identity must not arrive marked as the default.
        record->is_default.reset();
        record->extra.erase("hasPrivateKey");
        if (!record->private_key.empty() && record->unique_id != "")
            candidates.push_back(std::move(*record));
    }
    return candidates;
}

// The earlier client's identity ids, each with its unique id.
IdMap read_unique_ids()
{
    IdMap unique_ids;
    // Without a readable identity file the map stays empty, and bookmarks come over without their
    // identity.
    for (const json& entry : read_identity_entries().value_or(json::array()))
        if (const auto id = opt_text(entry, "id"))
            if (std::string unique_id = trimmed(unique_id_of(entry)); !unique_id.empty())
                unique_ids[*id] = unique_id;
    return unique_ids;
}

// The earlier client's identity ids, each with the id that the same identity has here.
IdMap our_ids(const IdMap& unique_ids, const identities::Doc& doc)
{
    IdMap ids;
    // If two records share a unique id, the later one wins.
    for (const auto& [earlier_id, unique_id] : unique_ids)
        for (const StoredIdentity& record : doc.records)
            if (trim(record.unique_id.value_or("")) == unique_id)
                ids[earlier_id] = record.id;
    return ids;
}

// Tells how many of the entries were usable and new.
std::size_t add_bookmarks(bookmarks::List& list, const json& entries, const IdMap& identity_ids)
{
    using namespace bookmarks;
    auto seat_of = [](const json& bookmark) { return std::pair(host_of(bookmark), text(bookmark, "nickname")); };
    std::set<std::pair<std::string, std::string>> seats;
    std::optional<Upserts> upserts;
    // Upserts remembers positions in the list, and erasing moves them, so it is rebuilt together
    // with the seats. This happens once at the start and after an erase, not for each entry.
    auto take_stock = [&] {
        seats.clear();
        std::ranges::transform(list, std::inserter(seats, seats.end()), seat_of);
        upserts.emplace(list);
    };
    take_stock();

    std::size_t added = 0;
    for (const json& entry : entries) {
        std::optional<json> bookmark = normalize(entry, id_for(entry));
        // An entry is passed over if it is unusable, its id is here already, or a bookmark has the
        // same host and nickname. Entries accepted earlier in this loop count too, so a pair of
        // duplicates comes in once.
        if (!bookmark || upserts->has(text(*bookmark, "id")) || seats.contains(seat_of(*bookmark)))
            continue;
        // The earlier client's id means nothing here, so it goes, and returns only in translated
        // form.
        bookmark->erase("identityId");
        if (const auto earlier_id = opt_text(entry, "identityId"); earlier_id && identity_ids.contains(*earlier_id))
            (*bookmark)["identityId"] = identity_ids.at(*earlier_id);
        // The built-in bookmark makes way for an imported one at that host if it still has its
        // original values.
        if (is_at_default_host(*bookmark) && std::erase_if(list, is_untouched_default) > 0)
            take_stock();
        seats.insert(seat_of(*bookmark));
        upserts->put(std::move(*bookmark), entry);
        ++added;
    }
    return added;
}

Reply merge_bookmarks(const IdMap& identity_ids, bookmarks::Doc& doc)
{
    const json entries = TRY(read_list(bookmark_file));
    if (!entries.is_array())
        return fail(bookmark_file.invalid);
    const std::size_t imported = add_bookmarks(doc.list, entries, identity_ids);
    if (imported > 0) {
        // Done after adding, since the earlier client's built-in bookmark may be among the new
        // ones.
        bookmarks::migrate_legacy_default(doc.list);
        doc.changed = true;
    }
    return already_written(
        to_text({{"bookmarks", doc.list}, {"imported", imported}, {"skipped", entries.size() - imported}}));
}

Task<Reply> import_identities(Ctx ctx)
{
    const auto candidates = CO_TRY(co_await on(ctx.app->pool, read_candidates));
    identities::Doc doc = CO_TRY(identities::load(*ctx.app));
    json imported = json::array();
    // Records added in this loop count too, so an identity listed twice is imported once and
    // skipped once.
    for (const StoredIdentity& candidate : candidates)
        if (std::ranges::count(doc.records, candidate.unique_id, &StoredIdentity::unique_id) == 0)
            imported.push_back(page_view(doc.records.emplace_back(candidate)));
    if (doc.changed || !imported.empty())
        CO_TRY(co_await save(*ctx.app, doc));
    co_return json{{"imported", imported}, {"skipped", candidates.size() - imported.size()}};
}

Task<Reply> import_bookmarks(Ctx ctx)
{
    const IdMap unique_ids = co_await on(ctx.app->pool, read_unique_ids);
    const identities::Doc ours = CO_TRY(identities::load_and_repair(*ctx.app));
    // The map is made now, on the core, and bound as a value, as the merge itself runs on the
    // pool.
    co_return co_await bookmarks::update(ctx.app, std::bind_front(merge_bookmarks, our_ids(unique_ids, ours)),
                                         bookmarks::Effort::Large);
}

Task<Reply> read_contacts(Ctx ctx)
{
    return on(ctx.app->pool, []() -> Reply {
        const auto values = TRY(legacy_storage::read_values(client_folder() / "Local Storage" / "leveldb",
                                                            {"orvane.contacts.v1", "orvane.contacts.defaults.v1"}));
        // A value that is absent or isn't JSON becomes null; the index follows the order of the
        // names above.
        auto parsed = [&](int index) { return parse_json(values[index].value_or("")).value_or(json()); };
        return json{{"contacts", parsed(0)}, {"defaults", parsed(1)}};
    });
}

} // namespace

const Commands commands = {
    {"identity:import-legacy", import_identities},
    {"bookmarks:import-legacy", import_bookmarks},
    {"contacts:read-legacy", read_contacts},
};

} // namespace orvane_yorn::features::profiles::legacy
