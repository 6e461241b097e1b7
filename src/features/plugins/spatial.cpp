#include "features/plugins/spatial.hpp"

#include "base/log.hpp"
#include "base/payload.hpp"

#include <cmath>
#include <numbers>

namespace orvane_yorn::features::plugins::spatial {
namespace {

std::optional<double> finite(const json& value, std::string_view name)
{
    const json& found = member(value, name);
    const double number = found.is_number() ? found.get<double>() : NAN;
    return std::isfinite(number) ? std::optional(number) : std::nullopt;
}

json or_null(const auto& value)
{
    return value ? json(*value) : json();
}

} // namespace

Listener Listener::from_json(const json& value)
{
    return {finite(value, "x").value_or(0), finite(value, "y").value_or(0), finite(value, "z").value_or(0),
            finite(value, "yawDeg").value_or(0)};
}

Pose Pose::from_json(const json& value)
{
    return {finite(value, "x").value_or(0), finite(value, "y").value_or(0), finite(value, "z").value_or(0),
            finite(value, "voiceRange"),    opt_boolean(value, "alive"),    finite(value, "volumeOverride")};
}

json Pose::to_json() const
{
    return {{"x", x},
            {"y", y},
            {"z", z},
            {"voiceRange", or_null(voice_range)},
            {"alive", or_null(alive)},
            {"volumeOverride", or_null(volume_override)}};
}

double gain_of(const Listener& listener, const Pose& pose)
{
    constexpr double loudest = 1.6, usual_range = 22;
    if (!pose.alive.value_or(true))
        return 0;
    if (pose.volume_override)
        return std::clamp(*pose.volume_override, 0., loudest);
    const double right = pose.x - listener.x, ahead = pose.z - listener.z;
    const double range = std::max(pose.voice_range.value_or(usual_range), 0.5), distance = std::hypot(right, ahead);
    if (!(distance < range))
        return 0;
    if (distance <= 0.0001)
        return 1;
    const double bearing = std::atan2(right, ahead) * 180 / std::numbers::pi;
    const double aside = std::abs(std::remainder(bearing - listener.yaw, 360)) / 180;
    return ((1 - aside) * 0.15 + 0.85) * std::pow(1 - distance / range, 2);
}

void Scene::hold(const std::string& plugin)
{
    if (!is_held())
        log::info("[spatial] plugin lock on (by {})", plugin);
    holders.insert(plugin);
    enabled = true;
}

void Scene::let_go(const std::string& plugin)
{
    holders.erase(plugin);
    enabled = false;
}

void Scene::reset(const std::string& plugin)
{
    let_go(plugin);
    poses.clear();
    listener = {};
}

bool Scene::release(const std::string& plugin)
{
    const bool had_placed = std::erase_if(poses, [&](const auto& placed) { return placed.second.owner == plugin; }) > 0;
    const bool held = holders.erase(plugin) > 0;
    if (held && !is_held()) {
        log::info("[spatial] plugin lock off (by {}) — restoring gains", plugin);
        enabled = false;
        poses.clear();
    }
    return had_placed || held;
}

void Scene::set_listener(const std::string& plugin, Listener place)
{
    hold(plugin);
    listener = place;
}

void Scene::set_pose(const std::string& plugin, const voice::StreamKey& client, Pose pose)
{
    hold(plugin);
    poses[client] = {pose, plugin};
}

void Scene::clear_poses(const std::string& connection_id)
{
    std::erase_if(poses, [&](const auto& placed) { return placed.first.connection_id == connection_id; });
}

std::optional<Scene::Gains> Scene::gains(const std::vector<voice::StreamKey>& others) const
{
    if (!is_held())
        return {};
    Gains gains;
    if (is_on()) {
        for (const auto& [client, placed] : poses)
            gains[client] = float(gain_of(listener, placed.pose));
        for (const voice::StreamKey& client : others)
            gains.try_emplace(client, 0);
    }
    return gains;
}

json Scene::snapshot(const std::string& connection_id) const
{
    json clients = json::array();
    for (const auto& [client, placed] : poses)
        if (client.connection_id == connection_id)
            clients.push_back({{"clientId", client.client_id}, {"pose", placed.pose.to_json()}});
    return {{"clients", clients},
            {"enabled", is_on()},
            {"listener", {{"x", listener.x}, {"y", listener.y}, {"z", listener.z}, {"yawDeg", listener.yaw}}},
            {"pluginLocked", is_held()},
            {"source", is_on() ? "plugin" : "none"}};
}

} // namespace orvane_yorn::features::plugins::spatial
