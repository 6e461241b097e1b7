#include "features/files/errors.hpp"

#include "base/text.hpp"

#include <algorithm>

namespace orvane_yorn::features::files {
namespace {

bool says_any(std::string_view lowered, std::initializer_list<std::string_view> words)
{
    return std::ranges::any_of(words, [&](std::string_view word) { return lowered.contains(word); });
}

bool server_says(const Error& error, int id, std::initializer_list<std::string_view> words)
{
    const std::string lowered = ascii_lower(error.text);
    return error.id == id || (!is_of_data_connection(error) && says_any(lowered, words));
}

} // namespace

bool is_of_data_connection(const Error& error)
{
    return ascii_lower(error.text).starts_with("file transfer");
}

bool is_file_not_found(const Error& error)
{
    return server_says(error, 2051, {"2051", "file not found", "invalid file path"});
}

bool is_flood_ban(const Error& error)
{
    return server_says(error, 3331, {"3331", "flood ban", "flooding too much", "you are banned", "antiflood"});
}

bool is_retryable(const Error& error)
{
    return !is_file_not_found(error) && !is_flood_ban(error)
        && says_any(ascii_lower(error.text),
                    {"timeout", "econnrefused", "econnreset", "etimedout", "enotfound", "ehostunreach", "epipe",
                     "incomplete", "file transfer"});
}

} // namespace orvane_yorn::features::files
