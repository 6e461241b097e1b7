#pragma once
#include "features/feature.hpp"

// Updates, the public server list and the forum login.
namespace orvane_yorn::features::services {

extern const Feature feature;

// A part of the program. The feature that knows the forum's ranks and badges hands in how a stored login is described
// to the page.
struct ForumAccount {
    static json without_badges(const json& login);
    std::function<json(const json& login)> describe = without_badges;
};

} // namespace orvane_yorn::features::services
