#pragma once
#include "base/either.hpp"
#include "base/number.hpp"
#include "features/feature.hpp"

// What the commands of this folder read from pages and servers.
namespace orvane_yorn::features::admin {

// From a page's payload. What is missing or out of range fails with the member's name.
Result<std::int64_t> positive(const json& payload, std::string_view name);
Result<std::int64_t> not_negative(const json& payload, std::string_view name);
// Blanks count as text, and stay.
Result<std::string> filled(const json& payload, std::string_view name);

// The same for a command's parameters: the member and how it is read, then the parameter's name.
struct Needed {
    std::string_view member;
    Result<std::string> (*read)(const json&, std::string_view);
    std::string parameter;
};
template <auto read> Result<std::string> as_text(const json& payload, std::string_view name)
{
    const auto value = read(payload, name);
    return value ? Result<std::string>(std::to_string(*value)) : Result<std::string>(fail(value.error()));
}
inline constexpr auto id = as_text<positive>, id_or_0 = as_text<not_negative>;
Result<link::Parameters> parameters(const json& payload, const std::vector<Needed>& needed);

// From a server's row: the first of these properties that says something, trimmed.
std::string telling(const Row& row, std::initializer_list<std::string_view> names);

} // namespace orvane_yorn::features::admin
