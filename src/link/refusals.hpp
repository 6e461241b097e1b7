#pragma once
#include "base/result.hpp"

#include <chrono>

// What a server's refusals mean: some servers tell it by the number, some only in words.
namespace orvane_yorn::link {

inline constexpr int missing_permission = 2568;
// In place of a server's number: this machine had no way to it, or no names yet.
inline constexpr int no_network = -2;

// Commands come too quickly for the server; what it refused has had no effect.
bool is_flooding(const Error& refusal);
// How long the server wants to be left alone.
std::chrono::seconds wanted_pause(const Error& refusal);
// There was nothing to list.
bool is_empty(const Error& refusal);
// Nothing, or not all, was there to list.
bool is_empty_or_partial(const Error& refusal);
// The same for the lists of music bots, whose servers have other words for it.
bool is_empty_or_shortened(const Error& refusal);
// It was so already.
bool is_no_modification(const Error& refusal);

} // namespace orvane_yorn::link
