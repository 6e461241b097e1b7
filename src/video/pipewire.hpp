#pragma once
#include "base/descriptor.hpp"
#include "runtime/home.hpp"

#include <functional>
#include <map>
#include <pipewire/pipewire.h>
#include <string>

namespace orvane_yorn::video {

// What one connection to PipeWire shows. Lives on one thread, and calls its event there.
class PipeWire {
public:
    struct Node {
        std::string name, description;
        bool is_camera = false;
    };
    using Nodes = std::map<std::uint32_t, Node>;
    // Comes when all are known, and whenever there are others. Nothing: PipeWire can't be reached, or has ended.
    using OnNodes = std::function<void(std::optional<Nodes>)>;

    PipeWire(const Descriptor& connection, OnNodes on_nodes);
    PipeWire(const PipeWire&) = delete;
    ~PipeWire();

    // For streams over the same connection. There is no server when it can't be reached.
    pw_thread_loop* thread() const { return loop; }
    pw_core* server() const { return core; }

private:
    void add(std::uint32_t id, const char* type, const spa_dict* properties);
    void remove(std::uint32_t id);
    void tell(std::optional<Nodes> seen);

    const OnNodes on_nodes;
    const Home home;
    pw_thread_loop* loop = nullptr;
    pw_context* context = nullptr;
    pw_core* core = nullptr;
    pw_registry* registry = nullptr;
    spa_hook core_hook = {}, registry_hook = {};
    Nodes nodes;
    bool is_complete = false;
};

} // namespace orvane_yorn::video
