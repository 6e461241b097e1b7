#pragma once
#include "base/json.hpp"

#include <map>
#include <optional>
#include <vector>

namespace orvane_yorn::features::activity {

// Which program is which game. Some are known by the program's own name alone, some by the folder they lie in.
class Catalog {
public:
    Catalog() = default;
    // From [{"n": NAME, "x": [PROGRAM, …]}, …]
    explicit Catalog(const json& games);

    std::optional<std::string> game_for(std::string_view program) const;
    std::size_t size() const { return by_file.size(); }

private:
    struct Entry {
        std::string path, game;
    };
    std::map<std::string, std::vector<Entry>, std::less<>> by_file; // the longest path first
};

// The games in the public list of applications, as the catalog takes them.
json compact(const json& applications);

// The game in whose folder of a game library the program lies.
std::optional<std::string> folder_game(std::string_view path);
// By all that is known: the well-known games, the catalog, the folder.
std::optional<std::string> game_at(std::string_view path, const Catalog& catalog);

} // namespace orvane_yorn::features::activity
