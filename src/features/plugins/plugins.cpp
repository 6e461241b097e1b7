#include "features/plugins/plugins.hpp"

#include "desktop/page_view.hpp"
#include "features/audio/audio.hpp"
#include "features/chosen_paths.hpp"
#include "features/plugins/assets.hpp"
#include "features/plugins/bridge.hpp"
#include "features/plugins/install.hpp"
#include "features/plugins/watch.hpp"
#include "features/windows/windows.hpp"

namespace orvane_yorn::features::plugins {
namespace {

Task<json> list(App* app)
{
    json list = json::array();
    const Hosts& hosts = app->part<Hosts>();
    for (const Installed& plugin : co_await installed(app)) {
        const HostRef host = hosts.by_id(plugin.manifest.id);
        const auto failed = hosts.failures.find(plugin.manifest.id);
        const Hosts::Failure* failure = failed == hosts.failures.end() ? nullptr : &failed->second;
        json& entry =
            list.emplace_back(described(plugin, host != nullptr, host ? host->opens_ui : failure && failure->had_ui));
        if (failure)
            entry["problem"] = app->texts.t(failure->why);
    }
    co_return list;
}

Task<json> emit_changed(App* app)
{
    json plugins = co_await list(app);
    app->emit("plugins:on-changed", plugins);
    co_return plugins;
}

Task<> tell_changes(App* app)
{
    co_await emit_changed(app);
}

// Ends the turn before the plugin's own code runs, which may never come back: nobody else waits for that.
Task<Result<>> begin_plugin(App* app, Installed plugin, Gate::Pass turn)
{
    const Result<HostRef> host = co_await host_for(app, plugin);
    turn.end();
    CO_TRY(host);
    co_await emit_changed(app); // it can be stopped from now on
    co_return co_await activate(app, *host);
}

Task<Result<>> start_plugin(App* app, Installed plugin, Gate::Pass turn)
{
    auto& failures = app->part<Hosts>().failures;
    const std::string id = plugin.manifest.id;
    failures.erase(id);
    const Result<> started = co_await begin_plugin(app, std::move(plugin), std::move(turn));
    if (!started)
        failures[id] = {started.error()};
    co_await emit_changed(app);
    co_return started;
}

Task<> start_in_turn(App* app, std::string id, std::string when)
{
    Gate::Pass turn = co_await app->part<Hosts>().operations.enter();
    const Result<Installed> plugin = co_await find(app, id);
    Result<> started;
    if (!plugin) {
        started = fail(plugin.error());
    } else if (plugin->enabled && app->window("main")) { // the user may have switched it off meanwhile
        started = co_await start_plugin(app, *plugin, std::move(turn));
    }
    if (!started)
        log::error("[plugins] failed to start {}{}: {}", id, when, i18n::plain(started.error()));
}

// The enabled ones, one after the other.
Task<> start_all(App* app)
{
    {
        const Gate::Pass turn = co_await app->part<Hosts>().operations.enter();
        co_await on(app->pool, [folder = plugins_folder(*app)] { finish_installs(folder); });
    }
    for (const Installed& plugin : co_await installed(app))
        co_await start_enabled(app, plugin.manifest.id, "");
    co_await emit_changed(app);
}

Result<std::string> checked_id(const json& payload)
{
    const std::string id = id_text(payload, "id");
    if (!is_valid_id(id))
        return invalid_id(id);
    return id;
}

// The reply to a change: the new list, or why there is none.
Task<Reply> changed(App* app, Result<> outcome)
{
    CO_TRY(outcome);
    co_return co_await emit_changed(app);
}

Task<Result<Installed>> mark(App* app, std::string id, bool enabled)
{
    const Installed plugin = CO_TRY(co_await find(app, id));
    CO_TRY(co_await on(app->pool, [folder = plugin.folder, enabled] {
        // Somebody may have deleted the files of one that still runs.
        return enabled || store::exists(folder) ? write_enabled(folder, enabled) : Result<>();
    }));
    co_return plugin;
}

Task<Reply> enable(Ctx ctx, json payload)
{
    const std::string id = CO_TRY(checked_id(payload));
    Gate::Pass turn = co_await ctx.app->part<Hosts>().operations.enter();
    const Installed plugin = CO_TRY(co_await mark(ctx.app, id, true));
    CO_TRY(co_await start_plugin(ctx.app, plugin, std::move(turn)));
    co_return co_await list(ctx.app);
}

Task<Reply> disable(Ctx ctx, json payload)
{
    const std::string id = CO_TRY(checked_id(payload));
    const Gate::Pass turn = co_await ctx.app->part<Hosts>().operations.enter();
    CO_TRY(co_await mark(ctx.app, id, false));
    co_await stop_host(ctx.app, id);
    ctx.app->part<Hosts>().failures.erase(id);
    co_return co_await emit_changed(ctx.app);
}

Task<Reply> uninstall_plugin(Ctx ctx, json payload)
{
    const std::string id = CO_TRY(checked_id(payload));
    co_return co_await changed(ctx.app, co_await uninstall(ctx.app, id));
}

Task<Reply> install_plugin(Ctx ctx, json payload)
{
    co_return co_await changed(ctx.app, co_await install(ctx.app, path_named(*ctx.app, id_text(payload, "path"))));
}

Task<Reply> install_from_url(Ctx ctx, json payload)
{
    co_return co_await changed(
        ctx.app, co_await install_from(ctx.app, text(payload, "catalogId"), text(payload, "downloadUrl")));
}

// It may have been disabled, or removed, while this waited for its turn.
Task<Result<HostRef>> running_host(App* app, std::string id)
{
    if (HostRef host = app->part<Hosts>().by_id(id); host && host->activated)
        co_return host;
    Gate::Pass turn = co_await app->part<Hosts>().operations.enter();
    const Installed plugin = CO_TRY(co_await find(app, id));
    if (!plugin.enabled)
        co_return fail("error.pluginDisabled", {{"id", id}});
    CO_TRY(co_await start_plugin(app, plugin, std::move(turn)));
    if (HostRef host = app->part<Hosts>().by_id(id))
        co_return host;
    co_return fail("error.pluginNotRunning", {{"id", id}});
}

Task<Reply> open_ui(Ctx ctx, json payload)
{
    const std::string id = CO_TRY(checked_id(payload));
    const Installed plugin = CO_TRY(co_await find(ctx.app, id));
    if (!plugin.enabled)
        co_return fail("error.pluginDisabled", {{"id", id}});
    const HostRef host = CO_TRY(co_await running_host(ctx.app, id));
    if (host->opens_ui) {
        const Reply opened = co_await call_host(ctx.app, host, "openUi", json::object(), 30s);
        // What it opened may be a dialog, which the user is still reading.
        if (!opened && (opened.error().id != host_is_silent || host->open_dialogs == 0))
            co_return fail(opened.error());
        co_return ok();
    }
    const std::string url = plugin.manifest.main_window_url();
    if (url.empty())
        co_return fail("error.pluginNoWindow", {{"id", id}});
    windows::open_external_safe(*ctx.app, url);
    co_return json{{"ok", true}, {"mainWindowUrl", url}};
}

void start(App& app)
{
    audio::set_spatial_keeper(app, [&app](const json*) -> std::optional<json> {
        const spatial::Scene& scene = app.part<Hosts>().scene;
        const TabRef tab = voice_tab(app);
        return scene.is_held() ? std::optional(scene.snapshot(tab ? tab->id : "")) : std::nullopt;
    });
    app.tasks.spawn(start_all(&app));
}

void on_plugin_window(App& app, const desktop::WindowEvent& event)
{
    using enum desktop::WindowEvent::Kind;
    static const std::map<desktop::WindowEvent::Kind, const char*> names = {
        {LoadFinished, "did-finish-load"}, {Destroyed, "closed"}, {Focused, "focus"}, {Blurred, "blur"}};
    const auto [host, number] = app.part<Hosts>().by_window(event.label);
    if (!host)
        return;
    const bool is_link = event.kind == LinkRefused || event.kind == NewWindowRefused;
    if (const Loop::Time now = Loop::here().now(); is_link && now >= host->next_link) {
        host->next_link = now + link_pause;
        windows::open_external_safe(app, event.detail);
    }
    const auto name = names.find(event.kind);
    if (name == names.end())
        return;
    if (event.kind == Destroyed)
        host->windows.erase(number);
    send_event(app, *host, "__window", {{"event", name->second}, {"winId", number}});
}

// The settings say why, until it is started again.
void on_host_ended(App& app, const desktop::WindowEvent& event)
{
    Hosts& hosts = app.part<Hosts>();
    const auto host = std::ranges::find(hosts.running, event.label, &Host::label);
    if (host == hosts.running.end())
        return;
    const std::string id = (*host)->id;
    const bool was_too_large = event.detail == desktop::too_much_memory;
    const Error why{was_too_large ? TextKey("error.pluginMemory") : TextKey("error.pluginCrashed"), {{"id", id}}};
    log::warn("[plugins] {}", i18n::plain(why));
    hosts.failures[id] = {why, (*host)->opens_ui};
    tear_down(app, HostRef(*host), why);
    app.tasks.spawn(tell_changes(&app));
}

// Whoever gets these ids next is somebody else.

void on_row(Tab& tab, const codec::ParsedCommand& item)
{
    if (item.name != "notifyclientleftview")
        return;
    if (spatial::Scene* scene = tab.part<Placing>().scene)
        scene->clear_pose({std::uint16_t(num(item.row, "clid")), tab.id});
}

void on_lost(App& app, Tab& tab)
{
    app.part<Hosts>().scene.clear_poses(tab.id);
}

void on_window(App& app, const desktop::WindowEvent& event)
{
    using enum desktop::WindowEvent::Kind;
    if (event.label == "main" && event.kind == Destroyed)
        tear_down_all(app);
    else if (desktop::view_of(event.label) == desktop::View::PluginHost
             && (event.kind == PageCrashed || event.kind == Destroyed))
        on_host_ended(app, event);
    else if (desktop::view_of(event.label) == desktop::View::PluginWindow)
        on_plugin_window(app, event);
}

} // namespace

fs::path plugins_folder(App& app)
{
    return app.store.folder() / "plugins";
}

fs::path browsing_data(App& app, const std::string& id)
{
    return app.store.folder() / "plugin-pages" / id;
}

Task<std::vector<Installed>> installed(App* app)
{
    std::vector<Installed> found = co_await on(app->pool, [folder = plugins_folder(*app)] { return scan(folder); });
    // One whose manifest is being edited, or has gone, runs on, and the user must be able to stop it.
    for (const HostRef& host : app->part<Hosts>().running)
        if (std::ranges::none_of(found, [&](const Installed& it) { return it.manifest.id == host->id; })) {
            const bool is_anothers = std::ranges::count(found, host->folder, &Installed::folder) > 0;
            found.push_back({host->manifest, is_anothers ? fs::path() : host->folder, true});
        }
    co_return found;
}

Task<Result<Installed>> find(App* app, std::string id)
{
    for (Installed& plugin : co_await installed(app))
        if (plugin.manifest.id == id)
            co_return std::move(plugin);
    co_return fail("error.pluginNotFound", {{"id", id}});
}

Task<> start_enabled(App* app, std::string id, std::string when)
{
    std::ignore = co_await within(5s, app->tasks.start(start_in_turn(app, id, when)));
}

const Commands commands = {
    {"plugins:list", [](Ctx ctx) -> Task<Reply> { co_return co_await list(ctx.app); }},
    {"plugins:enable", enable},
    {"plugins:disable", disable},
    {"plugins:uninstall", uninstall_plugin},
    {"plugins:open-ui", open_ui},
    {"plugins:install", install_plugin},
    {"plugins:install-from-url", install_from_url},
};

const Feature feature = {
    .name = "plugins",
    .commands = {&commands},
    .on_row = on_row,
    .start = start,
    .on_window = on_window,
    .on_lost = on_lost,
    .schemes = {{desktop::plugin_scheme, serve, desktop::View::PluginHost, longest_piece}},
};

} // namespace orvane_yorn::features::plugins
