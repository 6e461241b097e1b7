// A plugin writes in its own folder only. It reads there and in what the user has picked for it.
#include "features/plugins/files.hpp"
#include "base/text.hpp"
#include "features/plugins/paths.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orvane_yorn::features::plugins {
namespace {

// 256 MiB, or 268,435,456 bytes: the limit that read gives to store::read_file.
constexpr std::size_t largest_file = 256 << 20;

// What happens on the pool. It gets copies.
using FileWork = Outcome (*)(const fs::path& path, const fs::path& target, const json& arguments);

// Turns the error code of the filesystem library into an outcome; null stands for success.
Outcome done(std::error_code problem, const fs::path& path)
{
    return problem ? file_problem(problem.value(), path) : Outcome(nullptr);
}

Outcome stat(const fs::path& path, const fs::path&, const json&)
{
    struct statx entry;
    // Without flags statx follows a symbolic link and describes its target, unlike list, which
    // describes the link.
    if (statx(AT_FDCWD, path.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &entry) != 0)
        return file_problem(errno, path);
    // Whole milliseconds since 1970: 5 s and 7,900,000 ns give 5007. Earlier times become 0.
    auto ms = [](const statx_timestamp& time) {
        return std::max(0., double(time.tv_sec) * 1000 + double(time.tv_nsec / 1'000'000));
    };
    // Not every filesystem knows when a file was created. The mask tells whether the field was
    // filled, and without it the time is 0.
    const double created = entry.stx_mask & STATX_BTIME ? ms(entry.stx_btime) : 0;
    return json{{"birthtimeMs", created},
                {"ctimeMs", created},
                {"isDirectory", S_ISDIR(entry.stx_mode)},
                {"isFile", S_ISREG(entry.stx_mode)},
                {"mtimeMs", ms(entry.stx_mtime)},
                {"size", entry.stx_size}};
}

Outcome exists(const fs::path& path, const fs::path&, const json&)
{
    return store::exists(path);
}

Outcome read(const fs::path& path, const fs::path&, const json& arguments)
{
    std::error_code problem;
    // If the path is there but is no regular file, no error is set, so EISDIR stands in.
    // file_problem has no code of its own for that and reports "EIO" with the system's text.
    if (!fs::is_regular_file(path, problem)) // a pipe would never end
        return file_problem(problem ? problem.value() : EISDIR, path);
    // With "most" = 1000, a file of 1000 bytes is still read and one of 1001 gives null before
    // anything is loaded.
    if (const auto most = integer(arguments, "most"); most && fs::file_size(path, problem) > std::uintmax_t(*most))
        return nullptr; // it comes as bytes, alone
    const auto bytes = store::read_file(path, largest_file);
    if (!bytes)
        return disk_problem(bytes.error(), path);
    // Reading can succeed without a content, which means that the file is not there, for instance
    // because it went after the check above.
    if (!*bytes)
        return file_problem(ENOENT, path);
    // Base64 has no character that JSON must escape, so quotation marks around it already make a
    // valid JSON text.
    return boolean(arguments, "asBytes") ? bytes_alone(**bytes) : already_written("\"" + to_base64(**bytes) + "\"");
}

Outcome list(const fs::path& path, const fs::path&, const json&)
{
    std::error_code problem, ignored;
    // The map puts the names in order, whatever order the disk gives them in.
    std::map<std::string, json> entries;
    for (fs::directory_iterator entry(path, problem), end; !problem && entry != end; entry.increment(problem)) {
        const std::string name = valid_utf8(entry->path().filename().string());
        // A symbolic link is not followed, so it is neither directory nor file here. A failure to
        // look at one entry does not end the listing.
        const fs::file_status status = entry->symlink_status(ignored);
        entries[name] = {
            {"isDirectory", fs::is_directory(status)}, {"isFile", fs::is_regular_file(status)}, {"name", name}};
    }
    if (problem)
        return file_problem(problem.value(), path);
    json list = json::array();
    for (auto& [name, entry] : entries)
        list.push_back(std::move(entry));
    // Turned into text here, so that this work too is done on the pool.
    return already_written(to_text(list));
}

// Without a position at the end of the file.
Outcome write_with(int flags, const fs::path& path, const json& arguments, std::optional<std::int64_t> position = {})
{
    std::string room;
    // Decoded before the file is opened: opening may empty it, and bad data must leave the old
    // content alone.
    const std::optional<std::string_view> bytes = bytes_in(arguments, "data", room);
    if (!bytes)
        return refuse("data is not valid Base64");
    const bool is_new = boolean(arguments, "exclusive");
    // O_NONBLOCK keeps the open of a pipe that nobody reads from hanging; it fails at once
    // instead. O_EXCL makes the open fail when the file is there already.
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CLOEXEC | O_NONBLOCK | flags | (is_new ? O_EXCL : 0), 0666));
    if (file < 0 || (position && lseek(file, *position, SEEK_SET) < 0) || !store::write_all(file, *bytes))
        return file_problem(errno, path);
    return nullptr;
}

