#pragma once
#include "features/feature.hpp"

// Running a server: bans, complaints, privilege keys, the client database and whatever else only its administrators
// see; and the server nicknames of the user's forum account.
namespace orvane_yorn::features::admin {

extern const Feature feature;

} // namespace orvane_yorn::features::admin
