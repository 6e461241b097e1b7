/*
 * Changes settings in one program, copies its folder and starts a second program on the copy,
 * which must give the same answers. Each Choice pairs a command that changes something with the
 * question that shows it, so a new setting needs only one more row.
 */
#include "rig/rig.hpp"

namespace orvane_yorn::tests {
namespace {

struct Choice {
    std::string change;
    json payload;
    std::string question; // whose answer tells of it
};

const Choice choices[] = {
    {"activity:set-settings", {{"share", false}, {"music", false}}, "activity:get-settings"},
    {"connection:set-quit-message", {{"message", "Good night"}}, "connection:get-quit-message"},
    {"app:patch-status-bar-display-preferences", {{"ping", true}}, "app:get-status-bar-display-preferences"},
    {"voice:apply-audio-settings", {{"autoGain", true}, {"masterVolume", 37}}, "voice:get-persisted-audio-preferences"},
    {"bookmarks:save", {{"label", "Home"}, {"address", "home.example"}}, "bookmarks:list"},
    {"identity:create", "Second", "identity:list"},
    {"updater:set-channel", "release", "updater:get-channel"},
};

TEST(Restart, KeepsWhatTheUserHasChosen)
{
    const auto everything = fs::copy_options::recursive | fs::copy_options::overwrite_existing;
    TempFolder folder;
    std::map<std::string, json> chosen;
    {
        Rig rig;
        for (const auto& [change, payload, question] : choices) {
            const json before = rig.get(question);
            rig.get(change, payload);
            chosen[question] = rig.get(question);
            // A change without effect would prove nothing, since the second program would give the
            // same answer by default.
            EXPECT_NE(chosen[question], before) << question;
        }
        rig.loop.wait(rig.app->store.written());
        // Copied while the first program still runs, so what it might save on closing cannot
        // count. The wait above lets pending writes finish first.
        fs::copy(rig.folder.path, folder.path, everything);
    }
    // The setup step fills the folder before the program reads it.
    Rig rig([&](orvane_yorn::Setup& setup) { fs::copy(folder.path, setup.folder, everything); });
    for (const auto& [question, answer] : chosen)
        EXPECT_EQ(rig.get(question), answer) << question;
}

} // namespace
} // namespace orvane_yorn::tests
