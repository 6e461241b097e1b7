/*
 * Reads and writes the small text files of packs and themes, turns names into folder names, and
 * finds the folders again by their ids. Reading is lenient because people edit these files by
 * hand. Ids that come from outside pass is_folder_name in Shelf::folder_of before they are looked
 * up on the disk.
 */
#include "features/content/documents.hpp"

#include "base/encodings.hpp"
#include "base/system.hpp"
#include "base/text.hpp"

namespace orvane_yorn::features::content {
namespace {

constexpr std::size_t largest_document = 8 << 20;

} // namespace

Result<std::string> read_lenient(const fs::path& path)
{
    auto bytes = TRY(store::read_file(path, largest_document));
    // Reading can succeed and still bring no content, which is how a missing file shows. Callers
    // get an ordinary error for both.
    if (!bytes)
        return system_error(std::make_error_code(std::errc::no_such_file_or_directory));
    return std::string(without_byte_order_marks(valid_utf8(*bytes)));
}

json read_json(const fs::path& path)
{
    const Result<std::string> text = read_lenient(path);
    return text ? parse_json(*text).value_or(json()) : json();
}

Result<> write_json(const fs::path& path, const json& value, std::string_view ending)
{
    const std::string text = to_pretty_text(value).append(ending);
    // An unchanged file keeps its time of change. One that can't be read counts as different and
    // is written.
    if (const auto stored = store::read_file(path, largest_document); stored && *stored == text)
        return {};
    return store::write_atomic(path, text);
}

bool is_folder_name(std::string_view id)
{
    // The length 3 is given because the text would otherwise end at its zero character, which
    // would then not be searched for. "a..b" is refused along with "..".
    return !id.empty() && id != "." && !id.contains("..") && id.find_first_of(std::string_view("/\\\0", 3)) == id.npos;
}

bool is_valid_id(std::string_view id)
{
    return is_folder_name(id) && !id.contains(':');
}

std::string slug(std::string_view text, std::size_t most, std::string_view otherwise)
{
    std::string made;
    bool separated = false;
    for (char letter : lower(text)) {
        const bool kept = (letter >= 'a' && letter <= 'z') || (letter >= '0' && letter <= '9');
        // The hyphen is written when the next kept letter comes, so a run of other characters
        // gives one, and none stands at either end: " A  b!" gives "a-b". Bytes of umlauts
        // separate too: "Grün" gives "gr-n".
        if (kept && separated && !made.empty())
            made += '-';
        if (kept)
            made += letter;
        separated = !kept;
    }
    return made.empty() ? std::string(otherwise) : made.substr(0, most);
}

Result<std::string> make_fresh_folder(const fs::path& root, const std::string& name)
{
    std::error_code problem;
    fs::create_directories(root, problem);
    for (std::string id = name; !problem; id = name + "-" + to_hex(random_bytes(3)))
        if (fs::create_directory(root / id, problem))
            return id;
        else if (problem == std::errc::file_exists)
            problem.clear();
    return system_error(problem);
}

std::pair<std::string, std::string> name_order(const std::string& name)
{
    std::string folded = lower(name);
    for (auto [letter, plain] : {std::pair("ä", "a"), {"ö", "o"}, {"ü", "u"}, {"ß", "ss"}})
        folded = replace_all(folded, letter, plain);
    // "Äpfel" and "Apfel" fold to the same text, and then the name itself decides, which keeps
    // their order stable.
    return {folded, name};
}

fs::path unfinished(const fs::path& data)
{
    return data / "cache/unfinished";
}

std::string last_name(const fs::path& path)
{
    // A path that ends in a slash has no file name: "packs/blue/" takes its parent and gives
    // "blue".
    return valid_utf8((path.has_filename() ? path : path.parent_path()).filename().string());
}

std::error_code remove_folder(const fs::path& path)
{
    std::error_code problem;
    fs::remove_all(path, problem);
    return problem;
}

fs::path Shelf::root() const
{
    std::error_code ignored;
    fs::create_directories(data / kind, ignored);
    return data / kind;
}

std::optional<fs::path> Shelf::folder_of(std::string_view id) const
{
    const fs::path folder = root() / id;
    // The name is tested first, so an id that could lead elsewhere isn't looked up on the disk.
    return is_folder_name(id) && store::is_folder(folder) ? std::optional(folder) : std::nullopt;
}

} // namespace orvane_yorn::features::content
