/*
 * Plays the desktop for the core without any real window: JSON lines come in as page calls or
 * deeds of a person, and the core's orders go out as JSON lines through write. The windows map
 * holds the pretended state of open windows; change() updates it and tells the core, while note()
 * reports an order. Menus, messages and file dialogs wait in queues until a later line answers
 * them, oldest first.
 */
#include "rig/recorder.hpp"

#include "base/payload.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "desktop/policy.hpp"

namespace orvane_yorn::tests {

using desktop::WindowAction;
using desktop::WindowState;

namespace {

json described(const std::vector<desktop::MenuItem>& items)
{
    json list = json::array();
    for (const desktop::MenuItem& item : items) {
        // The reference into the list stays valid while the entry is completed, as submenus are
        // built in a list of their own.
        json& entry = list.emplace_back(json{{"id", item.id}, {"label", item.label}, {"enabled", item.enabled}});
        // A separator replaces the whole entry, dropping its id, label and enabled.
        if (item.kind == desktop::MenuItem::Kind::Separator)
            entry = {{"type", "separator"}};
        if (item.kind == desktop::MenuItem::Kind::Check)
            entry["checked"] = item.checked;
        if (item.icon)
            entry["icon"] = {item.icon->width, item.icon->height};
        if (!item.submenu.empty())
            entry["submenu"] = described(item.submenu);
    }
    return list;
}

} // namespace

Recorder::Recorder(std::function<void(std::string)> write)
    : write(std::move(write))
{
}

// A line without "desktop" is a call from a page and goes straight to the core; the window is
// "main" if none is named.
void Recorder::take(const json& line)
{
    const std::string label = opt_text(line, "window").value_or("main");
    if (!line.contains("desktop"))
        return core.on_call(
            {label, to_text(member(line, "id")), text(line, "channel"), to_text(member(line, "payload"))});
    person_does(text(line, "desktop"), label, line);
    // An empty call from main, made after the deed, gives the sender an answer to wait for. By
    // then the core has been told of the deed.
    if (line.contains("id")) // its answer follows what the core makes of it
        core.on_call({"main", to_text(line["id"]), "", "null"});
}

// Deeds not matched here go on to page_does, including "menu" or "answer" when nothing is waiting,
// which then have no effect.
void Recorder::person_does(const std::string& deed, const std::string& label, const json& line)
{
    if (deed == "choose") {
        // The paths are queued first and matched second, so a choice may be made before its dialog
        // opens.
        choices.emplace_back();
        for (const json& path : member(line, "paths"))
            choices.back().push_back(text(path, bare));
        answer_dialogs();
    } else if (deed == "close") {
        change(label, Kind::CloseRequested);
    } else if (deed == "focus" || deed == "blur") {
        change(label, deed == "focus" ? Kind::Focused : Kind::Blurred,
               [&](WindowState& state) { state.focused = deed == "focus"; });
    } else if (deed == "resize") {
        const desktop::Size size{int(integer(line, "width").value_or(0)), int(integer(line, "height").value_or(0))};
        change(label, Kind::Resized, [&](WindowState& state) { state.size = size; });
    } else if (deed == "maximize" || deed == "minimize" || deed == "restore") {
        change(label, Kind::Changed, [&](WindowState& state) {
            // Both flags are set from the deed: "maximize" also ends a minimized state, and
            // "restore" clears the two together.
            state.maximized = deed == "maximize";
            state.minimized = deed == "minimize";
        });
    } else if (deed == "lose-tray") {
        core.on_tray({desktop::TrayEvent::Kind::Vanished});
    } else if (deed == "tray") {
        using enum desktop::TrayEvent::Kind;
        // An item means a menu choice; without one the tray icon itself was activated.
        core.on_tray({line.contains("item") ? Chosen : Activated, text(line, "item")});
    } else if (deed == "menu" && !menus.empty()) {
        menus.front()(text(line, "item"));
        menus.pop_front();
    } else if (deed == "answer" && !messages.empty()) {
        // A missing button number becomes -1.
        messages.front()(int(integer(line, "button").value_or(-1)));
        messages.pop_front();
    } else if (deed == "opener") {
        // Stays in force for later open_external calls until another "opener" line changes it; one
        // without an error clears it.
        opener_error = text(line, "error");
    } else {
        page_does(deed, label, line);
    }
}

void Recorder::page_does(const std::string& deed, const std::string& label, const json& line)
{
    const std::string url = text(line, "url");
    if (deed == "popout") {
        // The counter rises before use, so the first popout gets number 1.
        const desktop::WindowOptions options = desktop::popout_options(++popouts);
        // The window must exist before PoppedOut is reported, as change() ignores labels it
        // doesn't know.
        open(options);
        change(options.label, Kind::PoppedOut);
    } else if (deed == "document-title") {
        change(label, Kind::DocumentTitle, {}, text(line, "title"));
    } else if (deed == "link" && desktop::may_navigate(label, url)) {
        // The policy decides: an allowed link moves the window, a refused one is only reported
        // with its address. A new window is refused whatever its address.
        navigate(label, url);
    } else if (deed == "link" || deed == "new-window") {
        change(label, deed == "link" ? Kind::LinkRefused : Kind::NewWindowRefused, {}, url);
    } else if (deed == "load") {
        change(label, Kind::LoadStarted);
        change(label, Kind::LoadFinished);
    } else if (deed == "crash") {
        change(label, Kind::PageCrashed);
    } else if (deed == "fetch") {
        desktop::SchemeRequest request{label, opt_text(line, "method").value_or("GET"), url, {}, text(line, "body")};
        for (const auto& [name, value] : member(line, "headers").items())
            request.headers.emplace_back(name, text(value, bare));
        // The url is captured by copy because the answer may arrive after this call has returned.
        fetch(std::move(request), [this, url](const desktop::SchemeResponse& response) {
            write(to_text({{"desktop", "fetched"},
                           {"url", url},
                           {"status", response.status},
                           {"type", response.media_type},
                           {"headers", response.headers},
                           {"base64", to_base64(response.body)}}));
        });
    }
}

void Recorder::fetch(desktop::SchemeRequest request, std::function<void(desktop::SchemeResponse)> answer)
{
    core.on_scheme(std::move(request), std::move(answer));
}

// Applies how, if given, and then reports the new state with the window's serial, so the core sees
// the state after the change. Unknown labels are ignored, which makes late orders for a closed
// window harmless here.
void Recorder::change(const std::string& label, Kind kind, const std::function<void(WindowState&)>& how,
                      std::string detail)
{
    if (auto found = windows.find(label); found != windows.end()) {
        auto& [state, serial] = found->second;
        if (how)
            how(state);
        core.on_window({label, kind, state, std::move(detail), serial});
    }
}

void Recorder::note(std::string_view what, const std::string& label, json more)
{
    more.update({{"desktop", what}, {"window", label}});
    // Orders for a window that isn't open leave no line.
    if (windows.contains(label))
        write(to_text(more));
}

void Recorder::open(desktop::WindowOptions options)
{
    // Stored before note() and change(), since both skip unknown labels. An earlier window of the
    // same label is overwritten, and the new serial tells the two apart.
    windows[options.label] = {{options.route, options.title, options.size, options.visible}, options.serial};
    json line = {{"route", options.route},        {"title", options.title},     {"width", options.size.width},
                 {"height", options.size.height}, {"visible", options.visible}, {"background", options.background}};
    if (options.child_of_main)
        line["parent"] = "main";
    if (!options.address.empty())
        line["url"] = options.address;
    note("open", options.label, line);
    // The address is left out of the stored state above and set here, so the core hears of it as a
    // change after the opening.
    if (!options.address.empty())
        change(options.label, Kind::Changed, [&](WindowState& state) { state.address = options.address; });
}

void Recorder::close(std::string label)
{
    // Reported before the erase, as note() would drop the line afterwards.
    note("close", label);
    windows.erase(label);
}

void Recorder::act(std::string label, WindowAction action)
{
    // What an action does here: the name it is reported under and, where there is one, the state
    // flag it sets to value. Hide, for example, writes "hide", sets visible to false and reports
    // Changed.
    struct Effect {
        const char* name;
        bool WindowState::* flag = nullptr;
        bool value = true;
    };
    using enum WindowAction;
    static const std::map<WindowAction, Effect> effects = {
        {Show, {"show", &WindowState::visible}},
        {Hide, {"hide", &WindowState::visible, false}},
        {Focus, {"focus", &WindowState::focused}},
        {Minimize, {"minimize", &WindowState::minimized}},
        {Unminimize, {"unminimize", &WindowState::minimized, false}},
        {Maximize, {"maximize", &WindowState::maximized}},
        {Unmaximize, {"unmaximize", &WindowState::maximized, false}},
        {EnterFullscreen, {"enter-fullscreen", &WindowState::fullscreen}},
        {LeaveFullscreen, {"leave-fullscreen", &WindowState::fullscreen, false}},
        {KeepAbove, {"keep-above"}},
        {StopKeepingAbove, {"stop-keeping-above"}},
        {AskForAttention, {"attention"}},
        {CancelAttention, {"cancel-attention"}},
        {Centre, {"centre"}},
        {Reload, {"reload"}},
    };
    // at() throws for an action missing from the table, so a new WindowAction needs a row here.
    const Effect& effect = effects.at(action);
    note(effect.name, label);
    // Actions without a flag, such as Reload or Centre, end with their line and tell the core
    // nothing.
    if (effect.flag)
        change(label, action == Focus ? Kind::Focused : Kind::Changed,
               [&](WindowState& state) { state.*effect.flag = effect.value; });
}

void Recorder::set_route(std::string label, std::string route)
{
    // An unchanged route gives neither line nor event. The contains() check has to come first,
    // because windows[label] would create an entry for an unknown label.
    if (!windows.contains(label) || windows[label].first.route == route)
        return;
    note("route", label, {{"route", route}});
    change(label, Kind::Changed, [&](WindowState& state) { state.route = route; });
}

void Recorder::set_title(std::string label, std::string title)
{
    note("title", label, {{"title", title}});
    change(label, Kind::Changed, [&](WindowState& state) { state.title = title; });
}

// The size is taken over at once and reported back as Resized; the anchor has no effect, as no
// position is kept.
void Recorder::resize(std::string label, desktop::Size size, desktop::Anchor)
{
    note("resize", label, {{"width", size.width}, {"height", size.height}});
    change(label, Kind::Resized, [&](WindowState& state) { state.size = size; });
}

void Recorder::set_least_size(std::string label, desktop::Size size)
{
    // Written out but not kept: a later resize isn't held to this size.
    note("least-size", label, {{"width", size.width}, {"height", size.height}});
}

void Recorder::navigate(std::string label, std::string address)
{
    note("navigate", label, {{"url", address}});
    change(label, Kind::Changed, [&](WindowState& state) { state.address = address; });
}

void Recorder::set_colours(bool light, std::string background)
{
    // Concerns no single window, so it is written directly instead of through note().
    write(to_text({{"desktop", "colours"}, {"light", light}, {"background", background}}));
}

void Recorder::set_background(std::string label, std::string colour)
{
    note("background", label, {{"background", colour}});
}

Later<bool> Recorder::run_script(std::string label, std::string script, std::string origin)
{
    auto window = windows.find(label);
    // An empty origin lets the script run in any open window. Otherwise the origin of the window's
    // current address must match, so a script meant for one site doesn't run after the window has
    // moved to another.
    const bool runs = window != windows.end()
        && (origin.empty() || Url::parse(window->second.first.address).value_or(Url{}).origin() == origin);
    if (runs) {
        note("script", label, {{"script", script}});
        if (on_script)
            on_script(label, script);
    }
    // Tells the caller whether the script was accepted, not what it returned.
    return Later<bool>(runs);
}

Later<bool> Recorder::show_tray(desktop::Tray tray)
{
    // The first tray shown makes the icon appear, and the core hears of that before the tray is
    // written.
    if (has_tray && !shown_tray)
        core.on_tray({desktop::TrayEvent::Kind::Appeared});
    // exchange() stores the new tray and yields the old one, so showing an identical tray again
    // writes nothing. Without a tray the && stops first and nothing is stored.
    if (has_tray && std::exchange(shown_tray, tray) != tray)
        write(to_text(
            {{"desktop", "tray"}, {"state", tray.state}, {"tooltip", tray.tooltip}, {"menu", described(tray.menu)}}));
    return Later<bool>(has_tray);
}

Later<std::string> Recorder::show_menu(std::string label, std::vector<desktop::MenuItem> items, int x, int y)
{
    note("menu", label, {{"items", described(items)}, {"x", x}, {"y", y}});
    Later<std::string> choice;
    // The giver stays in the queue until a "menu" line calls it with the chosen item, which
    // completes the Later returned here.
    menus.push_back(choice.giver());
    return choice;
}

Later<int> Recorder::show_message(desktop::MessageBox message)
{
    json line = {{"desktop", "message"}, {"text", message.text}};
    if (!message.title.empty())
        line["title"] = message.title;
    if (!message.buttons.empty())
        line["buttons"] = message.buttons;
    write(to_text(line));
    Later<int> closed;
    // Closed by an "answer" line, which supplies the button number.
    messages.push_back(closed.giver());
    return closed;
}

Later<bool> Recorder::deliver(std::vector<PageMessage> messages)
{
    // For answers and errors, subject is the call's id and already JSON, as is text, so both go in
    // unquoted. For events, subject is a name put between quotes.
    for (const auto& [kind, window, subject, text, series, error_id] : messages) {
        if (kind != PageMessage::Kind::Event)
            write(fmt::format(R"({{"id":{},"{}":{}}})", subject, kind == PageMessage::Kind::Answer ? "answer" : "error",
                              text));
        else if (window.empty())
            write(fmt::format(R"({{"event":"{}","args":{}}})", subject, text));
        else if (windows.contains(window))
            write(fmt::format(R"({{"event":"{}","args":{},"to":{}}})", subject, text, to_text(window)));
    }
    return Later<bool>(true);
}

Later<std::vector<std::string>> Recorder::choose_files(desktop::FileDialog dialog)
{
    // Indexed by the numeric value of dialog.kind, so the order must follow that enum.
    constexpr const char* kinds[] = {"open", "open-many", "folder", "folders", "save"};
    json filters = json::array();
    for (const auto& [name, extensions] : dialog.filters)
        filters.push_back({{"name", name}, {"extensions", extensions}});
    write(to_text({{"desktop", "dialog"},
                   {"window", dialog.parent},
                   {"kind", kinds[int(dialog.kind)]},
                   {"title", dialog.title},
                   {"defaultPath", dialog.default_path},
                   {"filters", filters}}));
    Later<std::vector<std::string>> paths;
    // The visit is kept beside the giver so that end_file_dialogs can find the dialogs belonging
    // to it.
    dialogs.emplace_back(dialog.visit, paths.giver());
    // A choice may already be waiting, in which case the dialog is answered before this returns.
    answer_dialogs();
    return paths;
}

void Recorder::answer_dialogs()
{
    // Pairs the oldest dialog with the oldest choice until one queue is empty. Two choices and one
    // dialog leave the second choice for the next dialog.
    for (; !dialogs.empty() && !choices.empty(); dialogs.pop_front(), choices.pop_front())
        dialogs.front().second(choices.front());
}

void Recorder::end_file_dialogs(std::uint64_t visit)
{
    // Dialogs of this visit are answered with no paths, so their callers aren't left waiting, and
    // then removed. Those of other visits keep their place in the queue.
    for (const auto& [about, give] : dialogs)
        if (about == visit)
            give({});
    std::erase_if(dialogs, [visit](const auto& dialog) { return dialog.first == visit; });
}

Later<Result<>> Recorder::open_external(std::string address)
{
    write(to_text({{"desktop", "open-external"}, {"url", address}}));
    // The address is written in either case; a set opener_error turns the result into a failure
    // carrying that text.
    return Later<Result<>>(opener_error.empty() ? Result<>() : fail(verbatim(opener_error)));
}

} // namespace orvane_yorn::tests
