#pragma once
#include "base/json.hpp"

#include <cstdint>
#include <vector>

namespace orvane_yorn::voice::hotkeys {

// A key combination such as "Ctrl+Shift+F5".
struct Binding {
    // Virtual-key codes, any of which counts as that key.
    using Key = std::vector<std::uint16_t>;

    std::vector<Key> keys;
    bool mouse = false;

    // Nothing when a name is no key's, or there is none.
    static std::optional<Binding> parse(std::string_view text);

    // Whether it does its work also while somebody writes, because no text has a use for it.
    bool writes_nothing() const;
};

using NamedBindings = std::vector<std::pair<std::string, Binding>>;

// From a list of {"id", "binding"}; entries without an id or with an unusable binding are left out.
NamedBindings named_bindings(const json& list);

// What the page has bound. This desktop tells no program about keys pressed elsewhere, so the page's windows watch
// the keys themselves and say what is held.
struct Hotkeys {
    std::optional<Binding> ptt;
    bool ptt_enabled = false;
    NamedBindings holds, actions;
};

} // namespace orvane_yorn::voice::hotkeys
