#pragma once
#include "base/json.hpp"
#include "base/sort.hpp"
#include "platform/paths.hpp"

// What sound packs and themes share: folders with small documents in them, which people edit by hand. All of it blocks.
namespace orvane_yorn::features::content {

// With bad bytes replaced, and without byte-order marks at its start.
Result<std::string> read_lenient(const fs::path& path);
// The same; null when it can't be read.
json read_json(const fs::path& path);
// Writes only what differs from the file.
Result<> write_json(const fs::path& path, const json& value, std::string_view ending = "");

// Whether an id names one folder, and no other place.
bool is_folder_name(std::string_view id);
// The same for ids that are stored: a colon isn't accepted either.
bool is_valid_id(std::string_view id);

// "Mein UI-Theme" gives "mein-ui-theme"; `otherwise` is for texts without letters and digits.
std::string slug(std::string_view text, std::size_t most, std::string_view otherwise);
// Makes a folder of that name, with six more digits where there is one, and returns what it is called.
Result<std::string> make_fresh_folder(const fs::path& root, const std::string& name);

// To sort by: letter case and umlauts don't count, then all does.
std::pair<std::string, std::string> name_order(const std::string& name);

// For archives on their way in. A program that ends meanwhile can't clear it, so the next one does at its start.
fs::path unfinished(const fs::path& data);

std::string last_name(const fs::path& path);
std::error_code remove_folder(const fs::path& path);
using store::system_error;

// A folder with a folder for each pack or theme, whose name is its id.
struct Shelf {
    fs::path data; // the program's folder
    const char* kind;

    fs::path root() const;
    std::optional<fs::path> folder_of(std::string_view id) const;

    // What `discover` knows among them, in the order of the names that `name_of` gives.
    template <typename Discover, typename NameOf> auto sorted(Discover discover, NameOf name_of) const
    {
        std::vector<typename std::invoke_result_t<Discover&, std::string, fs::path>::value_type> items;
        for (const fs::path& folder : platform::entries_of(root()))
            if (auto item = discover(last_name(folder), folder))
                items.push_back(std::move(*item));
        sort_by(items, [&](const auto& item) { return name_order(std::invoke(name_of, item)); });
        return items;
    }
};

} // namespace orvane_yorn::features::content
