#pragma once
#include "voice/hotkeys.hpp"

#include <functional>

namespace orvane_yorn::features::plugins {

// "CommandOrControl+Shift+K" as the voice engine's key names.
std::string key_names(std::string_view accelerator);

// The key combinations that one plugin waits for, by the texts that it gave.
class Shortcuts {
public:
    // False when the text names no keys, or is there already.
    bool add(const std::string& accelerator);
    void remove(std::string_view accelerator);
    void clear() { list.clear(); }
    bool contains(std::string_view accelerator) const;
    bool empty() const { return list.empty(); }

    // Those that were pressed since the last look, once for each press.
    std::vector<std::string> pressed(const std::function<bool(const voice::hotkeys::Binding&)>& is_down);

private:
    struct Shortcut {
        std::string accelerator;
        voice::hotkeys::Binding binding;
        bool held = true; // what is down already when it is registered doesn't count
    };
    std::vector<Shortcut> list;
};

} // namespace orvane_yorn::features::plugins
