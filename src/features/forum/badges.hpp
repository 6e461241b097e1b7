#pragma once
#include "base/json.hpp"

#include <cstdint>
#include <vector>

// The badges of a forum user. Lists hold records as `normalize_badges` makes them: {"id", "name", "imageUrl"} and,
// where known, "slug", "slot", "description" and "redeemedAt".
namespace orvane_yorn::features::forum {

// `site` has the pictures that the list leaves out. Only the full form has descriptions.
json normalize_badges(const json& list, const std::string& site, bool full);

// Badges of the forum's team are always shown.
bool is_permanent(const json& badge);

struct Badges {
    json owned = json::array();
    json equipped = json::array(); // in the order in which they are shown
    json permanent = json::array();
    std::int64_t user_id = 0;
    std::int64_t equip_max = 3;

    // What others see: the permanent ones first.
    json display() const;
    // For the page. `redeemed` is a badge that has just come, or null.
    json state(const json& redeemed = nullptr) const;

    // The ids to send for a wish: without permanent badges, and no more than may be equipped.
    std::vector<std::int64_t> equip_request(const std::vector<std::int64_t>& wanted) const;
    // Takes over a reply of the badge service, and answers what the page gets.
    json apply_response(const json& reply, const std::string& site, bool is_staff);
    // The same after an equip request, whose order holds. `view` is what `apply_response` gave.
    json apply_equip(const std::vector<std::int64_t>& sent, const json& view);
};

// The first state of a user, from the signed data of the login.
Badges badges_of_login(std::int64_t user_id, const json& signed_data, const std::string& site);

// "forum-badges.json"; nothing for a damaged one.
json to_store(const Badges& badges);
std::optional<Badges> from_store(const json& document);

// The client property "client_badges": "dvk=7:Early_Bird:png,…", at most 400 characters.
std::string encode_client_badges(const json& badges);

} // namespace orvane_yorn::features::forum
