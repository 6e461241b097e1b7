/*
 * Opens the description editor and passes its texts on to the other windows. Opening stores the
 * state in the app's Editor part and puts a new revision into the route; the page then fetches
 * that state by a command of its own. Previews and the finished text go out as events. Applying
 * also clears the preview and closes the window, and description_closed() empties the state.
 */
#include "features/windows/commands.hpp"

#include "base/text.hpp"
#include "features/windows/open.hpp"
#include "features/windows/windows.hpp"

// The editor of a channel's description, and its preview in the other windows.
namespace orvane_yorn::features::windows {
namespace {

constexpr char label[] = "channel-description";
constexpr char cleared[] = "app:on-channel-description-preview-cleared";

struct Editor {
    // Handed out as it is to whoever asks for the window's state; null once the editor is closed.
    json opened_with;
    // Not reset on closing, so each opening within a run gets a route of its own: rev 1, then 2.
    std::uint64_t description_rev = 0;
};

json description_state(const json& payload, const std::string& connection)
{
    // Any mode other than "form" counts as "server".
    const bool form = text(payload, "mode") == "form";
    json state = {{"connectionId", nullptr},
                  {"initialDescription", text(payload, "initialDescription")},
                  {"mode", form ? "form" : "server"}};
    add_known(state, {{"connectionId", connection}});
    for (const char* key : {"channelId", "name", "source"})
        add_known(state, {{key, trimmed(text(payload, key))}});
    // Must follow the loop, which may add channelId. Unless the payload decides, the preview is on
    // for a known channel in server mode and off for a form.
    state["showPreview"] = boolean(payload, "showPreview", !form && state.contains("channelId"));
    return state;
}

Reply open_description(const Ctx& ctx, const json& payload)
{
    Editor& editor = ctx.app->part<Editor>();
    const std::string connection = dialog_connection(ctx, payload);
    // Stored before open(), so that the page finds it when it asks. `state` refers to the stored
    // value and is no copy.
    const json& state = editor.opened_with = description_state(payload, connection);
    // apply_description() later asks awaits_answer() about this same source.
    note_question(ctx, text(state, "source"));
    // The revision changes the route, so that an editor that is open reads its state again.
    const FormFields query = {
        {"mode", text(state, "mode")},     {"channelId", text(state, "channelId")},
        {"source", text(state, "source")}, {"showPreview", boolean(state, "showPreview") ? "1" : ""},
        {"connectionId", connection},      {"rev", std::to_string(++editor.description_rev)}};
    open(*ctx.app, {.label = label, .route = route_with(label, query), .binding = connection});
    return ok();
}

Reply preview_description(const Ctx& ctx, const json& payload)
{
    // An empty description is let through, as clearing the text is a change to preview as well.
    if (text(payload, "channelId").empty())
        return fail("error.missing", {{"detail", "Channel fehlt"}});
    json preview = {{"channelId", text(payload, "channelId")}, {"description", text(payload, "description")}};
    add_known(preview, {{"connectionId", text(payload, "connectionId")}});
    ctx.emit("app:on-channel-description-preview", preview);
    return ok();
}

Reply apply_description(const Ctx& ctx, const json& payload)
{
    if (!opt_text(payload, "description"))
        return fail("error.missing", {{"detail", "Beschreibung fehlt"}});
    // The editor stays open then: the text would be lost.
    if (!awaits_answer(*ctx.app, text(payload, "source")))
        return json{{"ok", false}};
    json applied = {{"description", text(payload, "description")}};
    add_known(applied, {{"source", text(payload, "source")}});
    // Left out when the payload names no channel, so listeners must not count on it.
    if (std::optional<std::string> channel = opt_text(payload, "channelId"))
        applied["channelId"] = *channel;
    ctx.emit("app:on-channel-description-applied", applied);
    // Sent after the applied text, so that the preview doesn't go before its replacement is known.
    ctx.app->outbox.emit(cleared);
    ctx.app->close_window(label);
    return ok();
}

} // namespace

void description_closed(App& app)
{
    // A later request for the state then gets null instead of the text of the editor before.
    app.part<Editor>().opened_with = nullptr;
    app.outbox.emit(cleared);
}

const Commands description_commands = {
    {"app:open-channel-description-window", open_description},
    {"app:get-channel-description-window-state", [](const Ctx& ctx) { return ctx.app->part<Editor>().opened_with; }},
    {"app:preview-channel-description", preview_description},
    {"app:apply-channel-description", apply_description},
    {"app:clear-channel-description-preview", done([](App& app) { app.outbox.emit(cleared); })},
};

} // namespace orvane_yorn::features::windows
