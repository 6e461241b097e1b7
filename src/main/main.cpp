/*
 * Answers --help and --version by itself and leaves every other start to run_with_windows. These
 * two come first, so they neither claim the data folder nor need a desktop.
 */
#include "main/program.hpp"
#include "platform/build.hpp"

namespace orvane_yorn {
namespace {

constexpr char help[] = R"(Usage: orvane-yorn [--autostart] [--standard-look] [link]

  --autostart      start in the tray, if the settings say so
  --standard-look  leave the chosen theme aside, should it hide the settings
  --help           show this, and end
  --version        show the version, and end
  link             a connect link to open, such as oynserver://voice.example
)";

} // namespace
} // namespace orvane_yorn

int main(int count, char** words)
{
    using namespace orvane_yorn;
    const Launch launch{.arguments = {words + 1, words + count}};
    // Compares whole words at any position, so "--help=1" doesn't count.
    auto asks_for = [&](std::string_view option) { return std::ranges::count(launch.arguments, option) > 0; };
    if (asks_for("--help") || asks_for("--version")) {
        // With both options given, the help wins.
        fmt::print("{}", asks_for("--help") ? help : fmt::format("Orvane Yorn {}\n", platform::app_version().text()));
        return 0;
    }
    return run_with_windows(launch);
}
