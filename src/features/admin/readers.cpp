/*
 * Reads and checks single values from page payloads and server rows. parameters runs a list of
 * such readers and collects their results for a command, so one bad member yields an error instead
 * of parameters.
 */
#include "base/text.hpp"
#include "features/admin/commands.hpp"

namespace orvane_yorn::features::admin {

static Result<std::int64_t> at_least(std::int64_t least, const json& payload, std::string_view name)
{
    // A missing value and one that is too small fail alike, naming the member: with least 1, 0
    // fails and 1 passes.
    const std::optional<std::int64_t> value = integer(payload, name);
    if (!value || *value < least)
        return invalid_value(name);
    return *value;
}

Result<std::int64_t> positive(const json& payload, std::string_view name)
{
    return at_least(1, payload, name);
}

Result<std::int64_t> not_negative(const json& payload, std::string_view name)
{
    return at_least(0, payload, name);
}

Result<std::string> filled(const json& payload, std::string_view name)
{
    if (std::string value = text(payload, name); !value.empty())
        return value;
    return invalid_value(name);
}

Result<link::Parameters> parameters(const json& payload, const std::vector<Needed>& needed)
{
    link::Parameters pairs;
    // The pairs keep the order of needed, which create_password relies on when it inserts another;
    // the first failure ends the reading.
    for (const auto& [member, read, parameter] : needed) {
        std::string value = TRY(read(payload, member));
        pairs.emplace_back(parameter, std::move(value));
    }
    return pairs;
}

std::string telling(const Row& row, std::initializer_list<std::string_view> names)
{
    // Names are tried in the given order, and one that holds only blanks is passed over.
    for (std::string_view name : names)
        if (std::string value = trimmed(arg(row, name)); !value.empty())
            return value;
    return "";
}

} // namespace orvane_yorn::features::admin
