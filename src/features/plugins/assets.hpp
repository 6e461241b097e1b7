#pragma once
#include "features/feature.hpp"

namespace orvane_yorn::features::plugins {

// All that a plugin's page loads and asks, under the address of one running host.
Task<desktop::SchemeResponse> serve(App* app, desktop::SchemeRequest request);

// A request's body is at most this long; the page sends longer texts in pieces.
inline constexpr std::size_t longest_piece = 4 << 20;

} // namespace orvane_yorn::features::plugins
