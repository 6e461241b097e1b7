#include "session/cut_texts.hpp"

#include "base/text.hpp"
#include "session/texts.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

// In letters. Servers pass on far less, but nothing holds a hostile one to that.
constexpr std::size_t usual = 16'384;
constexpr std::size_t name = 255;
const std::map<std::string_view, std::size_t> limits = {
    {"sdp", 1 << 20}, // names every stream of a session
    {"channel_name", name},
    {"client_nickname", name},
    {"client_unique_identifier", name},
    {"clname", name},
    {"cluid", name},
    {"fname", name},
    {"tname", name},
    {"invokername", name},
    {"invokeruid", name},
    {"invoker_nickname", name},
    {"virtualserver_name", name},
    {"virtualserver_unique_identifier", name},
    {"channel_topic", 1024},
    {"client_description", 1024},
    {"client_away_message", 1024},
    {"client_talk_request_msg", 1024},
    {"reasonmsg", 1024},
    {"permname", name},
    {"permsid", name},
    {"permdesc", 1024},
};

// One line, read in the usual direction: else it would lie over its neighbours, or turn round what follows it.
std::string as_name(std::string text)
{
    text = on_one_line(std::move(text));
    for (const char* turn : {"\u202A", "\u202B", "\u202C", "\u202D", "\u202E", "\u2066", "\u2067", "\u2068", "\u2069"})
        text = replace_all(text, turn, "");
    return text;
}

} // namespace

void cut_texts(codec::Line& rows)
{
    for (codec::ParsedCommand& item : rows)
        for (auto& [property, text] : item.row) {
            // All signs that as_name looks for are control characters or begin with this byte.
            const bool has_signs =
                std::ranges::any_of(text, [](char letter) { return std::uint8_t(letter) < ' ' || letter == '\xE2'; });
            if (text.size() <= name && !has_signs)
                continue;
            const auto limit = limits.find(property);
            const std::size_t most = limit == limits.end() ? usual : limit->second;
            if (text.size() > most)
                text = cut_chars(text, most);
            if (has_signs && most == name)
                text = as_name(std::move(text));
        }
}

} // namespace orvane_yorn::session
