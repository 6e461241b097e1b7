/*
 * Lists the log folder, picks out the client's own logs and reads the end of a single log for the
 * viewer. Listing and reading share one rule for names, so what list_value shows has a name that
 * read_value accepts. Before a file is opened, its path is resolved and must still lie directly in
 * the folder.
 */
#include "features/shell/logs.hpp"

#include "base/payload.hpp"
#include "base/text.hpp"

#include <fstream>
#include <glib.h>
#include <sys/stat.h>

namespace orvane_yorn::features::shell {
namespace {

constexpr std::int64_t most_bytes_read = 4 << 20;

// Regular files and links to them, the newest first.
std::vector<LogFile> scan(const fs::path& folder)
{
    std::vector<LogFile> files;
    std::error_code problem;
    // A folder that can't be opened, or an error on the way, turns the iterator into the end: the
    // list is then empty or shorter, and nothing is thrown.
    for (fs::directory_iterator entry(folder, problem), end; entry != end; entry.increment(problem)) {
        struct stat facts;
        // stat follows links, so a link shows the size and time of its target, and a dangling one
        // is left out.
        if (stat(entry->path().c_str(), &facts) == 0 && S_ISREG(facts.st_mode))
            files.push_back({entry->path().filename(), std::uint64_t(facts.st_size),
                             std::clamp<std::int64_t>(facts.st_mtim.tv_sec, 0, 9'000'000'000) * 1'000'000'000
                                 + facts.st_mtim.tv_nsec,
                             entry->is_symlink(problem)});
    }
    // Files of the same time are ordered by name, descending, which keeps the order stable between
    // calls.
    std::ranges::sort(files, std::greater(), [](const LogFile& file) { return std::tie(file.modified, file.name); });
    return files;
}

bool is_log_name(std::string_view name)
{
    auto is_safe = [](char letter) {
        return g_ascii_isalnum(letter) || letter == '.' || letter == '_' || letter == '-';
    };
    // With no slash among the allowed letters, the name can't lead into another folder.
    return name.size() <= 200 && ascii_lower(name).ends_with(".log") && !name.starts_with('.') && !name.contains("..")
        && std::ranges::all_of(name, is_safe);
}

Result<fs::path> locate(const fs::path& folder, const std::string& name)
{
    if (!is_log_name(name))
        return fail("error.fileNameInvalid");
    std::error_code problem;
    const fs::path real_folder = fs::canonical(folder, problem);
    if (problem)
        return fail("error.logNameless");
    // Resolves links too: one that points out of the folder gets another parent and is refused
    // below, and one to a neighbouring file is read as that file.
    const fs::path path = fs::canonical(real_folder / name, problem);
    if (problem)
        return fail("error.logMissing");
    if (path.parent_path() != real_folder || !fs::is_regular_file(path, problem))
        return fail("error.logElsewhere");
    return path;
}

std::vector<std::string> lines_of(std::string_view text)
{
    const std::string plain = replace_all(text, "\r\n", "\n");
    const std::vector<std::string_view> pieces = split(plain, '\n');
    // The bool counts as 0 or 1 and drops the empty piece after a final line break: "a\nb\n" gives
    // two lines. The pieces point into plain and are copied here before it goes away.
    return {pieces.begin(), pieces.end() - pieces.back().empty()};
}

} // namespace

fs::path logs_dir(const fs::path& data_folder)
{
    return data_folder / "logs";
}

std::vector<LogFile> client_logs(const fs::path& folder)
{
    std::vector<LogFile> files = scan(folder);
    // prune_logs_directory deletes from this list, so links and files with other names must not
    // get into it.
    std::erase_if(files, [](const LogFile& file) {
        return file.is_link || !file.name.starts_with("client-") || !file.name.ends_with(".log");
    });
    return files;
}

json list_value(const fs::path& folder, const std::string& current_name)
{
    json files = json::array();
    for (const LogFile& file : scan(folder))
        if (is_log_name(file.name))
            files.push_back({{"current", file.name == current_name},
                             {"modified", file.modified / 1'000'000},
                             {"name", file.name},
                             {"size", file.size}});
    return {{"dir", valid_utf8(folder.string())}, {"files", files}};
}

Result<json> read_value(const fs::path& folder, const json& payload)
{
    const std::string name = trimmed(text(payload, "name"));
    const json& wish = member(payload, "maxLines");
    // A missing, negative or fractional wish means 2000 lines; 0 becomes 1, and 50000 becomes
    // 20000.
    const auto most_lines = wish.is_number_integer() && wish >= 0 ? std::clamp<std::size_t>(wish, 1, 20000) : 2000;
    fs::path path = TRY(locate(folder, name));

    std::ifstream file(path, std::ios::binary | std::ios::ate);
    // Opened at its end, the file tells its size here. A failed open gives -1, which the clamp
    // turns into an empty tail, and the read below then reports the failure.
    const std::int64_t size = file.tellg();
    std::string tail(std::clamp<std::int64_t>(size, 0, most_bytes_read), 0);
    if (!file.seekg(size - std::ssize(tail)).read(tail.data(), std::ssize(tail)))
        return fail(verbatim(g_strerror(errno)));

    std::vector<std::string> lines = lines_of(valid_utf8(tail));
    const bool starts_within_a_line = size > most_bytes_read;
    // The larger of two needs: the first line, when reading began in the middle of the file, and
    // those beyond the limit. Of 2500 lines with a limit of 2000, 500 are skipped.
    const std::size_t skipped =
        std::max<std::size_t>(starts_within_a_line, lines.size() - std::min(lines.size(), most_lines));
    lines.erase(lines.begin(), lines.begin() + skipped);
    const std::string shown = join(lines, "\n");
    return json{
        {"lines", lines_of(shown).size()}, {"name", name}, {"size", size}, {"text", shown}, {"truncated", skipped > 0}};
}

} // namespace orvane_yorn::features::shell
