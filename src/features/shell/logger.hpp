#pragma once
#include "base/log.hpp"
#include "store/files.hpp"

#include <atomic>
#include <map>

// The log file of one run.
namespace orvane_yorn::features::shell {

// Which lines are wanted: "warn,orvane_yorn::link=debug". One that can't be read wants "info".
class LogFilter {
public:
    explicit LogFilter(std::string_view directives);
    bool wants(log::Level level, std::string_view target) const;

private:
    std::map<std::string, int> least; // by the beginning of a target
};

// "[2026-12-14 23:59:01.026] [INFO] text", with its line break.
std::string log_line(log::Level level, std::string_view target, std::string_view text);

// Any thread may write, and none waits for another.
class FileLog {
public:
    // Writes the header and removes old logs. When the file can't be made, nothing is ever written.
    explicit FileLog(const fs::path& data_folder, std::uint64_t cap = 20 << 20);

    void write(std::string_view line);

private:
    const std::uint64_t cap;
    Descriptor file;
    std::atomic<std::uint64_t> offered = 0;
};

// The name of the file in that folder which this process writes; "" when there is none.
std::string current_log_name(const fs::path& folder);

} // namespace orvane_yorn::features::shell
