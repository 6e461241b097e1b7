/*
 * Keeps the tray icon, its tooltip and its menu in step with the session. read_view() gathers a
 * snapshot of the app, and follow() takes one again every 150 ms and hands it to show() when it
 * differs from the last one shown. Chosen menu items come back through on_tray() to on_menu(),
 * which changes the session and leaves the redrawing to the next look. The last snapshot, the talk
 * colour, the placed flag and one timer live in the app's Tray part. start_tray() shows the icon,
 * but looking begins with the Appeared event.
 */
#include "features/shell/commands.hpp"

#include "base/assets.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/media/media.hpp"
#include "features/shell/icons.hpp"
#include "features/shell/shell.hpp"
#include "features/shell/tray_images.hpp"
#include "features/windows/windows.hpp"
#include "session/audio.hpp"

namespace orvane_yorn::features::shell {
namespace {

using desktop::MenuItem;

constexpr char default_talk_color[] = "#4cbeff";

// All that icon, tooltip and menu depend on.
struct View {
    std::string server;
    std::string talk_color;
    // Appears in neither tooltip nor menu. It makes two views differ after a change of language,
    // so that the texts are built anew.
    std::string locale;
    bool connected = false;
    bool away = false;
    bool muted = false;
    bool has_microphone = false; // there is a server for it
    bool deafened = false;
    bool talking = false;
    bool sharing = false;
    bool main_visible = false;
    std::string place; // behind what is done to the server in view alone
    std::string audience; // unless it is the channel in view

