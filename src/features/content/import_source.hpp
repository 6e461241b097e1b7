#pragma once
#include "platform/paths.hpp"

// From where packs and themes are imported. All of it blocks.
namespace orvane_yorn::features::content {

struct Importable {
    std::vector<std::string_view> archives;
    std::vector<std::string_view> files; // each stands for the folder in which it lies
    TextKey refusal; // of any other file
    Result<> (*unpack)(const fs::path& archive, const fs::path& folder);
};

struct ImportSource {
    fs::path folder;
    bool is_imported = false; // it lies below `root` already
    std::string id; // then the name of its folder there; "" for the root itself
    std::optional<platform::Temporary> unpacked;
};

// `data` is the program's folder.
Result<ImportSource> open_import(const fs::path& path, const fs::path& data, const fs::path& root,
                                 const Importable& kinds);

// Unpacks a ZIP or tar archive, told by its first bytes before its name.
Result<> unpack_pack(const fs::path& archive, const fs::path& folder);

} // namespace orvane_yorn::features::content
