#pragma once
#include "base/json.hpp"
#include "voice/mixer.hpp"

#include <set>

// Where plugins have put the speakers around the user, and how loud that makes them.
namespace orvane_yorn::features::plugins::spatial {

struct Listener {
    double x = 0, y = 0, z = 0;
    double yaw = 0; // degrees; 0 faces along +z, positive angles turn towards +x

    static Listener from_json(const json& value);
};

struct Pose {
    double x = 0, y = 0, z = 0;
    std::optional<double> voice_range;
    std::optional<bool> alive;
    std::optional<double> volume_override;

    static Pose from_json(const json& value);
    json to_json() const;
};

// From 0 to 1.6.
double gain_of(const Listener& listener, const Pose& pose);

// Shared by all plugins: the last one that places a client owns its pose. It is on while a plugin holds it.
class Scene {
public:
    void hold(const std::string& plugin);
    void let_go(const std::string& plugin);
    void reset(const std::string& plugin);
    // The plugin has ended. True when that changed anything.
    bool release(const std::string& plugin);

    void set_listener(const std::string& plugin, Listener listener);
    void set_pose(const std::string& plugin, const voice::StreamKey& client, Pose pose);
    void clear_pose(const voice::StreamKey& client) { poses.erase(client); }
    void clear_poses(const std::string& connection_id);

    bool is_held() const { return !holders.empty(); }
    bool is_on() const { return enabled && is_held(); }

    // How loud that makes everybody; nothing while no plugin holds the scene. While it is on, `others` that nobody
    // placed are silent.
    using Gains = std::map<voice::StreamKey, float>;
    std::optional<Gains> gains(const std::vector<voice::StreamKey>& others) const;

    // As the page shows that connection.
    json snapshot(const std::string& connection_id) const;

private:
    struct Placed {
        Pose pose;
        std::string owner;
    };

    Listener listener;
    std::set<std::string> holders;
    std::map<voice::StreamKey, Placed> poses;
    bool enabled = false;
};

} // namespace orvane_yorn::features::plugins::spatial
