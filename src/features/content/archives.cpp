#include "features/content/archives.hpp"

#include "base/text.hpp"
#include "platform/archive.hpp"
#include "platform/paths.hpp"

#include <fstream>

namespace orvane_yorn::features::content {
namespace {

enum class Kind { Zip, Tar, WebPage, Unknown };

Kind kind_of(const fs::path& archive)
{
    std::string head(512, 0);
    std::ifstream file(archive, std::ios::binary);
    file.read(head.data(), std::streamsize(head.size()));
    head.resize(std::size_t(file.gcount()));

    const std::string start = ascii_lower(trim(valid_utf8(head.substr(0, 64))));
    if (head.starts_with('<') || start.starts_with("<!doctype") || start.starts_with("<html")
        || start.starts_with("<?xml"))
        return Kind::WebPage;
    for (const char* signature : {"PK\3\4", "PK\5\6", "PK\7\b"})
        if (head.starts_with(signature))
            return Kind::Zip;
    if (head.starts_with("\x1F\x8B") || (head.size() >= 262 && head.substr(257).starts_with("ustar")))
        return Kind::Tar;
    const std::string ending = platform::extension(archive);
    if (ending == ".zip" || ending == ".ts3_soundpack")
        return Kind::Zip;
    return ending == ".tgz" || ending == ".gz" || ending == ".tar" ? Kind::Tar : Kind::Unknown;
}

} // namespace

Result<> extract(const fs::path& archive, const fs::path& folder, std::string_view label)
{
    using enum platform::ArchiveKind;
    const Kind kind = kind_of(archive);
    if (kind == Kind::WebPage)
        return fail("Download lieferte HTML statt eines Soundpack-Archivs (URL/API prüfen).");
    if (kind != Kind::Tar) {
        const Result<> unpacked = platform::unpack(archive, folder, Zip);
        if (unpacked)
            return unpacked;
        if (kind == Kind::Zip)
            return fail(fmt::format("{} ({})", label, unpacked.error().text));
    }
    const Result<> unpacked = platform::unpack(archive, folder, Tar);
    return unpacked ? unpacked : fail("Archiv konnte nicht entpackt werden (tar).");
}

} // namespace orvane_yorn::features::content
