#pragma once
#include "base/json.hpp"

// What the about window and the changelog window show.
namespace orvane_yorn::platform {

// Of the GTK that the program was built with.
std::string shell_version();
json about_info(const json& settings, const std::string& web_view_version);
// German or English, with its byte-order mark.
std::string changelog_text(std::string_view language);

} // namespace orvane_yorn::platform
