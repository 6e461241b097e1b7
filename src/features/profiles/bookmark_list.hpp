#pragma once
#include "base/json.hpp"

#include <set>

// What holds for a list of bookmarks, wherever it is kept.
namespace orvane_yorn::features::profiles::bookmarks {

// Reserved example names, until the public server has its real ones.
inline constexpr std::string_view default_host = "public.orvane.example";
inline constexpr std::string_view former_default_host = "public.dralvenko.example";

inline constexpr std::string_view unnamed = "Favorit";

using List = std::vector<json>;

// Makes labels unique, in any case of letters. An import may bring thousands with the same one.
class Labels {
public:
    explicit Labels(const List& list);

    std::string claim(std::string_view wanted);
    // The same for a bookmark of the list, whose present label becomes free.
    std::string exchange(const json& bookmark, std::string_view wanted);

private:
    std::multiset<std::string> taken;
    std::map<std::string, std::size_t> taken_up_to; // by stem: no counter up to this one is free
};

// Any number of changes to one list, without going through the list for each.
class Upserts {
public:
    explicit Upserts(List& list);

    bool has(const std::string& id) const { return places.contains(id); }
    // Adds the bookmark, or updates the one with its id: keys that are null in `source` go, keys it leaves out stay.
    // Its label is made unique.
    void put(json bookmark, const json& source);
    // The same for a list that somebody else may have made: when it leads the bookmark to another server, that one gets
    // nothing that was meant for the former, such as a password.
    void put_imported(json bookmark, const json& source);

private:
    List& list;
    Labels labels{list};
    std::map<std::string, std::size_t> places; // by id
};

// The known keys of a usable bookmark, under that id.
std::optional<json> normalize(const json& value, std::string id);
// The value's own id, trimmed, or a new one.
std::string id_for(const json& value);

// Trimmed and in lower case.
std::string host_of(const json& bookmark);
bool is_at_default_host(const json& bookmark);
bool is_untouched_default(const json& bookmark);
// Gives the earlier client's built-in bookmark today's names; tells whether there was one.
bool migrate_legacy_default(List& list);
// The same, and puts the built-in bookmark in front unless one is at its host; tells whether the list changed.
bool ensure_default(List& list);

} // namespace orvane_yorn::features::profiles::bookmarks
