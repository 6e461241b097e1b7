/*
 * Names the game behind a program's path. game_at tries three sources in turn: a short table of
 * file names, the Catalog, and at last the folder in which a game library keeps the program.
 * compact shrinks a raw list of applications to the names and programs from which a Catalog is
 * built, so it has to run before that. Paths are compared in lower case and with forward slashes,
 * so Windows and Linux spellings meet.
 */
#include "features/activity/games.hpp"

#include "base/payload.hpp"
#include "base/sort.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <array>

namespace orvane_yorn::features::activity {
namespace {

constexpr std::pair<std::string_view, std::string_view> well_known[] = {
    {"cs2", "Counter-Strike 2"},
    {"csgo", "Counter-Strike: Global Offensive"},
    {"dota2", "Dota 2"},
    {"league of legends", "League of Legends"},
    {"valorant-win64-shipping", "VALORANT"},
    {"fortniteclient-win64-shipping", "Fortnite"},
    {"r5apex", "Apex Legends"},
    {"r5apex_dx12", "Apex Legends"},
    {"gta5", "Grand Theft Auto V"},
    {"gta5_enhanced", "Grand Theft Auto V"},
    {"rocketleague", "Rocket League"},
    {"overwatch", "Overwatch 2"},
    {"minecraft.windows", "Minecraft"},
    {"eldenring", "ELDEN RING"},
    {"rustclient", "Rust"},
    {"destiny2", "Destiny 2"},
    {"wow", "World of Warcraft"},
    {"wowclassic", "World of Warcraft Classic"},
    {"hearthstone", "Hearthstone"},
    {"diablo iv", "Diablo IV"},
    {"cod", "Call of Duty"},
    {"pubg", "PUBG: BATTLEGROUNDS"},
    {"tslgame", "PUBG: BATTLEGROUNDS"},
    {"escapefromtarkov", "Escape from Tarkov"},
    {"rainbowsix", "Rainbow Six Siege"},
    {"rainbowsix_vulkan", "Rainbow Six Siege"},
    {"fifa23", "EA SPORTS FC"},
    {"fc24", "EA SPORTS FC 24"},
    {"fc25", "EA SPORTS FC 25"},
    {"factorio", "Factorio"},
    {"terraria", "Terraria"},
    {"stardew valley", "Stardew Valley"},
    {"palworld-win64-shipping", "Palworld"},
    {"helldivers2", "HELLDIVERS 2"},
    {"deadlock", "Deadlock"},
    {"marvel-win64-shipping", "Marvel Rivals"},
    {"openomsi", "openOMSI"},
    {"omsi", "OMSI 2"},
};

// Spelled as with_slashes and ascii_lower leave a path, with a slash at both ends so that only
// whole folder names match.
constexpr std::string_view libraries[] = {
    "/steamapps/common/", "/epic games/",       "/riot games/", "/ubisoft game launcher/games/",
    "/ea games/",         "/gog galaxy/games/", "/xboxgames/",  "/battle.net/games/",
    "/heroic/",           "/lutris/games/",
};

// Folders of a library that hold tools, without what separates their words.
constexpr std::string_view tools[] = {
    "riotclient", "launcher", "epiconlineservices", "steamworksshared", "steamcontrollerconfigs", "steamvr", "directx",
    "vcredist",   "proton",   "steamlinuxruntime",  "wallpaperengine",
};

// One launcher keeps its own things where its games lie.
constexpr std::string_view launcher_library = "/heroic/", launcher_folders[] = {"tools", "resources", "prefixes"};

// Programs that come with a game.
constexpr std::string_view helpers[] = {
    "unitycrashhandler", "crashreport", "crashhandler", "launcher", "setup", "unins",
    "easyanticheat",     "battleye",    "redist",       "updater"};

template <std::size_t count> bool contains_any(std::string_view text, const std::string_view (&words)[count])
{
    return std::ranges::any_of(words, [&](std::string_view word) { return text.contains(word); });
}

std::string with_slashes(std::string_view path)
{
    return replace_all(path, "\\", "/");
}

std::string_view last_piece(std::string_view path)
{
    // Without a slash rfind gives npos, and npos + 1 is 0, so the whole text is returned. The
    // result is a view into the argument and lives no longer than that.
    return path.substr(path.rfind('/') + 1);
}

// The last piece, in lower case and without ".exe".
std::string exe_stem(std::string_view path)
{
    // The view points into a temporary text, which lasts until lower has made its copy; it mustn't
    // be kept in a variable first.
    std::string stem = lower(last_piece(with_slashes(path)));
    if (stem.ends_with(".exe"))
        stem.resize(stem.size() - 4);
    return stem;
}

bool is_tool(std::string_view folder)
{
    std::string joined = lower(folder);
    // "Proton 9.0" becomes "proton90", which contains "proton", and "Steamworks Shared" becomes
    // "steamworksshared".
    std::erase_if(joined, [](char c) { return c == ' ' || c == '_' || c == '-' || c == '.'; });
    return contains_any(joined, tools);
}

// "Half_Life.Remastered" gives "Half Life Remastered".
std::string title_of(std::string folder)
{
    std::ranges::replace_if(folder, [](char c) { return c == '.' || c == '_'; }, ' ');
    std::vector<std::string> words;
    for (std::string_view word : split(folder, ' '))
        if (!trim(word).empty())
            words.push_back(trimmed(word));
    return join(words, " ");
}

// The programs of one application, for the systems that games run on here.
json programs_of(const json& application)
{
    json programs = json::array();
    for (const json& entry : member(application, "executables")) {
        const std::string system = text(entry, "os"), name = text(entry, "name");
        if ((system == "win32" || system == "linux") && !boolean(entry, "is_launcher") && opt_text(entry, "name")
            && !name.starts_with('>'))
            programs.push_back(lower(name));
    }
    return programs;
}

} // namespace

Catalog::Catalog(const json& games)
{
    for (const json& game : games) {
        const std::string name = trimmed(text(game, "n"));
        if (name.empty() || !member(game, "x").is_array())
            continue;
        for (const json& program : game["x"]) {
            std::string path = with_slashes(lower(trim(text(program, bare))));
            // The file name is copied before the path is moved away, as a view would be left
            // pointing into the moved text. A path that ends in a slash has no file name and is
            // skipped.
            if (const std::string file(last_piece(path)); !file.empty())
                by_file[file].push_back({std::move(path), name});
        }
    }
    // Longest path first, as game_for takes the first that fits: for /x/bin/run.exe the entry
    // bin/run.exe must be tried before a bare run.exe, which fits wherever the file lies.
    for (auto& [file, entries] : by_file)
        if (entries.size() > 1)
            sort_by(entries, [](const Entry& entry) { return -std::ssize(entry.path); });
}

std::optional<std::string> Catalog::game_for(std::string_view program) const
{
    const std::string path = lower(with_slashes(program));
    // The slash before the entry makes it match from the start of a folder's name: bin/run.exe
    // fits /x/bin/run.exe but not /x/cabin/run.exe.
    if (const auto found = by_file.find(last_piece(path)); found != by_file.end())
        for (const Entry& entry : found->second)
            if (path == entry.path || path.ends_with("/" + entry.path))
                return entry.game;
    return {};
}

// Gives an empty array for input that isn't a list, and drops applications without usable
// programs, so the caller can judge the list by its size.
json compact(const json& applications)
{
    json games = json::array();
    if (applications.is_array())
        for (const json& application : applications)
            if (opt_text(application, "name") && member(application, "executables").is_array())
                if (json programs = programs_of(application); !programs.empty())
                    games.push_back({{"n", application["name"]}, {"x", std::move(programs)}});
    return games;
}

std::optional<std::string> folder_game(std::string_view given)
{
    // ascii_lower keeps every byte in its place, so a position found in the lowered text also
    // holds in the original, whose spelling the title needs. From
    // /home/u/steamapps/common/Half_Life/hl.exe the rest is Half_Life/hl.exe and the title Half
    // Life.
    const std::string path = with_slashes(given), lowered = ascii_lower(path);
    for (std::string_view library : libraries) {
        const std::size_t at = lowered.find(library);
        if (at == lowered.npos)
            continue;
        const std::string_view rest = std::string_view(path).substr(at + library.size());
        const std::string_view folder = trim(rest.substr(0, rest.find('/')));
        if (folder.empty() || !rest.contains('/'))
            continue;
        const bool is_launcher =
            library == launcher_library && std::ranges::count(launcher_folders, ascii_lower(folder)) > 0;
        // A tool's folder ends the search with nothing; the libraries further down the list aren't
        // tried.
        return is_launcher || is_tool(folder) ? std::nullopt : std::optional(title_of(std::string(folder)));
    }
    return {};
}

std::optional<std::string> game_at(std::string_view path, const Catalog& catalog)
{
    const std::string stem = exe_stem(path);
    if (trim(stem).empty())
        return {};
    for (const auto& [program, game] : well_known)
        if (stem == program)
            return std::string(game);
    if (auto game = catalog.game_for(path))
        return game;
    // Helpers are ruled out only for the guess by folder: UnityCrashHandler64.exe in a game's
    // folder mustn't pass as the game, but a match in the catalog holds whatever the file is
    // called.
    return contains_any(stem, helpers) ? std::nullopt : folder_game(path);
}

} // namespace orvane_yorn::features::activity
