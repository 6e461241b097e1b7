#pragma once
#include "base/row.hpp"

// How the tree reads what a server wrote. Blanks around a value don't matter; what is malformed reads as 0 or false.
namespace orvane_yorn::tree {

std::int64_t n(const Row& row, std::string_view property);
// "1", "on" or "true".
bool flag(const Row& row, std::string_view property);
// Servers write the same icon signed or unsigned.
std::uint32_t icon(const Row& row, std::string_view property);
// "client_servergroups", without empty entries. They point into the row.
std::vector<std::string_view> server_groups_of(const Row& client);

inline constexpr std::int64_t query_client = 1;
inline constexpr std::int64_t music_bot = 4;

bool looks_like_music_bot(const Row& client);
std::int64_t client_type(const Row& client);
// People and music bots stand in the tree and in the log; query clients and the like don't.
bool is_shown(std::int64_t client_type);

} // namespace orvane_yorn::tree
