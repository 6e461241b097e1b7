#include "features/profiles/bookmarks.hpp"

#include "base/number.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/profiles/profiles.hpp"
#include "features/profiles/user_files.hpp"

namespace orvane_yorn::features::profiles::bookmarks {
namespace {

const std::string document = "bookmarks.json";
constexpr std::string_view default_label = "Official Orvane ]I[ Public Server -1-";
constexpr std::string_view former_default_label = "Official Dralvenko ]I[ Public Server -1-";
constexpr std::string_view placeholder_nickname = "Another Orvane user";
constexpr std::string_view former_placeholder_nickname = "Another Dralvenko user";
constexpr std::string_view unnamed = "Favorit";

constexpr std::pair<const char*, bool (json::*)() const noexcept> optional_keys[] = {
    {"password", &json::is_string},   {"channelPassword", &json::is_string},   {"defaultChannel", &json::is_string},
    {"identityId", &json::is_string}, {"connectOnStartup", &json::is_boolean}, {"useForumIdentity", &json::is_boolean},
    {"lastUsed", &json::is_number},
};

struct DefaultCheck {
    bool done = false;
};

// "Server (2)" gives "Server".
std::string_view strip_counter(std::string_view label)
{
    const std::size_t open = label.rfind('(');
    if (!label.ends_with(')') || open == label.npos)
        return label;
    const std::string_view digits = label.substr(open + 1, label.size() - open - 2);
    const std::string_view stem = trim(label.substr(0, open));
    const bool is_counter = !digits.empty() && std::ranges::all_of(digits, [](char c) { return g_ascii_isdigit(c); });
    return is_counter && stem.size() < open ? stem : label;
}

// Makes labels unique, in any case of letters. An import may bring thousands with the same one.
class Labels {
public:
    explicit Labels(const List& list)
    {
        for (const json& bookmark : list)
            taken.insert(key_of(text(bookmark, "label")));
    }

    std::string claim(std::string_view wanted)
    {
        std::string label(trim(wanted).empty() ? unnamed : trim(wanted));
        if (taken.contains(key_of(label))) {
            const std::string stem(strip_counter(label));
            for (std::size_t& count = taken_up_to[key_of(stem)]; taken.contains(key_of(label));)
                label = fmt::format("{} ({})", stem, ++count);
        }
        taken.insert(key_of(label));
        return label;
    }

    // The same for a bookmark of the list, whose present label becomes free.
    std::string exchange(const json& bookmark, std::string_view wanted)
    {
        const std::string present = key_of(text(bookmark, "label")), stem(strip_counter(present));
        taken.extract(present);
        if (auto counted = taken_up_to.find(stem); counted != taken_up_to.end() && stem != present) {
            const std::string digits = present.substr(present.rfind('(') + 1);
            if (const auto freed = parse_integer<std::size_t>(digits.substr(0, digits.size() - 1)); freed > 0u)
                counted->second = std::min(counted->second, *freed - 1);
        }
        return claim(wanted);
    }

private:
    static std::string key_of(std::string_view label) { return lower(trim(label)); }

    std::multiset<std::string> taken;
    std::map<std::string, std::size_t> taken_up_to; // by stem: no counter up to this one is free
};

// Any number of `upsert`s on one list, without going through the list for each.
class Upserts {
public:
    explicit Upserts(List& list)
        : list(list)
    {
        for (std::size_t place = 0; place < list.size(); ++place)
            places.emplace(text(list[place], "id"), place);
    }

