// A plugin's own windows. They show pages that its servers send.
#include "base/text.hpp"
#include "base/url.hpp"
#include "desktop/page_view.hpp"
#include "desktop/policy.hpp"
#include "features/plugins/bridge.hpp"
#include "features/plugins/plugins.hpp"
#include "features/windows/windows.hpp"

namespace orvane_yorn::features::plugins {
namespace {

using desktop::WindowAction;

constexpr int longest_side = 16'384;
constexpr char own_host[] = "127.0.0.1"; // where plugins' servers listen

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
    std::optional<Url> url = Url::parse(text(arguments, "url"));
    if (!url || !desktop::is_plugin_page(*url))
        return refuse("Plugin-Fenster: nur lokale Seiten (http://127.0.0.1:…) werden unterstützt");
    // The web view may find another program's page behind that name, on the other protocol's address.
    if (url->host == "localhost" && host->servers.contains(url->port.value_or(80)))
        url->host = own_host;
    if (const auto open = host->windows.find(number); open != host->windows.end()) {
        app->desktop.navigate(open->second, url->text());
        return nullptr;
    }
    if (host->windows.size() >= most_windows)
        return refuse("Plugin-Fenster: zu viele Fenster");
    desktop::WindowOptions options = window_options(*host, member(arguments, "options"));
    options.label = desktop::plugin_window_prefix + std::to_string(app->part<Hosts>().counter++);
    options.address = url->text();
    options.browsing_data = browsing_data(*app, host->id);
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
    const bool is_own = page && desktop::is_plugin_page(*page) && page->host == own_host
        && caller.host->servers.contains(page->port.value_or(80));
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

} // namespace

const Operations window_operations = {{"window.open", open_window}, {"window.action", act_on_window}};

} // namespace orvane_yorn::features::plugins
