#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What the desktop draws outside the page: menus and the tray icon.
namespace orvane_yorn::desktop {

// Row by row from the top: red, green, blue and straight alpha.
struct Rgba {
    int width = 0;
    int height = 0;
    std::vector<std::uint8_t> rgba;

    bool operator==(const Rgba&) const = default;
};

struct MenuItem {
    enum class Kind { Normal, Separator, Check };

    Kind kind = Kind::Normal;
    std::string id;
    std::string label;
    bool enabled = true;
    bool checked = false;
    std::optional<Rgba> icon;
    std::vector<MenuItem> submenu;

    bool operator==(const MenuItem&) const = default;
};

struct Tray {
    std::string state; // what the icon shows, in a word
    Rgba icon;
    std::string tooltip;
    std::vector<MenuItem> menu; // flat, without icons and check marks

    bool operator==(const Tray&) const = default;
};

struct TrayEvent {
    // A notification area may come and go while the program runs.
    enum class Kind { Appeared, Vanished, Activated, Chosen };

    Kind kind;
    std::string item;
};

} // namespace orvane_yorn::desktop
