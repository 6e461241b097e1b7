/*
 * Puts a backslash and the letter at the same index for each forbidden character: a space becomes
 * \s.
 */
#include "protocol/escape.hpp"

namespace orvane_yorn::protocol {

std::string escape_cmd(std::string_view text)
{
    std::string escaped;
    for (char c : text) {
        if (std::size_t at = escaped_characters.find(c); at != std::string_view::npos)
            escaped += {'\\', escape_letters[at]};
        else
            escaped += c;
    }
    return escaped;
}

} // namespace orvane_yorn::protocol
