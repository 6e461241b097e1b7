#pragma once
#include "base/json.hpp"
#include "features/content/documents.hpp"

// Themes of the user: a folder each in "themes", with a stylesheet that every window loads. All of it blocks, and what
// changes themes must not run twice at a time.
namespace orvane_yorn::features::content {

struct ThemeMeta {
    std::optional<std::string> name, author, version, colour_scheme, catalog_id;
};

struct ThemeInfo : ThemeMeta {
    std::string id;
    std::string shown_name;
    fs::path folder;
};
json to_json(const ThemeInfo& theme);

struct Themes : Shelf {
    explicit Themes(fs::path data)
        : Shelf{std::move(data), "themes"}
    {
    }

    std::vector<ThemeInfo> list() const;
    Result<> remove(std::string_view id) const;

    // For the page: the stylesheet and what it needs to know of it. An empty id is the program's own look.
    json active() const;
    // Answers the id that was stored.
    Result<std::string> set_active(std::string_view id) const;

    // Copies the theme in a folder or a ZIP archive, and makes it the active one. What lies among the themes already
    // is only recognised.
    Result<ThemeInfo> import(const fs::path& path, const std::string& catalog_id = "",
                             std::string_view name = "") const;
    Result<ThemeInfo> create_from_template(std::string_view name) const;
};

std::optional<ThemeInfo> discover_theme(const std::string& id, const fs::path& folder);
// Whether it has a stylesheet or a description.
bool is_theme_folder(const fs::path& folder);
ThemeMeta read_theme_meta(const fs::path& folder);
// Sets these members of its description and leaves the others.
Result<> write_theme_meta(const fs::path& folder, const json& members);

} // namespace orvane_yorn::features::content