// With a position, over what is there.
Outcome write(const fs::path& path, const fs::path&, const json& arguments)
{
    // Position 0 is a position too: it writes over the beginning and does not empty the file. "XY"
    // at 2 turns "abcdef" into "abXYef". Without O_CREAT the file must exist already.
    const std::optional<std::int64_t> position = integer(arguments, "position");
    return position ? write_with(0, path, arguments, position) : write_with(O_CREAT | O_TRUNC, path, arguments);
}

Outcome append(const fs::path& path, const fs::path&, const json& arguments)
{
    return write_with(O_CREAT | O_APPEND, path, arguments);
}

Outcome make_folder(const fs::path& path, const fs::path&, const json& arguments)
{
    std::error_code problem;
    const bool recursive = boolean(arguments, "recursive");
    const bool is_made = recursive ? fs::create_directories(path, problem) : fs::create_directory(path, problem);
    // Both calls return false without an error for a folder that is there already. That is fine
    // with "recursive"; without it, or when something other than a folder has the name, it is
    // EEXIST.
    const bool is_there = !is_made && store::exists(path);
    if (is_there && !(recursive && store::is_folder(path)))
        return file_problem(EEXIST, path);
    return done(is_there ? std::error_code() : problem, path);
}

Outcome copy(const fs::path& path, const fs::path& target, const json& arguments)
{
    std::error_code problem;
    if (!fs::is_regular_file(path, problem))
        return file_problem(problem ? problem.value() : EISDIR, path);
    if (fs::exists(target, problem) && boolean(arguments, "exclusive"))
        return file_problem(EEXIST, target);
    if (fs::equivalent(path, target, problem)) // it would be emptied
        return nullptr;
    // The questions about the target may have left an error behind, such as for a target that does
    // not exist yet, and that is no failure of the copy.
    problem.clear();
    fs::copy_file(path, target, fs::copy_options::overwrite_existing, problem);
    return done(problem, path);
}

Outcome move(const fs::path& path, const fs::path& target, const json&)
{
    std::error_code problem;
    fs::rename(path, target, problem);
    return done(problem, path);
}

Outcome remove_file(const fs::path& path, const fs::path&, const json&)
{
    return unlink(path.c_str()) == 0 ? Outcome(nullptr) : file_problem(errno, path);
}

Outcome remove_any(const fs::path& path, const fs::path&, const json& arguments)
{
    std::error_code problem;
    // Looks at the entry itself, so a symbolic link whose target is gone still counts as there and
    // can be removed.
    const bool is_there = fs::exists(fs::symlink_status(path, problem));
    // "force" excuses only a missing entry; other failures are still reported.
    if (!is_there)
        return boolean(arguments, "force") ? Outcome(nullptr) : file_problem(ENOENT, path);
    problem.clear();
    if (boolean(arguments, "recursive"))
        fs::remove_all(path, problem);
    else
        fs::remove(path, problem);
    return done(problem, path);
}

// Look and Read pass the same test in allowed. They differ in with_file, where a refused Look
// becomes a plain false.
enum class Access { Look, Read, Write };

// The path that an argument names, if the plugin may do that with it.
std::expected<fs::path, Refusal> allowed(const Host& host, const json& arguments, const char* name, Access access)
{
    const std::expected<fs::path, Refusal> path = absolute(host, text(arguments, name));
    if (!path)
        return path;
    // Writing needs a path in the plugin's folder that is not protected. What the user has picked
    // helps for reading alone.
    const bool fits = access == Access::Write
        ? is_below(*path, normalized(host.folder)) && !is_protected(*path, host.folder)
        : may_read(host, *path);
    return fits ? path : std::unexpected(no_access(*path).error());
}

// Wraps an outcome that is known before any work, so that refusals take the same way through the
// pool as results.
Deed already(Outcome outcome)
{
    return [outcome = std::move(outcome)] { return outcome; };
}

