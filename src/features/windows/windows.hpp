#pragma once
#include "features/feature.hpp"
#include "store/files.hpp"

// Which windows there are, and what opens them.
namespace orvane_yorn::features::windows {

extern const Feature feature;

// The connection that a window is bound to; "" when it follows the active tab, and `ended` when it has outlived that.
inline constexpr char ended[] = "ended";
std::string pinned_connection(App& app, std::string_view label);
// The one that a call's payload names, else that of its window.
std::string named_connection(App& app, std::string_view label, const json& payload);

// Whether the window that asked under that source can still take the answer.
bool awaits_answer(App& app, std::string_view source);

// Brings a window to the front, also from hiding.
void raise(App& app, const std::string& label);
// For a program that is ending. A plugin's own windows stay till the end.
void hide_all(App& app);

// Outside the program. Only http, https and mailto: addresses come from servers and web services.
Later<Result<>> open_external_safe(App& app, std::string_view address);
// In the desktop's file manager.
Later<Result<>> open_folder(App& app, const fs::path& folder);

} // namespace orvane_yorn::features::windows
