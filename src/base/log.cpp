/*
 * Passes each log line to the one sink installed for the process, or to standard error when there
 * is none and the line is a warning or worse. The target comes from the path of the source file
 * that logs.
 */
#include "base/log.hpp"

#include "base/text.hpp"

#include <memory>
#include <mutex>

namespace orvane_yorn::log {
namespace {

std::mutex lock;
std::shared_ptr<const Sink> current;

// "…/src/store/store.cpp" gives "orvane_yorn::store::store".
std::string target_of(std::string_view file)
{
    if (std::size_t at = file.rfind("src/"); at != file.npos)
        file.remove_prefix(at + 4);
    return "orvane_yorn::" + replace_all(file.substr(0, file.rfind('.')), "/", "::");
}

} // namespace

void set_sink(Sink sink)
{
    // An empty function becomes null, which brings the standard error stream back.
    auto next = sink ? std::make_shared<const Sink>(std::move(sink)) : nullptr;
    std::lock_guard hold(lock);
    // `next` was declared before the guard, so the former sink is destroyed after the lock is
    // released.
    current.swap(next);
}

void write(Level level, std::string_view target, std::string_view line)
{
    std::unique_lock hold(lock);
    std::shared_ptr<const Sink> sink = current;
    // The sink runs unlocked, so it may log or replace itself. The copied pointer keeps it alive
    // meanwhile.
    hold.unlock();
    if (sink)
        (*sink)(level, target, line);
    else if (level >= Level::Warn)
        std::fputs(fmt::format("{}\n", line).c_str(), stderr);
}

void write_from(const std::source_location& place, Level level, fmt::string_view pattern, fmt::format_args values)
{
    write(level, target_of(place.file_name()), fmt::vformat(pattern, values));
}

} // namespace orvane_yorn::log
