/*
 * Keeps the tree of channels and tells clients of each change to it. Parents are held as "cpid"
 * and the order among siblings as a chain of "channel_order", both as text in the channel's row.
 * Adding, editing, moving and deleting all go through link and unlink, which mend the chain around
 * the channel, and sibling_below is how the chain is read. The rows are changed before the
 * notifications go out, so what is told matches what is stored.
 */
#include "standin/world.hpp"

namespace orvane_yorn::standin {
namespace {

using std::to_string;

// The defaults of a new channel. Its id, name, parent and order are missing here, as add_channel
// and link set them.
const Row usual_channel = rows_of(
    "channel_codec=4 channel_codec_quality=6 channel_codec_is_unencrypted=1 channel_topic channel_name_phonetic "
    "channel_flag_permanent=1 channel_flag_semi_permanent=0 channel_flag_default=0 channel_flag_password=0 "
    "channel_maxclients=-1 channel_flag_maxclients_unlimited=1 channel_maxfamilyclients=-1 channel_icon_id=0 "
    "channel_flag_maxfamilyclients_unlimited=1 channel_flag_maxfamilyclients_inherited=0 "
    "channel_needed_talk_power=0 channel_delete_delay=0")[0];

// Answers what clients are told of it: neither the password nor the description.
Row set_properties(Channel& channel, const Row& properties)
{
    Row told;
    for (const auto& [property, value] : properties) {
        if (property == "channel_description") {
            channel.description = value;
        } else if (property == "channel_password") {
            channel.password = value;
            told["channel_flag_password"] = value.empty() ? "0" : "1";
        } else if (property.starts_with("channel_") && property != "channel_order") {
            // "channel_order" is left out because changing it alone would break the chain of
            // siblings; the callers pass it to link. Properties without the "channel_" prefix are
            // dropped.
            told[property] = value;
        }
    }
    channel.row = with(channel.row, told);
    return told;
}

} // namespace

int World::add_channel(std::string name, int parent, const Row& properties, const Row& details)
{
    // Counted up and not taken from the size of the map, so the id of a deleted channel is not
    // given out again.
    const int id = ++last_channel;
    // Unless it is told otherwise, a new channel is the last of its siblings.
    int below = 0;
    // Follows the chain to its end: with siblings 3 and then 5, below goes from 0 to 3 to 5, and
    // the new channel comes after 5. Without siblings it stays 0.
    while (const int next = sibling_below(parent, below))
        below = next;
    Channel& channel = channels[id];
    channel.row = with(usual_channel, {{"cid", to_string(id)}, {"channel_name", std::move(name)}});
    set_properties(channel, properties);
    // Has to come before the notification, since it writes the parent and the order into the row
    // that is told.
    link(id, parent, num(properties, "channel_order", below));
    tell_all("notifychannelcreated", with(channel.row, details));
    return id;
}

void World::edit_channel(int channel_id, const Row& properties, const Row& details)
{
    Channel& channel = channels.at(channel_id);
    // The old default loses its flag before set_properties sets the new one. With two flags,
    // default_channel would answer whichever comes first in the map.
    if (num(properties, "channel_flag_default"))
        channels.at(default_channel()).row["channel_flag_default"] = "0"; // of which nobody is told
    Row told = set_properties(channel, properties);
    if (properties.contains("channel_order")) {
        // The parent stays the same: unlink leaves "cpid" in the row, and link gets it back from
        // there.
        unlink(channel_id);
        link(channel_id, num(channel.row, "cpid"), num(properties, "channel_order"));
        told["channel_order"] = arg(properties, "channel_order");
    }
    const Row which = {{"cid", to_string(channel_id)}};
    tell_all("notifychanneledited", with(with(told, details), with(which, {{"reasonid", "10"}})));
    // These two notifications carry only the channel's id, since set_properties keeps the
    // description and the password out of what is told.
    if (properties.contains("channel_description"))
        tell_all("notifychanneldescriptionchanged", which);
    if (properties.contains("channel_password"))
        tell_all("notifychannelpasswordchanged", which);
}

void World::move_channel(int channel_id, int parent, int below, const Row& details)
{
    // Unlinking first closes the gap at the old place, so that link works on a whole chain even
    // when the parent stays the same.
    unlink(channel_id);
    link(channel_id, parent, below);
    const Row place = {
        {"cid", to_string(channel_id)}, {"cpid", to_string(parent)}, {"order", to_string(below)}, {"reasonid", "1"}};
    tell_all("notifychannelmoved", with(details, place));
}

void World::delete_channel(int channel_id, const Row& details)
{
    // Deletes the first child until there is none. The loop moves on because unlink, within the
    // inner call, makes the next sibling the first one. Clients thus hear of children before their
    // parent.
    while (const int child = sibling_below(channel_id, 0))
        delete_channel(child, details);
    // The clients have to leave while the channel still exists.
    for (int id : clients_in(channel_id))
        move(id, default_channel(), Reason::ChannelKick, with(details, {{"reasonmsg", "channel deleted"}}));
    unlink(channel_id);
    channels.erase(channel_id);
    tell_all("notifychanneldeleted", with(details, {{"cid", to_string(channel_id)}}));
}

int World::default_channel() const
{
    for (const auto& [id, channel] : channels)
        if (num(channel.row, "channel_flag_default"))
            return id;
    // Without a flagged channel the first in the map serves, so there has to be at least one
    // channel.
    return channels.begin()->first;
}

bool World::is_within(int channel_id, int ancestor) const
{
    // Climbs from parent to parent. A channel is within itself, and each one is within 0, the
    // root.
    while (channel_id != 0 && channel_id != ancestor)
        channel_id = num(channels.at(channel_id).row, "cpid");
    return channel_id == ancestor;
}

// Siblings form a chain: a channel's "channel_order" is the one above it, 0 for the first.
int World::sibling_below(int parent, int above) const
{
    // Compared as text, so parent and order have to be stored as to_string writes them. The answer
    // 0 means that nothing follows.
    const std::string parent_text = to_string(parent), above_text = to_string(above);
    for (const auto& [id, channel] : channels)
        if (arg(channel.row, "cpid") == parent_text && arg(channel.row, "channel_order") == above_text)
            return id;
    return 0;
}

void World::unlink(int channel_id)
{
    Row& row = channels.at(channel_id).row;
    // Emptied so that a following link does not find the channel at its old place. In the chain 3,
    // 5, 7, unlinking 5 gives 7 the order 3; putting 5 below 3 again then finds 7 and not 5
    // itself.
    const std::string above = std::exchange(row["channel_order"], "");
    if (const int next = sibling_below(num(row, "cpid"), channel_id))
        channels.at(next).row["channel_order"] = above;
}

void World::link(int channel_id, int parent, int below)
{
    // Whoever stood at this place now follows the new channel: putting 6 below 3 in the chain 3, 5
    // gives 5 the order 6. This comes before the row is written, or the search could find the
    // channel itself.
    if (const int next = sibling_below(parent, below))
        channels.at(next).row["channel_order"] = to_string(channel_id);
    Row& row = channels.at(channel_id).row;
    row["cpid"] = to_string(parent);
    row["channel_order"] = to_string(below);
}

} // namespace orvane_yorn::standin
