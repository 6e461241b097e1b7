#pragma once
#include "features/feature.hpp"

// The account at the maker's forum: login, badges, and an identity that the forum has signed.
namespace orvane_yorn::features::forum {

extern const Feature feature;

// With which the user's account asks the maker's services; "" when nobody is logged in.
std::string auth_key(App& app);

} // namespace orvane_yorn::features::forum
