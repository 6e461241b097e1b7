// Dialogs, links and shortcuts for plugins.
#include "base/text.hpp"
#include "features/plugins/bridge.hpp"
#include "features/plugins/paths.hpp"
#include "features/windows/windows.hpp"

namespace orvane_yorn::features::plugins {
namespace {

// Dialogs. A plugin gets one at a time.

std::vector<std::string> texts_of(const json& list)
{
    // Entries that are not texts are left out, and anything but an array gives an empty list, so
    // callers need not check what the plugin sent.
    std::vector<std::string> texts;
    if (list.is_array())
        for (const json& entry : list)
            if (entry.is_string())
                texts.push_back(entry);
    return texts;
}

// Else nobody would know who asks.
std::string title_of(const Host& host, const json& arguments)
{
    return first_inked({text(arguments, "title"), host.manifest.name});
}

// Whoever closes the question without a button has chosen "cancelId".
Task<Outcome> show_message(Caller caller, json arguments)
{
    constexpr std::size_t most_buttons = 8;
    // The pass is held until the answer is ready, so a second dialog of this plugin waits here.
    // The plugin may end during that wait, which is why torn_down is looked at afterwards.
    const Gate::Pass turn = co_await caller.host->dialogs.enter();
    std::vector<std::string> buttons = texts_of(member(arguments, "buttons"));
    // Ten buttons become eight; a shorter list keeps its length.
    buttons.resize(std::min(buttons.size(), most_buttons));
    int pressed = -1;
    // Declared after the pass, so it is undone before the next dialog gets its turn.
    const Counted dialog(caller.host->open_dialogs);
    if (!caller.host->torn_down)
        pressed = co_await caller.app->desktop.show_message({.text = text(arguments, "message"),
                                                             .title = title_of(*caller.host, arguments),
                                                             .parent = caller.host->label,
                                                             .is_warning = false,
                                                             .buttons = std::move(buttons)});
    // A negative number means that no button was pressed or that the plugin ended before its turn.
    // With "cancelId" 1 the response is then 1, without one it is 0.
    co_return json{{"response", pressed < 0 ? integer(arguments, "cancelId").value_or(0) : pressed}};
}

std::vector<desktop::FileDialog::Filter> filters_of(const json& list)
{
    std::vector<desktop::FileDialog::Filter> filters;
    if (list.is_array())
        for (const json& entry : list) {
            const std::vector<std::string> extensions = texts_of(member(entry, "extensions"));
            // A filter that has "*" among its extensions would hold nothing back, so it is left
            // out, as is one without extensions.
            if (!extensions.empty() && std::ranges::count(extensions, "*") == 0)
                filters.push_back({text(entry, "name"), extensions});
        }
    return filters;
}

// "openDirectory" decides between folders and files, and "multiSelections" between one and many:
// both together give Folders, an empty list gives Open.
desktop::FileDialog::Kind kind_of(const std::vector<std::string>& properties)
{
    using enum desktop::FileDialog::Kind;
    const bool several = std::ranges::count(properties, "multiSelections") > 0;
    if (std::ranges::count(properties, "openDirectory") > 0)
        return several ? Folders : Folder;
    return several ? OpenMany : Open;
}

// The paths that the user has picked. From now on the plugin may read them.
Task<std::vector<std::string>> choose(Caller caller, json arguments, desktop::FileDialog::Kind kind)
{
    const Gate::Pass turn = co_await caller.host->dialogs.enter();
    if (caller.host->torn_down)
        co_return {};
    const fs::path place = trimmed(text(arguments, "defaultPath"));
    // Asking the disk may take long, so it happens on the pool, with a copy of the path.
    const bool is_folder = co_await on(caller.app->pool, [place] { return store::is_folder(place); });
    const Counted dialog(caller.host->open_dialogs);
    // A folder that exists is passed on whole. Of any other path only the last part is, so
    // "/home/a/plan.txt" suggests "plan.txt".
    std::vector<std::string> paths =
        co_await caller.app->desktop.choose_files({.kind = kind,
                                                   .parent = caller.host->label,
                                                   .title = title_of(*caller.host, arguments),
                                                   .default_path = is_folder ? place : place.filename(),
                                                   .filters = filters_of(member(arguments, "filters"))});
    // Normalised like the paths from absolute(), since may_read compares the two. This opens the
    // path for reading only: writing stays bound to the plugin's folder, even for a path picked in
    // the save dialog.
    for (const std::string& path : paths)
        caller.host->granted.push_back(normalized(path));
    co_return paths;
}

Task<Outcome> open_dialog(Caller caller, json arguments)
{
    // Taken before the arguments are moved into choose.
    const auto kind = kind_of(texts_of(member(arguments, "properties")));
    json paths = json::array();
    for (const std::string& path : co_await choose(caller, std::move(arguments), kind))
        paths.push_back(valid_utf8(path));
    co_return json{{"canceled", paths.empty()}, {"filePaths", paths}};
}

// The answer to a cancelled dialog has no "filePath" at all.
Task<Outcome> save_dialog(Caller caller, json arguments)
{
    const auto paths = co_await choose(caller, std::move(arguments), desktop::FileDialog::Kind::Save);
    if (paths.empty())
        co_return json{{"canceled", true}};
    co_return json{{"canceled", false}, {"filePath", valid_utf8(paths[0])}};
}

// Links

bool is_safe_link(std::string_view address)
{
    const std::string start = ascii_lower(trim(address).substr(0, 8));
    return start.starts_with("https://") || start.starts_with("http://") || start.starts_with("mailto:");
}

Task<Outcome> open_link(Caller caller, json arguments)
{
    const std::string address = text(arguments, "url");
    if (!is_safe_link(address))
        co_return refuse("Nur http(s)- und mailto-Links können geöffnet werden");
    // Each call books its moment before it sleeps, so calls that arrive together line up instead
    // of waking together. If next_link has passed, three calls at once wait 0, 1 and 2 seconds.
    const Loop::Time wait = caller.host->next_link - Loop::here().now();
    caller.host->next_link = std::max(caller.host->next_link, Loop::here().now()) + link_pause;
    if (wait > 0ms)
        co_await sleep(wait);
    // The plugin may have ended during the sleep; its link is then dropped without an error.
    if (caller.host->torn_down)
        co_return nullptr;
    if (const Result<> opened = co_await windows::open_external_safe(*caller.app, address); !opened)
        co_return refuse(opened.error());
    co_return nullptr;
}

} // namespace

// The dialogs and links are tasks that may wait. The shortcut operations act at once on the host's
// own set, which tear_down empties when the plugin ends.
const Operations desktop_operations = {
    {"dialog.message", show_message},
    {"dialog.open", open_dialog},
    {"dialog.save", save_dialog},
    {"shell.open", open_link},
    {"shortcut.register",
     [](const Caller& caller, const json& arguments) { return caller.host->shortcuts.add(text(arguments, "accel")); }},
    {"shortcut.unregister",
     [](const Caller& caller, const json& arguments) { caller.host->shortcuts.remove(text(arguments, "accel")); }},
    {"shortcut.unregisterAll", [](const Caller& caller) { caller.host->shortcuts.clear(); }},
    {"shortcut.isRegistered",
     [](const Caller& caller, const json& arguments) {
         return caller.host->shortcuts.contains(text(arguments, "accel"));
     }},
};

} // namespace orvane_yorn::features::plugins
