/*
 * Keeps where each voice of a connection stands around the listener and turns that into a loudness
 * for each ear. A request goes through Room::apply, which changes the clients of the present
 * connection and, by way of place and remember, the placements kept by nickname. Clients go when
 * the connection changes, while placements outlive it: document() writes them and the constructor
 * reads them back. gains() runs the clients' positions through gain_at.
 */
#include "voice/spatial_ui.hpp"

#include "base/payload.hpp"
#include "base/text.hpp"

#include <numbers>

namespace orvane_yorn::voice::spatial_ui {
namespace {

using std::numbers::pi;

constexpr double edge = 10;

std::optional<double> finite(const json& payload, std::string_view name)
{
    return member(payload, name).is_number() ? number(payload, name) : std::nullopt;
}

bool has_position(const json& entry)
{
    return finite(entry, "uiX") && finite(entry, "uiZ");
}

Position position_of(const json& entry)
{
    // A missing coordinate counts as 0, so callers that must tell it from a real 0 ask
    // has_position first.
    return {std::clamp(finite(entry, "uiX").value_or(0), -edge, edge),
            std::clamp(finite(entry, "uiZ").value_or(0), -edge, edge)};
}

std::optional<std::uint16_t> id_of(const json& entry)
{
    const json& id = member(entry, "clientId");
    // The range is checked before narrowing; otherwise 65537 would wrap round to client 1.
    if (id.is_number_integer() && id.get<double>() >= 1 && id.get<double>() <= UINT16_MAX)
        return id.get<std::uint16_t>();
    return {};
}

std::string key_of(std::string_view nickname)
{
    return lower(trim(nickname));
}

} // namespace

StereoGain gain_at(Position position)
{
    const double distance = std::hypot(position.x, position.z);
    if (distance < 0.001)
        return {};
    // The angle is 0 straight ahead, positive to the right and pi behind. At (4, 0) nearness is
    // 0.75 and the gain 0.5625 * 0.925 = 0.52; the right ear gets all of it, the left a fifth,
    // 0.104. The floor of 0.12 takes over beyond a distance of about 10.5, which only the corners
    // of the area reach.
    const double nearness = std::max(1 - distance / 16, 0.), angle = std::atan2(position.x, -position.z);
    // A voice from behind is a little quieter, and the ear that faces away from it hears less.
    const double gain = std::max(nearness * nearness, 0.12) * (1 - 0.15 * std::abs(angle) / pi);
    auto ear = [gain](double away) { return float(gain * (1 - 0.8 * std::max(away, 0.))); };
    return {ear(std::sin(angle)), ear(-std::sin(angle))};
}

Room::Room(const json& document)
    : enabled(boolean(document, "enabled"))
{
    if (const json& stored = member(document, "placements"); stored.is_array())
        for (const json& entry : stored)
            if (has_position(entry))
                remember(text(entry, "nickname"), position_of(entry));
}

bool Room::apply(const json& payload, const std::string& active_connection)
{
    // Compared at the end to see whether anything has to be saved.
    const auto remembered = placements;
    const bool other_server =
        !active_connection.empty() && !connection_id.empty() && active_connection != connection_id;
    // Ids mean nothing on another server, so the clients go before the new list is merged.
    if (boolean(payload, "reset") || other_server)
        clients.clear();
    enabled = boolean(payload, "enabled", enabled);
    if (const json& listed = member(payload, "clients"); listed.is_array()) {
        if (boolean(payload, "prune"))
            prune(listed);
        for (const json& entry : listed)
            merge(entry, boolean(payload, "seed"));
    }
    if (boolean(payload, "centerAll"))
        for (Client& client : clients)
            place(client, {});
    // Comes after merging, so that clients new in this request get a place in the circle too.
    if (payload.contains("arrangeAroundMe"))
        arrange(payload["arrangeAroundMe"]);
    if (!active_connection.empty())
        connection_id = active_connection;
    return payload.contains("enabled") || placements != remembered;
}

void Room::prune(const json& listed)
{
    std::set<std::optional<std::uint16_t>> ids;
    for (const json& entry : listed)
        ids.insert(id_of(entry));
    // An entry without a valid id leaves an empty optional in the set, which matches no client. An
    // empty list removes everybody, but their placements stay.
    std::erase_if(clients, [&](const Client& client) { return !ids.contains(client.id); });
}

// Seeding is the page telling who is there: it moves nobody, and is not remembered.
void Room::merge(const json& entry, bool seed)
{
    const std::optional<std::uint16_t> id = id_of(entry);
    if (!id)
        return;
    const auto known = std::ranges::find(clients, *id, &Client::id);
    const bool is_new = known == clients.end();
    const std::optional<std::string> nickname = opt_text(entry, "nickname");
    Client& client = is_new ? clients.emplace_back(*id, std::nullopt, position_of(entry)) : *known;
    // Who has another name may be somebody else, who got the id.
    const bool may_have_place = is_new || (nickname && nickname != client.nickname);
    // Has to come before place, which remembers the position under the client's present nickname.
    if (nickname)
        client.nickname = nickname;
    if (!seed)
        place(client, has_position(entry) ? position_of(entry) : client.position);
    else if (auto last = placements.find(key_of(client.nickname.value_or("")));
             may_have_place && last != placements.end())
        client.position = last->second;
}

void Room::arrange(const json& circle)
{
    const double radius = std::clamp(finite(circle, "radius").value_or(5), 0.5, edge);
    const double step = std::fmod(std::max(finite(circle, "angleStep").value_or(25), 1.), 360) * pi / 180;
    double turns = 0;
    for (Client& client : clients) {
        // The first client stands straight ahead. With the defaults, radius 5 and 25 degrees, the
        // second comes to about (2.1, -4.5), clockwise from the first.
        const double angle = step * turns++;
        place(client, {std::sin(angle) * radius, -std::cos(angle) * radius});
    }
}

void Room::place(Client& client, Position position)
{
    client.position = position;
    remember(client.nickname.value_or(""), position);
}

void Room::remember(std::string_view nickname, Position position)
{
    // Clients without a nickname share the empty key, so nothing is kept for them.
    if (std::string key = key_of(nickname); !key.empty())
        placements[key] = position;
}

json Room::state() const
{
    json state = {{"clients", json::array()},
                  {"enabled", enabled},
                  {"listener", {{"x", 0}, {"y", 0}, {"z", 0}, {"yawDeg", 0}}},
                  {"pluginLocked", false},
                  {"source", "none"}};
    for (const auto& [id, nickname, position] : clients)
        state["clients"].push_back({{"clientId", id},
                                    {"nickname", nickname ? json(*nickname) : json()},
                                    {"uiX", position.x},
                                    {"uiZ", position.z}});
    if (!connection_id.empty())
        state["connection"] = connection_id;
    return state;
}

json Room::document() const
{
    json document = {{"enabled", enabled}, {"placements", json::array()}};
    for (const auto& [nickname, position] : placements)
        document["placements"].push_back({{"nickname", nickname}, {"uiX", position.x}, {"uiZ", position.z}});
    return document;
}

std::map<StreamKey, StereoGain> Room::gains() const
{
    std::map<StreamKey, StereoGain> gains;
    if (enabled && !connection_id.empty())
        for (const Client& client : clients)
            gains[{client.id, connection_id}] = gain_at(client.position);
    return gains;
}

} // namespace orvane_yorn::voice::spatial_ui
