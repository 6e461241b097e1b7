#pragma once
#include "features/feature.hpp"
#include "features/files/paths.hpp"
#include "features/files/transfer.hpp"

// Where in a server's file store a command works, and the parts of the channel-file commands that others use too.
namespace orvane_yorn::features::files {

struct Place {
    std::int64_t channel = 0;
    std::string dir; // as `paths::normalize_dir` gives it
    std::string password; // the channel's, as typed
};

// From the payload's "channelId", "path" and "password", on a connected tab.
Result<Place> requested_place(const Ctx& ctx, const json& payload);
// Of the channel that the user is in, which nobody wants to type again; else "".
std::string known_password(const Tab& tab, std::int64_t channel_id);

// The rows of that folder's listing. They may come long after the server has taken the command, for which `patience` is
// meant; a refusal for which `is_empty` holds says that there are none.
Task<Result<Rows>> collect_file_list(TabRef tab, Place folder, bool (*is_empty)(const Error&), Loop::Time patience);

// After each change of the user's: whoever lists a folder from now on needs a newer answer than one under way.
void files_changed(Tab& tab);

Task<Reply> create_folder(Ctx ctx, Place parent, std::string name);

// With all that the user sees and hears of it. Without `replaces` a file that is there stays.
Task<Reply> upload_file(Ctx ctx, Place place, std::string name, transfer::Source source, bool replaces = true);

} // namespace orvane_yorn::features::files
