#pragma once
#include "features/files/paths.hpp"
#include "features/files/state.hpp"
#include "features/files/transfer.hpp"

// What the other parts of this feature ask a server's file store for.
namespace orvane_yorn::features::files {

using paths::FtPath;

// Ways of naming the same file, to be tried in this order: servers differ in how they know a folder.
using Attempts = std::vector<link::Parameters>;

// Without `replaces` the server refuses a name that is taken.
Attempts upload_attempts(const FtPath& file, std::int64_t channel_id, const std::string& password, std::uint64_t size,
                         bool replaces = true);
Attempts download_attempts(std::int64_t channel_id, const FtPath& file, const std::string& password);

// A transfer that the server has agreed to.
struct FtInfo {
    transfer::Endpoint endpoint;
    std::uint64_t size = 0; // as the server has it; of a download
    std::shared_ptr<PendingStart> start; // keeps the tab, and so the endpoint's threads
};

// `command` is "ftinitupload" or "ftinitdownload".
Task<Result<FtInfo>> ft_init(App* app, TabRef tab, link::Command command, Attempts attempts);
// How an upload ends that is sent like this. The server's own word counts, whenever it comes: it alone knows whether it
// has all, and why it hung up. Not every server says it.
Task<Result<>> upload_verdict(FtInfo info, Task<Result<>> sending);

// Whole small files of channel 0, in memory.
Task<Result<>> upload_bytes(App* app, TabRef tab, FtPath file, std::string bytes);
inline constexpr std::uint64_t most_bytes_in_memory = 16 << 20;
// Nobody has asked for them, so a refusal is silent.
Task<Result<std::string>> download_bytes(App* app, TabRef tab, Attempts attempts,
                                         std::uint64_t most = most_bytes_in_memory, bool can_wait = false);
// Whether another try may succeed.
bool is_retryable(const Error& error);

Task<Result<>> ft_delete(TabRef tab, FtPath file, std::int64_t channel_id, std::string password);

} // namespace orvane_yorn::features::files
