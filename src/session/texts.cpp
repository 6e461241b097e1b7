/*
 * Prepares texts and spans of time for display. strip_bbcode takes out known tags and on_one_line
 * replaces control characters. Duration splits seconds for both writers: format_duration uses
 * translated units and leaves out those that are zero, while uptime_text names all four in fixed
 * German words.
 */
#include "session/texts.hpp"

#include "base/text.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace orvane_yorn::session {
namespace {

bool is_known_tag(std::string_view tag)
{
    constexpr std::string_view names[] = {"b",     "i",     "u",     "s",     "*",      "hr",      "tr",     "td",
                                          "th",    "url",   "img",   "size",  "left",   "code",    "list",   "font",
                                          "color", "right", "quote", "table", "center", "spoiler", "noparse"};
    constexpr std::size_t longer_than_any = 8;
    // Slashes in front are skipped, so "/URL=x" is looked up as "url". Eight characters are one
    // more than the longest name has, so a cut tag can't turn into a known one: "noparsed" stays
    // unknown.
    tag = tag.substr(std::min(tag.find_first_not_of('/'), tag.size()), longer_than_any);
    return std::ranges::count(names, ascii_lower(tag.substr(0, tag.find_first_of("= ")))) > 0;
}

} // namespace

std::string strip_bbcode(std::string_view text)
{
    std::string plain;
    std::size_t at = 0, close = 0;
    for (std::size_t open; (open = text.find('[', at)) != text.npos;) {
        // A closing bracket found earlier serves until the search has passed it, so many opening
        // ones in a row don't each scan the text again. Without one the rest stays as it is.
        if (close <= open && (close = text.find(']', open)) == text.npos)
            break;
        const bool known = is_known_tag(text.substr(open + 1, close - open - 1));
        // `!known` adds one character, the bracket of an unknown tag, and the search goes on right
        // behind it: "[[b]x" becomes "[x".
        plain += text.substr(at, open - at + !known);
        at = (known ? close : open) + 1;
    }
    return plain += text.substr(at);
}

std::string on_one_line(std::string text)
{
    // Without the cast, bytes of UTF-8 characters would be negative where char is signed, and be
    // blanked too.
    std::ranges::replace_if(text, [](char c) { return std::uint8_t(c) < ' ' || c == '\x7f'; }, ' ');
    for (const char* line_break : {"\u0085", "\u2028", "\u2029"})
        if (text.contains(line_break))
            text = replace_all(text, line_break, " ");
    return text;
}

Duration::Duration(std::int64_t total_seconds)
{
    const std::int64_t total = std::max<std::int64_t>(total_seconds, 0);
    // 90061 seconds give 1 day, 1 hour, 1 minute and 1 second.
    days = total / 86400;
    hours = total % 86400 / 3600;
    minutes = total % 3600 / 60;
    seconds = total % 60;
}

std::string format_duration(std::int64_t seconds, const i18n::Texts& texts)
{
    const Duration time(seconds);
    std::vector<std::string> parts;
    auto add = [&](std::int64_t count, char unit) {
        parts.push_back(texts.t(fmt::format("common.duration.{}", unit), {{"count", std::to_string(count)}}));
    };
    for (auto [count, unit] : {std::pair(time.days, 'd'), {time.hours, 'h'}, {time.minutes, 'm'}, {time.seconds, 's'}})
        if (count != 0)
            add(count, unit);
    if (parts.empty())
        add(0, 's');
    return join(parts, " ");
}

std::string uptime_text(std::int64_t seconds)
{
    const Duration time(seconds);
    return fmt::format("{} {} {} Stunden {} Minuten {} Sekunden", time.days, time.days == 1 ? "Tag" : "Tage",
                       time.hours, time.minutes, time.seconds);
}

} // namespace orvane_yorn::session
