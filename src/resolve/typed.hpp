#pragma once
#include "base/result.hpp"

namespace orvane_yorn::resolve {

// What the user typed as a server's address.
struct Typed {
    std::string host;
    std::optional<std::uint16_t> port;
};

bool is_ip(const std::string& host);

// Asks nobody whether there is such a host.
Result<Typed> read_typed(std::string text);

} // namespace orvane_yorn::resolve
