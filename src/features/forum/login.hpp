#pragma once
#include "features/forum/badges.hpp"

// The forum login, as "forum.json" keeps it: {"identity", "forumData", "forumProof", "raw"}, where "raw" is the forum's
// own reply and "forumData" a JSON text that the forum has signed.
namespace orvane_yorn::features::forum {

struct Login {
    std::string auth_key; // "" when none is stored
    std::string username;
    std::int64_t user_id = 0;
    json data; // the signed data; null when there is none
    bool is_staff = false;
};
// Nothing when nobody is logged in.
std::optional<Login> read_login(const json& document);

// What the page knows of the user.
json identity_record(const Login& login, const Badges& badges);

// The key that the forum's own reply gives; "" without one.
std::string auth_key_in(const json& reply);

// Loose Base64 of a text that begins with "{"; "" for anything else.
std::string decode_raw(const json& raw);

} // namespace orvane_yorn::features::forum
