#include "rig/recorder.hpp"

#include "base/payload.hpp"

namespace orvane_yorn::tests {

using desktop::WindowAction;
using desktop::WindowState;

Recorder::Recorder(std::function<void(std::string)> write)
    : write(std::move(write))
{
}

void Recorder::take(const json& line)
{
    const std::string label = opt_text(line, "window").value_or("main");
    if (!line.contains("desktop"))
        return core.on_call(
            {label, to_text(member(line, "id")), text(line, "channel"), to_text(member(line, "payload"))});
    person_does(text(line, "desktop"), label, line);
    if (line.contains("id")) // its answer follows what the core makes of it
        core.on_call({"main", to_text(line["id"]), "", "null"});
}

void Recorder::person_does(const std::string& deed, const std::string& label, const json& line)
{
    if (deed == "choose") {
        choices.emplace_back();
        for (const json& path : member(line, "paths"))
            choices.back().push_back(text(path, bare));
        answer_dialogs();
    } else if (deed == "close") {
        change(label, Kind::CloseRequested, [](WindowState&) {});
    } else if (deed == "focus" || deed == "blur") {
        change(label, deed == "focus" ? Kind::Focused : Kind::Blurred,
               [&](WindowState& state) { state.focused = deed == "focus"; });
    } else if (deed == "resize") {
        const desktop::Size size{int(integer(line, "width").value_or(0)), int(integer(line, "height").value_or(0))};
        change(label, Kind::Resized, [&](WindowState& state) { state.size = size; });
    } else if (deed == "maximize" || deed == "restore") {
        change(label, Kind::Changed, [&](WindowState& state) { state.maximized = deed == "maximize"; });
    }
}

void Recorder::change(const std::string& label, Kind kind, const std::function<void(WindowState&)>& how)
{
    if (auto found = windows.find(label); found != windows.end()) {
        how(found->second);
        core.on_window({label, kind, found->second});
    }
}

void Recorder::note(std::string_view what, const std::string& label, json more)
{
    more.update({{"desktop", what}, {"window", label}});
    if (windows.contains(label))
        write(to_text(more));
}

void Recorder::open(desktop::WindowOptions options)
{
    if (!windows.try_emplace(options.label, options.route, options.title, options.size, options.visible).second)
        return;
    note("open", options.label,
         {{"route", options.route},
          {"title", options.title},
          {"width", options.size.width},
          {"height", options.size.height},
          {"visible", options.visible}});
}

void Recorder::act(std::string label, WindowAction action)
{
    switch (action) {
    case WindowAction::Show:
    case WindowAction::Hide:
        note(action == WindowAction::Show ? "show" : "hide", label);
        return change(label, Kind::Changed, [&](WindowState& state) { state.visible = action == WindowAction::Show; });
    case WindowAction::Focus:
        note("focus", label);
        return change(label, Kind::Focused, [](WindowState& state) { state.focused = true; });
    case WindowAction::Close:
        note("close", label);
        change(label, Kind::Destroyed, [](WindowState&) {});
        return void(windows.erase(label));
    case WindowAction::Minimize:
    case WindowAction::Unminimize:
        return change(label, Kind::Changed,
                      [&](WindowState& state) { state.minimized = action == WindowAction::Minimize; });
    case WindowAction::Maximize:
    case WindowAction::Unmaximize:
        return change(label, Kind::Changed,
                      [&](WindowState& state) { state.maximized = action == WindowAction::Maximize; });
    }
}

void Recorder::set_route(std::string label, std::string route)
{
    note("route", label, {{"route", route}});
    change(label, Kind::Changed, [&](WindowState& state) { state.route = route; });
}

void Recorder::set_title(std::string label, std::string title)
{
    note("title", label, {{"title", title}});
    change(label, Kind::Changed, [&](WindowState& state) { state.title = title; });
}

void Recorder::resize(std::string label, desktop::Size size)
{
    note("resize", label, {{"width", size.width}, {"height", size.height}});
    change(label, Kind::Resized, [&](WindowState& state) { state.size = size; });
}

Later<bool> Recorder::deliver(std::vector<PageMessage> messages)
{
    for (const auto& [kind, window, subject, text] : messages) {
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
    constexpr const char* kinds[] = {"open", "open-many", "folder", "save"};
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
    dialogs.push_back(paths.giver());
    answer_dialogs();
    return paths;
}

void Recorder::answer_dialogs()
{
    for (; !dialogs.empty() && !choices.empty(); dialogs.pop_front(), choices.pop_front())
        dialogs.front()(choices.front());
}

void Recorder::open_external(std::string address)
{
    write(to_text({{"desktop", "open-external"}, {"url", address}}));
}

} // namespace orvane_yorn::tests
