#pragma once
#include "base/url.hpp"
#include "desktop/desktop.hpp"

// What a web view may do. It wants its answers at once, so these depend on nothing but a label and an address.
namespace orvane_yorn::desktop {

bool is_app_url(const Url& url);
// A public web address: nothing on this machine.
std::optional<Url> preview_target(std::string_view address);

bool may_navigate(std::string_view label, std::string_view address);
// Whether this window's request for a new one is granted.
bool opens_popout(std::string_view label, std::string_view address);
WindowOptions popout_options(int number);

enum class Permission { Microphone, Camera, DisplayCapture, Notifications, Other };
// `address` is that of the top document, not of the frame that asks.
bool decide(std::string_view label, std::string_view address, Permission permission);

} // namespace orvane_yorn::desktop