    // Compares every member, so whatever the icon, tooltip or menu come to depend on must be a
    // member of View, or follow() won't notice its change.
    bool operator==(const View&) const = default;
};

struct Tray {
    // start_tray() tests this before the first show(), which dereferences it without a test.
    Icon base = decode_raster(asset("/resources/icons/32x32.png").value_or(""), 32);
    std::string talk_color = default_talk_color;
    // What show() last handed to the desktop.
    View shown;
    bool is_placed = false;
    // Serves two purposes in turn: the next follow() while the icon is there, and the wait for
    // bring_back_hidden() once it has vanished.
    Loop::Timer next_look;
};

// The active tab comes first, even if it isn't busy; failing that, the first busy one. The result
// may be null, so callers test it.
TabRef followed_tab(const session::Directory& directory)
{
    if (TabRef active = directory.active_tab())
        return active;
    auto busy = std::ranges::find_if(directory.tabs, &Tab::busy);
    return busy == directory.tabs.end() ? nullptr : *busy;
}

// As in the toolbar.
std::string whisper_title(const App& app, const json& target)
{
    const std::string nickname = text(target, "nickname"), name = nickname.empty() ? text(target, "label") : nickname;
    // A whisper with neither clients nor channels as its target reaches nobody, and its title says
    // so.
    const bool is_unheard = target["clientIds"].empty() && target["channelIds"].empty();
    return app.t(is_unheard ? "whisper.unheard" : "toolbar.whisperActiveTarget", {{"name", name}});
}

// Tells who hears the microphone when that isn't simply the channel in view; empty means there is
// nothing to add. The order matters: a muted input silences everything, a held whisper outranks
// the channel, and missing talk power is told even when the microphone is on the tab in view. With
// tab A in view and the microphone on a connected, unmuted tab B, the text names B.
std::string audience(const App& app, const json& voice, const TabRef& tab, const TabRef& place)
{
    if (app.directory.preferred.input_muted)
        return "";
    if (boolean(voice, "whisperHeld"))
        return whisper_title(app, voice["whisperTarget"]);
    if (place && microphone_of(*place) == "powerless")
        return app.t("toolbar.noTalkPower");
    if (!place || place == tab || place->input_muted())
        return "";
    return app.t(place->connected() ? "toolbar.heardElsewhere" : "toolbar.noServer",
                 {{"server", app.directory.title_of(*place)}});
}

View read_view(App& app)
{
    const json voice = app.directory.voice ? app.directory.voice->state() : json();
    const TabRef tab = followed_tab(app.directory), place = app.directory.find(app.directory.microphone);
    const desktop::WindowState* main = app.window("main");
    const std::string server = tab ? app.directory.title_of(*tab) : "";
    // The voice's own "muted" doesn't count while the microphone's tab is connected and its input
    // is open. With "muted" true and input_muted() false there, the view says unmuted.
    const bool is_muted = boolean(voice, "muted") && !(place && place->connected() && !place->input_muted());
    // An away tab counts while there is still something to mute. If the one busy tab is away and
    // already muted, the menu's microphone item is disabled.
    auto can_switch = [&](const TabRef& it) { return it->busy() && !(it->away && is_muted); };
    // The initialisers must keep the order in which View declares its members. With two tabs and
    // the server "Alpha", place is " (Alpha)"; with a single tab it is empty.
    return {.server = server,
            .talk_color = app.part<Tray>().talk_color,
            .locale = app.texts.locale(),
            .connected = tab && tab->busy(),
            .away = tab && tab->away,
            .muted = is_muted,
            .has_microphone = std::ranges::any_of(app.directory.tabs, can_switch),
            .deafened = boolean(voice, "deafened"),
            .talking = boolean(voice, "talking"),
            .sharing = media::is_sharing(app),
            .main_visible = main && main->visible,
            .place = app.directory.tabs.size() > 1 ? fmt::format(" ({})", server) : "",
            .audience = audience(app, voice, tab, place)};
}

TrayState state_of(const View& view)
{
    using enum TrayState;
    // Deafened outranks muted, and muted outranks talking: one who is both deafened and muted gets
    // SpeakersMuted.
    return view.deafened ? SpeakersMuted : view.muted ? MicrophoneMuted : view.talking ? Talking : Normal;
}

std::string tooltip(const App& app, const View& view)
{
    // Indexed by TrayState, so the order must match that enum. Normal has no line of its own.
    constexpr const char* audio_keys[] = {nullptr, "tray.tooltip.talking", "tray.tooltip.micMuted",
                                          "tray.tooltip.speakerMuted"};
    const char* connection = !view.connected ? "tray.tooltip.disconnected"
        : view.server.empty()                ? "tray.tooltip.connected"
                                             : "tray.tooltip.connectedNamed";
    std::vector<std::string> lines = {app.t("tray.tooltip.app"), app.t(connection, {{"server", view.server}})};
    // A line about the audience replaces the one about talking or a muted microphone. Deafened is
    // told beside it, since the audience says nothing of the speakers.
    if (const char* audio = audio_keys[int(state_of(view))]; audio && (view.audience.empty() || view.deafened))
        lines.push_back(app.t(audio));
    if (!view.audience.empty())
        lines.push_back(view.audience);
    if (view.sharing)
        lines.push_back(app.t("tray.tooltip.sharing"));
    return join(lines, "\n");
}

// Who is away can't unmute.
std::vector<MenuItem> menu_model(const App& app, const View& view)
{
    // The id comes back as the event's item, so each one used here needs its branch in on_menu().
    auto item = [&](const char* id, const char* key, bool enabled = true, const std::string& place = "") {
        return MenuItem{.id = id, .label = app.t(key) + place, .enabled = enabled};
    };
    const MenuItem separator{MenuItem::Kind::Separator};
    return {
        item("tray:show", "tray.show"),
        item("tray:hide", "tray.hideMain", view.main_visible),
        separator,
        item("tray:connect", "tray.connect"),
        item("tray:disconnect", "tray.disconnect", view.connected, view.place),
        separator,
        item("tray:mic", view.muted ? "tray.micUnmute" : "tray.micMute", view.has_microphone),
        item("tray:speaker", view.deafened ? "tray.speakerUnmute" : "tray.speakerMute",
             view.connected && !(view.away && view.deafened), view.place),
        item("tray:stop-sharing", "tray.stopSharing", view.sharing),
        separator,
        item("tray:quit", "tray.quit"),
    };
}

Later<bool> show(App& app, const View& view)
{
    // In the order of TrayState, as it is indexed by it.
    constexpr const char* state_names[] = {"normal", "talking", "microphone-muted", "speakers-muted"};
    Tray& tray = app.part<Tray>();
    // Noted before the desktop answers, so that follow() doesn't hand over the same view again at
    // each look.
    tray.shown = view;
    return app.desktop.show_tray({state_names[int(state_of(view))],
                                  icon_for(*tray.base, state_of(view), view.talk_color), tooltip(app, view),
                                  menu_model(app, view)});
}

void follow(App& app)
{
    Tray& tray = app.part<Tray>();
    if (const View view = read_view(app); view != tray.shown)
        show(app, view);
    // Each look arms the next. on_tray() puts another wait in its place when the icon vanishes.
    tray.next_look = Loop::here().after(150ms, [&app] { follow(app); });
}

// Without a tray nothing else would lead back to it.
void bring_back_hidden(App& app)
{
    if (const desktop::WindowState* main = app.window("main"); main && !main->visible) {
        // Minimized before it is made visible, so that it comes back into the task bar and not in
        // front of the user's work.
        app.desktop.act("main", desktop::WindowAction::Minimize);
        app.set_visible("main", true);
    }
}

// The channel is taken by value, because the coroutine outlives the call in on_menu() that spawned
// it.
Task<> invoke(App* app, std::string channel)
{
    std::ignore = co_await app->call("main", channel);
}

// The page knows what would be lost. One that hangs or comes anew can't ask.
Task<> leave_server(App* app, std::string tab)
{
    constexpr char wish[] = "app:on-disconnect-wanted";
    const json server = {{"connectionId", tab}}; // another one may be in front by then
    // No answer within three seconds counts like a page that doesn't listen: the connection is
    // then closed without asking.
    const std::optional<bool> heard = co_await within(3s, app->desktop.listens("main", wish));
    if (heard.value_or(false))
        app->emit(wish, server);
    else
        std::ignore = co_await app->call("main", "connection:disconnect", server);
}

// The switches read a fresh view, as the one last shown may be one look old. "tray:connect" first
// raises the main window and then has its page open the connect window. An unknown id does
// nothing.
void on_menu(App& app, std::string_view id)
{
    if (id == "tray:show" || id == "tray:connect")
        windows::raise(app, "main");
    if (id == "tray:connect")
        app.tasks.spawn(invoke(&app, "app:open-connect-window"));
    else if (id == "tray:disconnect")
        app.tasks.spawn(leave_server(&app, app.directory.active));
    else if (id == "tray:hide")
        hide_main_window(app);
    else if (id == "tray:mic")
        session::set_muted(app.directory, !read_view(app).muted);
    else if (id == "tray:speaker")
        session::set_deafened(app.directory, !read_view(app).deafened);
    else if (id == "tray:stop-sharing")
        media::stop_sharing(app);
    else if (id == "tray:quit")
        request_quit(app);
}

Reply sync_talk_color(const Ctx& ctx, const json& payload)
{
    const std::string wish = ascii_lower(trim(text(payload, "color")));
    // Takes "#" and six hex digits after trimming and lowering: " #4CBEFF " becomes "#4cbeff",
    // while "#4cf" has four characters and gives the default. icon_for() unwraps the digits
    // without a test and relies on this.
    const bool valid = wish.size() == 7 && wish[0] == '#' && from_hex(wish.substr(1));
    // The assignment's value goes into the answer, so the caller learns which colour counts. The
    // icon takes it up at the next look.
    return json{{"color", ctx.app->part<Tray>().talk_color = valid ? wish : default_talk_color}, {"ok", true}};
}

} // namespace

Later<bool> start_tray(App& app)
{
    // Without an icon nothing is ever shown here, is_placed stays false, and hide_main_window()
    // minimizes instead of hiding.
    if (app.part<Tray>().base)
        return show(app, read_view(app));
    log::warn("[tray] no app icon, tray disabled");
    return Later<bool>(false);
}

void on_tray(App& app, const desktop::TrayEvent& event)
{
    Tray& tray = app.part<Tray>();
    switch (event.kind) {
    case desktop::TrayEvent::Kind::Appeared:
        log::info("[tray] notification-area icon active");
        tray.is_placed = true;
        // Catches up with what changed since start_tray(), and starts the looking.
        return follow(app);
    case desktop::TrayEvent::Kind::Vanished:
        tray.is_placed = false;
        // The desktop's panel may just be restarting. If the icon appears again in time, follow()
        // puts its own timer in the place of this one.
        tray.next_look = Loop::here().after(slowest_panel, [&app] { bring_back_hidden(app); });
        return;
    case desktop::TrayEvent::Kind::Activated:
        return windows::raise(app, "main");
    case desktop::TrayEvent::Kind::Chosen:
        return on_menu(app, event.item);
    }
}

bool is_in_tray(App& app)
{
    return app.part<Tray>().is_placed;
}

void hide_main_window(App& app)
{
    if (const desktop::WindowState* main = app.window("main"); !main || !main->visible)
        return;
    if (is_in_tray(app))
        app.set_visible("main", false);
    else
        app.desktop.act("main", desktop::WindowAction::Minimize);
}

const Commands tray_commands = {{"app:sync-talk-glow-color", sync_talk_color}};

} // namespace orvane_yorn::features::shell
