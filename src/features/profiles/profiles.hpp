#pragma once
#include "features/feature.hpp"

// Identities and bookmarks.
namespace orvane_yorn::features::profiles {

extern const Feature feature;

inline constexpr std::string_view default_nickname = "Orvane User";

struct ChosenIdentity {
    std::string id;
    std::string private_key;
    std::uint64_t key_offset = 0;
};

// The identity to connect with: the one with that id, which becomes the active one, or else the active one.
// Fails when the stored identities or its key can't be read.
Result<ChosenIdentity> choose_identity(App& app, std::string_view id);

// Searches for up to two minutes, stores what it found and answers the identity's key offset.
Task<Result<std::uint64_t>> improve_security_level(App* app, std::string id, unsigned level);

// The label of the first bookmark with this address.
std::optional<std::string> bookmark_label(App& app, std::string_view address);

} // namespace orvane_yorn::features::profiles
