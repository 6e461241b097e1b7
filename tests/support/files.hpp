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

// A GIF of 16 by 16 dots, just as the program would write it. Another colour makes it another picture.
inline std::string small_picture(char colour = 'R')
{
    const std::string head("GIF89a\x10\0\x10\0\x80\0\0", 13), dots(",\0\0\0\0\x10\0\x10\0\0\2\2\x44\1\0;", 16);
    return head + std::string(6, colour) + dots;
}

} // namespace orvane_yorn::tests
