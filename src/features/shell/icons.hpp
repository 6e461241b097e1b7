#pragma once
#include "desktop/menu.hpp"

// Small pictures for menus and the tray. Each gives nothing when its input is of no use. Work for the pool.
namespace orvane_yorn::features::shell {

using Icon = std::optional<desktop::Rgba>;

// By its name in the page's icon sheet.
Icon from_sprite(std::string_view name);
// SVG, or any picture that a server may have.
Icon from_data_url(std::string_view url);

// Made a square of `side` when it is larger.
Icon decode_raster(std::string_view bytes, int side);

} // namespace orvane_yorn::features::shell
