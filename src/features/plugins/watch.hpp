#pragma once
#include "features/app.hpp"

// What plugins are told without asking, and the scene that follows them. It costs nothing while no plugin runs.
namespace orvane_yorn::features::plugins {

// Looks at the connections five times a second for as long as a plugin runs.
void watch(App& app);

// The tab that carries the user's voice, else the active one; null when there is none.
TabRef voice_tab(App& app);

struct Client {
    std::int64_t id;
    std::string nickname; // the id when it has none
};
// Without query clients, in the order of their arrival.
std::vector<Client> clients_of(const Tab& tab);

// Sets the volumes that the scene asks for.
void apply_scene(App& app);
// Tells the page.
void publish_scene(App& app);

} // namespace orvane_yorn::features::plugins
