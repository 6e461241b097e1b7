/*
 * Runs the bookmark commands as one cycle of load, change and save. update enters the gate, reads
 * the stored text, lets apply turn it into a Doc and run the command's Change on it, and writes
 * the result if the Doc was marked as changed. Long lists and imports go through apply on the
 * pool, short ones on the core. The Shelf carries over from one operation to the next: the gate,
 * whether the built-in bookmark was checked, and the labels that bookmark_label uses for a large
 * file.
 */
#include "features/profiles/bookmarks.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "features/chosen_paths.hpp"
#include "features/profiles/profiles.hpp"
#include "features/profiles/user_files.hpp"

namespace orvane_yorn::features::profiles::bookmarks {
namespace {

const std::string document = "bookmarks.json";
// Some hundred bookmarks. More are left to the pool.
constexpr std::size_t most_bytes_on_core = 64 << 10;

using LabelsByHost = std::map<std::string, std::string>;

struct Shelf {
    Gate gate;
    // Set once a change has succeeded, so a built-in bookmark that the user deletes stays away
    // until the next run.
    bool default_checked = false;
    LabelsByHost labels; // as of the last operation
};

// All that is left for the core to do after a change.
struct Outcome {
    Reply answer;
    std::optional<std::string> replacement;
    store::CopyAside copy = store::CopyAside::WhenDamaged;
    bool from_settings = false;
    LabelsByHost labels;
};

Doc from_document(std::string_view stored)
{
    const json entries = parse_json(stored).value_or(json());
    // Text that isn't a JSON array yields an empty list; lost_entries has the old file copied
    // aside when it is replaced.
    if (!entries.is_array())
        return {.changed = true, .lost_entries = true};
    Doc doc;
    for (const json& entry : entries)
        if (auto id = opt_text(entry, "id"))
            if (auto bookmark = normalize(entry, *id))
                doc.list.push_back(std::move(*bookmark));
    doc.changed = doc.list.size() < entries.size();
    // Also true when the count is the same but an entry has members that normalize dropped. That
    // alone doesn't set changed, so the copy waits for the next write.
    doc.lost_entries = !std::ranges::equal(entries, doc.list, std::not_fn(store::loses_members));
    return doc;
}

Doc from_settings(const json& settings)
{
    const json& entries = member(settings, "bookmarks");
    if (!entries.is_array())
        return {.changed = true};
    Doc doc{.changed = true, .from_settings = true};
    for (const json& entry : entries) {
        const std::string id = text(entry, "id");
        // Here an entry without an id gets a new one, whereas from_document drops it.
        if (auto bookmark = normalize(entry, trim(id).empty() ? random_uuid() : id))
            doc.list.push_back(std::move(*bookmark));
    }
    doc.lost_entries = doc.list.size() < entries.size();
    return doc;
}

LabelsByHost labels_by_host(const List& list)
{
    LabelsByHost labels;
    // emplace keeps the first label of a host, so the list's order decides between two bookmarks
    // of one server.
    for (const json& bookmark : list)
        if (std::string label = text(bookmark, "label"); !label.empty())
            labels.emplace(host_of(bookmark), std::move(label));
    return labels;
}

Outcome apply(Doc doc, const Change& change, bool checks_default)
{
    doc.changed |= checks_default && ensure_default(doc.list);
    // The members are initialised in this order, so the labels are taken after the change has run.
    // The list is moved away further down, which is why they can't be collected later.
    Outcome outcome{.answer = change(doc), .from_settings = doc.from_settings, .labels = labels_by_host(doc.list)};
    if (doc.lost_entries)
        outcome.copy = store::CopyAside::Always;
    if (outcome.answer && doc.changed)
        outcome.replacement = to_pretty_text(std::move(doc.list));
    if (outcome.replacement && outcome.replacement->size() > store::largest_file) // it could never be read again
        outcome.answer = store::not_written(EFBIG);
    return outcome;
}

// As text: a long list of values would have to be written, and freed, on the core.
Reply answer_with_list(Doc& doc)
{
    return already_written(to_text(doc.list));
}

Reply merge_export(Doc& doc, std::string_view exported)
{
    std::optional<json> entries = parse_json(exported);
    if (!entries)
        return fail("error.bookmarksFormatDetail", {{"detail", why_not_json(exported)}});
    if (!entries->is_array())
        return fail("error.bookmarksFormat");
    Upserts upserts(doc.list);
    bool any = false;
    for (json& entry : *entries) {
        if (entry.is_object() && text(entry, "label").empty())
            entry["label"] = unnamed;
        // With the key gone from the entry, put treats it as left out, and a known bookmark on the
        // same host keeps its own setting.
        if (entry.is_object()) // whoever made the file doesn't decide where this user is at the next start
            entry.erase("connectOnStartup");
        if (std::optional<json> bookmark = normalize(entry, id_for(entry))) {
            upserts.put_imported(std::move(*bookmark), entry);
            any = true;
        }
    }
    // Set even if no entry was usable: the failure answered then keeps apply from writing.
    doc.changed = true;
    return any ? answer_with_list(doc) : fail("error.bookmarksNone");
}

Task<Reply> save_one(Ctx ctx, json payload)
{
    if (payload.is_object())
        payload.erase("lastUsed");
    std::optional<json> bookmark = normalize(payload, id_for(payload));
    if (!bookmark)
        co_return fail("error.bookmarkIncomplete");
    co_return co_await update(ctx.app, [bookmark, payload](Doc& doc) {
        Upserts(doc.list).put(*bookmark, payload);
        doc.changed = true;
        return answer_with_list(doc);
    });
}

Task<Reply> remove(Ctx ctx, json payload)
{
    return update(ctx.app, [id = id_text(payload, "id")](Doc& doc) {
        std::erase_if(doc.list, [&](const json& entry) { return text(entry, "id") == id; });
        doc.changed = true;
        return answer_with_list(doc);
    });
}

Task<Reply> export_file(Ctx ctx, json payload)
{
    std::optional<fs::path> path =
        co_await chosen_path(ctx, id_text(payload, "path"),
                             {.kind = desktop::FileDialog::Kind::Save, .default_path = "orvane-bookmarks.json"});
    if (!path)
        co_return nullptr;
    // Leaves changed alone, so exporting writes bookmarks.json only if loading altered something.
    // The text is made in here so that a long list is done on the pool.
    Reply all = co_await update(ctx.app, [](Doc& doc) -> Reply {
        return json{{"count", doc.list.size()}, {"text", to_pretty_text(doc.list)}};
    });
    if (!all)
        co_return all;
    CO_TRY(co_await write_user_file(ctx.app, *path, text(*all, "text")));
    co_return json{{"count", all->at("count")}};
}

Task<Reply> import_file(Ctx ctx, json payload)
{
    std::optional<fs::path> path = co_await chosen_path(ctx, id_text(payload, "path"));
    if (!path)
        co_return nullptr;
    std::string exported = CO_TRY(co_await read_user_file(ctx.app, *path));
    auto merge = [bytes = std::move(exported)](Doc& doc) { return merge_export(doc, bytes); };
    // The stored list may be short while the import is huge, so the size of the stored text can't
    // decide.
    co_return co_await update(ctx.app, std::move(merge), Effort::Large);
}

} // namespace

Task<Reply> update(App* app, Change change, Effort effort)
{
    Shelf& shelf = app->part<Shelf>();
    // Held from the read until the new text is handed to the store; otherwise two operations could
    // start from the same list and the later would undo the earlier.
    std::optional<Gate::Pass> pass = co_await shelf.gate.enter();
    auto stored = app->store.read_text(document);
    if (!stored)
        co_return not_read(stored.error());
    const bool is_large = effort == Effort::Large || (*stored && (*stored)->size() > most_bytes_on_core);
    json settings = *stored ? json() : app->store.read(store::settings_document);
    auto work = [stored = std::move(*stored), settings = std::move(settings), change = std::move(change),
                 checks_default = !shelf.default_checked] {
        return apply(stored ? from_document(*stored) : from_settings(settings), change, checks_default);
    };
    Outcome outcome = is_large ? co_await on(app->pool, std::move(work)) : work();
    if (!outcome.answer)
        co_return std::move(outcome.answer);
    // Not reached after a failed change, which wrote nothing, so the next operation checks again.
    shelf.default_checked = true;
    app->pool.post([old = std::exchange(shelf.labels, std::move(outcome.labels))] {}); // freed there
    if (!outcome.replacement)
        co_return std::move(outcome.answer);

    Later<Result<>> writing = app->store.write_text(document, std::move(*outcome.replacement), outcome.copy);
    // Opened only after write_text has been called, so the next operation needn't wait for the
    // disk. The answer below still does.
    pass.reset();
    CO_TRY(co_await writing);
    // Only now that they are safe in their own file. Should this fail, they are merely there twice.
    if (outcome.from_settings)
        std::ignore = co_await app->store.update(
            store::settings_document, [](json& all) { all.erase("bookmarks"); }, outcome.copy);
    co_return std::move(outcome.answer);
}

const Commands commands = {
    {"bookmarks:list", [](const Ctx& ctx) { return update(ctx.app, answer_with_list); }},
    {"bookmarks:save", save_one},
    {"bookmarks:delete", remove},
    {"bookmarks:export-file", export_file},
    {"bookmarks:import-file", import_file},
};

} // namespace orvane_yorn::features::profiles::bookmarks

namespace orvane_yorn::features::profiles {

std::optional<std::string> bookmark_label(App& app, std::string_view address)
{
    using namespace bookmarks;
    auto find_in = [host = lower(trim(address))](const LabelsByHost& labels) {
        return labels.contains(host) ? std::optional(labels.at(host)) : std::nullopt;
    };
    const std::string stored = app.store.read_text(document).value_or(std::nullopt).value_or("");
    // Parsing a large file here would hold up the core, so the labels of the last operation serve
    // instead; before the first one there are none.
    if (stored.size() > most_bytes_on_core)
        return find_in(app.part<Shelf>().labels);
    const json entries = parse_json(stored).value_or(json());
    return find_in(labels_by_host(List(entries.begin(), entries.end())));
}

} // namespace orvane_yorn::features::profiles
