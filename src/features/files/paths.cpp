/*
 * Turns typed paths, the server's names and listing rows into one form of path, with a leading
 * slash and no doubled ones. Most functions go through `canonical` or the same steps in
 * `resolve_args`, which also splits the path into folder and name. Icon and avatar files are
 * recognised by `is_special` and kept whole, without a folder. All functions work on text alone
 * and share no state.
 */
#include "features/files/paths.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <array>

namespace orvane_yorn::features::files::paths {
namespace {

// Only in what people type a backslash stands for a slash. What begins with a slash has come from the server, where a
// backslash is part of a name.
std::string with_slashes(std::string_view text)
{
    return trim(text).starts_with('/') ? std::string(text) : replace_all(text, "\\", "/");
}

std::string rooted(std::string text)
{
    return text.starts_with('/') ? text : "/" + text;
}

std::string collapse_slashes(std::string text)
{
    auto is_repeat = [](char before, char after) { return before == '/' && after == '/'; };
    // `unique` moves the kept characters to the front, and `erase` cuts off the rest: "//a///b"
    // becomes "/a/b".
    text.erase(std::ranges::unique(text, is_repeat).begin(), text.end());
    return text;
}

// Blanks at the end belong to the name.
std::string without_indent(std::string_view text)
{
    const std::string path = with_slashes(text);
    const std::string_view shown = trim(path);
    // `shown` is a view into `path`, so the distance between their starts is the number of leading
    // blanks: "  a b " becomes "a b ".
    return shown.empty() ? "" : path.substr(std::size_t(shown.data() - path.data()));
}

std::string canonical(std::string_view text)
{
    // The order matters: a slash put before the indent would make the blanks part of the name, and
    // collapsing comes last to catch what the other steps leave. "  docs//x" becomes "/docs/x",
    // and an empty text "/".
    return collapse_slashes(rooted(without_indent(text)));
}

FtPath special(std::string full)
{
    return {.dir = "", .name = full, .full = full};
}

// Nothing that anybody could see or click on.
bool is_invisible(std::string name)
{
    for (const char* unseen : {"\u200B", "\u200C", "\u200D", "\uFEFF"})
        name = replace_all(name, unseen, "");
    return name.empty();
}

} // namespace

std::string normalize_dir(std::string_view text)
{
    std::string dir = canonical(text);
    // The root keeps its only slash. Removing one is enough, since `canonical` has collapsed the
    // others.
    if (dir.size() > 1 && dir.ends_with('/'))
        dir.pop_back();
    return dir;
}

std::string with_trailing_slash(std::string_view text)
{
    const std::string dir = canonical(text);
    return dir.ends_with('/') ? dir : dir + '/';
}

bool is_special(std::string_view path)
{
    const std::string text = ascii_lower(trim(with_slashes(path)));
    if (!text.starts_with('/'))
        return false;
    std::string_view name = std::string_view(text).substr(1);
    if (constexpr std::string_view avatar = "avatar_"; name.starts_with(avatar))
        return name.size() > avatar.size() && !name.contains('\n');
    if (constexpr std::string_view icon = "icon_"; name.starts_with(icon)) {
        name.remove_prefix(icon.size());
        // One minus sign may stand before the digits: "/icon_-5" is special, while "/icon_-" and
        // "/icon_12a" are not.
        if (name.starts_with('-'))
            name.remove_prefix(1);
        return !name.empty() && std::ranges::all_of(name, [](char c) { return g_ascii_isdigit(c); });
    }
    return false;
}

FtPath resolve_args(std::string_view path, std::string_view given_name)
{
    std::string combined = without_indent(path);
    // The name skips `without_indent`, so its blanks and backslashes stay. "/docs/" and "a.txt"
    // first make "/docs//a.txt", which is collapsed below.
    if (given_name.starts_with('/'))
        combined = given_name;
    else if (!given_name.empty())
        combined += fmt::format("/{}", given_name);
    const std::string full = collapse_slashes(rooted(combined));

    if (is_special(full))
        return special(full);
    // There is always a slash to find, because `rooted` has put one in front. "/a.txt" gives "/"
    // and "a.txt"; "/docs/" gives "/docs" and an empty name.
    const std::size_t last_slash = full.rfind('/');
    return {
        .dir = last_slash == 0 ? "/" : full.substr(0, last_slash), .name = full.substr(last_slash + 1), .full = full};
}

FtPath resolve_for_channel(std::int64_t channel_id, std::string_view path, std::string_view name)
{
    FtPath found = resolve_args(path, name);
    const std::string lowered = ascii_lower(found.full);
    return channel_id == 0 && (lowered == "/avatar" || lowered == "/avatar_") ? special(found.full) : found;
}

std::string remote_path(std::string_view dir, std::string_view name)
{
    // The root already ends with the slash, so it is left out here.
    return fmt::format("{}/{}", dir == "/" ? "" : dir, name);
}

std::string local_basename(std::string_view path)
{
    constexpr std::string_view slashes = "/\\";
    // Slashes at the end are cut first, or "pics/a/" would give an empty name. When nothing is
    // found, `npos + 1` is 0: a text of slashes becomes empty, and one without any stays whole.
    path = path.substr(0, path.find_last_not_of(slashes) + 1);
    return std::string(path.substr(path.find_last_of(slashes) + 1));
}

std::optional<std::int64_t> icon_id_from_name(std::string_view name)
{
    const std::string path = rooted(std::string(name));
    constexpr std::string_view before = "/icon_";
    if (!ascii_lower(path).starts_with(before) || !is_special(path))
        return {};
    return parse_integer(std::string_view(path).substr(before.size()));
}

std::optional<std::string> avatar_file_id(std::string_view unique_id)
{
    const std::string bytes = lenient_base64(unique_id);
    if (bytes.empty())
        return {};
    std::string id;
    // Each half of a byte becomes a letter from "a" to "p": 0x1F gives "bp". The byte must be
    // unsigned, or values from 0x80 up would give negative halves.
    for (unsigned char byte : bytes)
        id += {char('a' + byte / 16), char('a' + byte % 16)};
    return id;
}

std::optional<json> file_entry(const Row& row, std::string_view dir, std::int64_t channel_id)
{
    // Otherwise as the server has it, or commands wouldn't find the file: a joiner holds many an emoji together.
    const std::string name = replace_all(arg(row, "name"), "\a", "&");
    // Icons are left out of the listing only in channel 0; elsewhere such a name is an ordinary
    // file.
    if (is_invisible(name) || name == "." || name == ".." || (channel_id == 0 && icon_id_from_name(name)))
        return {};
    const std::string& type = arg(row, "type");
    json entry = {{"name", name},
                  {"path", dir},
                  {"size", std::max<std::int64_t>(leading_num(row, "size"), 0)},
                  {"type", type == "directory" || type == "0" ? "directory" : "file"}};
    // "datetime" is used only when it is a number, otherwise "mtime". A time of 0 or below is left
    // out of the entry.
    const bool has_time = parse_decimal(trim(arg(row, "datetime"))).has_value();
    if (const std::int64_t time = leading_num(row, has_time ? "datetime" : "mtime"); time > 0)
        entry["datetime"] = time;
    return entry;
}

} // namespace orvane_yorn::features::files::paths
