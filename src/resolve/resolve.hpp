#pragma once
#include "base/glib.hpp"
#include "base/result.hpp"
#include "runtime/task.hpp"

namespace orvane_yorn::resolve {

inline constexpr std::uint16_t default_port = 9987;

struct Address {
    std::string ip; // as digits; IPv6 without brackets
    std::uint16_t port = default_port;

    // "127.0.0.1:9987", "[::1]:9987"
    std::string text() const;
    Ref<GSocketAddress> socket_address() const;
    bool operator==(const Address&) const = default;
};

// Where a server nickname or a service record points.
struct Target {
    std::string host;
    std::uint16_t port = default_port;
};

Task<std::vector<Target>> system_service(std::string service, std::string host);
Task<std::vector<std::string>> system_host(std::string host);

// Whom `resolve` asks.
struct Lookups {
    // Without it there are no server nicknames.
    std::function<Task<std::optional<Target>>(std::string nickname)> nickname;
    // The SRV records of "_SERVICE._udp.HOST", the best first.
    std::function<Task<std::vector<Target>>(std::string service, std::string host)> service = system_service;
    // The IP addresses of a name.
    std::function<Task<std::vector<std::string>>(std::string host)> host = system_host;
};

// The text is what the user typed: an IP address, a host, either with a port, a server nickname or a connect link.
// Ending the task stops the look-ups. The answer has at least one address; they are to be tried in that order.
Task<Result<std::vector<Address>>> resolve(std::string text, Lookups lookups = {});

} // namespace orvane_yorn::resolve
