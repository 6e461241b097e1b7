/*
 * Gives tests a temporary folder that goes away with its TempFolder, the two folders named by the
 * build, and whole files read or written at once.
 */
#include "support/files.hpp"

#include "base/glib.hpp"

#include <fstream>

namespace orvane_yorn::tests {

TempFolder::TempFolder()
    : path(take_text(g_dir_make_tmp("yorn-test-XXXXXX", nullptr)))
{
}

TempFolder::~TempFolder()
{
    // With an error code remove_all does not throw for a failed removal, which in a destructor
    // would end the process.
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
}

std::filesystem::path source_folder()
{
    return YORN_SOURCE_DIR;
}

std::filesystem::path build_folder()
{
    return YORN_BUILD_DIR;
}

std::string contents(const std::filesystem::path& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void put_file(const std::filesystem::path& path, std::string_view bytes)
{
    // Missing folders are made first, as the stream makes none.
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary) << bytes;
}

} // namespace orvane_yorn::tests
