#pragma once
#include "tree/client.hpp"
#include "tree/writer.hpp"

namespace orvane_yorn::tree {

// A group's name is repeated for each of its members, so both have a limit, far above what servers allow.
constexpr std::size_t longest_group_name = 255;
constexpr std::size_t most_groups_of_a_client = 512;

struct Group {
    std::int64_t id;
    std::string name;
    std::uint32_t icon_id;
    std::int64_t sort_id;
    std::int64_t name_mode;
};

// Writes the client nodes of one tree.
class ClientNodes {
public:
    ClientNodes(Writer& out, const TreeInput& input);

    void write(const Client& client, std::int64_t needed_talk_power);

private:
    using Groups = std::vector<const Group*>;
    struct Voice;

    Groups known_groups(const std::vector<std::string_view>& ids) const;
    void write_flags(const Client& client, const Voice& voice);
    void write_meta(const Client& client, const Voice& voice, const std::vector<std::string_view>& group_ids);
    void write_icons(const Client& client, Groups groups, const Group* channel_group);

    friend Lamp lamp_of(const TreeInput&, const Row&);

    Writer& out;
    const TreeInput& input;
    const std::map<std::int64_t, Group> server_groups;
    const std::map<std::int64_t, Group> channel_groups;
};

} // namespace orvane_yorn::tree
