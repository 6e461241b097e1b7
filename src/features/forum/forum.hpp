#pragma once
#include "features/feature.hpp"

// The account at the maker's forum: login, badges, and an identity that the forum has signed.
namespace orvane_yorn::features::forum {

extern const Feature feature;

} // namespace orvane_yorn::features::forum
