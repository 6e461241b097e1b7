/*
 * Builds the JSON tree of a server with its channels and clients. Builder indexes the channels,
 * puts the clients into them and adds up the families, then writes everything in one descent from
 * the top level and a second walk over the table for what the descent missed. The mark on each
 * channel keeps the two from writing it twice. Channels and clients point into the rows of the
 * input, which therefore has to stay unchanged until the tree is done.
 */
#include "tree/tree.hpp"

#include "tree/client_node.hpp"
#include "tree/order.hpp"
#include "tree/readers.hpp"

#include <algorithm>

namespace orvane_yorn::tree {
namespace {

using Quoted = Writer::Quoted;

// Channels further down are listed at the top: the writer here, and the page, go down by recursion.
constexpr int deepest = 100;

struct Channel {
    const Row* row;
    std::int64_t id;
    std::int64_t parent_id; // as the row says
    Channel* parent = nullptr; // none for an unknown one, and for the channel itself
    std::vector<const Row*> children;
    std::vector<const Client*> clients;
    std::int64_t family_count = 0;
    bool written = false;
};

struct Title {
    std::string_view text;
    std::string_view alignment; // of a spacer
};

// A top-level channel named "[cspacer1]Lobby" is a spacer that shows "Lobby" in the centre.
Title title_of(const Channel& channel)
{
    const std::string_view name = arg(*channel.row, "channel_name");
    const std::size_t end = name.find(']');
    // The parent id in the row counts, not whether the parent is known, and "spacer" has to come
    // before the first closing bracket.
    if (channel.parent_id != 0 || !name.starts_with('[') || end == name.npos || !name.substr(0, end).contains("spacer"))
        return {name};
    constexpr std::pair<std::string_view, std::string_view> alignments[] = {
        {"[spacer", "left"}, {"[l", "left"}, {"[c", "center"}, {"[r", "right"}, {"[*", "repetitive"}};
    for (const auto& [start, alignment] : alignments)
        if (name.starts_with(start))
            return {name.substr(end + 1), alignment};
    // An unlisted start, as in "[xspacer]Lobby", leaves an ordinary channel with its whole name.
    return {name};
}

// Negative for no limit.
std::int64_t max_family(const Channel* channel)
{
    // Climbs while the limit is inherited, so a child that inherits from a parent with 10 gets 10.
    // An unlimited channel or the end of the line gives -1. The step count ends the climb when
    // parents form a loop.
    for (int step = 0; channel && step < deepest; ++step, channel = channel->parent) {
        if (flag(*channel->row, "channel_flag_maxfamilyclients_unlimited"))
            break;
        if (!flag(*channel->row, "channel_flag_maxfamilyclients_inherited"))
            return num(*channel->row, "channel_maxfamilyclients", -1);
    }
    return -1;
}

std::int64_t max_clients(const Row& row)
{
    constexpr std::string_view unlimited = "channel_flag_maxclients_unlimited";
    // A row without the unlimited flag is limited only if it names a number.
    const bool limited = row.contains(unlimited) ? !flag(row, unlimited) : row.contains("channel_maxclients");
    return limited ? num(row, "channel_maxclients") : -1;
}

bool is_full(const Channel& channel)
{
    // A limit of 0 makes even an empty channel full.
    auto reaches = [](std::int64_t count, std::int64_t limit) { return limit >= 0 && count >= limit; };
    return reaches(std::ssize(channel.clients), max_clients(*channel.row))
        || reaches(channel.family_count, max_family(&channel));
}

class Builder {
public:
    explicit Builder(const TreeInput& input)
        : input(input)
        , clients(read_clients(input.server.clients))
    {
        // The order matters: placing clients looks up the indexed channels, and counting starts
        // from the clients placed in them.
        index_channels();
        place_clients();
        count_families();
    }

    // Works once per Builder, as the channels stay marked as written.
    Tree write()
    {
        out.reserve(512 * (1 + input.server.channels.size() + input.server.clients.size()));
        out << R"([{"children":[)";
        write_channels(order_channels(top_level), 1);
        // What the walk didn't reach: channels whose parents form a loop, or that lie too deep.
        for (const Row& row : input.server.channels)
            write_channels({&row}, 1);
        out << R"(],"icon":"server","id":"server-root","meta":)";
        write_server_meta();
        out << R"(,"name":)" << Quoted{input.server_name} << R"(,"parentId":null,"type":"server"}])";
        return out.finish();
    }

private:
    Channel* find(std::int64_t id)
    {
        auto found = channels.find(id);
        return found == channels.end() ? nullptr : &found->second;
    }

    void index_channels()
    {
        std::vector<Channel*> in_order;
        for (const Row& row : input.server.channels) {
            const std::int64_t id = input.server.channels.id_of(row);
            // A std::map doesn't move its elements, so these pointers hold while more are added.
            in_order.push_back(&(channels[id] = {&row, id, parent_of(row)}));
        }
        // A second pass, since a parent may come after its child in the table. It follows the
        // table and not the map, because order_channels settles ties by position.
        for (Channel* channel : in_order) {
            if (channel->parent_id != channel->id)
                channel->parent = find(channel->parent_id);
            (channel->parent ? channel->parent->children : top_level).push_back(channel->row);
        }
    }

