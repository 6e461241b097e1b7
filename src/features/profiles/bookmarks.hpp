#pragma once
#include "features/app.hpp"

// "bookmarks.json". The file is the state: each operation loads it, changes it and saves it without waiting in between.
namespace orvane_yorn::features::profiles::bookmarks {

// Reserved example names, until the public server has its real ones.
inline constexpr std::string_view default_host = "public.orvane.example";
inline constexpr std::string_view former_default_host = "public.dralvenko.example";

using List = std::vector<json>;

struct Doc {
    List list;
    bool changed = false; // against the file
    bool lost_entries = false; // the file that the list came from holds more
    bool from_settings = false; // where earlier versions kept the list
};

// The first load of a run also sees to the built-in bookmark.
Result<Doc> load(App& app);
// Answers the list.
Task<Reply> save(App* app, Doc doc);

// The known keys of a usable bookmark, under that id.
std::optional<json> normalize(const json& value, std::string id);
// The value's own id, trimmed, or a new one.
std::string id_for(const json& value);
// Adds the bookmark, or updates the one with its id: keys that are null in `source` go, keys it leaves out stay.
// Its label is made unique.
void upsert(List& list, json bookmark, const json& source);

// Trimmed and in lower case.
std::string host_of(const json& bookmark);
bool is_at_default_host(const json& bookmark);
bool is_untouched_default(const json& bookmark);
// Gives the earlier client's built-in bookmark today's names; tells whether there was one.
bool migrate_legacy_default(List& list);

Task<Reply> list(Ctx ctx, json payload);
Task<Reply> save_one(Ctx ctx, json payload);
Task<Reply> remove(Ctx ctx, json payload);
Task<Reply> export_file(Ctx ctx, json payload);
Task<Reply> import_file(Ctx ctx, json payload);

} // namespace orvane_yorn::features::profiles::bookmarks
