/*
 * Answers plugins' questions about the server connections and carries out their wish for another
 * channel or nickname. All but the plain list first turn "connectionId" into a tab through
 * named_tab, whose refusal goes back to the plugin as it is. The questions are answered at once
 * from what the tab already holds. The changes go to the server, and outcome_of waits for its
 * answer and reduces it to null or a refusal.
 */
#include "features/plugins/connections.hpp"

#include "base/text.hpp"
#include "features/plugins/watch.hpp"
#include "identity/identity.hpp"
#include "session/own_state.hpp"

namespace orvane_yorn::features::plugins {
namespace {

// A name of mere blanks counts as none. names_tab and named_tab both ask here, so they agree on
// when a tab was named.
std::string reference(const json& arguments)
{
    return trimmed(text(arguments, "connectionId"));
}

// An empty text becomes JSON's null, so the plugin can tell an unknown value without comparing
// texts.
json or_null(const std::string& text)
{
    return text.empty() ? json() : json(text);
}

Outcome list(const Caller& caller)
{
    json list = json::array();
    for (const TabRef& tab : caller.app->directory.tabs)
        list.push_back({{"active", tab->id == caller.app->directory.active},
                        {"address", tab->address},
                        {"connected", tab->connected()},
                        {"connectionId", tab->id},
                        {"label", tab->label.empty() ? tab->server_name : tab->label}});
    return list;
}

// With no tab open and none named, the plugin gets an empty state with connected = false. A name
// that fits no tab, or several, is refused.
Outcome state(const Caller& caller, const json& arguments)
{
    const auto tab = named_tab(*caller.app, arguments);
    if (!tab && names_tab(arguments))
        return std::unexpected(tab.error());
    if (!tab)
        return json{{"address", ""}, {"channelId", {}}, {"connected", false}, {"connectionId", {}}, {"nickname", {}}};
    const Tab& shown = **tab;
    // Channel and nickname count once the tab is connected and both own ids are above 0. Until
    // then they are null, though the address and the id are given. In channel 7 the plugin reads
    // "ch-7".
    const bool placed = shown.connected() && shown.own_client_id > 0 && shown.own_channel_id > 0;
    const std::string& nickname = arg(shown.clients[shown.own_client_id], "client_nickname");
    return json{{"address", shown.address},
                {"channelId", placed ? json(fmt::format("ch-{}", shown.own_channel_id)) : json()},
                {"connected", shown.connected()},
                {"connectionId", shown.id},
                {"nickname", placed ? or_null(nickname.empty() ? shown.nickname : nickname) : json()}};
}

Outcome server_uid(const Caller& caller, const json& arguments)
{
    const TabRef tab = TRY(named_tab(*caller.app, arguments));
    return or_null(trimmed(tab->server_uid));
}

// The whole name counts before a part of it.
Outcome find_client(const Caller& caller, const json& arguments)
{
    const TabRef tab = TRY(named_tab(*caller.app, arguments));
    const std::string name = lower(trim(text(arguments, "name")));
    const Client* found = nullptr;
    // The list stays in a variable of its own because found points into it until the answer is
    // built.
    const std::vector<Client> clients = clients_of(*tab);
    for (const Client& client : clients) {
        const std::string nickname = lower(trim(client.nickname));
        if (nickname == name) {
            found = &client;
            break;
        }
        // The first partial match is kept, but the search goes on in case a whole one follows: for
        // "anna" among "Anna-Lena" and "Anna", the second wins.
        if (!found && nickname.contains(name))
            found = &client;
    }
    // An empty name is contained in every nickname and would pick some client, so it finds nobody.
    if (!found || name.empty())
        return nullptr;
    return json{{"clientId", found->id}, {"nickname", found->nickname}};
}

// The rows of a successful answer are dropped; the plugin learns only that it worked.
Task<Outcome> outcome_of(Later<Result<Rows>> pending)
{
    const Result<Rows> answer = co_await pending;
    if (!answer)
        co_return refuse(answer.error());
    co_return nullptr;
}

Task<Outcome> move(Caller caller, json arguments)
{
    const TabRef tab = CO_TRY(named_tab(*caller.app, arguments));
    // A missing or unreadable id becomes 0 and is refused with the other ids below 1.
    const std::int64_t channel = channel_id(arguments, "channelId").value_or(0);
    if (channel < 1)
        co_return refuse("Ungültige Channel-ID");
    link::Command command{"clientmove",
                          {{"clid", std::to_string(tab->own_client_id)}, {"cid", std::to_string(channel)}}};
    // The password goes out hashed, and the parameter is left out when there is none.
    if (const std::string password = text(arguments, "password"); !password.empty())
        command.parameters.emplace_back("cpw", identity::hash_password(password));
    co_return co_await outcome_of(tab->ask(command));
}

Task<Outcome> rename(Caller caller, json arguments)
{
    const TabRef tab = CO_TRY(named_tab(*caller.app, arguments));
    const std::string nickname = text(arguments, "nickname");
    // Blanks alone are refused, but a nickname with ink in it is sent as the plugin wrote it,
    // outer blanks included.
    if (trim(nickname).empty())
        co_return refuse("Nickname fehlt");
    co_return co_await outcome_of(session::tell_server(*tab, {{"client_nickname", nickname}}));
}

} // namespace

bool names_tab(const json& arguments)
{
    return !reference(arguments).empty();
}

std::expected<TabRef, Refusal> named_tab(App& app, const json& arguments)
{
    const std::string name = reference(arguments), key = lower(name);
    // An id comes first, compared as written. Addresses and labels are tried, without regard to
    // case, only when no id fits, so a label that equals another tab's id cannot hide that tab.
    const TabRef exact = name.empty() ? app.directory.active_tab() : app.directory.find(name);
    if (exact)
        return exact;
    if (name.empty())
        return refuse("Nicht mit einem Server verbunden");
    std::vector<TabRef> matching;
    std::ranges::copy_if(app.directory.tabs, std::back_inserter(matching), [&](const TabRef& tab) {
        // One test for both, so a tab whose address and label are the same counts once and does
        // not look ambiguous.
        return lower(trim(tab->address)) == key || lower(trim(tab->label)) == key;
    });
    if (matching.empty())
        return refuse("Verbindung nicht gefunden: " + name);
    if (matching.size() > 1)
        return refuse(fmt::format("Mehrere Verbindungen für „{}“ — connectionId angeben", name));
    return matching[0];
}

const Operations connection_operations = {
    {"connection.list", list},
    {"connection.state", state},
    {"connection.serverUid", server_uid},
    {"connection.findClient", find_client},
    {"connection.move", move},
    {"connection.nickname", rename},
};

} // namespace orvane_yorn::features::plugins
