#pragma once
#include "features/feature.hpp"

// How a page reaches the video thread, which runs only while somebody needs it.
namespace orvane_yorn::features::media {

// {"address", "localAddress", "stunAddress", "stunPort"}
Task<Reply> open_road(Ctx ctx, json payload);
// {"capture": "picker" | "whole-screen" | "none", "player", "thumbnails"}
Task<Reply> get_setup(Ctx ctx, json payload);

} // namespace orvane_yorn::features::media
