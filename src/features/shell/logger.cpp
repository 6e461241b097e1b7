/*
 * Installs the sink through which log lines reach this run's file and standard output. A line
 * first passes the filter, then gets its time, level and target and loses control characters, and
 * is then written to both. Messages of GLib and the libraries on it are fed into the same log,
 * with their domain as the target. The file has a size cap, and opening a new one removes the
 * oldest logs.
 */
#include "features/shell/logger.hpp"

#include "base/glib.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/shell/logs.hpp"
#include "features/shell/shell.hpp"
#include "platform/about.hpp"
#include "platform/build.hpp"
#include "store/store.hpp"

#include <fcntl.h>
#include <unistd.h>

namespace orvane_yorn::features::shell {
namespace {

using log::Level;

constexpr char own_target[] = "orvane_yorn";
// Not counting the file of this run, so up to ten remain.
constexpr std::size_t older_logs_kept = 9;

std::string local_time(const char* format, std::int64_t milliseconds)
{
    const std::time_t seconds = milliseconds / 1000;
    std::tm parts{};
    char text[32];
    tzset(); // the computer may have moved to another time zone
    // strftime returns the number of characters written, which becomes the string's length.
    return {text, std::strftime(text, sizeof text, format, localtime_r(&seconds, &parts))};
}

// The process id at the end of the name is how current_log_name finds this run's file again.
std::string own_name_ending()
{
    return fmt::format("-{}.log", getpid());
}

std::vector<std::string> header_lines(const fs::path& data_folder)
{
    std::vector<std::string> lines = {"Orvane Yorn client log — version " + platform::app_version().text(),
                                      fmt::format("gtk {} / linux x86_64 (unknown)", platform::shell_version())};
    const auto settings = parse_json(store::bytes_of(data_folder / store::settings_document));
    if (auto hwid = opt_text(settings.value_or(json()), "hwid")) {
        // The log gets the first 8 hex digits of the digest, not the hwid. Without a readable hwid
        // the line is left out.
        const std::string digest =
            take_text(g_compute_checksum_for_string(G_CHECKSUM_SHA256, hwid->data(), std::ssize(*hwid)));
        lines.push_back(
            fmt::format("hwid fingerprint {} (per-install; hwid is sent to servers on connect)", digest.substr(0, 8)));
    }
    return lines;
}

void prune_logs_directory(const fs::path& folder, const std::string& own_name)
{
    std::size_t older = 0;
    // The list comes newest first, so the count passes the ones to keep before it reaches those to
    // remove: of 12 older logs, the last three go. Links and files with other names aren't in the
    // list and stay.
    for (const LogFile& file : client_logs(folder))
        if (file.name != own_name && ++older > older_logs_kept)
            unlink((folder / file.name).c_str());
}

// Servers, pages and plugins write parts of many lines. None of them may begin a line of its own, tell the terminal
// what to do, or fill the log.
std::string harmless(std::string_view text)
{
    constexpr std::size_t longest = 16'000;
    constexpr std::string_view continued = "\n    ";
    std::string safe;
    for (char c : cut_chars(valid_utf8(text), longest)) {
        // U+0080 to U+009F are the byte c2 followed by 80 to 9f. The c2 is already in the result
        // by now, so it becomes the space and the second byte is dropped: c2 9b gives one space,
        // while c2 a9 is kept. This relies on valid_utf8 above, after which c2 can only begin a
        // character.
        const bool is_c1 = safe.ends_with('\xc2') && (c & 0xe0) == 0x80; // as two bytes
        if (is_c1)
            safe.back() = ' ';
        else if (c == '\n')
            safe += continued;
        else
            safe += g_ascii_iscntrl(c) && c != '\t' ? ' ' : c;
    }
    return safe;
}

// What GLib, GTK and WebKit have to say.
GLogWriterOutput take_library_message(GLogLevelFlags flags, const GLogField* fields, gsize count, gpointer)
{
    // The first field of that name with a value; a negative length marks text that ends with a
    // zero byte.
    auto field = [&](std::string_view key, std::string_view otherwise) {
        for (const GLogField& it : std::span(fields, count))
            if (const auto* value = static_cast<const char*>(it.value); it.key == key && value)
                return it.length < 0 ? std::string_view(value) : std::string_view(value, it.length);
        return otherwise;
    };
    // The most severe flag decides; GLib's info and debug messages both count as Debug.
    const Level level = flags & (G_LOG_LEVEL_ERROR | G_LOG_LEVEL_CRITICAL) ? Level::Error
        : flags & G_LOG_LEVEL_WARNING                                      ? Level::Warn
        : flags & G_LOG_LEVEL_MESSAGE                                      ? Level::Info
                                                                           : Level::Debug;
    log::write(level, field("GLIB_DOMAIN", "GLib"), field("MESSAGE", ""));
    return G_LOG_WRITER_HANDLED;
}

} // namespace

// "warn,orvane_yorn::link=debug" becomes {"": 2, "orvane_yorn::link": 0}; the empty target is the
// beginning of any other. A single unreadable directive discards the rest as well. For a target
// given twice, the later directive counts.
LogFilter::LogFilter(std::string_view directives)
{
    // The numbers follow the order of Level, and "off" lies above Error, so no line reaches it.
    static const std::map<std::string, int> levels = {{"trace", 0}, {"debug", 0}, {"info", 1},
                                                      {"warn", 2},  {"error", 3}, {"off", 4}};
    for (std::string_view directive : split(directives, ',')) {
        const std::size_t equals = directive.find('=');
        // Without an equals sign, npos + 1 wraps to 0 and the whole directive is taken as the
        // level.
        const auto level = levels.find(ascii_lower(trim(directive.substr(equals + 1))));
        if (level == levels.end()) {
            least = {{"", int(Level::Info)}};
            return;
        }
        least[equals == directive.npos ? "" : trimmed(directive.substr(0, equals))] = level->second;
    }
}

// A target that no entry fits is not wanted: "orvane_yorn::link=debug" alone silences everything
// else.
bool LogFilter::wants(Level level, std::string_view target) const
{
    // Of the beginnings that fit, the longest sorts last.
    for (auto entry = least.rbegin(); entry != least.rend(); ++entry)
        if (target.starts_with(entry->first))
            return int(level) >= entry->second;
    return false;
}

std::string log_line(Level level, std::string_view target, std::string_view text)
{
    constexpr const char* names[] = {"DEBUG", "INFO", "WARN", "ERROR"};
    // Read once, so that the seconds and the milliseconds belong to the same moment.
    const std::int64_t now = now_ms();
    return fmt::format("[{}.{:03}] [{}] {}{}\n", local_time("%Y-%m-%d %H:%M:%S", now), now % 1000, names[int(level)],
                       target.starts_with(own_target) ? "" : fmt::format("[{}] ", target), harmless(text));
}

FileLog::FileLog(const fs::path& data_folder, std::uint64_t cap)
    : cap(cap)
{
    const fs::path folder = logs_dir(data_folder);
    const std::string name = "client-" + local_time("%Y-%m-%d_%H-%M-%S", now_ms()) + own_name_ending();
    g_mkdir_with_parents(folder.c_str(), 0777);
    // With O_APPEND each write goes to the end of the file, whichever thread makes it; O_CLOEXEC
    // keeps the descriptor out of programs started from here.
    file = Descriptor(open((folder / name).c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666));
    if (file < 0)
        return;
    // The header goes through write and so counts towards the cap.
    for (const std::string& line : header_lines(data_folder))
        write(log_line(Level::Info, own_target, line));
    prune_logs_directory(folder, name);
}

void FileLog::write(std::string_view line)
{
    // The atomic addition gives each thread its own starting point, so exactly one line can cross
    // the cap, and the notice is written in its place. With a cap of 100 and 90 offered, a line of
    // 20 becomes the notice; the next one starts at 110 and is dropped.
    const std::uint64_t before = offered.fetch_add(line.size());
    if (file < 0 || before > cap)
        return;
    const std::string written = before + line.size() <= cap
        ? std::string(line)
        : log_line(Level::Warn, own_target, "log size cap reached — logging stopped");
    std::ignore = ::write(file, written.data(), written.size());
}

std::string current_log_name(const fs::path& folder)
{
    // An older log may bear the same process id; the most recently modified one is taken.
    for (const LogFile& file : client_logs(folder))
        if (file.name.ends_with(own_name_ending()))
            return file.name;
    return "";
}

void init_logging(const fs::path& data_folder)
{
    const bool coloured = isatty(STDOUT_FILENO) && environment("NO_COLOR").empty();
    // The atomic makes FileLog impossible to copy; held by a shared pointer, it leaves the lambda
    // copyable.
    log::set_sink([file = std::make_shared<FileLog>(data_folder), filter = LogFilter(environment("ORVANE_YORN_LOG")),
                   coloured](Level level, std::string_view target, std::string_view text) {
        if (!filter.wants(level, target))
            return;
        std::string line = log_line(level, target, text);
        // The file gets the line before any colour codes are added.
        file->write(line);
        if (coloured && level >= Level::Warn)
            line = fmt::format("\x1b[{}m{}\x1b[0m", level == Level::Warn ? 33 : 31, line);
        std::ignore = ::write(STDOUT_FILENO, line.data(), line.size());
    });
    // GLib accepts one writer function per process, so init_logging may run only once.
    g_log_set_writer_func(take_library_message, nullptr, nullptr);
}

} // namespace orvane_yorn::features::shell
