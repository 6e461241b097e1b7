/*
 * Loads, repairs and saves the user's identities and picks the one for a connection. load reads
 * the stored JSON into a Doc, completes its records and settles which is active, so a Doc it
 * returns has at least one record and an active id that is among them. update and choose_identity
 * work on such a Doc and hand it to save without waiting in between, so nothing else on the core
 * can change the list meanwhile. If there is no record at all, a substitute kept in the app stands
 * in.
 */
#include "features/profiles/identities.hpp"

#include "features/profiles/profiles.hpp"
#include "features/profiles/user_files.hpp"

namespace orvane_yorn::features::profiles::identities {
namespace {

const std::string document = "identities.json";
constexpr std::string_view first_identity_name = "Orvane Yorn";

// The identity made for want of any other. While the disk refuses it, the user stays the same person to every server.
struct Substitute {
    std::optional<StoredIdentity> record;
};

StoredIdentity default_identity(std::string_view name)
{
    StoredIdentity record = fresh_identity(std::string(name));
    record.is_default = true;
    return record;
}

void read_records(Doc& doc, const json& entries)
{
    for (const json& entry : entries) {
        const std::optional<StoredIdentity> read = read_record(entry);
        // Early versions all shipped the same test identity.
        const bool is_test_identity = read && read->id == "default-test" && !read->key_offset;
        // A replaced test identity counts as lost as well, so the file that held it is copied
        // aside at the next save.
        doc.lost_records |= !read || is_test_identity;
        if (!read)
            continue;
        StoredIdentity& record = doc.records.emplace_back(is_test_identity ? default_identity(default_name) : *read);
        complete(record);
        // They differ both when complete filled something in and when the test identity was
        // replaced.
        doc.changed |= record != *read;
    }
}

void settle_active(Doc& doc, const json& stored)
{
    // activeId wins where both keys are present; with neither, the record marked as default is
    // taken. The comparison at the end also reports a change when no id was stored.
    const auto stored_id = opt_text(stored, stored.contains("activeId") ? "activeId" : "activeIdentityId");
    auto is_meant = [&](const StoredIdentity& record) {
        return stored_id ? record.id == *stored_id : record.is_default == true;
    };
    const auto meant = std::ranges::find_if(doc.records, is_meant);
    doc.active_id = (meant == doc.records.end() ? doc.records.front() : *meant).id;
    doc.changed |= doc.active_id != stored_id;
}

// Needs an object, which is given because load calls it only after finding records.
bool has_unknown_keys(json stored)
{
    for (const char* key : {"identities", "activeId", "activeIdentityId"})
        stored.erase(key);
    return !stored.empty();
}

} // namespace

// The pointer goes into records, so adding or removing one can make it invalid.
StoredIdentity* Doc::find(std::string_view id)
{
    auto found = std::ranges::find(records, id, &StoredIdentity::id);
    return found == records.end() ? nullptr : &*found;
}

Result<Doc> load(App& app, std::string_view first_name)
{
    const auto file = app.store.read_text(document);
    if (!file)
        return not_read(file.error());
    const json stored = parse_json(file->value_or("")).value_or(json());
    Doc doc;
    if (const json& entries = member(stored, "identities"); entries.is_array())
        read_records(doc, entries);

    std::optional<StoredIdentity>& substitute = app.part<Substitute>().record;
    if (doc.records.empty()) {
        // Made once and given again on each load that finds no records, so a failed save doesn't
        // lead to a new key every time.
        if (!substitute)
            substitute = default_identity(first_name);
        // Whatever the file held, it yielded no record, so its mere presence counts as a loss.
        return Doc{{*substitute}, substitute->id, true, file->has_value()};
    }
    if (substitute && !doc.find(substitute->id))
        substitute.reset();
    doc.lost_records |= has_unknown_keys(stored);
    settle_active(doc, stored);
    return doc;
}

Later<Result<>> save(App& app, const Doc& doc)
{
    return app.store.write(document, {{"activeId", doc.active_id}, {"identities", list_of(doc.records, to_value)}},
                           doc.lost_records ? store::CopyAside::Always : store::CopyAside::WhenDamaged);
}

Result<Doc> load_and_repair(App& app, std::string_view first_name)
{
    Result<Doc> doc = load(app, first_name);
    if (doc && doc->changed)
        save(app, *doc);
    return doc;
}

Result<StoredIdentity> find_record(App& app, std::string_view id)
{
    Doc doc = TRY(load_and_repair(app));
    if (const StoredIdentity* record = doc.find(id))
        return *record;
    return not_found();
}

Task<Reply> update(App* app, std::function<Reply(Doc&)> change)
{
    Doc doc = CO_TRY(load(*app));
    Reply answer = change(doc);
    if (!answer)
        co_return answer;
    CO_TRY(co_await save(*app, doc));
    co_return answer;
}

std::unexpected<Error> not_found()
{
    return fail("error.identityMissing");
}

void ensure_identity(App& app)
{
    if (Result<Doc> doc = load_and_repair(app, first_identity_name); !doc)
        log::warn("[profiles] {} is left alone: {}", document, i18n::plain(doc.error()));
}

} // namespace orvane_yorn::features::profiles::identities

namespace orvane_yorn::features::profiles {

Result<ChosenIdentity> choose_identity(App& app, std::string_view id)
{
    identities::Doc doc = TRY(identities::load(app, identities::first_identity_name));
    const identities::StoredIdentity* named = id.empty() ? nullptr : doc.find(id);
    // An empty or unknown id falls back to the active identity, which load guarantees to exist.
    const identities::StoredIdentity chosen = named ? *named : *doc.find(doc.active_id);
    // First: one that can't connect must not become the one that all later connections take.
    TRY(identity::Identity::parse(chosen.private_key));
    if (chosen.id != doc.active_id) {
        doc.active_id = chosen.id;
        doc.changed = true;
    }
    // Not awaited: the connection needn't wait for the disk.
    if (doc.changed)
        identities::save(app, doc);
    return ChosenIdentity{chosen.id, chosen.private_key, chosen.key_offset.value_or(0)};
}

} // namespace orvane_yorn::features::profiles
