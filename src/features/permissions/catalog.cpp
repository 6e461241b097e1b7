/*
 * Turns the rows of a server's permission list into a catalog to browse, and keeps the latest one
 * in the store. read_permission_list separates permissions from the rows that end a chapter, then
 * builds the chapters from those ends or, when there are none, from the prefixes of the names.
 * What comes back from the store is rebuilt member by member, and a single wrong entry makes the
 * whole catalog count as absent. Chapters hold copies of their permissions, so the catalog has
 * them both in its flat list and in its groups.
 */
#include "features/permissions/catalog.hpp"

#include "base/either.hpp"
#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace orvane_yorn::features::permissions {
namespace {

const std::string document = "permission-catalog.json";

// Far more than any server has.
constexpr std::size_t most_rows = 4000;

// Chapters with their parts, in the order of the server's list. The end of each comes as a row between the permissions,
// without a name.
const std::vector<std::pair<std::string, std::vector<std::string>>> usual_chapters = {
    {"Global", {"Information", "Virtual server management", "Administration", "Settings"}},
    {"Virtual Server", {"Information", "Administration", "Settings"}},
    {"Channel", {"Information", "Create", "Modify", "Delete", "Access"}},
    {"Group", {"Information", "Create", "Modify", "Delete"}},
    {"Client", {"Information", "Admin", "Basics", "Modify"}},
    {"File Transfer", {}},
};

// Both ways of building chapters use this form, and chapter_from reads it back. The children are
// there even when empty, since add_next pushes into them.
json chapter(std::string id, std::string name, json permissions)
{
    return {{"id", std::move(id)},
            {"name", std::move(name)},
            {"permissions", std::move(permissions)},
            {"children", json::array()}};
}

// Those above the end of the last chapter, up to the end of this one.
json within(const json& permissions, std::int64_t start, std::int64_t end)
{
    // The start is excluded and the end included: from 5 to 9 it takes the ids 6, 7, 8 and 9.
    json chosen = json::array();
    for (const json& permission : permissions)
        if (const auto id = permission["id"].get<std::int64_t>(); start < id && id <= end)
            chosen.push_back(permission);
    return chosen;
}

// Pairs the usual names with the ends in order, a chapter using up one end before its parts use
// theirs. With the ends 10, 25 and 40, "Global" gets the ids 1 to 10, its "Information" 11 to 25
// and its "Virtual server management" 26 to 40. An end that isn't above the previous one gives an
// empty chapter.
json chapters_by_ends(const json& permissions, const std::vector<std::int64_t>& ends)
{
    json chapters = json::array();
    std::int64_t start = 0;
    std::size_t place = 0;
    auto add_next = [&](json& siblings, const std::string& name) {
        if (place == ends.size())
            return;
        const std::int64_t end = ends[place];
        // The counter keeps ids apart where names repeat, as "Information" does. With a first end
        // of 10, the first id is "g-0-Global-0-10".
        siblings.push_back(
            chapter(fmt::format("g-{}-{}-{}-{}", place++, name, start, end), name, within(permissions, start, end)));
        // Shared by both levels, so a part begins where its chapter ended, and the next chapter
        // where the last part did.
        start = end;
    };
    for (const auto& [name, parts] : usual_chapters) {
        add_next(chapters, name);
        // back() needs a chapter, and there is one because the caller passes at least one end.
        // Once the ends have run out, it is an earlier chapter, but add_next then adds nothing.
        for (const std::string& part : parts)
            add_next(chapters.back()["children"], part);
    }
    // The usual names use up 26 ends. A 27th of 300 becomes a chapter "Group 300" without parts.
    while (place < ends.size())
        add_next(chapters, fmt::format("Group {}", ends[place]));
    return chapters;
}

// Chapters come in the order in which their prefixes first appear. A prefix that isn't in the
// table serves as the chapter's name itself.
json chapters_by_prefix(const json& permissions)
{
    static const std::map<std::string, std::string> kinds = {{"s", "String"}, {"i", "Integer"}, {"b", "Boolean"}};
    json chapters = json::array();
    for (const json& permission : permissions) {
        // "b_channel_join" has the prefix "b"; a name without an underscore is its own prefix.
        const std::string name = text(permission, "name"), prefix = name.substr(0, name.find('_'));
        const std::string id = "prefix-" + prefix;
        auto place = std::ranges::find(chapters, id, [](const json& made) { return text(made, "id"); });
        if (place == chapters.end()) {
            const auto kind = kinds.find(prefix);
            chapters.push_back(chapter(id, kind == kinds.end() ? prefix : kind->second, json::array()));
            // Found anew, since push_back may have moved the elements and left the old place
            // invalid.
            place = std::prev(chapters.end());
        }
        (*place)["permissions"].push_back(permission);
    }
    return chapters;
}

using Reader = std::optional<json> (*)(const json&);

// A missing list is empty; one wrong entry spoils it.
std::optional<json> list_from(const json& stored, Reader entry_from)
{
    json list = json::array();
    if (!stored.is_null() && !stored.is_array())
        return {};
    // Going through null yields nothing, so a missing list ends up empty.
    for (const json& entry : stored) {
        std::optional<json> read = entry_from(entry);
        if (!read)
            return {};
        list.push_back(std::move(*read));
    }
    return list;
}

std::optional<json> permission_from(const json& stored)
{
    // Only the description may be missing.
    const json &id = member(stored, "id"), &name = member(stored, "name"), &more = member(stored, "description");
    if (!id.is_number_integer() || !name.is_string() || !(more.is_null() || more.is_string()))
        return {};
    return json{{"id", id}, {"name", name}, {"description", text(stored, "description")}};
}

// Calls itself for the children through list_from, so a wrong entry at any depth spoils the
// outermost chapter as well.
std::optional<json> chapter_from(const json& stored)
{
    const auto id = opt_text(stored, "id"), name = opt_text(stored, "name");
    const auto permissions = list_from(member(stored, "permissions"), permission_from);
    const auto children = list_from(member(stored, "children"), chapter_from);
    if (!id || !name || !permissions || !children)
        return {};
    return json{{"id", *id}, {"name", *name}, {"permissions", *permissions}, {"children", *children}};
}

} // namespace

