/*
 * Tells the page a tab's state, tree, lamps and server information, and leaves out what it already
 * shows. `Shown` remembers per tab what was sent last. The tree, lamps and server information are
 * written by callbacks that read the tab when they run, compare with `Shown`, update it and give
 * nothing if there is no difference. A change of state empties that memory, so the tree and the
 * information go out again.
 */
#include "session/snapshot.hpp"

#include "session/directory.hpp"
#include "session/texts.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

// What the page was sent last.
struct Shown {
    // Unset until the first snapshot, which therefore differs from it and sends the state.
    std::optional<std::pair<State, std::string>> state;
    tree::Look tree;
    json server_info;
};

json or_null(const std::string& text)
{
    return text.empty() ? json() : json(text);
}

// The event's argument; "" when the page shows this already.
std::string write_tree_event(Tab& tab)
{
    tree::Tree tree = tree::build(tree_input(tab));
    tree::Look& shown = tab.part<Shown>().tree;
    if (tree.look == shown)
        return "";
    shown = std::move(tree.look);
    // The tree is already JSON text, so its envelope is put around it as text: for tab 3,
    // `{"connectionId":3,"tree":` in front and a brace behind.
    tree.text.insert(0, R"({"connectionId":)" + to_text(tab.id) + R"(,"tree":)");
    return std::move(tree.text) + "}";
}

// Whether the server or the own channel asks for encrypted voice.
void choose_voice_encryption(Tab& tab)
{
    constexpr std::int64_t never = 1, always = 2;
    const bool by_channel = arg(tab.channels[tab.own_channel_id], "channel_codec_is_unencrypted") == "0";
    // Server mode 2 encrypts whatever the channel says and mode 1 doesn't at all. With other modes
    // only a "0" in the own channel's row turns it on.
    if (tab.connection)
        tab.connection->set_voice_encrypted(tab.encryption_mode == always
                                            || (tab.encryption_mode != never && by_channel));
}

} // namespace

void Tab::snapshot(bool force)
{
    if (closed)
        return;
    choose_voice_encryption(*this);
    Shown& shown = part<Shown>();
    if (force || shown.state != std::pair(state, error)) {
        // This assignment also forgets the tree and server information shown, so both count as new
        // to the writers below.
        shown = {.state = std::pair(state, error)};
        emit_own("connection:on-state-changed", {{"error", error}, {"state", name_of(state)}});
    }
    // Closing a tab withdraws this.
    directory.outbox.emit_latest(id, "connection:on-tree-changed", [this] { return write_tree_event(*this); });
    show_server_info(*this);
}

tree::TreeInput tree_input(const Tab& tab)
{
    const auto [input_muted, output_muted] = tab.mute_state();
    return {.server = tab,
            .server_name = tab.server_title(),
            .decode_activity = tab.directory.hooks.decode_activity,
            .own_input_muted = input_muted,
            .own_output_muted = output_muted,
            .deafened = tab.viewer_deafened()};
}

json current_tree(Tab& tab)
{
    const tree::Tree tree = tree::build(tree_input(tab));
    // The windows now differ, so the next tree must go out even if it is the old one again.
    if (tree::Look& shown = tab.part<Shown>().tree; tree.look != shown)
        shown.without_lamps = 0;
    return already_written(tree.text);
}

void show_lamp(Tab& tab, std::int64_t client_id)
{
    if (tab.closed)
        return;
    // A client that is in only one of the two, shown or present, changes the tree itself, which a
    // lamp event can't express.
    if (!tab.part<Shown>().tree.lamps.contains(client_id) || !tab.clients.find(client_id))
        return tab.snapshot();
    auto write = [client_id](Tab& tab) -> json {
        auto& lamps = tab.part<Shown>().tree.lamps;
        // Looked up again, since the tree or the clients may have changed by the time this is
        // written.
        const auto shown = lamps.find(client_id);
        const Row* client = tab.clients.find(client_id);
        if (shown == lamps.end() || !client)
            return nullptr;
        const tree::Lamp lamp = tree::lamp_of(tree_input(tab), *client);
        // Stores the new lamp and compares the old one. Talking that starts and ends before this
        // is written sends nothing. The store is also what `write_tree_event` compares with, so it
        // takes this lamp as shown.
        if (std::exchange(shown->second, lamp) == lamp)
            return nullptr;
        json event = {{"clientId", client_id}, {"talking", lamp.talking}, {"whispering", lamp.whispering}};
        if (lamp.whispering && client_id != tab.own_client_id)
            event["whisperer"] = {{"visit", tab.visit},
                                  {"nickname", arg(*client, "client_nickname")},
                                  {"uniqueId", arg(*client, "client_unique_identifier")}};
        return event;
    };
    tab.emit_latest("connection:on-talking-changed", std::to_string(client_id), write, 0ms);
}

json server_info(const Tab& tab)
{
    const std::optional<std::int64_t> uptime = tab.server_uptime_seconds();
    // Numbers are brought into range for the page: banner mode 7 becomes 2, an interval of -5
    // becomes 0. Without a positive channel count the mirrored channels are counted instead.
    return {
        {"name", tab.server_name},
        {"address", tab.address},
        {"version", tab.server_version},
        {"platform", tab.server_platform},
        {"onlineSince", uptime ? uptime_text(*uptime) : ""},
        {"currentClients", tab.clients_online},
        {"maxClients", tab.max_clients},
        {"channelCount", tab.channels_online > 0 ? tab.channels_online : std::ssize(tab.channels)},
        {"bannerUrl", or_null(tab.banner_url)},
        {"bannerMode", std::clamp<std::int64_t>(tab.banner_mode, 0, 2)},
        {"bannerLinkUrl", or_null(tab.banner_link_url)},
        {"bannerInterval", std::max<std::int64_t>(tab.banner_interval, 0)},
        {"hostButtonUrl", or_null(tab.host_button_url)},
        {"hostButtonIconUrl", or_null(tab.host_button_icon_url)},
        {"hostButtonTooltip", or_null(tab.host_button_tooltip)},
        {"iconId", std::max<std::int64_t>(tab.server_icon_id, 0)},
        {"uniqueId", or_null(tab.server_uid)},
        {"keepsConversations", tab.keeps_conversations},
    };
}

void show_server_info(Tab& tab)
{
    tab.emit_latest("connection:on-server-info-changed", "", [](Tab& tab) -> json {
        json info = server_info(tab);
        // A copy replaces the remembered information and the old one is compared; `info` itself is
        // left to be moved into the event.
        if (info == std::exchange(tab.part<Shown>().server_info, info))
            return nullptr;
        return {{"serverInfo", std::move(info)}};
    });
}

} // namespace orvane_yorn::session
