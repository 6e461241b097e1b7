#pragma once
#include "desktop/menu.hpp"

// The pictures of the tray icon.
namespace orvane_yorn::features::shell {

enum class TrayState { Normal, Talking, MicrophoneMuted, SpeakersMuted };

// `talk_color` is "#rrggbb".
desktop::Rgba icon_for(const desktop::Rgba& base, TrayState state, std::string_view talk_color);

} // namespace orvane_yorn::features::shell
