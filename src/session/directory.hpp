#pragma once
#include "runtime/outbox.hpp"
#include "runtime/wait.hpp"
#include "session/tab.hpp"
#include "session/uplink.hpp"
#include "session/whispers.hpp"
#include "store/store.hpp"
#include "voice/voice.hpp"

namespace orvane_yorn::session {

// What tabs need of the floors above.
struct Hooks {
    std::function<void(Tab&, const codec::ParsedCommand&)> on_row;
    // The tab has entered its server; later, that it has left or lost it.
    std::function<void(Tab&)> on_connected;
    std::function<void(Tab&)> on_lost;
    std::function<void(Tab&)> on_closed;

    // These may be empty.
    // Raises a stored identity to that security level; answers its new key offset.
    std::function<Task<Result<std::uint64_t>>(std::string identity_id, std::uint8_t level)> improve_security_level;
    // Renewed where it is old; nothing when the connection has to do without.
    std::function<std::optional<link::ForumIdentity>()> forum_identity;
    // Where the pictures of badges lie; "" for nowhere.
    std::string forum_address;
    // "" when the permission is unknown.
    std::function<std::string(Tab&, std::int64_t id)> permission_name;
    tree::ActivityDecoder decode_activity;
};

// What the user chose last, on any tab. It outlasts the program.
struct PreferredAudio {
    bool input_muted = false;
    bool output_muted = false;

    bool operator==(const PreferredAudio&) const = default;
};

// All tabs, and what they share.
class Directory {
public:
    // Loads the preferred audio state and joins the voice engine to the tabs. Once, before a tab opens.
    void start();

    // Null when there is none.
    TabRef find(std::string_view id) const;
    TabRef active_tab() const { return find(active); }
    bool any_connected() const;
    // As the user knows it. With two identities on one server they must see as whom they speak.
    std::string title_of(const Tab& tab) const;

    // A new, active tab that begins to connect, in place of the one with that id.
    TabRef open_tab(link::ConnectParams params, std::string id, std::string label);
    // An unknown id changes nothing.
    void set_active(std::string_view id);

    // Takes the tab out of the list and ends all that it does. The page is not told.
    void close_link(std::string_view id);
    void close_tab(std::string_view id);
    void close_all();
    // Comes when the servers of all closed tabs have heard the goodbye, or never will.
    Task<bool> goodbyes_said();

    // The record of "connection:on-connections-changed".
    json connection_list() const;
    void emit_connection_list();

    Outbox& outbox;
    store::Store& store;
    const i18n::Texts& texts;
    std::shared_ptr<voice::Voice> voice;
    link::Dial dial;
    Hooks hooks;

    std::vector<TabRef> tabs; // in the order of opening, but one that is opened anew keeps its place
    std::string active; // the id of the tab that the user looks at
    // Messages and pokes of tabs that were closed, by the server's address and the identity there.
    std::map<std::pair<std::string, std::string>, std::pair<std::vector<json>, std::vector<json>>> conversations;
    PreferredAudio preferred;
    std::string microphone; // the id of the tab that hears the user while it is on; "" for none
    std::string transmit; // the id of the tab that gets the own voice now, openly or whispered
    Whispers whispers;
    // As the people on all servers are to be told.
    bool recording = false;
    voice::Hardware hardware;
    std::shared_ptr<UplinkRoute> uplink = std::make_shared<UplinkRoute>();

    // What a server is taken to bear until it says otherwise.
    std::size_t commands_in_a_second = 10;
    // How much of the core's time one line of a server may take. The worst of a server with 3,000 people takes a tenth.
    std::chrono::nanoseconds longest_line = 4s;
    std::uint64_t visits = 0; // so far
    std::uint32_t log_serial = g_random_int();
    Gate goodbyes;
    Tasks tasks;
};

} // namespace orvane_yorn::session
