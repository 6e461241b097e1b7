#include "features/plugins/shortcuts.hpp"

#include "base/text.hpp"

#include <algorithm>
#include <map>

namespace orvane_yorn::features::plugins {
namespace {

std::string key_name(std::string_view piece)
{
    static const std::map<std::string_view, std::string_view> names = {{"commandorcontrol", "ctrl"},
                                                                       {"cmdorctrl", "ctrl"},
                                                                       {"control", "ctrl"},
                                                                       {"command", "meta"},
                                                                       {"cmd", "meta"},
                                                                       {"super", "meta"},
                                                                       {"option", "alt"},
                                                                       {"altgr", "altright"},
                                                                       {"plus", "+"},
                                                                       {"return", "enter"},
                                                                       {"esc", "escape"},
                                                                       {"up", "arrowup"},
                                                                       {"down", "arrowdown"},
                                                                       {"left", "arrowleft"},
                                                                       {"right", "arrowright"},
                                                                       {"numadd", "vk107"},
                                                                       {"numsub", "vk109"},
                                                                       {"numdec", "vk110"},
                                                                       {"numdiv", "vk111"},
                                                                       {"nummult", "*"}};
    const std::string name = ascii_lower(piece);
    if (auto found = names.find(name); found != names.end())
        return std::string(found->second);
    const bool is_digit = name.size() == 4 && name.starts_with("num") && g_ascii_isdigit(name[3]);
    return is_digit ? "numpad" + name.substr(3) : name;
}

} // namespace

std::string key_names(std::string_view accelerator)
{
    // An empty piece stands for the plus key: "Ctrl++" has two.
    std::vector<std::string> names;
    for (const std::string_view piece : split(accelerator, '+')) {
        if (const std::string_view name = trim(piece); !name.empty())
            names.push_back(key_name(name));
        else if (names.empty() || names.back() != "+")
            names.emplace_back("+");
    }
    return join(names, "+");
}

bool Shortcuts::add(const std::string& accelerator)
{
    auto binding = voice::hotkeys::Binding::parse(key_names(accelerator));
    if (!binding || contains(accelerator))
        return false;
    list.push_back({accelerator, std::move(*binding)});
    return true;
}

void Shortcuts::remove(std::string_view accelerator)
{
    std::erase_if(list, [&](const Shortcut& it) { return it.accelerator == accelerator; });
}

bool Shortcuts::contains(std::string_view accelerator) const
{
    return std::ranges::find(list, accelerator, &Shortcut::accelerator) != list.end();
}

std::vector<std::string> Shortcuts::pressed(const std::function<bool(const voice::hotkeys::Binding&)>& is_down)
{
    std::vector<std::string> fired;
    for (Shortcut& shortcut : list) {
        const bool down = is_down(shortcut.binding);
        if (down && !std::exchange(shortcut.held, down))
            fired.push_back(shortcut.accelerator);
        shortcut.held = down;
    }
    return fired;
}

} // namespace orvane_yorn::features::plugins
