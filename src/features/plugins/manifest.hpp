#pragma once
#include "base/json.hpp"
#include "store/files.hpp"

#include <vector>

// A plugin's package folder: "manifest.json" says what it is, "state.json" whether it is enabled. Everything here that
// takes a folder blocks.
namespace orvane_yorn::features::plugins {

struct Manifest {
    struct Ui {
        std::optional<bool> openable;
        std::optional<std::string> main_window_url;
    };

    std::string id;
    std::string name;
    std::string version;
    std::optional<std::string> description;
    std::vector<std::string> permissions;
    std::string entry; // the module that is loaded first, within the folder
    std::optional<Ui> ui;

    // "" for none.
    std::string main_window_url() const;
};

struct Installed {
    Manifest manifest;
    fs::path folder;
    bool enabled = false;
};

// Ids become folder names, also on systems that reserve some of them.
bool is_valid_id(std::string_view id);
std::unexpected<Error> invalid_id(const json& id);

Result<Manifest> read_manifest(const fs::path& folder);
// From its text.
Result<Manifest> parse_manifest(std::string_view text);

bool read_enabled(const fs::path& folder);
Result<> write_enabled(const fs::path& folder, bool enabled);
// Makes the folder's scripts ES modules for the tools that their author may use.
void ensure_package_json(const fs::path& folder, const std::string& id);

// By name. Folders whose manifest can't be used are left out, and logged.
std::vector<Installed> scan(const fs::path& plugins_folder);

// As the page shows it. `opens_ui`: the running plugin has a function for that.
json described(const Installed& plugin, bool running, bool opens_ui);

} // namespace orvane_yorn::features::plugins
