/*
 * Turns written key combinations into virtual-key codes and judges which of them can act while
 * somebody writes. Binding::parse splits the text at its plus signs and asks key_named for the
 * codes of each name. named_bindings does this for a whole JSON list.
 */
#include "voice/hotkeys.hpp"

#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/text.hpp"

#include <glib.h>
#include <map>

namespace orvane_yorn::voice::hotkeys {
namespace {

using Key = Binding::Key;

// clang-format off
const std::map<std::string_view, Key> named_keys = {
    {"ctrl", {17, 162, 163}}, {"control", {17, 162, 163}}, {"shift", {16, 160, 161}}, {"alt", {18, 164, 165}},
    {"os", {91, 92}}, {"meta", {91, 92}},
    {"ctrlleft", {162}}, {"controlleft", {162}}, {"ctrlright", {163}}, {"controlright", {163}},
    {"shiftleft", {160}}, {"shiftright", {161}}, {"altleft", {164}}, {"altright", {165}}, {"altgraph", {165}},
    {"space", {32}}, {"enter", {13}}, {"return", {13}}, {"tab", {9}}, {"esc", {27}}, {"escape", {27}},
    {"backspace", {8}}, {"insert", {45}}, {"delete", {46}},
    {"home", {36}}, {"end", {35}}, {"pageup", {33}}, {"pagedown", {34}},
    {"arrowup", {38}}, {"arrowdown", {40}}, {"arrowleft", {37}}, {"arrowright", {39}},
    {"control_l", {162}}, {"control_r", {163}}, {"shift_l", {160}}, {"shift_r", {161}}, {"alt_l", {164}},
    {"alt_r", {165}}, {"iso_level3_shift", {165}}, {"scroll_lock", {145}}, {"caps_lock", {20}}, {"num_lock", {144}},
    {"pause", {19}}, {"capslock", {20}}, {"numlock", {144}}, {"scrolllock", {145}},
    {"mouse3", {4}}, {"mouse4", {5}}, {"mouse5", {6}}, {"*", {106}}, {"-", {189, 109}},
};
// clang-format on

struct NumberedKeys {
    std::string_view prefix;
    std::uint16_t least, most, code_of_zero;
};

// The bounds include both ends. The number is added to code_of_zero: "f5" is 111 + 5 = 116,
// "numpad3" is 96 + 3 = 99.
constexpr NumberedKeys numbered_keys[] = {{"numpad", 0, 9, 96}, {"f", 1, 24, 111}, {"vk", 0, 65535, 0}};

std::optional<Key> key_named(std::string_view name)
{
    if (auto found = named_keys.find(name); found != named_keys.end())
        return found->second;
    // An empty optional compares less than any number, so a rest that can't be read fails the
    // first test, as "f25" fails the second. The search then goes on, which leaves a plain "f" to
    // the letters below.
    for (const auto& [prefix, least, most, code_of_zero] : numbered_keys)
        if (name.starts_with(prefix))
            if (auto number = parse_integer<std::uint16_t>(name.substr(prefix.size()));
                number >= least && number <= most)
                return Key{std::uint16_t(code_of_zero + *number)};
    if (name.size() == 1 && g_ascii_isalnum(name[0]))
        return Key{std::uint16_t(g_ascii_toupper(name[0]))};
    return {};
}

} // namespace

// "Ctrl+Shift+F5" gives {17, 162, 163}, {16, 160, 161} and {116}, in the order written, on which
// writes_nothing relies. One unknown name spoils the whole, or a shorter combination would be
// bound.
std::optional<Binding> Binding::parse(std::string_view text)
{
    Binding binding;
    for (std::string_view piece : split(text, '+')) {
        const std::string_view name = trim(piece);
        // Stray plus signs don't count: "Ctrl++F5" is "Ctrl+F5".
        if (name.empty())
            continue;
        std::optional<Key> key = key_named(ascii_lower(name));
        if (!key)
            return {};
        binding.keys.push_back(std::move(*key));
        binding.mouse = name.starts_with("mouse");
    }
    return binding.keys.empty() ? std::nullopt : std::optional(binding);
}

// Needs at least one key, which parse ensures. Ctrl+A passes by its first code, 17, and Shift+F5
// by its last key, 116; Shift+A fails, since 65 is not silent.
bool Binding::writes_nothing() const
{
    // Shift, Control, Alt, Pause and Caps Lock; all from F1 on.
    auto is_silent = [](std::uint16_t code) { return (code >= 16 && code <= 20) || code >= 112; };
    constexpr std::uint16_t control = 17, alt = 18;
    const std::uint16_t first = keys.front().front();
    return !mouse && (first == control || first == alt || std::ranges::all_of(keys.back(), is_silent));
}

// Anything but an array gives an empty list. The order is kept, and so are repeated ids.
NamedBindings named_bindings(const json& list)
{
    NamedBindings bindings;
    if (list.is_array())
        for (const json& entry : list) {
            std::string id = trimmed(text(entry, "id"));
            if (auto binding = Binding::parse(text(entry, "binding")); binding && !id.empty())
                bindings.emplace_back(std::move(id), std::move(*binding));
        }
    return bindings;
}

} // namespace orvane_yorn::voice::hotkeys
