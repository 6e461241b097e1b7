#pragma once
#include "i18n/i18n.hpp"

#include <cstdint>
#include <string>
#include <string_view>

namespace orvane_yorn::session {

// Without the tags that the page knows; the text between them stays.
std::string strip_bbcode(std::string_view text);

// With blanks for line breaks and other control characters: what others write can't pose as lines of its own.
std::string on_one_line(std::string text);

struct Duration {
    // Less than nothing counts as nothing.
    explicit Duration(std::int64_t total_seconds);

    std::int64_t days, hours, minutes, seconds;
};

// "1d 1h 1s" in the program's language
std::string format_duration(std::int64_t seconds, const i18n::Texts& texts);
// "1 Tag 1 Stunden 0 Minuten 1 Sekunden", in every language.
std::string uptime_text(std::int64_t seconds);

} // namespace orvane_yorn::session
