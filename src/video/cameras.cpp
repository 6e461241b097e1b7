/*
 * Looks for cameras through PipeWire first and, when that yields none, among the V4L2 devices in
 * /dev. The way to PipeWire leads through the desktop's camera portal where there is one, else
 * straight to its socket. `find_cameras` ties this together: it connects, waits up to five seconds
 * for a list of nodes and turns it into cameras. Asking the user is left to `are_cameras_allowed`,
 * which has to come before.
 */
#include "video/cameras.hpp"

#include "base/system.hpp"
#include "runtime/wait.hpp"
#include "video/pipewire.hpp"

#include <fcntl.h>
#include <filesystem>
#include <libportal/portal.h>
#include <linux/videodev2.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace orvane_yorn::video {
namespace {

constexpr Loop::Time pipewire_patience = 5s;

Descriptor connect_directly()
{
    std::string folder = environment("PIPEWIRE_RUNTIME_DIR");
    if (folder.empty())
        folder = g_get_user_runtime_dir();
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    const std::string path = folder + "/pipewire-0";
    // The path has to leave room for the closing zero: 107 characters fit into Linux's 108 bytes,
    // 108 don't.
    if (path.size() >= sizeof address.sun_path)
        return Descriptor();
    path.copy(address.sun_path, path.size());
    Descriptor connection(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    // A local socket connects at once or fails, even when non-blocking, so there is no connection
    // in progress to wait for.
    return connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 ? std::move(connection)
                                                                                           : Descriptor();
}

std::vector<Camera> cameras_in_pipewire(const PipeWire::Nodes& nodes)
{
    std::vector<Camera> cameras;
    for (const auto& [id, node] : nodes)
        if (node.is_camera)
            cameras.push_back(
                {.id = node.name, .name = node.description.empty() ? node.name : node.description, .node = id});
    return cameras;
}

std::vector<Camera> cameras_of_the_system()
{
    std::vector<Camera> cameras;
    std::error_code none;
    for (const auto& entry : std::filesystem::directory_iterator("/dev", none)) {
        const std::string file = entry.path();
        if (!file.starts_with("/dev/video"))
            continue;
        const Descriptor device(open(file.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
        v4l2_capability about{};
        // `device_caps` speaks of this node alone, so the nodes on which a camera gives only
        // metadata drop out.
        if (device >= 0 && ioctl(device, VIDIOC_QUERYCAP, &about) == 0 && about.device_caps & V4L2_CAP_VIDEO_CAPTURE)
            cameras.push_back({.id = file, .name = reinterpret_cast<const char*>(about.card), .file = file});
    }
    // Sorted as text, so /dev/video10 comes before /dev/video2.
    std::ranges::sort(cameras, {}, &Camera::id);
    return cameras;
}

} // namespace

Result<bool> has_portal(const char* name)
{
    Failure failure;
    const Ref<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) // libportal would crash
        return false;
    const std::string interface = fmt::format("org.freedesktop.portal.{}", name);
    g_autoptr(GVariant) version = g_dbus_connection_call_sync(
        bus, "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", "org.freedesktop.DBus.Properties",
        "Get", g_variant_new("(ss)", interface.c_str(), "version"), nullptr, G_DBUS_CALL_FLAGS_NONE, 3000, nullptr,
        failure.slot());
    // Silence counts as an error, while another failure, such as an unknown interface, leaves
    // `version` null and means that there is no such portal.
    if (failure.is(G_IO_ERROR, G_IO_ERROR_TIMED_OUT) || failure.is(G_DBUS_ERROR, G_DBUS_ERROR_NO_REPLY))
        return fail(verbatim(failure.text()));
    return version != nullptr;
}

Descriptor connect_to_cameras()
{
    const Result<bool> is_asked = has_portal("Camera");
    if (!is_asked)
        return Descriptor();
    if (!*is_asked)
        return connect_directly();
    const Ref<XdpPortal> portal(xdp_portal_new());
    return Descriptor(xdp_portal_open_pipewire_remote_for_camera(portal));
}

Task<Result<bool>> are_cameras_allowed()
{
    const bool is_asked = CO_TRY(co_await on(apart, [] { return has_portal("Camera"); }));
    if (!is_asked)
        co_return true;
    const Ref<XdpPortal> portal(xdp_portal_new());
    const Ref<GAsyncResult> answer = co_await gio(xdp_portal_access_camera, portal, nullptr, XDP_CAMERA_FLAG_NONE);
    // The error is not asked for, so a refusal and a failed request both come back as false.
    co_return xdp_portal_access_camera_finish(portal, answer, nullptr);
}

Task<std::vector<Camera>> find_cameras()
{
    const Descriptor connection = co_await on(apart, connect_to_cameras);
    std::vector<Camera> cameras;
    if (connection >= 0) {
        Later<PipeWire::Nodes> known;
        const PipeWire pipewire(connection, [give = known.giver()](const std::optional<PipeWire::Nodes>& nodes) {
            give(nodes.value_or(PipeWire::Nodes()));
        });
        cameras =
            cameras_in_pipewire((co_await within(pipewire_patience, std::move(known))).value_or(PipeWire::Nodes()));
    }
    // No connection, no answer in time and a list without cameras all end up here.
    co_return cameras.empty() ? co_await on(apart, cameras_of_the_system) : std::move(cameras);
}

} // namespace orvane_yorn::video
