#pragma once
#include "base/url.hpp"
#include "features/app.hpp"

namespace orvane_yorn::features::windows {

using desktop::WindowAction;

// What the desktop doesn't keep for us.
struct Registry {
    std::map<std::string, std::string, std::less<>> bindings; // the connection of a window, by label
    std::map<std::string, std::string, std::less<>> questions; // who asked another window, by the question's source
    std::set<std::string, std::less<>> left; // closed by their user; their pages end what was begun there
    std::vector<std::string> popouts; // those that show a channel's video, the newest last
    std::string background; // of new windows in the light scheme; "" for that of their kind
};

struct Request {
    std::string label; // of a kind
    std::string route = label;
    std::optional<std::string> title; // else the kind's
    std::optional<std::string> binding; // "" removes it; nothing leaves it as it is
    std::optional<desktop::Size> size; // for a window that is open already; a new one has its kind's
    bool retitle = false; // the same for the title
    bool child_of_main = false;
    bool hidden = false;
    bool fixed = false;
    bool takes_focus = true; // an open one; whoever types elsewhere when nobody asked for it goes on typing there
};

// Opens the kind's window, or points the open one at the route and raises it.
void open(App& app, const Request& request);
// For an editor or a picker that gives its result back: the calling window waits for it under that source.
void note_question(const Ctx& ctx, const std::string& source);
// The window has closed, or shows something else: nobody takes the answers any more.
void drop_questions(App& app, std::string_view label);
// Raises the main window, but not above a poke.
void show_main(App& app);
void show_main_if_hidden(App& app);

// "name?key=value"; empty values are left out.
std::string route_with(std::string_view name, FormFields query);
// A payload's member as a value of a query; "" for none.
std::string param(const json& payload, std::string_view key);
// The payload's connection, else the calling window's, else the active tab's; "" when there is none.
std::string dialog_connection(const Ctx& ctx, const json& payload);

} // namespace orvane_yorn::features::windows
