#pragma once
#include <fmt/format.h>
#include <functional>
#include <source_location>
#include <string_view>

// The client log. Lines are English and begin with their area: log::warn("[audio] {} is gone", name).
// Never passwords, keys or tokens. From any thread but a real-time one.
namespace orvane_yorn::log {

enum class Level { Debug, Info, Warn, Error };

// Gets every line; `target` is where it comes from, such as "orvane_yorn::store". Without one, warnings and errors go
// to the standard error stream.
using Sink = std::function<void(Level, std::string_view target, std::string_view line)>;
void set_sink(Sink sink);

void write(Level level, std::string_view target, std::string_view line);
void write_from(const std::source_location& place, Level level, fmt::string_view pattern, fmt::format_args values);

// A checked format string that knows where it stands.
template <typename... Values> struct Pattern {
    consteval Pattern(const char* text, std::source_location place = std::source_location::current())
        : text(text)
        , place(place)
    {
    }
    fmt::format_string<Values...> text;
    std::source_location place;
};

template <Level level> struct Writer {
    template <typename... Values>
    void operator()(std::type_identity_t<Pattern<const Values&...>> pattern, const Values&... values) const
    {
        write_from(pattern.place, level, pattern.text, fmt::make_format_args(values...));
    }
};

inline constexpr Writer<Level::Debug> debug;
inline constexpr Writer<Level::Info> info;
inline constexpr Writer<Level::Warn> warn;
inline constexpr Writer<Level::Error> error;

} // namespace orvane_yorn::log
