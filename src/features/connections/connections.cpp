#include "features/connections/connections.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "connect_url/connect_url.hpp"
#include "features/app.hpp"
#include "features/connections/actions.hpp"
#include "features/profiles/profiles.hpp"
#include "features/shell/shell.hpp"
#include "resolve/typed.hpp"
#include "session/chat.hpp"
#include "session/connection_task.hpp"
#include "session/people.hpp"
#include "session/snapshot.hpp"
#include "session/way_back.hpp"

namespace orvane_yorn::features::connections {
namespace {

// A link may hold passwords, and the address is shown and logged.
std::string address_in(const json& request)
{
    const std::string typed = trimmed(text(request, "address"));
    const std::optional<connect_url::ParsedConnectUrl> link = connect_url::parse_connect_url(typed);
    return link ? link->address : typed;
}

link::ConnectParams connect_params(const json& request, profiles::ChosenIdentity identity, const json& settings)
{
    // An identity's name, which it mostly is, may be longer.
    const std::string nickname = trimmed(cut_chars(trimmed(text(request, "nickname")), session::longest_nickname));
    link::ConnectParams params{
        .address = address_in(request),
        .nickname = nickname.empty() ? std::string(profiles::default_nickname) : nickname,
        .identity_id = std::move(identity.id),
        .private_key = std::move(identity.private_key),
        .key_offset = identity.key_offset,
        .use_forum_identity = boolean(request, "useForumIdentity"),
        .password = text(request, "password"),
        .default_channel = text(request, "defaultChannel"),
        .channel_password = text(request, "channelPassword"),
        .privilege_key = text(request, "privilegeKey"),
        .hardware_id = text(settings, "hwid"),
        .license_root_key = text(settings, "licenseRootKey"),
    };
    if (const json& version = member(settings, "clientVersion"); version.is_object())
        params.client_version = {text(version, "version"), text(version, "platform"), text(version, "sign")};
    return params;
}

// In which the same person has lost that server: what was said there goes on.
TabRef lost_tab(const Ctx& ctx, std::string_view address, std::string_view identity_id)
{
    const auto& tabs = ctx.app->directory.tabs;
    const auto lost = std::ranges::find_if(tabs, [&](const TabRef& tab) {
        return !tab->busy() && tab->address == address && tab->identity_id == identity_id;
    });
    return lost == tabs.end() ? nullptr : *lost;
}

Reply connect(const Ctx& ctx, const json& payload)
{
    App& app = *ctx.app;
    if (shell::is_quitting(app)) // nobody would leave the server any more
        return nullptr;
    const std::string address = address_in(payload);
    if (address.empty())
        return invalid_value("address");
    TRY(resolve::read_typed(address)); // before the server is left that the user is in
    profiles::ChosenIdentity identity = TRY(profiles::choose_identity(app, text(payload, "identityId")));

    const TabRef replaced = boolean(payload, "newTab") ? lost_tab(ctx, address, identity.id) : ctx.tab;
    session::WayBack back;
    if (replaced)
        back = session::way_back(*replaced);
    const TabRef tab = app.directory.open_tab(connect_params(payload, std::move(identity), app.store.ensure_settings()),
                                              replaced ? replaced->id : random_uuid(),
                                              profiles::bookmark_label(app, address).value_or(address));
    tab->part<session::Patience>().waits_for_server = boolean(payload, "waitsForServer");
    if (!back.server.empty()) {
        tab->part<session::WayBack>() = std::move(back);
        app.directory.emit_connection_list();
    }
    return nullptr;
}

// For whom a server doesn't let in: to the one that they left for it.
void go_back(const Ctx& ctx)
{
    if (ctx.tab && !session::server_before(*ctx.tab).empty())
        session::go_back(*ctx.tab);
}

void disconnect(const Ctx& ctx)
{
    if (ctx.tab)
        ctx.app->directory.close_tab(ctx.tab->id);
}

Task<Reply> disconnect_all(Ctx ctx, json)
{
    ctx.app->directory.close_all();
    co_await within(2s, ctx.app->directory.goodbyes_said());
    co_return nullptr;
}

json set_active(const Ctx& ctx, const json& payload)
{
    ctx.app->directory.set_active(id_text(payload, "connectionId"));
    return ctx.app->directory.connection_list();
}

// On which of the user's servers those people are, the one in front first.
json list_presence(const Ctx& ctx, const json& payload)
{
    std::set<std::string> wanted;
    for (const json& unique_id : member(payload, "uniqueIds"))
        wanted.insert(text(unique_id, bare));
    json servers = json::array();
    for (const TabRef& tab : ctx.app->directory.tabs | std::views::filter(&Tab::connected)) {
        std::set<std::string> present;
        for (const Row& client : tab->clients)
            if (const std::string& unique_id = arg(client, "client_unique_identifier");
                wanted.contains(unique_id) && !session::is_script(client))
                present.insert(unique_id);
        const json entry = {{"connectionId", tab->id},
                            {"visit", tab->visit},
                            {"label", ctx.app->directory.title_of(*tab)},
                            {"name", tab->server_title()},
                            {"uniqueIds", present}};
        servers.insert(tab == ctx.tab ? servers.begin() : servers.end(), entry);
    }
    return servers;
}

Task<Reply> set_quit_message(Ctx ctx, json payload)
{
    auto change = [&](json& settings) {
        settings["quitMessage"] = cut_chars(text(payload, "message"), longest_reason);
    };
    CO_TRY(co_await ctx.app->store.update(store::settings_document, change));
    co_return nullptr;
}

void clear_messages(const Ctx& ctx, const json& payload)
{
    if (!ctx.tab)
        return;
    const std::string named = id_text(payload, "channelId");
    const std::string chat = session::normalize_chat_channel(*ctx.tab, named);
    std::erase_if(ctx.tab->chat_messages, [&](const json& message) {
        return text(message, "channelId") == chat || text(message, "channelId") == named;
    });
    ctx.tab->history_fetched.insert(chat);
    ctx.tab->history_awaited.erase(chat);
}

void start(App& app)
{
    app.directory.hooks.improve_security_level = std::bind_front(profiles::improve_security_level, &app);
}

} // namespace

const Commands commands = {
    {"connection:connect", connect},
    {"connection:go-back", go_back},
    {"connection:disconnect", disconnect},
    {"connection:disconnect-all", disconnect_all},
    {"connection:list", [](const Ctx& ctx) { return ctx.app->directory.connection_list(); }},
    {"connection:set-active", set_active},
    {"connection:list-presence", list_presence},
    {"connection:get-state",
     [](const Ctx& ctx) { return session::name_of(ctx.tab ? ctx.tab->state : session::State::Disconnected); }},
    {"connection:get-tree", [](const Ctx& ctx) { return ctx.tab ? session::current_tree(*ctx.tab) : json::array(); }},
    {"connection:get-server-info",
     [](const Ctx& ctx) { return ctx.connected_tab() ? session::server_info(*ctx.tab) : json(); }},
    {"connection:get-quit-message",
     [](const Ctx& ctx) {
         return json{{"message", text(ctx.app->store.read(store::settings_document), "quitMessage")}};
     }},
    {"connection:set-quit-message", set_quit_message},
    {"chat:clear-messages", clear_messages},
};

const Feature feature = {
    .name = "connections",
    .commands = {&commands, &action_commands},
    .start = start,
};

} // namespace orvane_yorn::features::connections
