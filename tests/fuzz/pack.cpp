/*
 * Unpacks any bytes as a zip and as a tar archive, then requires that nothing landed outside the
 * folder, that no links or oversized contents came out, and that the sound mapping names only
 * files within it.
 */
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/content/mapping.hpp"
#include "platform/archive.hpp"
#include "platform/paths.hpp"
#include "target.hpp"

#include <fmt/format.h>
#include <fstream>
#include <unistd.h>

namespace orvane_yorn {

// An archive that says it is a sound pack.
void fuzz::try_input(std::string_view bytes)
{
    // The process id keeps fuzzers that run side by side out of each other's folders.
    const fs::path place = fs::path("/dev/shm") / fmt::format("yorn-fuzz-{}", getpid());
    const fs::path archive = place / "archive", folder = place / "unpacked";
    fs::remove_all(place);
    fs::create_directories(place);
    std::ofstream(archive, std::ios::binary) << bytes;
    for (auto kind : {platform::ArchiveKind::Zip, platform::ArchiveKind::Tar}) {
        (void)platform::unpack(archive, folder, kind, platform::BadNames::Skip, {100, 1 << 20});
        // Only the archive and the unpacked folder may be here.
        require(std::distance(fs::directory_iterator(place), {}) <= 2);
        std::uintmax_t size = 0;
        // Unpacking may fail and leave no folder; the error code then makes the loop empty instead
        // of throwing.
        std::error_code gone;
        for (const auto& entry : fs::recursive_directory_iterator(folder, gone)) {
            require(!entry.is_symlink());
            size += entry.is_regular_file() ? entry.file_size() : 0;
        }
        require(size <= 1 << 20);

        std::ifstream settings(folder / "settings.ini", std::ios::binary);
        const std::string text(std::istreambuf_iterator<char>(settings), {});
        for (const auto& [event, file] : features::content::build_mapping_from_ini(valid_utf8(text), folder))
            require(platform::file_within(folder, file).has_value());
        fs::remove_all(folder);
    }
}

} // namespace orvane_yorn
