#pragma once
#include "base/json.hpp"
#include "base/row.hpp"

#include <optional>

// How files on a server are named: by a channel's number and a path within that channel's store. Icons and avatars lie
// in the root of channel 0, and have no folder. No function fails; directories come out as "/" or "/a/b".
namespace orvane_yorn::features::files::paths {

struct FtPath {
    std::string dir; // "" for an icon or an avatar
    std::string name; // "" when the path is a folder's; with its slash for an icon or an avatar
    std::string full;
};

std::string normalize_dir(std::string_view text);
// "/" or "/a/b/"
std::string with_trailing_slash(std::string_view text);
// Whether it is a server's own icon or avatar file.
bool is_special(std::string_view path);

// A name is meant as it stands; one that begins with a slash is the whole path.
FtPath resolve_args(std::string_view path, std::string_view name = {});
// In channel 0, "/avatar" and "/avatar_" are the user's own avatar.
FtPath resolve_for_channel(std::int64_t channel_id, std::string_view path, std::string_view name = {});

// `dir` as `normalize_dir` gives it.
std::string remote_path(std::string_view dir, std::string_view name);
// The last piece of a local path, with either slash.
std::string local_basename(std::string_view path);

// "icon_-7" gives -7.
std::optional<std::int64_t> icon_id_from_name(std::string_view name);
// What follows "avatar_" in the name of that client's avatar file.
std::optional<std::string> avatar_file_id(std::string_view unique_id);

// A row of a server's listing as the page gets it; nothing for what isn't shown.
std::optional<json> file_entry(const Row& row, std::string_view dir, std::int64_t channel_id);

} // namespace orvane_yorn::features::files::paths
