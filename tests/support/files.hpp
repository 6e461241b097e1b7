#pragma once
#include <filesystem>
#include <string>

namespace orvane_yorn::tests {

struct TempFolder {
    TempFolder();
    TempFolder(const TempFolder&) = delete;
    ~TempFolder();

    std::filesystem::path path;
};

std::filesystem::path source_folder();
std::filesystem::path build_folder();

// "" when there is no such file.
std::string contents(const std::filesystem::path& path);
void put_file(const std::filesystem::path& path, std::string_view bytes);

} // namespace orvane_yorn::tests
