/*
 * Turns the payloads of commands into windows. Each handler collects the parameters as query
 * fields, builds the route from them and hands a Request to open(); the page finds its parameters
 * in that route, and nothing is stored here. Most go through pinned_dialog(), which ties the
 * window to one connection. open_dialog() serves the views whose kind is named "dialog-" and the
 * view, and checks that the kind exists before it does anything else.
 */
#include "features/windows/commands.hpp"

#include "base/text.hpp"
#include "features/windows/kinds.hpp"
#include "features/windows/open.hpp"
#include "features/windows/windows.hpp"

// The windows whose route and title come from a payload.
namespace orvane_yorn::features::windows {
namespace {

// Names are passed on as they are, with their blanks.
FormFields query_of(const json& payload, const std::vector<const char*>& keys)
{
    FormFields query;
    // Taken as string_view because == between two char pointers would compare addresses. Each key
    // gets its field, in the order given, also when the payload lacks it.
    for (std::string_view key : keys) {
        const bool is_name = key == "name" || key == "channelName" || key == "nickname";
        query.emplace_back(key, is_name ? text(payload, key) : param(payload, key));
    }
    return query;
}

// A window whose calls all go to the connection that it was opened for. A title of its own follows its route.
Reply pinned_dialog(const Ctx& ctx, const json& payload, const char* label, FormFields query,
                    std::optional<std::string> title = {})
{
    const std::string connection = dialog_connection(ctx, payload);
    // The connection goes into the route for the page and into the binding for the window's calls,
    // and both must be the same.
    query.emplace_back("connectionId", connection);
    open(*ctx.app,
         {.label = label,
          .route = route_with(label, query),
          .title = title,
          .binding = connection,
          .retitle = title.has_value()});
    return ok();
}

// Sets title and size for the one window that serves all the admin views. The label must be of a
// known kind, as find_kind() is dereferenced below; open_dialog() has made sure of it.
void fit_to_admin_mode(const App& app, Request& request, const std::string& mode)
{
    static const std::map<std::string_view, std::string_view> title_keys = {
        {"inbox", "adminTools.inbox"},
        {"serverLog", "adminTools.serverLog"},
        {"complaints", "adminTools.complaints"},
        {"tempPasswords", "adminTools.tempPasswords"},
        {"complaintForm", "adminTools.complaintForm"},
        {"permissionOverview", "adminTools.permissionOverview"},
        {"offlineMessageForm", "adminTools.yorn.offlineMessageForm"},
    };
    // A mode that isn't listed leaves the title of the request unset.
    if (auto found = title_keys.find(mode); found != title_keys.end()) {
        request.title = app.t(found->second);
        request.retitle = true;
    }
    constexpr desktop::Size form_size{620, 520};
    // The size is put back just when the open window still has exactly 620 × 520, the size of a
    // form. One at 800 × 600 keeps it when a list is opened.
    const desktop::WindowState* shown = app.window(request.label);
    if (mode == "complaintForm" || mode == "offlineMessageForm")
        request.size = form_size;
    else if (shown && shown->size == form_size) // a list has no room in what a form has left
        request.size = find_kind(request.label)->size;
}

Reply open_dialog(const Ctx& ctx, const json& payload)
{
    const std::string view = trimmed(text(payload, "view"));
    // The view comes from the page, so one without a kind is refused before a label or a route is
    // made of it.
    if (!find_kind("dialog-" + view))
        return fail("error.unknownWindow");
    const json& params = member(payload, "params");
    FormFields query;
    if (params.is_object())
        for (const auto& [name, value] : params.items())
            query.emplace_back(name, param(value, bare));

    // The view "admin-tool" gives the label "dialog-admin-tool" and the route "dialog/admin-tool".
    Request request{.label = "dialog-" + view, .route = route_with("dialog/" + view, query)};
    // Without a connection among the parameters the binding stays as Request sets it.
    if (std::string connection = param(params, "connectionId"); !connection.empty())
        request.binding = std::move(connection);
    if (view == "admin-tool")
        fit_to_admin_mode(*ctx.app, request, param(params, "mode"));
    if (view == "client-connection-info") {
        // Set with or without a nickname; without one the title itself stays unset.
        request.retitle = true;
        if (const std::string nickname = param(params, "nickname"); !nickname.empty())
            request.title = ctx.app->t("connInfo.client.titleWithNick", {{"nickname", nickname}});
    }
    open(*ctx.app, request);
    return ok();
}

Reply open_settings(const Ctx& ctx, const json& payload)
{
    const std::string page = trimmed(text(payload, "page"));
    // "audio" is taken as another name for the page "microphone"; other names pass unchanged.
    open(*ctx.app, {"settings", route_with("settings", {{"page", page == "audio" ? "microphone" : page}})});
    return ok();
}

Reply open_icon_viewer(const Ctx& ctx, const json& payload)
{
    const bool select = boolean(payload, "select");
    FormFields query = query_of(payload, {"iconId", "source"});
    // Goes to the front, so the fields come as select, iconId, source and connectionId.
    query.emplace(query.begin(), "select", select ? "1" : "");
    const std::string connection = named_connection(*ctx.app, ctx.window, payload);
    note_question(ctx, param(payload, "source"));
    query.emplace_back("connectionId", connection);
    // The same window serves for choosing and for looking, so the title is set anew each time.
    open(*ctx.app,
         {.label = "icon-viewer",
          .route = route_with("icon-viewer", query),
          .title = select ? ctx.app->t("iconViewer.selectTitle") : ctx.app->t("iconViewer.title"),
          .binding = connection,
          .retitle = true});
    return ok();
}

Reply open_channel_edit(const Ctx& ctx, const json& payload)
{
    // Any mode but "create" gets the title for editing. The "…" stands in for a missing name in
    // the title alone; the route carries the name as it came.
    return pinned_dialog(
        ctx, payload, "channel-edit", query_of(payload, {"mode", "channelId", "parentChannelId", "name"}),
        text(payload, "mode") == "create"
            ? ctx.app->t("channelEdit.createTitle")
            : ctx.app->t("channelEdit.editTitle", {{"name", first_inked({text(payload, "name"), "…"})}}));
}

Reply open_channel_files(const Ctx& ctx, const json& payload)
{
    // Naming a bot turns the file browser into a picker, which shows in the title; the id goes
    // along in the route.
    const bool pick = !text(payload, "pickAudioForBotId").empty();
    return pinned_dialog(ctx, payload, "channel-files",
                         query_of(payload, {"channelId", "channelName", "pickAudioForBotId", "botDatabaseId"}),
                         ctx.app->t(pick ? "channelFiles.pickTitle" : "channelFiles.windowTitle",
                                    {{"channel", text(payload, "channelName")}}));
}

// The command that opens one whose title stays, and whose route has these members of the payload.
auto pinned(const char* label, std::vector<const char*> keys)
{
    // The keys are moved into the command, which lives on in the table after pinned() has
    // returned. The label is kept as a pointer, so it must be a literal or live as long.
    return [label, keys = std::move(keys)](const Ctx& ctx, const json& payload) {
        return pinned_dialog(ctx, payload, label, query_of(payload, keys));
    };
}

Reply open_group_assignment(const Ctx& ctx, const json& payload)
{
    FormFields query = query_of(payload, {"clientId", "clientDatabaseId", "nickname"});
    // Sent as "1" or "0", so the page gets a value in both cases.
    query.emplace_back("isSelf", boolean(payload, "isSelf") ? "1" : "0");
    return pinned_dialog(ctx, payload, "server-group-assignment", query);
}

} // namespace

// An empty list of keys, as for "server-edit", leaves the connection as the one field of the
// route.
const Commands dialog_commands = {
    {"app:open-dialog-window", open_dialog},
    {"app:open-settings-window", open_settings},
    {"app:open-server-edit-window", pinned("server-edit", {})},
    {"app:open-icon-viewer-window", open_icon_viewer},
    {"app:open-channel-edit-window", open_channel_edit},
    {"app:open-channel-files-window", open_channel_files},
    {"app:open-permission-editor-window",
     pinned("permission-editor", {"tab", "groupId", "channelId", "clientId", "clientDatabaseId"})},
    {"app:open-permission-group-create-window", pinned("permission-group-create", {"target"})},
    {"app:open-permission-group-rename-window", pinned("permission-group-rename", {"target", "groupId", "name"})},
    {"app:open-server-group-assignment-window", open_group_assignment},
};

} // namespace orvane_yorn::features::windows
