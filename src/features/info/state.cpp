/*
 * Takes news about the server and its channels into a tab's state and tells the page when the
 * information panel is affected. The node in `TabInfo::selected` decides what is sent: each
 * broadcast compares it with the channel or client that changed and pushes a record only on a
 * match. The records are built inside the callbacks given to `emit_latest`, from the tab as it is
 * when they run.
 */
#include "features/info/state.hpp"

#include "base/system.hpp"
#include "features/info/model/channel.hpp"
#include "features/info/model/client.hpp"
#include "session/directory.hpp"
#include "session/node_ids.hpp"
#include "tree/order.hpp"

namespace orvane_yorn::features::info {
namespace {

// A server has about a hundred variables, none of them long.
constexpr std::size_t most_variables = 512, longest_variable = 32 << 10;

void push_shown_channel(Tab& tab)
{
    tab.emit_latest("connection:on-channel-info-changed", "", [](Tab& tab) -> json {
        json record = model::channel_info(tab.channels, tab.clients, tab.part<TabInfo>().selected);
        return record.is_null() ? json() : json{{"channelInfo", std::move(record)}};
    });
}

std::int64_t shown_client(Tab& tab)
{
    // 0 stands for "no client is shown", which is why callers comparing ids have to rule out 0
    // themselves.
    return session::tree_client(tab.part<TabInfo>().selected).value_or(0);
}

void push_shown_user(Tab& tab)
{
    tab.emit_latest("connection:on-user-info-changed", "", [](Tab& tab) -> json {
        if (!tab.clients.find(shown_client(tab)))
            return nullptr;
        return {{"userInfo", shown_user(tab, tab.part<TabInfo>().selected)}};
    });
}

bool shows_user_in(Tab& tab, std::int64_t channel_id)
{
    return num(tab.clients[shown_client(tab)], "cid") == channel_id;
}

} // namespace

// Bounds what a server can make the tab keep. Name and value together may take 32 << 10 = 32768
// bytes. With 512 variables stored a new name is dropped, while a known one still gets its new
// value. The password is left out even when it was just edited.
void patch_server_props(Tab& tab, const Row& row)
{
    Row& variables = tab.part<TabInfo>().variables;
    for (const auto& [property, value] : row)
        if (property.starts_with("virtualserver_") && property != "virtualserver_password"
            && property.size() + value.size() <= longest_variable
            && (variables.size() < most_variables || variables.contains(property)))
            variables[property] = value;
}

void broadcast_side_info(Tab& tab, std::int64_t channel_id)
{
    // With no channel selected the optional is empty and equals no id.
    if (session::tree_channel(tab.part<TabInfo>().selected) == channel_id)
        push_shown_channel(tab);
    if (shows_user_in(tab, channel_id))
        push_shown_user(tab);
}

void broadcast_user_if_selected(Tab& tab, std::int64_t client_id)
{
    if (client_id > 0 && shown_client(tab) == client_id)
        push_shown_user(tab);
}

void broadcast_coming_and_going(Tab& tab, std::int64_t channel_id)
{
    if (session::tree_channel(tab.part<TabInfo>().selected))
        push_shown_channel(tab);
    else if (shows_user_in(tab, channel_id))
        push_shown_user(tab);
}

void merge_channel_row(Tab& tab, std::int64_t channel_id, const Row& fetched)
{
    Row* row = tab.channels.find(channel_id);
    if (!row)
        return;
    // The copy shows whether anything really changed, so that an answer with known values causes
    // no snapshot. The panel is told either way.
    const Row before = *row;
    for (const auto& [property, value] : fetched)
        if (model::mergeable_channel_key(property))
            (*row)[property] = value;
    if (*row != before) {
        tree::keep_one_default(tab.channels, channel_id);
        tab.snapshot();
    }
    broadcast_side_info(tab, channel_id);
}

json shown_user(const Tab& tab, const std::string& node)
{
    // The model gets the time in seconds, not milliseconds.
    return model::user_info(tab, node, now_ms() / 1000, tab.directory.hooks.forum_address);
}

} // namespace orvane_yorn::features::info
