/*
 * Gathers what the program can tell about itself: library versions, the build record's version and
 * channel, and the changelog. about_info joins these with the user's settings into one JSON
 * object, and its list of packages and its shell version come from the same build-time text.
 */
#include "platform/about.hpp"

#include "base/assets.hpp"
#include "base/payload.hpp"
#include "base/text.hpp"
#include "platform/build.hpp"

#include <fmt/format.h>
#include <leveldb/db.h>

namespace orvane_yorn::platform {
namespace {

// The build names them: "name=version name=version"
json packages()
{
    json versions = {{"leveldb", {fmt::format("{}.{}", leveldb::kMajorVersion, leveldb::kMinorVersion)}}};
    // Each name maps to an array, so a name listed twice keeps both versions: "a=1 a=2" gives a
    // the list 1, 2.
    for (std::string_view entry : split(trim(YORN_PACKAGES), ' '))
        versions[std::string(entry.substr(0, entry.find('=')))].push_back(entry.substr(entry.find('=') + 1));
    return versions;
}

} // namespace

std::string shell_version()
{
    // Takes the first version listed. The build has to name gtk+-3.0, else the null found here
    // can't become a string and throws.
    return packages()["gtk+-3.0"][0];
}

json about_info(const json& settings, const std::string& web_view_version)
{
    const json& record = build_record();
    const Version version = app_version();
    const std::uint64_t timestamp = version.timestamp.value_or(0);
    return {
        {"arch", "x86_64"},
        {"buildIndex", integer(member(record, "clientVersion"), "buildIndex").value_or(0)},
        {"buildTimestamp", timestamp},
        {"buildType", "release"},
        {"channel", opt_text(settings, "updateChannel").value_or(opt_text(record, "clientChannel").value_or("beta"))},
        {"electronVersion", ""},
        {"installAvailable", false},
        {"isPortable", false},
        {"os", "linux x86_64"},
        {"packages", packages()},
        {"productName", opt_text(record, "productName").value_or("Orvane Yorn")},
        {"protocolVersion", version.text()},
        {"shellVersion", shell_version()},
        {"timestamp", timestamp},
        {"version", version.text()},
        {"webviewVersion", web_view_version},
    };
}

std::string changelog_text(std::string_view language)
{
    // Only the first two letters count, in either case: "de-AT" and "DE" get German, "fr" gets
    // English. A missing asset makes value() throw.
    return asset(ascii_lower(language).starts_with("de") ? "/resources/changelog/de.txt"
                                                         : "/resources/changelog/en.txt")
        .value();
}

} // namespace orvane_yorn::platform
