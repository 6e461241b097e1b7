#pragma once
#include "features/feature.hpp"

// The tables of this feature's commands, and what its files need of each other.
namespace orvane_yorn::features::windows {

extern const Commands description_commands, dialog_commands, link_commands, poke_commands, popout_commands,
    view_commands;

// A command that does this, and answers that it is done.
template <typename Deed> auto done(Deed deed)
{
    return [deed](const Ctx& ctx) {
        deed(*ctx.app);
        return ok();
    };
}

inline constexpr char poke_label[] = "poke-received", tree_label[] = "channel-tree";

// Makes the main window, and the tree's if the last run left it popped out.
void restore_view(App& app);
void tree_window_closed(App& app);
void description_closed(App& app);
// Empties the list. The window only hides, so that the next poke shows at once.
void dismiss_poke(App& app);
// Windows that the main window's page opens and draws into.
void on_popout_event(App& app, const desktop::WindowEvent& event);

// A link that a window of the page may not follow itself.
void route_external(App& app, std::string_view address);
void on_preview_event(App& app, const desktop::WindowEvent& event);
// The connect links that the program is started with.
void take_launch_links(App& app, const std::vector<std::string>& arguments, bool again);

} // namespace orvane_yorn::features::windows
