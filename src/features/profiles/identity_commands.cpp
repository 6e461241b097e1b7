/*
 * Answers the page's identity commands. Changes go through update as a function on the Doc, and a
 * failure returned from it discards what the function had already altered. New identities, whether
 * created, pasted or read from a file, end in add, the last two after being parsed on the pool.
 * Answers are views made by page_view, or by single_view for one record.
 */
#include "features/profiles/identities.hpp"

#include "base/text.hpp"
#include "features/chosen_paths.hpp"
#include "features/profiles/ts3.hpp"
#include "features/profiles/user_files.hpp"

namespace orvane_yorn::features::profiles::identities {
namespace {

json single_view(const StoredIdentity& record)
{
    json view = page_view(record);
    view["hasPrivateKey"] = true;
    return view;
}

Task<Reply> add(App* app, StoredIdentity record)
{
    return update(app, [record](Doc& doc) -> Reply { return single_view(doc.records.emplace_back(record)); });
}

// Takes a function instead of the text so that decoding a file also happens on the pool.
Task<Reply> add_parsed(App* app, std::function<std::string()> input, std::string name)
{
    identity::Identity parsed = CO_TRY(co_await on(app->pool, [input] { return ts3::parse_input(input()); }));
    co_return co_await add(app, record_of(parsed, name));
}

// A disk that refuses the repairs is ignored here, while get_active waits for the save and fails
// with it.
Reply list(const Ctx& ctx)
{
    return list_of(TRY(load_and_repair(*ctx.app)).records, page_view);
}

Task<Reply> get_active(Ctx ctx)
{
    Doc doc = CO_TRY(load(*ctx.app));
    if (doc.changed)
        CO_TRY(co_await save(*ctx.app, doc));
    co_return single_view(*doc.find(doc.active_id));
}

Task<Reply> set_active(Ctx ctx, json payload)
{
    return update(ctx.app, [id = id_text(payload, "id")](Doc& doc) -> Reply {
        if (!doc.find(id))
            return not_found();
        doc.active_id = id;
        // Keeps the flags in step with active_id, because load goes by them when the file states
        // no active id.
        for (StoredIdentity& record : doc.records)
            record.is_default = record.id == id;
        return single_view(*doc.find(id));
    });
}

Task<Reply> create(Ctx ctx, json payload)
{
    return add(ctx.app, fresh_identity(non_empty(id_text(payload, "name"), "Neue Identität")));
}

Task<Reply> import_text(Ctx ctx, json payload)
{
    return add_parsed(
        ctx.app, [pasted = text(payload, "privateKey")] { return pasted; },
        non_empty(text(payload, "name"), imported_name));
}

Task<Reply> import_file(Ctx ctx, json payload)
{
    std::optional<fs::path> path = co_await chosen_path(ctx, id_text(payload, "path"));
    if (!path)
        co_return nullptr;
    constexpr std::size_t most = 1 << 20; // such a file has some hundred bytes
    std::string given = CO_TRY(co_await read_user_file(ctx.app, *path, most));
    const std::string file_name = path->filename();
    // A name that isn't valid UTF-8 couldn't go into JSON, so a general word replaces it.
    co_return co_await add_parsed(
        ctx.app, [bytes = std::move(given)] { return ts3::decode_file(bytes); },
        "Import " + (valid_utf8(file_name) == file_name ? file_name : "Identität"));
}

Task<Reply> export_file(Ctx ctx, json payload)
{
    const std::string id = text(payload, "id");
    // Serves only to propose a file name; an unknown id fails at the second lookup, after the
    // dialog. Slashes are replaced because they would be taken for folders.
    Result<StoredIdentity> record = find_record(*ctx.app, id);
    const std::string proposed = replace_all(record ? record->name : "", "/", "_") + ".ini";
    std::optional<fs::path> path = co_await chosen_path(
        ctx, text(payload, "path"), {.kind = desktop::FileDialog::Kind::Save, .default_path = proposed});
    if (!path)
        co_return nullptr;
    record = find_record(*ctx.app, id); // its offset may have improved while the dialog was open
    CO_TRY(record);
    if (!record->key_offset)
        co_return fail("error.identityNotExportable");
    CO_TRY(co_await write_user_file(ctx.app, *path,
                                    ts3::export_ini(record->name, record->private_key, *record->key_offset)));
    co_return ok();
}

Task<Reply> rename(Ctx ctx, json payload)
{
    return update(ctx.app, [payload](Doc& doc) -> Reply {
        StoredIdentity* record = doc.find(text(payload, "id"));
        if (!record)
            return not_found();
        // An empty name leaves the present one.
        record->name = non_empty(text(payload, "name"), record->name);
        return single_view(*record);
    });
}

Task<Reply> remove(Ctx ctx, json payload)
{
    return update(ctx.app, [id = id_text(payload, "id")](Doc& doc) -> Reply {
        // Counted before erasing: with one record, even an unknown id is refused. The second test
        // covers records that share the id, which are erased together.
        const bool had_one = doc.records.size() == 1;
        std::erase_if(doc.records, [&](const StoredIdentity& record) { return record.id == id; });
        if (had_one || doc.records.empty())
            return fail("error.identityLast");
        if (doc.active_id == id) {
            // The active id must name a record, so the first of the rest takes over.
            doc.active_id = doc.records.front().id;
            doc.records.front().is_default = true;
        }
        return list_of(doc.records, page_view);
    });
}

} // namespace

const Commands commands = {
    {"identity:list", list},     {"identity:get-active", get_active},   {"identity:set-active", set_active},
    {"identity:create", create}, {"identity:import", import_text},      {"identity:delete", remove},
    {"identity:rename", rename}, {"identity:import-file", import_file}, {"identity:export-file", export_file},
};

} // namespace orvane_yorn::features::profiles::identities