    void put(json bookmark, const json& source)
    {
        const std::string wanted = text(bookmark, "label");
        const auto [place, is_new] = places.emplace(text(bookmark, "id"), list.size());
        if (is_new) {
            bookmark["label"] = labels.claim(wanted);
            return list.push_back(std::move(bookmark));
        }
        json& stored = list[place->second];
        bookmark["label"] = labels.exchange(stored, wanted);
        for (const auto& [key, type] : optional_keys)
            if (source.contains(key))
                stored.erase(key);
        stored.update(bookmark);
    }

private:
    List& list;
    Labels labels{list};
    std::map<std::string, std::size_t> places; // by id
};

bool ensure_default(List& list)
{
    const bool migrated = migrate_legacy_default(list);
    if (std::ranges::any_of(list, is_at_default_host))
        return migrated;
    list.insert(list.begin(),
                json{{"id", random_uuid()},
                     {"label", default_label},
                     {"address", default_host},
                     {"nickname", placeholder_nickname}});
    return true;
}

Doc from_document(std::string_view stored)
{
    const json entries = parse_json(stored).value_or(json());
    if (!entries.is_array())
        return {.changed = true, .lost_entries = true};
    Doc doc;
    for (const json& entry : entries)
        if (auto id = opt_text(entry, "id"))
            if (auto bookmark = normalize(entry, *id))
                doc.list.push_back(std::move(*bookmark));
    doc.changed = doc.list.size() < entries.size();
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
        if (auto bookmark = normalize(entry, trim(id).empty() ? random_uuid() : id))
            doc.list.push_back(std::move(*bookmark));
    }
    doc.lost_entries = doc.list.size() < entries.size();
    return doc;
}

Result<json> entries_of_export(std::string_view exported)
{
    if (std::optional<json> entries = parse_json(exported)) {
        if (!entries->is_array())
            return fail("Ungültiges Favoriten-Format");
        return std::move(*entries);
    }
    return fail("Ungültiges Favoriten-Format: " + why_not_json(exported));
}

} // namespace

Result<Doc> load(App& app)
{
    auto stored = app.store.read_text(document);
    if (!stored)
        return not_read(stored.error().text);
    Doc doc = *stored ? from_document(**stored) : from_settings(app.store.read(store::settings_document));
    if (!std::exchange(app.part<DefaultCheck>().done, true))
        doc.changed |= ensure_default(doc.list);
    return doc;
}

Task<Reply> save(App* app, Doc doc)
{
    using enum store::CopyAside;
    const store::CopyAside copy = doc.lost_entries ? Always : WhenDamaged;
    json list = std::move(doc.list);
    if (Result<> written = co_await app->store.write(document, list, copy); !written)
        co_return fail(written.error());
    // Only now that they are safe in their own file. Should this fail, they are merely there twice.
    if (doc.from_settings)
        std::ignore = co_await app->store.update(
            store::settings_document, [](json& settings) { settings.erase("bookmarks"); }, copy);
    co_return list;
}

std::optional<json> normalize(const json& value, std::string id)
{
    const bool has_nickname = !member(value, "nickname").is_null();
    json bookmark = {{"label", text(value, "label")},
                     {"address", text(value, "address")},
                     {"nickname", has_nickname ? text(value, "nickname") : default_nickname}};
    if (std::ranges::any_of(bookmark, [](const json& required) { return required == ""; }))
        return {};
    bookmark["id"] = std::move(id);
    for (const auto& [key, has_its_type] : optional_keys) {
        const json& given = member(value, key);
        if ((given.*has_its_type)())
            bookmark[key] = given;
        else if (!given.is_null())
            return {};
    }
    return std::optional<json>(std::in_place, std::move(bookmark));
}

std::string id_for(const json& value)
{
    const std::string id = trimmed(text(value, "id"));
    return id.empty() ? random_uuid() : id;
}

void upsert(List& list, json bookmark, const json& source)
{
    Upserts(list).put(std::move(bookmark), source);
}

std::string host_of(const json& bookmark)
{
    return lower(trim(text(bookmark, "address")));
}

bool is_at_default_host(const json& bookmark)
{
    return host_of(bookmark) == default_host || host_of(bookmark) == former_default_host;
}

bool is_untouched_default(const json& bookmark)
{
    return text(bookmark, "label") == default_label && host_of(bookmark) == default_host
        && text(bookmark, "nickname") == placeholder_nickname && text(bookmark, "identityId").empty()
        && text(bookmark, "password").empty() && text(bookmark, "defaultChannel").empty()
        && !boolean(bookmark, "connectOnStartup") && !boolean(bookmark, "useForumIdentity");
}