    void place_clients()
    {
        for (const Client& client : clients)
            if (Channel* channel = find(client.channel_id); channel && client.is_shown())
                channel->clients.push_back(&client);
    }

    // From the leaves upward. Channels in a loop never get their turn, so they don't count each other.
    void count_families()
    {
        // A channel joins `counted` when the last of its children has handed up its sum. With 2
        // clients of its own and children of 3 and 0, it hands up 5 itself.
        std::map<const Channel*, std::size_t> children_counted;
        std::vector<Channel*> counted;
        for (auto& [id, channel] : channels) {
            channel.family_count = std::ssize(channel.clients);
            if (channel.children.empty())
                counted.push_back(&channel);
        }
        for (std::size_t next = 0; next < counted.size(); ++next) {
            Channel* parent = counted[next]->parent;
            if (!parent)
                continue;
            parent->family_count += counted[next]->family_count;
            if (++children_counted[parent] == parent->children.size())
                counted.push_back(parent);
        }
    }

    void write_channels(const std::vector<const Row*>& rows, int depth)
    {
        // The rows come from the table that was indexed, so find has an answer for each.
        for (const Row* row : rows)
            if (Channel& channel = *find(input.server.channels.id_of(*row)); !channel.written && !out.is_full())
                write_channel(channel, depth);
    }

    void write_channel(Channel& channel, int depth)
    {
        // Marked before the children are written, so that a loop of parents that leads back here
        // ends.
        channel.written = true;
        const Title title = title_of(channel);
        const std::int64_t needed_talk_power = num(*channel.row, "channel_needed_talk_power");

        out.next() << R"({"children":[)";
        write_clients(channel, needed_talk_power);
        // At depth 100 the children are left out, and the second walk in write puts them at the
        // top.
        if (depth < deepest)
            write_channels(order_channels(channel.children), depth + 1);
        out << R"(],"flags":[)";
        if (!title.alignment.empty())
            out << R"("spacer","align-)" << title.alignment << "\"";
        out.flag("own-channel", channel.id == input.server.own_channel_id);
        out.flag("default", flag(*channel.row, "channel_flag_default"));
        out.flag("password", flag(*channel.row, "channel_flag_password"));
        out.flag("moderated", needed_talk_power > 0);
        out.flag("full", is_full(channel));
        out << R"(],"icon":)" << (title.alignment.empty() ? R"("channel")" : "null");
        out << R"(,"id":"ch-)" << channel.id << R"(","meta":)";
        write_channel_meta(channel, title);
        out << R"(,"name":)" << Quoted{title.text} << R"(,"parentId":")";
        // Names the real parent also for a channel that was listed at the top for its depth.
        // Parent 0 and unknown ones become the root.
        if (find(channel.parent_id))
            out << "ch-" << channel.parent_id;
        else
            out << "server-root";
        out << R"(","type":"channel"})";
    }

    void write_clients(Channel& channel, std::int64_t needed_talk_power)
    {
        // Comes before the sorting, which reads the nicknames; the node writer needs the other
        // texts.
        for (const Client* client : channel.clients)
            client->prefetch();
        sort_clients(channel.clients);
        for (const Client* client : channel.clients) {
            if (out.is_full())
                return;
            out.next();
            client_nodes.write(*client, needed_talk_power);
        }
    }

    void write_channel_meta(const Channel& channel, const Title& title)
    {
        const Row& row = *channel.row;
        out << R"({"alignment":)" << Writer::QuotedOrNull{title.alignment} << R"(,"cid":")" << channel.id;
        // The display name lacks the spacer's prefix and the raw name keeps it: "Lobby" and
        // "[cspacer1]Lobby".
        out << R"(","displayName":)" << Quoted{title.text} << R"(,"order":")" << num(row, "channel_order");
        out << R"(","parent":")" << channel.parent_id << R"(","rawName":)" << Quoted{arg(row, "channel_name")};
        out << R"(,"trailingIcons":[)";
        if (const std::uint32_t id = icon(row, "channel_icon_id"); id != 0 && !input.server.server_uid.empty())
            out.icon(id, input.server.server_uid);
        out << "]}";
    }

    void write_server_meta()
    {
        const auto id = std::uint32_t(input.server.server_icon_id);
        if (id == 0 || input.server.server_uid.empty()) {
            out << "null";
            return;
        }
        (out << R"({"remoteIcon":)").icon(id, input.server.server_uid);
        (out << R"(,"trailingIcons":[)").icon(id, input.server.server_uid);
        out << "]}";
    }

    const TreeInput& input;
    // Must not change after construction, as the channels point into it.
    const std::vector<Client> clients;
    std::map<std::int64_t, Channel> channels;
    std::vector<const Row*> top_level;
    Writer out;
    ClientNodes client_nodes{out, input};
};

} // namespace

Tree build(const TreeInput& input)
{
    return Builder(input).write();
}

} // namespace orvane_yorn::tree
