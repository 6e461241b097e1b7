/*
 * Reads the include lines of the files under src and holds them against two rules: no file
 * includes from a floor above its own, and features don't use each other in a circle. all_includes
 * gathers the pairs of file and target, feature_of and floor_of turn a path into its place, and
 * the tests compare the places.
 */
#include "base/text.hpp"
#include "support/files.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

// From the top. A folder may include those after it; "features/*" are the single features.
const std::vector<std::string> floors = {"main",        "ipc",      "features/*", "features", "session", "tree",
                                         "link",        "voice",    "video",      "desktop",  "resolve", "platform",
                                         "connect_url", "identity", "codec",      "protocol", "qlz",     "store",
                                         "i18n",        "runtime",  "base"};

// own tells a quoted include from one in angle brackets; only the quoted ones are measured against
// the floors.
struct Include {
    std::string file, target;
    bool own;
};

std::vector<Include> all_includes()
{
    std::vector<Include> includes;
    const auto root = source_folder() / "src";
    for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
        const std::string text = entry.is_regular_file() ? contents(entry) : "";
        for (std::string_view line : split(text, '\n'))
            if (line.starts_with("#include "))
                includes.push_back({entry.path().lexically_relative(root),
                                    std::string(line.substr(10, line.find_first_of("\">", 10) - 10)), line[9] == '"'});
    }
    return includes;
}

// "features/info/state.hpp" gives "info". A file directly in features has only two names and gives
// "", which puts it on the plain "features" floor.
std::string feature_of(std::string_view path)
{
    auto names = split(path, '/');
    return names.size() > 2 && names[0] == "features" ? std::string(names[1]) : "";
}

std::size_t floor_of(std::string_view path)
{
    return std::ranges::find(floors, feature_of(path).empty() ? split(path, '/')[0] : "features/*") - floors.begin();
}

TEST(House, NoFolderIncludesOneAboveIt)
{
    const std::vector<Include> includes = all_includes();
    ASSERT_FALSE(includes.empty());
    for (const auto& [file, target, own] : includes) {
        SCOPED_TRACE(file + " includes " + target);
        // An unlisted folder gets floors.size(), so a new folder must first be entered in the
        // list.
        ASSERT_LT(floor_of(file), floors.size());
        EXPECT_TRUE(!own || floor_of(file) <= floor_of(target));
        const bool needs_main_thread =
            target.starts_with("gtk/") || target.starts_with("gdk/") || target.starts_with("webkit");
        EXPECT_TRUE(!needs_main_thread || file.starts_with("desktop/gtk/"));
    }
}

TEST(House, FeaturesSeeOnlyEachOthersHeadersAndNeverInACircle)
{
    std::map<std::string, std::set<std::string>> uses;
    for (const auto& [file, target, own] : all_includes()) {
        // Files outside the features are kept under the empty name. No feature uses that name, so
        // they can't close a circle.
        const std::string user = feature_of(file), used = feature_of(target);
        if (used.empty() || used == user)
            continue;
        EXPECT_EQ(target, "features/" + used + "/" + used + ".hpp") << file;
        uses[user].insert(used);
    }
    auto stands_free = [&](const auto& entry) {
        return std::ranges::none_of(entry.second, [&](const std::string& used) { return uses.contains(used); });
    };
    // Each pass drops the users whose features use nothing more themselves. With a using b and b
    // using c, b goes before a; a circle never gets smaller and is left over.
    while (std::erase_if(uses, stands_free) > 0) {}
    EXPECT_THAT(uses, testing::IsEmpty());
}

} // namespace
} // namespace orvane_yorn::tests
