/*
 * Keeps to one running program for each data folder by locking the folder itself, and passes later
 * starts to the holder over a datagram socket inside it. claim either goes on with the folder and
 * binds the socket, or sends its arguments to the holder and answers null. serve then reads those
 * messages one by one, and send_away removes the socket's name, so that later starts wait for the
 * lock instead.
 */
#include "main/instance.hpp"

#include "base/payload.hpp"
#include "base/system.hpp"
#include "runtime/wait.hpp"

#include <fcntl.h>
#include <gio/gunixsocketaddress.h>
#include <sys/file.h>
#include <thread>
#include <unistd.h>

namespace orvane_yorn {
namespace {

constexpr char socket_name[] = "instance.socket";
// A longer datagram would be cut off on receipt, and its JSON would no longer parse.
constexpr std::size_t longest_message = 128 << 10;

Ref<GSocket> new_socket()
{
    return Ref<GSocket>(g_socket_new(G_SOCKET_FAMILY_UNIX, G_SOCKET_TYPE_DATAGRAM, G_SOCKET_PROTOCOL_DEFAULT, nullptr));
}

// A socket's path has 107 bytes at most; the folder's own may be longer.
Ref<GSocketAddress> address_in(int folder)
{
    // This path stays short however long the folder's own is, such as
    // /proc/self/fd/7/instance.socket, but it works only while the descriptor is open.
    return Ref<GSocketAddress>(
        g_unix_socket_address_new(fmt::format("/proc/self/fd/{}/{}", folder, socket_name).c_str()));
}

bool hand_over(int folder, const std::vector<std::string>& arguments)
{
    const std::string message =
        to_text({{"arguments", arguments}, {"activationToken", environment("XDG_ACTIVATION_TOKEN")}});
    Ref<GSocket> socket = new_socket();
    g_socket_set_timeout(socket, 1);
    return g_socket_send_to(socket, address_in(folder), message.data(), message.size(), nullptr, nullptr) >= 0;
}

} // namespace

std::unique_ptr<Instance> Instance::claim(const fs::path& path, const std::vector<std::string>& arguments)
{
    std::unique_ptr<Instance> instance(new Instance);
    // Close-on-exec keeps programs started from here from inheriting the descriptor, and with it
    // the lock.
    const int folder = instance->folder = Descriptor(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // The other program may be just starting, with no socket yet, or just ending.
    for (int tries = 0; flock(folder, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK; ++tries) {
        if (hand_over(folder, arguments))
            return nullptr;
        // By now 100 pauses of 50 ms have given the holder at least 5 seconds.
        if (tries == 100) {
            log::error("Another Orvane Yorn uses {} and does not answer.", path.string());
            return nullptr;
        }
        std::this_thread::sleep_for(50ms);
    }
    // A socket file left by an earlier run would make the bind fail.
    unlinkat(folder, socket_name, 0);
    instance->socket = new_socket();
    // Without a socket the program still runs, but serve ends at once and later starts find nobody
    // to take their arguments.
    if (!g_socket_bind(instance->socket, address_in(folder), false, nullptr)
        || fchmodat(folder, socket_name, 0600, 0) != 0)
        instance->socket = {};
    return instance;
}

void Instance::send_away()
{
    unlinkat(folder, socket_name, 0);
}

Task<> Instance::serve(std::function<void(std::vector<std::string>)> on_launch)
{
    while (socket) {
        co_await readable(g_socket_get_fd(socket));
        std::string message(longest_message, 0);
        gssize size = g_socket_receive_with_blocking(socket, message.data(), message.size(), false, nullptr, nullptr);
        if (size <= 0)
            continue;
        const json start = parse_json(message.substr(0, size)).value_or(json());
        std::vector<std::string> arguments;
        for (const json& argument : member(start, "arguments"))
            arguments.push_back(text(argument, bare));
        on_activation_token(text(start, "activationToken"));
        on_launch(std::move(arguments));
    }
}

} // namespace orvane_yorn
