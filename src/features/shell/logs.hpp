#pragma once
#include "base/json.hpp"
#include "store/files.hpp"

// The folder of log files. All of this blocks.
namespace orvane_yorn::features::shell {

struct LogFile {
    std::string name;
    std::uint64_t size = 0;
    std::int64_t modified = 0; // nanoseconds since 1970
    bool is_link = false;
};

fs::path logs_dir(const fs::path& data_folder);

// The files that this program has written there, the newest first.
std::vector<LogFile> client_logs(const fs::path& folder);

// The answers for the log viewer.
json list_value(const fs::path& folder, const std::string& current_name);
Result<json> read_value(const fs::path& folder, const json& payload);

} // namespace orvane_yorn::features::shell
