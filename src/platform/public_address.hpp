#pragma once
#include "platform/build.hpp"

#include <functional>

// Telling the internet from this machine and the networks around it.
namespace orvane_yorn::platform {

// For an address as "1.2.3.4" or "::1". In the test builds the host of the service "preview" counts as public too.
bool is_public(const Services& replaced, const std::string& ip);
// For HttpRequest::may_connect.
std::function<bool(const std::string& ip)> public_only(Services replaced);

} // namespace orvane_yorn::platform
