#pragma once
#include "features/app.hpp"
#include "features/profiles/bookmark_list.hpp"

// "bookmarks.json". The file is the state: each operation loads it, changes it and saves it.
namespace orvane_yorn::features::profiles::bookmarks {

struct Doc {
    List list;
    bool changed = false; // against the file
    bool lost_entries = false; // the file that the list came from holds more
    bool from_settings = false; // where earlier versions kept the list
};

// Gives the answer, and sets `changed` to have the list written. It may run on the pool, so it holds copies only.
using Change = std::function<Reply(Doc&)>;
enum class Effort { ByTheList, Large };
// Loads, changes and saves, one at a time. The first in a run also sees to the built-in bookmark.
Task<Reply> update(App* app, Change change, Effort effort = Effort::ByTheList);

extern const Commands commands;

} // namespace orvane_yorn::features::profiles::bookmarks
