#pragma once
#include "base/number.hpp"
#include "features/feature.hpp"

// What the commands of this folder read from pages, and how the server calls it.
namespace orvane_yorn::features::permissions {

// Server groups or channel groups.
struct Family {
    std::string word; // the page's
    std::string stem; // of its commands
    std::string id; // the property that names a group
    tree::Table Tab::* groups; // as the tab mirrors them
};
extern const Family server_family, channel_family;

// Pointers, so that they may go into a coroutine.
Result<const Family*> family_of(const json& payload);
Result<std::int64_t> positive(const json& payload, std::string_view name);
Result<std::string> group_name(const json& payload);
Result<std::int64_t> group_type(const json& payload);

// Whose permissions they are: a group's, a channel's, a client's, or a client's in one channel.
struct Subject {
    std::string stem;
    link::Parameters ids;
    const Family* family = nullptr; // of a group

    std::int64_t group_id() const { return family ? parse_integer(ids.at(0).second).value_or(0) : 0; }
};
Result<Subject> subject_of(const json& value);

// The low half of a page's number, as servers keep values and icons.
std::uint32_t low_32_bits(double value);

} // namespace orvane_yorn::features::permissions
