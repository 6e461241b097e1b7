#pragma once
#include <string>
#include <string_view>

// What the people of the demo look like, and what they share.
namespace orvane_yorn::standin {

// `shapes` is SVG on a grid of 64.
std::string png(std::string_view shapes, int side);
// A face in colours of its own for each name.
std::string portrait(std::string_view name);

} // namespace orvane_yorn::standin
