#pragma once
#include "base/json.hpp"
#include "runtime/loop.hpp"

namespace orvane_yorn::features::windows {

// What the desktop doesn't keep for us.
struct Registry {
    std::map<std::string, std::string, std::less<>> bindings; // the connection of a window, by label
    std::map<std::string, std::string, std::less<>> questions; // who asked another window, by the question's source
    std::vector<json> pokes; // the newest first
    Loop::Time poke_calls_until = Loop::Time::min(); // the last one's call for attention
    std::vector<std::string> popouts; // those that show a channel's video, the newest last
    json description; // what the description editor was opened with
    std::uint64_t description_rev = 0;
    std::string background; // of new windows in the light scheme; "" for that of their kind
};

} // namespace orvane_yorn::features::windows