bool migrate_legacy_default(List& list)
{
    bool changed = false;
    for (json& bookmark : list) {
        if (text(bookmark, "label") != former_default_label || host_of(bookmark) != former_default_host)
            continue;
        bookmark["label"] = Labels(list).exchange(bookmark, default_label);
        bookmark["address"] = default_host;
        if (text(bookmark, "nickname") == former_placeholder_nickname)
            bookmark["nickname"] = placeholder_nickname;
        changed = true;
    }
    return changed;
}

Task<Reply> list(Ctx ctx, json)
{
    Result<Doc> doc = load(*ctx.app);
    if (!doc)
        co_return fail(doc.error());
    if (doc->changed)
        co_return co_await save(ctx.app, std::move(*doc));
    co_return json(doc->list);
}

Task<Reply> save_one(Ctx ctx, json payload)
{
    if (payload.is_object())
        payload.erase("lastUsed");
    std::optional<json> bookmark = normalize(payload, id_for(payload));
    if (!bookmark)
        co_return fail("Ungültiger Favorit: Name und Adresse sind erforderlich");
    Result<Doc> doc = load(*ctx.app);
    if (!doc)
        co_return fail(doc.error());
    upsert(doc->list, std::move(*bookmark), payload);
    co_return co_await save(ctx.app, std::move(*doc));
}

Task<Reply> remove(Ctx ctx, json payload)
{
    Result<Doc> doc = load(*ctx.app);
    if (!doc)
        co_return fail(doc.error());
    std::erase_if(doc->list, [id = id_text(payload, "id")](const json& entry) { return text(entry, "id") == id; });
    co_return co_await save(ctx.app, std::move(*doc));
}

Task<Reply> export_file(Ctx ctx, json payload)
{
    std::optional<fs::path> path = co_await chosen_path(ctx, id_text(payload, "path"), "orvane-bookmarks.json");
    if (!path)
        co_return nullptr;
    Reply all = co_await list(ctx, {});
    if (!all)
        co_return all;
    if (Result<> written = co_await write_user_file(ctx.app, *path, to_pretty_text(*all)); !written)
        co_return fail(written.error());
    co_return json{{"count", all->size()}};
}

Task<Reply> import_file(Ctx ctx, json payload)
{
    std::optional<fs::path> path = co_await chosen_path(ctx, id_text(payload, "path"));
    if (!path)
        co_return nullptr;
    Result<std::string> exported = co_await read_user_file(ctx.app, *path);
    if (!exported)
        co_return fail(exported.error());
    Result<json> entries =
        co_await on(ctx.app->pool, [bytes = std::move(*exported)] { return entries_of_export(bytes); });
    if (!entries)
        co_return entries;
    Result<Doc> doc = load(*ctx.app);
    if (!doc)
        co_return fail(doc.error());

    Upserts upserts(doc->list);
    bool any = false;
    for (json& entry : *entries) {
        if (entry.is_object() && text(entry, "label").empty())
            entry["label"] = unnamed;
        if (std::optional<json> bookmark = normalize(entry, id_for(entry))) {
            upserts.put(std::move(*bookmark), entry);
            any = true;
        }
    }
    if (any)
        co_return co_await save(ctx.app, std::move(*doc));
    co_return fail("Keine gültigen Favoriten gefunden");
}

} // namespace orvane_yorn::features::profiles::bookmarks

namespace orvane_yorn::features::profiles {

std::optional<std::string> bookmark_label(const App& app, std::string_view address)
{
    for (const json& bookmark : app.store.read(bookmarks::document))
        if (bookmarks::host_of(bookmark) == lower(trim(address)) && !text(bookmark, "label").empty())
            return text(bookmark, "label");
    return {};
}

} // namespace orvane_yorn::features::profiles
