#pragma once
#include "features/feature.hpp"

// The small pictures of servers, channels, groups and clients. Up to 1000 their numbers mean pictures of our own; all
// others are files in the server's store, which are kept in memory and in the data folder. A server bans who asks for
// too much at once, so icons are fetched one after the other, and what it doesn't have isn't asked for again.
namespace orvane_yorn::features::files::icons {

inline constexpr std::uint32_t last_local_icon = 1000;

// The number as servers write it, perhaps below 0.
inline std::uint32_t icon_id(std::int64_t number)
{
    return std::uint32_t(number);
}

// "/icon_3000000000" and, as other servers call it, "/icon_-1294967296".
std::vector<std::string> remote_paths(std::uint32_t id);
// Letters, digits, "-", "." and "_"; each run of others becomes one "_".
std::string sanitize(std::string_view text);

// From memory, the data folder or the server, in this order. Every failure is an answer too.
Task<json> resolve(Ctx ctx, std::string server_uid, std::uint32_t id);

// The user has put it on that server, or taken it away.
Task<> keep(App* app, std::string server_uid, std::uint32_t id, std::string bytes);
Task<> forget(App* app, std::string server_uid, std::uint32_t id);

// Every row from the server, after `take_file_row`: what it announces is asked for anew.
void on_row(Tab& tab, const codec::ParsedCommand& item, bool is_new_port);

} // namespace orvane_yorn::features::files::icons
