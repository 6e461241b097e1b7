/*
 * Keeps a list of bookmarks consistent while entries are added, changed or imported. normalize
 * reduces outside JSON to a usable bookmark, then Upserts finds its place by id and asks Labels
 * for a label that no other bookmark has. Both index the list once, when they are built, so other
 * code must not insert, erase or reorder entries while one of them is in use. The functions at the
 * end recognise the built-in bookmark, rename its earlier form and add it where it is missing.
 */
#include "features/profiles/bookmark_list.hpp"

#include "base/number.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/profiles/profiles.hpp"

namespace orvane_yorn::features::profiles::bookmarks {
namespace {

constexpr std::string_view default_label = "Official Orvane ]I[ Public Server -1-";
constexpr std::string_view former_default_label = "Official Dralvenko ]I[ Public Server -1-";
constexpr std::string_view placeholder_nickname = "Another Orvane user";
constexpr std::string_view former_placeholder_nickname = "Another Dralvenko user";

// Each optional key with the test for its type. normalize copies just these keys, and Upserts
// clears just these, so a key added here takes part in both.
constexpr std::pair<const char*, bool (json::*)() const noexcept> optional_keys[] = {
    {"password", &json::is_string},   {"channelPassword", &json::is_string},   {"defaultChannel", &json::is_string},
    {"identityId", &json::is_string}, {"connectOnStartup", &json::is_boolean}, {"useForumIdentity", &json::is_boolean},
    {"lastUsed", &json::is_number},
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
    // The stem must be shorter than what precedes the bracket, so a space is needed there:
    // "Server(2)" has a stem of 6 and its bracket at 6, and stays whole.
    return is_counter && stem.size() < open ? stem : label;
}

std::string key_of(std::string_view label)
{
    return lower(trim(label));
}

} // namespace

Labels::Labels(const List& list)
{
    for (const json& bookmark : list)
        taken.insert(key_of(text(bookmark, "label")));
}

std::string Labels::claim(std::string_view wanted)
{
    std::string label = first_inked({wanted, unnamed});
    if (taken.contains(key_of(label))) {
        const std::string stem(strip_counter(label));
        // The count is a reference into the map and outlives the loop. With "Server" taken, the
        // first clash gives "Server (1)"; the next starts from 1 and gives "Server (2)" without
        // trying the earlier number again.
        for (std::size_t& count = taken_up_to[key_of(stem)]; taken.contains(key_of(label));)
            label = fmt::format("{} ({})", stem, ++count);
    }
    taken.insert(key_of(label));
    return label;
}

std::string Labels::exchange(const json& bookmark, std::string_view wanted)
{
    const std::string present = key_of(text(bookmark, "label")), stem(strip_counter(present));
    // Takes out a single entry; erasing by key would also free the label of a second bookmark that
    // still has it.
    taken.extract(present);
    if (auto counted = taken_up_to.find(stem); counted != taken_up_to.end() && stem != present) {
        const std::string digits = present.substr(present.rfind('(') + 1);
        // Lowers the count so that the freed number is tried again: at 5, giving up "server (3)"
        // sets it to 2. Zero is excluded because the subtraction would wrap.
        if (const auto freed = parse_integer<std::size_t>(digits.substr(0, digits.size() - 1)); freed > 0u)
            counted->second = std::min(counted->second, *freed - 1);
    }
    return claim(wanted);
}

Upserts::Upserts(List& list)
    : list(list)
{
    // emplace keeps the first place when an id occurs twice, so later changes go to the first of
    // them.
    for (std::size_t place = 0; place < list.size(); ++place)
        places.emplace(text(list[place], "id"), place);
}

void Upserts::put(json bookmark, const json& source)
{
    const std::string wanted = text(bookmark, "label");
    const auto [place, is_new] = places.emplace(text(bookmark, "id"), list.size());
    if (is_new) {
        bookmark["label"] = labels.claim(wanted);
        return list.push_back(std::move(bookmark));
    }
    json& stored = list[place->second];
    // Has to come before the update below, while the stored entry still has the label that is to
    // be freed.
    bookmark["label"] = labels.exchange(stored, wanted);
    for (const auto& [key, type] : optional_keys)
        if (source.contains(key))
            stored.erase(key);
    stored.update(bookmark);
}

void Upserts::put_imported(json bookmark, const json& source)
{
    const auto known = places.find(text(bookmark, "id"));
    if (known != places.end() && host_of(list[known->second]) != host_of(bookmark))
        for (const auto& [key, type] : optional_keys)
            list[known->second].erase(key);
    put(std::move(bookmark), source);
}

std::optional<json> normalize(const json& value, std::string id)
{
    const bool has_nickname = !member(value, "nickname").is_null();
    json bookmark = {{"label", text(value, "label")},
                     {"address", text(value, "address")},
                     {"nickname", has_nickname ? text(value, "nickname") : default_nickname}};
    // Checked while only label, address and nickname are in the object, so an empty password is
    // fine. A wrong type further down rejects the whole entry, while null counts as not given.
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
    Labels labels(list);
    for (json& bookmark : list) {
        if (text(bookmark, "label") != former_default_label || host_of(bookmark) != former_default_host)
            continue;
        bookmark["label"] = labels.exchange(bookmark, default_label);
        bookmark["address"] = default_host;
        if (text(bookmark, "nickname") == former_placeholder_nickname)
            bookmark["nickname"] = placeholder_nickname;
        changed = true;
    }
    return changed;
}

bool ensure_default(List& list)
{
    const bool migrated = migrate_legacy_default(list);
    // A bookmark at the former host counts too, so one that the user renamed there keeps the
    // built-in one from being added.
    if (std::ranges::any_of(list, is_at_default_host))
        return migrated;
    list.insert(list.begin(),
                json{{"id", random_uuid()},
                     {"label", default_label},
                     {"address", default_host},
                     {"nickname", placeholder_nickname}});
    return true;
}

} // namespace orvane_yorn::features::profiles::bookmarks
