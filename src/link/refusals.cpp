#include "link/refusals.hpp"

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
