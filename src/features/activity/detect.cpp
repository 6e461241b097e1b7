/*
 * Looks for a running game in the process table and for a playing song through playerctl. For each
 * process the executable's path, or a better one from its command line, goes to game_at, and the
 * first match ends the search. The music side asks playerctl two questions, each within a time
 * limit, and a failure of either means that nothing plays.
 */
#include "features/activity/detect.hpp"

#include "base/glib.hpp"
#include "base/text.hpp"
#include "platform/process.hpp"
#include "store/files.hpp"

#include <algorithm>

namespace orvane_yorn::features::activity {
namespace {

constexpr std::size_t longest_command_line = 1 << 20;
constexpr Loop::Time patience = 2s;

// Games of other systems run inside a program of their own, and stand on its command line. Other arguments may be
// anything that somebody looks at.
std::string program_of(const fs::path& process, std::string program)
{
    if (folder_game(program))
        return program;
    const auto line = store::read_file(process / "cmdline", longest_command_line);
    if (!line || !*line)
        return program;
    const auto pieces = split(**line, '\0');
    // The first argument counts whatever its name, the others only as .exe files: after a runner
    // may come Z:\steamapps\common\Portal\portal.exe, in which folder_game finds Portal.
    for (std::size_t at = 0; at < pieces.size(); ++at)
        if ((at == 0 || ascii_lower(pieces[at]).ends_with(".exe")) && folder_game(pieces[at]))
            return valid_utf8(pieces[at]);
    return program;
}

Task<std::string> ask_player(std::vector<std::string> words)
{
    words.insert(words.begin(), {"playerctl", "--player=spotify"});
    const Result<platform::Exit> answer =
        co_await platform::run_program(std::move(words), platform::Streams::Captured, patience);
    // A failed call gives empty text, which neither equals "Playing" nor contains the separator
    // that playing_music looks for.
    co_return answer && answer->succeeded() ? trimmed(valid_utf8(answer->output)) : "";
}

} // namespace

std::optional<Activity> running_game(const Catalog& catalog)
{
    std::error_code problem;
    for (const auto& entry : fs::directory_iterator("/proc", problem)) {
        const std::string id = entry.path().filename();
        if (!std::ranges::all_of(id, [](char c) { return g_ascii_isdigit(c); }))
            continue;
        // The link can't be read for kernel threads and, as a rule, for other users' processes, so
        // those are passed over.
        const fs::path program = fs::read_symlink(entry.path() / "exe", problem);
        if (problem)
            continue;
        if (const auto game = game_at(program_of(entry.path(), valid_utf8(program.string())), catalog))
            return Activity{"game", *game, ""};
    }
    return {};
}

Task<std::optional<Activity>> playing_music()
{
    if (take_text(g_find_program_in_path("playerctl")).empty() || co_await ask_player({"status"}) != "Playing")
        co_return std::nullopt;
    const std::string song = co_await ask_player({"metadata", "--format", "{{artist}} - {{title}}"});
    // Advertisements have the player's own name.
    if (lower(song).starts_with("spotify") || !song.contains(" - "))
        co_return std::nullopt;
    co_return Activity{"music", "Spotify", song};
}

} // namespace orvane_yorn::features::activity
