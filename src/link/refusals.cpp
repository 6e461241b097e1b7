#include "link/refusals.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

#include <algorithm>

namespace orvane_yorn::link {
namespace {

constexpr int empty_result = 1281;
constexpr int no_modifications = 1283;

bool says(const Error& refusal, std::initializer_list<const char*> words)
{
    const std::string text = ascii_lower(refusal.text);
    return std::ranges::any_of(words, [&](const char* word) { return text.contains(word); });
}

} // namespace

bool is_flooding(const Error& refusal)
{
    constexpr int client_is_flooding = 524, flood_ban = 3331;
    return refusal.id == client_is_flooding || refusal.id == flood_ban || says(refusal, {"flood"});
}

// "client is flooding (please wait 2 seconds)"
std::chrono::seconds wanted_pause(const Error& refusal)
{
    const std::size_t digit = std::min(refusal.text.find_first_of("0123456789"), refusal.text.size());
    const std::string_view rest = std::string_view(refusal.text).substr(digit);
    const auto seconds = parse_integer<int>(rest.substr(0, rest.find_first_not_of("0123456789")));
    return std::chrono::seconds(std::clamp(seconds.value_or(1), 1, 60));
}

bool is_empty(const Error& refusal)
{
    return refusal.id == empty_result || says(refusal, {"database empty", "empty result", "1281", "no results"});
}

bool is_empty_or_partial(const Error& refusal)
{
    return is_empty(refusal) || says(refusal, {"partial"});
}

bool is_empty_or_shortened(const Error& refusal)
{
    return is_empty(refusal) || refusal.id == 1282 || refusal.id == 795
        || says(refusal, {"sql empty", "more data", "1282", "795"});
}

bool is_no_modification(const Error& refusal)
{
    return refusal.id == no_modifications || says(refusal, {"no modifications", "1283"});
}

} // namespace orvane_yorn::link