PermissionList read_permission_list(const Rows& rows)
{
    json permissions = json::array();
    Names names;
    std::vector<std::int64_t> ends;
    std::int64_t count = 0;
    for (const Row& row : rows) {
        // A row that ends a chapter is no permission and takes no place in the count.
        if (const auto end = parse_integer(trim(either(row, "group_id_end", "groupidend")))) {
            ends.push_back(*end);
            continue;
        }
        // Counted before the name is looked at, so a nameless row keeps its place: without numbers
        // from the server, the third permission gets 3 even if the second has no name.
        ++count;
        // Where the server gives no number, the place in the list is one.
        const std::int64_t id = num(either(row, "permid", "id"), count);
        const std::string& name = either(row, "permname", "name");
        if (name.empty())
            continue;
        if (id > 0)
            names.learn(id, name);
        // Grants are learnt by name and number above, but don't appear in the catalog.
        if (!Names::is_grant(name))
            permissions.push_back(
                {{"id", id}, {"name", name}, {"description", either(row, "permdesc", "desc", "description")}});
        if (permissions.size() + ends.size() == most_rows)
            break;
    }
    json chapters = ends.empty() ? chapters_by_prefix(permissions) : chapters_by_ends(permissions, ends);
    return {{{"permissions", std::move(permissions)}, {"groups", std::move(chapters)}}, std::move(names)};
}

json stored_catalog(const store::Store& store)
{
    const json stored = store.read(document);
    const json &version = member(stored, "version"), &catalog = member(stored, "catalog");
    const auto permissions = list_from(member(catalog, "permissions"), permission_from);
    const auto chapters = list_from(member(catalog, "groups"), chapter_from);
    // list_from lets a missing list pass as an empty one, so the groups must be an array here and
    // the permissions not empty.
    if (!version.is_number_integer() || version != 1 || !member(catalog, "groups").is_array() || !chapters
        || !permissions || permissions->empty())
        return nullptr;
    return {{"permissions", *permissions}, {"groups", *chapters}};
}

void store_catalog(store::Store& store, const json& catalog)
{
    // An empty catalog doesn't replace an earlier one. A failed write is passed over, as the
    // stored catalog only bridges the time until the server's own comes. The catalog must have the
    // member "permissions", as read_permission_list makes it.
    if (!catalog["permissions"].empty())
        std::ignore = store.write(document, {{"version", 1}, {"catalog", catalog}});
}

} // namespace orvane_yorn::features::permissions
