#pragma once
#include "platform/build.hpp"
#include "platform/http.hpp"
#include "runtime/pool.hpp"
#include "store/files.hpp"

// The maker's update service, and putting a new build in the place of this one.
namespace orvane_yorn::platform {

std::string update_channel(const json& settings);

// The channel's build for this platform; nothing when the service has none.
Task<Result<std::optional<Version>>> fetch_offer(Services services, std::string channel);
std::string download_request_url(const Services& services, const Version& version, const std::string& channel);

// It has come, and waits for the user's password.
struct Package {
    std::string url;
    std::string sha256_hex;
};

struct Installation {
    std::string request_url;
    std::string version;
    Progress progress; // of the download
    std::function<void(std::string)> log;
    fs::path folder; // for packages, which only this user can write to
    Package* waiting; // from an earlier try
    Pool* pool;
};

// Answers the program to start once this one has ended.
Task<Result<fs::path>> install_update(Installation installation);
void restart_after_exit(const fs::path& program);
// What an update has left that the program's end, or nobody's password, has cut short.
void clear_unfinished_updates(const fs::path& folder);

} // namespace orvane_yorn::platform
