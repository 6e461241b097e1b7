#pragma once
#include "base/json.hpp"
#include "base/result.hpp"

#include <array>
#include <map>

// What this build knows of itself: resources/build.json.
namespace orvane_yorn::platform {

const json& build_record();

struct Version {
    std::array<std::uint64_t, 3> numbers{};
    std::optional<std::uint64_t> timestamp; // of the build, in milliseconds since 1970

    std::string text() const; // "4.3.3"
    auto operator<=>(const Version&) const = default;
};
// {"major", "minor", "patch", "timestamp"}
Version version_of(const json& record);
Version app_version();
// The header that names the program to its web services.
std::pair<std::string, std::string> user_agent();

// Base addresses in place of the build's own, by service. "*" stands for all that aren't named.
using Services = std::map<std::string, std::string>;
// Without a "/" at the end. "" for a service that is switched off, or for which the build has only a placeholder under
// ".invalid": such a service is never asked.
std::string service_address(const Services& replaced, const std::string& name);
// That address followed by the path.
Result<std::string> service_url(const Services& replaced, const std::string& name, std::string_view path);

} // namespace orvane_yorn::platform
