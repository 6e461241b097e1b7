// What a plugin may show and keep: its storage, dialogs, windows, links and shortcuts.
#include "base/text.hpp"
#include "base/url.hpp"
#include "desktop/page_view.hpp"
#include "desktop/policy.hpp"
#include "features/plugins/files.hpp"
#include "features/plugins/paths.hpp"
#include "features/windows/windows.hpp"

namespace orvane_yorn::features::plugins {
namespace {

using desktop::WindowAction;

// Storage

const fs::path storage_file = "storage.json";

// Nothing when the file can't be read: it must not be replaced then. What isn't an object counts as empty.
std::expected<json, Refusal> read_storage(const fs::path& path, bool* is_damaged = nullptr)
{
    const Result<std::optional<std::string>> text = store::read_file(path);
    if (!text)
        return refuse(fmt::format("EIO: {}, '{}'", text.error().text, valid_utf8(path.string())), "EIO");
    const std::optional<json> stored = parse_json(text->value_or("{}"));
    const bool is_object = stored && stored->is_object();
    if (is_damaged)
        *is_damaged = !is_object;
    return is_object ? *stored : json::object();
}

Outcome change_storage(const fs::path& path, const std::string& key, const json& value)
{
    bool is_damaged = false;
    std::expected<json, Refusal> storage = read_storage(path, &is_damaged);
    if (!storage)
        return storage;
    if (is_damaged)
        if (const Result<> kept = store::quarantine(path); !kept)
            return refuse(fmt::format("EIO: {}, '{}'", kept.error().text, valid_utf8(path.string())), "EIO");
    (*storage)[key] = value;
    if (const Result<> written = store::write_atomic(path, to_pretty_text(*storage)); !written)
        return refuse(fmt::format("EIO: {}, '{}'", written.error().text, valid_utf8(path.string())), "EIO");
    return nullptr;
}

Task<Outcome> get_stored(Caller caller, json arguments)
{
    const Gate::Pass turn = co_await caller.host->file_work.enter();
    const auto storage = co_await on(caller.app->pool, [path = caller.host->folder / storage_file] {
        return read_storage(path).value_or(json::object());
    });
    const auto found = storage.find(text(arguments, "key"));
    co_return found == storage.end() ? json{{"found", false}} : json{{"found", true}, {"value", *found}};
}

Task<Outcome> set_stored(Caller caller, json arguments)
{
    const Gate::Pass turn = co_await caller.host->file_work.enter();
    if (caller.host->torn_down)
        co_return nullptr;
    co_return co_await on(caller.app->pool,
                          [path = caller.host->folder / storage_file, arguments = std::move(arguments)] {
                              return change_storage(path, text(arguments, "key"), member(arguments, "value"));
                          });
}

// Dialogs. A plugin gets one at a time.

std::vector<std::string> texts_of(const json& list)
{
    std::vector<std::string> texts;
    if (list.is_array())
        for (const json& entry : list)
            if (entry.is_string())
                texts.push_back(entry);
    return texts;
}

// Whoever closes the question without a button has chosen "cancelId".
Task<Outcome> show_message(Caller caller, json arguments)
{
    constexpr std::size_t most_buttons = 8;
    const Gate::Pass turn = co_await caller.host->dialogs.enter();
    const std::string title = trimmed(text(arguments, "title"));
    std::vector<std::string> buttons = texts_of(member(arguments, "buttons"));
    buttons.resize(std::min(buttons.size(), most_buttons));
    int pressed = -1;
    if (!caller.host->torn_down)
        pressed =
            co_await caller.app->desktop.show_message({.text = text(arguments, "message"),
                                                       .title = title.empty() ? caller.host->manifest.name : title,
                                                       .parent = "",
                                                       .is_warning = false,
                                                       .buttons = std::move(buttons)});
    co_return json{{"response", pressed < 0 ? integer(arguments, "cancelId").value_or(0) : pressed}};
}

std::vector<desktop::FileDialog::Filter> filters_of(const json& list)
{
    std::vector<desktop::FileDialog::Filter> filters;
    if (list.is_array())
        for (const json& entry : list) {
            const std::vector<std::string> extensions = texts_of(member(entry, "extensions"));
            if (!extensions.empty() && std::ranges::count(extensions, "*") == 0)
                filters.push_back({text(entry, "name"), extensions});
        }
    return filters;
}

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
    const bool is_folder = co_await on(caller.app->pool, [place] {
        std::error_code ignored;
        return fs::is_directory(place, ignored);
    });
    std::vector<std::string> paths =
        co_await caller.app->desktop.choose_files({.kind = kind,
                                                   .title = trimmed(text(arguments, "title")),
                                                   .default_path = is_folder ? place : place.filename(),
                                                   .filters = filters_of(member(arguments, "filters"))});
    for (const std::string& path : paths)
        caller.host->granted.push_back(normalized(path));
    co_return paths;
}

Task<Outcome> open_dialog(Caller caller, json arguments)
{
    const auto kind = kind_of(texts_of(member(arguments, "properties")));
    json paths = json::array();
    for (const std::string& path : co_await choose(caller, std::move(arguments), kind))
        paths.push_back(valid_utf8(path));
    co_return json{{"canceled", paths.empty()}, {"filePaths", paths}};
}

Task<Outcome> save_dialog(Caller caller, json arguments)
{
    const auto paths = co_await choose(caller, std::move(arguments), desktop::FileDialog::Kind::Save);
    if (paths.empty())
        co_return json{{"canceled", true}};
    co_return json{{"canceled", false}, {"filePath", valid_utf8(paths[0])}};
}

// Windows

constexpr int longest_side = 16'384;

// "#rrggbb" or "#rrggbbaa" as the style sheet writes it; "" for anything else.
std::string colour(std::string_view given)
{
    const std::string_view text = trim(given);
    const bool is_colour = text.starts_with('#') && (text.size() == 7 || text.size() == 9);
    const std::string bytes = is_colour ? from_hex(text.substr(1)).value_or("") : "";
    if (bytes.empty())
        return "";
    auto part = [&](std::size_t at) { return unsigned(static_cast<unsigned char>(bytes[at])); };
    return bytes.size() == 3 ? std::string(text)
                             : fmt::format("rgba({},{},{},{:.3f})", part(0), part(1), part(2), part(3) / 255.);
}

int side(const json& value, double otherwise)
{
    const double number = value.is_number() ? value.get<double>() : otherwise;
    return int(std::clamp(std::isnan(number) ? otherwise : number, 1., double(longest_side)));
}

int positive_side(const json& options, const char* name, int otherwise)
{
    const json& value = member(options, name);
    return value.is_number() && value.get<double>() > 0 ? side(value, otherwise) : otherwise;
}

desktop::WindowOptions window_options(const Host& host, const json& options)
{
    const int least_width = positive_side(options, "minWidth", 0),
              least_height = positive_side(options, "minHeight", 0);
    const bool has_least = least_width && least_height;
    return {.title = opt_text(options, "title").value_or(host.manifest.name),
            .size = {positive_side(options, "width", 800), positive_side(options, "height", 600)},
            .least_size = has_least ? desktop::Size{least_width, least_height} : desktop::Size{},
            .background = colour(text(options, "backgroundColor")),
            .visible = boolean(options, "show", true),
            .resizable = boolean(options, "resizable", true),
            .centred = true};
}

Outcome open_window(const Caller& caller, const json& arguments)
{
    constexpr std::size_t most_windows = 32;
    const auto& [app, host] = caller;
    const json& number = member(arguments, "winId");
    if (!number.is_number_unsigned())
        return refuse("winId fehlt");
    const std::optional<Url> url = Url::parse(text(arguments, "url"));
    if (!url || !desktop::is_plugin_page(*url))
        return refuse("Plugin-Fenster: nur lokale Seiten (http://127.0.0.1:…) werden unterstützt");
    if (const auto open = host->windows.find(number); open != host->windows.end()) {
        app->desktop.navigate(open->second, url->text());
        return nullptr;
    }
    if (host->windows.size() >= most_windows)
        return refuse("Plugin-Fenster: zu viele Fenster");
    desktop::WindowOptions options = window_options(*host, member(arguments, "options"));
    options.label = desktop::plugin_window_prefix + std::to_string(app->part<Hosts>().counter++);
    options.address = url->text();
    host->windows[number] = options.label;
    const std::string label = options.label;
    app->open_window(std::move(options));
    if (boolean(member(arguments, "options"), "alwaysOnTop"))
        app->desktop.act(label, WindowAction::KeepAbove);
    return nullptr;
}

// Only in a page that one of the plugin's own servers has sent.
Task<Outcome> run_script(Caller caller, std::string label, std::string script)
{
    const desktop::WindowState* window = caller.app->window(label);
    const std::optional<Url> page = Url::parse(window ? window->address : "");
    const bool is_own =
        page && desktop::is_plugin_page(*page) && caller.host->servers.contains(page->port.value_or(80));
    if (!is_own)
        co_return refuse("Plugin-Fenster: Skripte laufen nur in Seiten eigener Server");
    if (!co_await caller.app->desktop.run_script(label, script, page->origin()))
        co_return refuse("Plugin-Fenster: ungültiges Skript");
    co_return nullptr;
}

const std::map<std::string_view, WindowAction> window_actions = {
    {"minimize", WindowAction::Minimize},
    {"maximize", WindowAction::Maximize},
    {"restore", WindowAction::Unminimize},
    {"center", WindowAction::Centre},
};

Task<Outcome> act_on_window(Caller caller, json arguments)
{
    const auto& [app, host] = caller;
    const json& number = member(arguments, "winId");
    const auto open = host->windows.find(number.is_number_unsigned() ? number.get<std::uint64_t>() : 0);
    if (open == host->windows.end())
        co_return nullptr;
    const std::string label = open->second, action = text(arguments, "action");
    if (const auto known = window_actions.find(action); known != window_actions.end()) {
        app->desktop.act(label, known->second);
    } else if (action == "focus") {
        windows::raise(*app, label);
    } else if (action == "show" || action == "hide") {
        app->set_visible(label, action == "show");
    } else if (action == "close" || action == "destroy") {
        app->close_window(label);
    } else if (action == "setTitle") {
        app->desktop.set_title(label, text(arguments, "title"));
    } else if (action == "setSize") {
        app->desktop.resize(label, {side(member(arguments, "width"), 800), side(member(arguments, "height"), 600)});
    } else if (action == "setAlwaysOnTop") {
        app->desktop.act(label, boolean(arguments, "value") ? WindowAction::KeepAbove : WindowAction::StopKeepingAbove);
    } else if (action == "setBackgroundColor") {
        if (const std::string name = colour(text(arguments, "color")); !name.empty())
            app->desktop.set_background(label, name);
    } else if (action == "eval") {
        co_return co_await run_script(caller, label, text(arguments, "code"));
    } else {
        co_return refuse("Unbekannte Fensteraktion: " + action);
    }
    co_return nullptr;
}

// Links

Task<Outcome> open_link(Caller caller, json arguments)
{
    const std::string address = text(arguments, "url");
    if (!is_safe_link(address))
        co_return refuse("Nur http(s)- und mailto-Links können geöffnet werden");
    const Loop::Time wait = caller.host->next_link - Loop::here().now();
    caller.host->next_link = std::max(caller.host->next_link, Loop::here().now()) + link_pause;
    if (wait > 0ms)
        co_await sleep(wait);
    if (caller.host->torn_down)
        co_return nullptr;
    if (const Result<> opened = co_await windows::open_link(*caller.app, address); !opened)
        co_return refuse(opened.error());
    co_return nullptr;
}

// Shortcuts

Outcome register_shortcut(const Caller& caller, const json& arguments)
{
    return caller.host->shortcuts.add(text(arguments, "accel"));
}

Outcome unregister_shortcut(const Caller& caller, const json& arguments)
{
    caller.host->shortcuts.remove(text(arguments, "accel"));
    return nullptr;
}

Outcome unregister_shortcuts(const Caller& caller, const json&)
{
    caller.host->shortcuts.clear();
    return nullptr;
}

Outcome is_registered(const Caller& caller, const json& arguments)
{
    return caller.host->shortcuts.contains(text(arguments, "accel"));
}

} // namespace

bool is_safe_link(std::string_view address)
{
    const std::string start = ascii_lower(trim(address).substr(0, 8));
    return start.starts_with("https://") || start.starts_with("http://") || start.starts_with("mailto:");
}

const Operations desktop_operations = {
    {"storage.get", get_stored},
    {"storage.set", set_stored},
    {"dialog.message", show_message},
    {"dialog.open", open_dialog},
    {"dialog.save", save_dialog},
    {"window.open", open_window},
    {"window.action", act_on_window},
    {"shell.open", open_link},
    {"shortcut.register", register_shortcut},
    {"shortcut.unregister", unregister_shortcut},
    {"shortcut.unregisterAll", unregister_shortcuts},
    {"shortcut.isRegistered", is_registered},
};

} // namespace orvane_yorn::features::plugins
