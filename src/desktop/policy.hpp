#pragma once
#include "base/url.hpp"
#include "desktop/desktop.hpp"

// What a web view may do. It wants its answers at once, so these depend on nothing but a label and an address.
namespace orvane_yorn::desktop {

// A public web address: nothing on this machine.
std::optional<Url> preview_target(std::string_view address);

// A page that a plugin serves on this machine.
bool is_plugin_page(const Url& url);

bool may_navigate(std::string_view label, std::string_view address);
// Beside those: what may be shown in a frame, and never in place of the window's own document.
bool may_be_framed(std::string_view label, std::string_view address, std::string_view player_origin);
// Whether this window's request for a new one is granted.
bool opens_popout(std::string_view label, std::string_view address);
WindowOptions popout_options(int number);

enum class Permission { Microphone, Camera, DisplayCapture, Notifications, Other };
// `address` is that of the top document, not of the frame that asks.
bool decide(std::string_view label, std::string_view address, Permission permission);

} // namespace orvane_yorn::desktop