// Plans a file operation in two steps. The paths are checked against the host first, and the deed
// then carries copies of them and of the arguments, so the pool never touches the host. An
// operation with a target reads "from" and "to", any other reads "path".
template <FileWork work, Access access, Access target_access = Access::Look>
Deed with_file(const Caller& caller, json arguments)
{
    const bool has_target = target_access != Access::Look;
    const auto path = allowed(*caller.host, arguments, has_target ? "from" : "path", access);
    const auto target = has_target ? allowed(*caller.host, arguments, "to", target_access) : path;
    // Asking whether something exists outside the permitted places gives false and not a refusal.
    // An empty path, which has the code ENOENT, is still refused.
    if (!path && access == Access::Look && path.error().code != std::string_view("ENOENT"))
        return already(false);
    // If both paths fail, the refusal of the first one is given.
    if (!path || !target)
        return already(std::unexpected((path ? target : path).error()));
    // A plugin may remove what is in its folder but not the folder itself.
    if (work == FileWork(remove_any) && *path == normalized(caller.host->folder))
        return already(no_access(*path));
    return [path = *path, target = *target, arguments = std::move(arguments)] { return work(path, target, arguments); };
}

Deed digest(const Caller&, json arguments)
{
    return [arguments = std::move(arguments)]() -> Outcome {
        static const std::map<std::string_view, GChecksumType> types = {{"md5", G_CHECKSUM_MD5},
                                                                        {"sha1", G_CHECKSUM_SHA1},
                                                                        {"sha256", G_CHECKSUM_SHA256},
                                                                        {"sha512", G_CHECKSUM_SHA512}};
        std::string room;
        const std::optional<std::string_view> data = bytes_in(arguments, "data", room);
        if (!data)
            return refuse("data is not valid Base64");
        // Case and hyphens do not matter: "SHA-256" is looked up as "sha256".
        const std::string name = replace_all(ascii_lower(text(arguments, "alg")), "-", "");
        const auto type = types.find(name);
        if (type == types.end())
            return refuse("Digest method not supported: " + name);
        const std::string hex = take_text(
            g_compute_checksum_for_data(type->second, reinterpret_cast<const guchar*>(data->data()), data->size()));
        // GLib gives the digest as hex digits. They are turned back into bytes first, so that the
        // Base64 holds the digest and not its spelling.
        return to_base64(from_hex(hex).value());
    };
}

} // namespace

std::unexpected<Refusal> file_problem(int number, const fs::path& path)
{
    // Plugins can tell these codes apart; any other number becomes "EIO", and just the text still
    // says what happened.
    const char* code = number == ENOENT       ? "ENOENT"
        : number == EACCES || number == EPERM ? "EACCES"
        : number == EEXIST                    ? "EEXIST"
                                              : "EIO";
    return refuse(fmt::format("{}: {}, '{}'", code, g_strerror(number), valid_utf8(path.string())), code);
}

std::unexpected<Refusal> disk_problem(const Error& error, const fs::path& path)
{
    return refuse(fmt::format("EIO: {}, '{}'", i18n::plain(error), valid_utf8(path.string())), "EIO");
}

std::unexpected<Refusal> no_access(const fs::path& path)
{
    return refuse(
        fmt::format("EACCES: Zugriff außerhalb des Plugin-Ordners verweigert, '{}'", valid_utf8(path.string())),
        "EACCES");
}

std::expected<fs::path, Refusal> absolute(const Host& host, std::string text)
{
    if (trim(text).empty())
        return refuse("ENOENT: no such file or directory, ''", "ENOENT");
    // The system's calls end a path at a zero character, so the file opened could be another than
    // the one that was checked.
    if (text.contains('\0'))
        return refuse(fmt::format("EIO: invalid path, '{}'", replace_all(text, std::string_view("\0", 1), "\uFFFD")),
                      "EIO");
    if (text.starts_with("file:///"))
        text.erase(0, 7);
    // An absolute text replaces the folder when joined, so the result may lie anywhere. Callers
    // must still ask may_read or make the check for writing.
    return normalized(host.folder / text);
}

// Expects a normalised path, as absolute() gives it; the picked paths were normalised when they
// were granted.
bool may_read(const Host& host, const fs::path& path)
{
    return is_below(path, normalized(host.folder))
        || std::ranges::any_of(host.granted, [&](const fs::path& granted) { return is_below(path, granted); });
}

const Operations file_operations = {
    {"fs.exists", with_file<exists, Access::Look>},
    {"fs.stat", with_file<stat, Access::Read>},
    {"fs.readFile", with_file<read, Access::Read>},
    {"fs.readdir", with_file<list, Access::Read>},
    {"fs.writeFile", with_file<write, Access::Write>},
    {"fs.appendFile", with_file<append, Access::Write>},
    {"fs.mkdir", with_file<make_folder, Access::Write>},
    {"fs.copyFile", with_file<copy, Access::Read, Access::Write>},
    {"fs.rename", with_file<move, Access::Write, Access::Write>},
    {"fs.unlink", with_file<remove_file, Access::Write>},
    {"fs.rm", with_file<remove_any, Access::Write>},
    {"host.hash", digest},
};

} // namespace orvane_yorn::features::plugins
