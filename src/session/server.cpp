/*
 * Mirrors a server's own texts and numbers, its channels and its clients in a tab. Two tables tie
 * property names to the tab's fields, so that a start and a later patch treat the same set. While
 * entering, channels gather in `pending_channels`; the channel list completes them there before
 * `replace_directory` moves them into place and fills in the clients.
 */
#include "session/server.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "session/audio.hpp"
#include "session/texts.hpp"

namespace orvane_yorn::session {
namespace {

// These are repeated in many events.
constexpr std::size_t longest_server_text = 4096;
// What the page can count to. Whoever comes is counted on top.
constexpr std::int64_t largest_number = 1LL << 53;

constexpr std::pair<std::string_view, std::string Tab::*> server_texts[] = {
    {"virtualserver_name", &Tab::server_name},
    {"virtualserver_version", &Tab::server_version},
    {"virtualserver_platform", &Tab::server_platform},
    {"virtualserver_hostbanner_gfx_url", &Tab::banner_url},
    {"virtualserver_hostbanner_url", &Tab::banner_link_url},
    {"virtualserver_hostbutton_url", &Tab::host_button_url},
    {"virtualserver_hostbutton_gfx_url", &Tab::host_button_icon_url},
    {"virtualserver_hostbutton_tooltip", &Tab::host_button_tooltip},
};

constexpr std::pair<std::string_view, std::int64_t Tab::*> server_numbers[] = {
    {"virtualserver_maxclients", &Tab::max_clients},
    {"virtualserver_clientsonline", &Tab::clients_online},
    {"virtualserver_channelsonline", &Tab::channels_online},
    {"virtualserver_hostbanner_mode", &Tab::banner_mode},
    {"virtualserver_hostbanner_gfx_interval", &Tab::banner_interval},
    {"virtualserver_icon_id", &Tab::server_icon_id},
    {"virtualserver_codec_encryption_mode", &Tab::encryption_mode},
};

void add_server_message(Tab& tab, const std::string& message, Level level)
{
    if (std::string plain = trimmed(strip_bbcode(message)); !plain.empty())
        tab.server_messages.emplace_back(std::move(plain), level);
}

} // namespace

void note_server_start(Tab& tab, const Row& row)
{
    // Cleared first because the patch below leaves alone what a row lacks; values of the previous
    // session would otherwise survive.
    for (const auto& [property, field] : server_texts)
        (tab.*field).clear();
    for (const auto& [property, field] : server_numbers)
        tab.*field = 0;
    tab.uptime_mark.reset();
    note_server_patch(tab, row);
    tab.label = tab.server_title();
    tab.server_uid = arg(row, "virtualserver_unique_identifier");
    tab.own_client_id = num(row, "aclid");
    tab.history_fetched.clear();
    tab.keeps_conversations = false;

    tab.server_messages.clear();
    add_server_message(tab, arg(row, "virtualserver_welcomemessage"), Level::Info);
    constexpr std::int64_t show_and_quit = 3;
    // Mode 3 stores the message as an error, 1 and 2 as information, and 0 stores none.
    if (const std::int64_t mode = num(row, "virtualserver_hostmessage_mode"); mode > 0)
        add_server_message(tab, arg(row, "virtualserver_hostmessage"),
                           mode == show_and_quit ? Level::Error : Level::Info);
}

void note_server_patch(Tab& tab, const Row& row)
{
    auto number = [&](std::string_view property) { return parse_integer(trim(arg(row, property))); };
    for (const auto& [property, field] : server_texts)
        if (row.contains(property))
            tab.*field = cut_chars(arg(row, property), longest_server_text);
    // A malformed number falls back to the field's present value: with 32 in place, "abc" leaves
    // 32. A number beyond 2^53 is stored as 2^53.
    for (const auto& [property, field] : server_numbers)
        tab.*field = std::clamp(number(property).value_or(tab.*field), -largest_number, largest_number);
    if (row.contains("virtualserver_name"))
        tab.label = tab.server_title();
    // Kept together with the moment it was told, so that the uptime can be carried on without
    // asking again.
    if (const std::int64_t uptime = number("virtualserver_uptime").value_or(-1); uptime >= 0)
        tab.uptime_mark = {uptime, Loop::here().now()};
}

void note_channel_list(Tab& tab, const Rows& channels)
{
    tree::Table listed("cid", channels);
    // `merge` takes over only the keys that the listed row lacks: listed name "A" with pushed name
    // "B" and topic "t" gives "A" and "t". Pushed channels that the list doesn't name are dropped
    // with the old table, but an empty list changes nothing.
    for (Row& channel : listed)
        if (Row* pushed = tab.pending_channels.find(listed.id_of(channel)))
            channel.merge(*pushed);
    if (!listed.empty())
        tab.pending_channels = std::move(listed);
}

void replace_directory(Tab& tab, const Rows& clients)
{
    // Leaves an empty table behind, so the next entering starts afresh.
    tab.channels = std::exchange(tab.pending_channels, tree::Table("cid"));
    // Once clients have come into view, the list also names those in channels that aren't subscribed.
    const bool only_completes = !tab.clients.empty();
    for (const Row& listed : clients) {
        const std::int64_t id = num(listed, "clid");
        // `insert` doesn't overwrite, so a channel that an event has already set isn't replaced by
        // the list's. Whoever has left since is not brought back.
        if (Row* known = tab.clients.find(id))
            known->insert(listed.begin(), listed.end());
        else if ((!only_completes || id == tab.own_client_id) && !tab.clients.has_left(id))
            tab.clients.put(listed);
    }
    // Read only after the loop, as the own row may have come with the list.
    if (const Row* own = tab.clients.find(tab.own_client_id))
        tab.own_channel_id = num(*own, "cid");
}

void clear_remote(Tab& tab)
{
    for (tree::Table* table : {&tab.channels, &tab.clients, &tab.server_groups, &tab.channel_groups})
        table->clear();
    tab.talkers.clear();
    tab.whisperers.clear();
    tab.chat_partners.clear();
    tab.own_client_id = tab.own_channel_id = 0;
    drop_voice(tab);
}

} // namespace orvane_yorn::session
