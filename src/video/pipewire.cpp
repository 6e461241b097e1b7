/*
 * Keeps a live map of a PipeWire server's nodes and hands copies of it to one listener. The
 * registry callbacks run on the loop's own thread and change the map there; what they find is
 * posted through home, so the listener works on a snapshot and never on the map itself. An empty
 * optional in place of a map says that the connection failed or broke.
 */
#include "video/pipewire.hpp"

#include <cerrno>
#include <unistd.h>

#pragma clang diagnostic ignored "-Wsign-compare" // in PipeWire's own macros

namespace orvane_yorn::video {
namespace {

std::string text_of(const spa_dict* properties, const char* name)
{
    const char* value = properties ? spa_dict_lookup(properties, name) : nullptr;
    return value ? value : "";
}

} // namespace

PipeWire::PipeWire(const Descriptor& connection, OnNodes on_nodes)
    : on_nodes(std::move(on_nodes))
{
    pw_init(nullptr, nullptr);
    loop = pw_thread_loop_new("yorn-pipewire", nullptr);
    context = pw_context_new(pw_thread_loop_get_loop(loop), nullptr, 0);
    // PipeWire closes the descriptor it is given when it disconnects, so it gets a duplicate and
    // the caller keeps its own.
    if (context) // nothing where its modules or settings are missing
        core = pw_context_connect_fd(context, dup(connection), nullptr, 0);
    if (!core) {
        tell({});
        return;
    }
    static const pw_core_events core_events = {
        .version = PW_VERSION_CORE_EVENTS,
        .done =
            [](void* self, std::uint32_t, int) {
                static_cast<PipeWire*>(self)->is_complete = true;
                static_cast<PipeWire*>(self)->tell(static_cast<PipeWire*>(self)->nodes);
            },
        .error =
            [](void* self, std::uint32_t id, int, int why, const char*) {
                if (id == PW_ID_CORE && why == -EPIPE)
                    static_cast<PipeWire*>(self)->tell({});
            },
    };
    static const pw_registry_events registry_events = {
        .version = PW_VERSION_REGISTRY_EVENTS,
        .global = [](void* self, std::uint32_t id, std::uint32_t, const char* type, std::uint32_t,
                     const spa_dict* properties) { static_cast<PipeWire*>(self)->add(id, type, properties); },
        .global_remove = [](void* self, std::uint32_t id) { static_cast<PipeWire*>(self)->remove(id); },
    };
    // Listeners and the sync come before the loop starts. The server answers in order, so its done
    // event follows the nodes that were already there, and the first map is whole.
    pw_core_add_listener(core, &core_hook, &core_events, this);
    registry = pw_core_get_registry(core, PW_VERSION_REGISTRY, 0);
    pw_registry_add_listener(registry, &registry_hook, &registry_events, this);
    pw_core_sync(core, PW_ID_CORE, 0);
    pw_thread_loop_start(loop);
}

PipeWire::~PipeWire()
{
    pw_thread_loop_stop(loop); // from here on nobody is called
    if (core) {
        spa_hook_remove(&registry_hook);
        spa_hook_remove(&core_hook);
        pw_proxy_destroy(reinterpret_cast<pw_proxy*>(registry));
        pw_core_disconnect(core);
    }
    if (context)
        pw_context_destroy(context);
    pw_thread_loop_destroy(loop);
}

void PipeWire::add(std::uint32_t id, const char* type, const spa_dict* properties)
{
    if (std::string_view(type) != PW_TYPE_INTERFACE_Node)
        return;
    nodes[id] = {.name = text_of(properties, PW_KEY_NODE_NAME),
                 .description = text_of(properties, PW_KEY_NODE_DESCRIPTION),
                 .is_camera = text_of(properties, PW_KEY_MEDIA_CLASS) == "Video/Source"
                     && text_of(properties, PW_KEY_MEDIA_ROLE) == "Camera"};
    // Before the first done event nodes gather silently: with three present at the start, the
    // listener gets one map of three, not three maps.
    if (is_complete)
        tell(nodes);
}

void PipeWire::remove(std::uint32_t id)
{
    // Ids of other kinds of object come here too; they were not stored, so erase returns 0 and
    // nobody is told.
    if (nodes.erase(id) > 0 && is_complete)
        tell(nodes);
}

void PipeWire::tell(std::optional<Nodes> seen)
{
    home.post([this, seen = std::move(seen)] { on_nodes(seen); });
}

} // namespace orvane_yorn::video
