#pragma once
#include "base/json.hpp"
#include "link/command.hpp"
#include "tree/table.hpp"

#include <array>

namespace orvane_yorn::features::info::model {

// What the information panel shows of the channel node "ch-7"; null when there is no such channel.
json channel_info(const tree::Table& channels, const tree::Table& clients, const std::string& node);
// Where a channel stands in the tree is never taken from an answer about it.
bool mergeable_channel_key(std::string_view property);

struct NeededPower {
    const char *key, *permission;
};

inline constexpr std::array<NeededPower, 11> needed_powers = {{
    {"join", "i_channel_needed_join_power"},
    {"view", "i_channel_needed_view_power"},
    {"subscribe", "i_channel_needed_subscribe_power"},
    {"descriptionView", "i_channel_needed_description_view_power"},
    {"modify", "i_channel_needed_modify_power"},
    {"delete", "i_channel_needed_delete_power"},
    {"browse", "i_ft_needed_file_browse_power"},
    {"upload", "i_ft_needed_file_upload_power"},
    {"download", "i_ft_needed_file_download_power"},
    {"rename", "i_ft_needed_file_rename_power"},
    {"directoryCreate", "i_ft_needed_directory_create_power"},
}};

// From a channel's permissions; a power that they don't name is 0.
json needed_powers_from_rows(const Rows& permissions);

// The channel editor's record. `row` is the freshest that is known; `mirrored` was the tab's before that.
json channel_edit_details(const tree::Table& channels, const std::string& node, const Row& row, const Row& mirrored,
                          const json& powers, const std::string& description);

// The editor's members as the properties that `command` sends. Absent and null ones send nothing.
Result<link::Parameters> channel_property_params(const json& form, std::string_view command);

} // namespace orvane_yorn::features::info::model
