#pragma once
#include <cstdint>

// Why something happened, as a notification's "reasonid" says.
namespace orvane_yorn::session::reason {

inline constexpr std::int64_t own_will = 0;
inline constexpr std::int64_t moved = 1;
inline constexpr std::int64_t came_into_view = 2; // they were there before, but not to be seen
inline constexpr std::int64_t timed_out = 3;
inline constexpr std::int64_t channel_kick = 4;
inline constexpr std::int64_t server_kick = 5;
inline constexpr std::int64_t ban = 6;
inline constexpr std::int64_t left = 8;
inline constexpr std::int64_t channel_edited = 10;

} // namespace orvane_yorn::session::reason
