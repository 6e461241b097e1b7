#pragma once
#include "features/bots/player.hpp"

namespace orvane_yorn::features::bots {

// How much the server is asked first.
enum class InfoMode {
    Cached, // nothing
    Load, // all about the bot, and to tell of changes from now on
    Refresh, // how far its player is, and what is still missing
};

struct NamedBot : Bot {
    std::int64_t playlist = 0;
    std::int64_t replay_index = 0;
};

// The bot that a call names: by "u-7" or the client's number, and by its own in the database.
Bot bot_in(const json& payload);

// The errors say that there is no server, no such bot or, if one is needed, no playlist.
Task<Result<NamedBot>> require_info(Ctx ctx, Bot named, InfoMode mode);
Task<Result<NamedBot>> require_playlist(Ctx ctx, Bot named, InfoMode mode);

// What the page shows of a bot; null when there is none.
Task<Reply> get_info(Ctx ctx, Bot named, InfoMode mode);
Task<Reply> refreshed(Ctx ctx, Bot named);

// Fetches the songs of a playlist. Those that are known stay until the new ones are there.
Task<> load_playlist(TabRef tab, std::int64_t playlist);

} // namespace orvane_yorn::features::bots
