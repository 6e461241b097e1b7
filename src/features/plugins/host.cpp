/*
 * Runs each plugin in an invisible page of its own, from its start to the return of all it has
 * taken. host_for makes the Host and puts it among the running ones, activate opens its page and
 * waits for its word, and stop_host or a failure ends in tear_down. Calls go to the page as
 * scripts with a number, under which take_reply finds the one who waits. Since a host can end
 * during any wait, the code looks at torn_down again before it goes on.
 */
#include "features/plugins/host.hpp"

#include "base/system.hpp"
#include "desktop/page_view.hpp"
#include "features/audio/audio.hpp"
#include "features/plugins/paths.hpp"
#include "features/plugins/server.hpp"
#include "features/plugins/watch.hpp"
#include "voice/engine.hpp"

namespace orvane_yorn::features::plugins {
namespace {

constexpr char permission_names[][24] = {"connection.read", "connection.move",  "connection.nickname", "voice.volume",
                                         "voice.spatial",   "voice.whisper",    "voice.sound",         "events.talk",
                                         "events.mute",     "events.connection"};

std::set<std::string> granted_to(const Manifest& manifest)
{
    std::set<std::string> granted;
    for (const std::string& declared : manifest.permissions) {
        const std::string name = trimmed(declared);
        // The list serves the warning alone: an unknown name is still put into the set. A blank
        // one is warned of and left out.
        if (std::ranges::find(permission_names, name) == std::end(permission_names))
            log::warn("[plugins] {} declares unknown permission {}", manifest.id, declared);
        if (!name.empty())
            granted.insert(name);
    }
    return granted;
}

HostRef new_host(Hosts& hosts, const Installed& plugin)
{
    auto host = std::make_shared<Host>();
    host->id = plugin.manifest.id;
    host->folder = plugin.folder;
    host->manifest = plugin.manifest;
    host->permissions = granted_to(plugin.manifest);
    // The token stands in the page's address and leads back to the host through by_token.
    host->token = replace_all(random_uuid(), "-", "");
    host->body_key = to_hex(random_bytes(16));
    // The counter also numbers the calls and never goes back, so a label does not return when a
    // plugin is started again.
    host->label = desktop::plugin_host_prefix + std::to_string(hosts.counter++);
    return host;
}

void open_page(App& app, const Host& host)
{
    app.open_window({
        .label = host.label,
        .title = "Plugin " + host.manifest.name,
        .size = {320, 240},
        .visible = false,
        .address = fmt::format("{}://localhost/host/{}/index.html", desktop::plugin_scheme, host.token),
        .body_key = host.body_key,
    });
}

// The user's voice, ears and speakers' volumes are as if the plugin had never been there.
void give_back_voice(App& app, Host& host, const char* reason)
{
    if (const std::size_t volumes = audio::engine(app).forget_plugin(host.id))
        log::info("[spatial] restored {} client gain(s) set by {} (plugin {})", volumes, host.id, reason);
    // Another plugin may be the one transmitting, and its sound must go on.
    if (app.part<Hosts>().transmitting == host.id)
        audio::engine(app).stop_transmit_sound();
    const std::string asker = whisperer(host);
    // tear_down must have stored the failure by now, since it decides how the whispers end.
    if (host.failure)
        session::lose_whispers(app.directory, [&](const session::Wish& wish) { return wish.asker == asker; });
    else
        session::end_whisper(app.directory, asker);
}

} // namespace

Loop::Time Pace::take()
{
    // An allowance that refills with time, up to most_at_once, and pays one for each call. Below
    // zero it is a debt, and the result is the wait until it is paid: at 0.1 per ms, an empty
    // allowance gives 10 ms, and one more call at the same moment 20 ms. The caller has to do the
    // waiting.
    const Loop::Time now = Loop::here().now();
    left = std::min(most_at_once, left + most_per_ms * double((now - std::exchange(mark, now)).count())) - 1;
    return Loop::Time(left < 0 ? int(-left / most_per_ms) : 0);
}

Host::Host() = default;
Host::~Host() = default;

HostRef Hosts::by_id(std::string_view id) const
{
    auto found = std::ranges::find(running, id, &Host::id);
    return found == running.end() ? nullptr : *found;
}

HostRef Hosts::by_token(std::string_view token) const
{
    auto found = std::ranges::find(running, token, &Host::token);
    return found == running.end() ? nullptr : *found;
}

// Searches the windows that plugins have opened, not their host pages. Without a match the host is
// null and the number 0.
std::pair<HostRef, std::uint64_t> Hosts::by_window(std::string_view label) const
{
    for (const HostRef& host : running)
        for (const auto& [number, window] : host->windows)
            if (window == label)
                return {host, number};
    return {};
}

Task<Result<HostRef>> host_for(App* app, Installed plugin)
{
    Hosts& hosts = app->part<Hosts>();
    const std::string id = plugin.manifest.id;
    // A running host is returned as it is, even if its activation is not finished.
    if (const HostRef before = hosts.by_id(id))
        co_return before;
    const std::optional<fs::path> entry = inside(plugin.folder, plugin.manifest.entry);
    const bool is_there = co_await on(app->pool, [entry, folder = plugin.folder, id] {
        if (!entry || !store::is_file(*entry))
            return false;
        ensure_package_json(folder, id);
        return true;
    });
    if (!is_there)
        co_return fail("error.pluginNoEntry", {{"path", plugin.manifest.entry}});
    if (!app->window("main"))
        co_return fail("error.pluginHostNotReady"); // the program is ending
    // The host has no page yet; activate opens it.
    co_return hosts.running.emplace_back(new_host(hosts, plugin));
}

Task<Result<>> activate(App* app, HostRef host)
{
    const Gate::Pass turn = co_await host->starting.enter(); // two may want it
    // Whoever comes second through the gate finds has_page set and opens no second page.
    if (host->torn_down || std::exchange(host->has_page, true))
        co_return {};
    open_page(*app, *host);
    watch(*app);
    // tear_down answers false here, so a plugin that is stopped while loading does not use up the
    // 20 seconds.
    const std::optional<bool> came = co_await within(20s, std::move(host->ready));
    Reply activated = fail("error.pluginNotLoaded", {{"id", host->id}});
    if (came.value_or(false))
        activated = co_await call_host(app, host, "activate", json::object(), 60s);
    // Does nothing if the host was torn down during the wait, so the reason given first remains.
    if (!activated)
        tear_down(*app, host, activated.error());
    if (host->failure)
        co_return fail(*host->failure);
    // Stopped on purpose while starting: the pending call failed, but no failure was stored, so
    // this is no error.
    if (host->torn_down)
        co_return {};
    host->activated = true;
    host->opens_ui = member(*activated, "hasOpenUi") == json(true);
    log::info("[plugins] started {} v{}", host->id, host->manifest.version);
    co_return {};
}

Task<> stop_host(App* app, std::string id)
{
    const HostRef host = app->part<Hosts>().by_id(id);
    if (!host)
        co_return;
    // Stays a success for a host that was not activated, which is then torn down as stopped and
    // not as crashed.
    Reply deactivated;
    if (std::exchange(host->activated, false)) // one that is still starting may never answer
        deactivated = co_await call_host(app, host, "deactivate", json::object(), 5s);
    if (!deactivated)
        log::warn("[plugins] deactivate failed for {}: {}", id, i18n::plain(deactivated.error()));
    tear_down(*app, host, deactivated ? std::nullopt : std::optional(deactivated.error()));
    // What it was just writing must not come back after its folder has gone.
    std::ignore = co_await within(10s, host->file_work.enter());
}

std::string whisperer(const Host& host)
{
    return "plugin " + host.id;
}

void tear_down(App& app, const HostRef& host, std::optional<Error> failure)
{
    // Set before anything else, because the steps below can lead back here, and the second time
    // must do nothing.
    if (std::exchange(host->torn_down, true))
        return;
    Hosts& hosts = app.part<Hosts>();
    const char* reason = failure ? "crashed" : "stopped";
    host->failure = std::move(failure);
    host->activated = false;
    // The caller must not pass a reference into this very list: erasing would change or destroy
    // the pointer it refers to.
    std::erase(hosts.running, host);
    app.close_window(host->label);
    host->servers.clear();
    host->shortcuts.clear();
    host->subscriptions.clear();
    for (const auto& [number, label] : std::exchange(host->windows, {}))
        app.close_window(label);
    give_back_voice(app, *host, reason);
    if (hosts.scene.release(host->id)) {
        apply_scene(app);
        publish_scene(app);
    }
    host->on_ready(false);
    const Error ended = host->failure.value_or(Error{"error.pluginEnded", {{"id", host->id}}});
    // Taken out of the host first: an answer may wake call_host, which erases from host->calls
    // while this loop runs.
    for (const auto& [number, answer] : std::exchange(host->calls, {}))
        answer(fail(ended));
    log::info("[plugins] {} {}", reason, host->id);
}

void tear_down_all(App& app)
{
    // Goes over a copy, since each tear_down removes its host from the list.
    for (const HostRef& host : std::vector(app.part<Hosts>().running))
        tear_down(app, host);
}

Task<Reply> call_host(App* app, HostRef host, std::string method, json arguments, Loop::Time limit)
{
    if (host->torn_down)
        co_return fail("error.pluginNotRunning", {{"id", host->id}});
    const std::uint64_t number = app->part<Hosts>().counter++;
    Later<Reply> answer;
    // Entered before the script runs, because the page may answer while run_script is still
    // awaited.
    host->calls.emplace(number, answer.giver());
    // Name and arguments are written as JSON, which quotes them for the script:
    // call(7,"activate",{}). A page without __oynHost does nothing, and the limit ends the wait.
    const std::string script =
        fmt::format("window.__oynHost&&window.__oynHost.call({},{},{});", number, to_text(method), to_text(arguments));
    if (!co_await app->desktop.run_script(host->label, script)) {
        host->calls.erase(number);
        co_return fail("error.pluginHostMissing");
    }
    std::optional<Reply> reply = co_await within(limit, std::move(answer));
    // A reply that comes after the limit finds no entry and is dropped by take_reply.
    host->calls.erase(number);
    if (!reply)
        co_return fail("error.pluginSilent", {{"id", host->id}, {"method", method}}, host_is_silent);
    co_return std::move(*reply);
}

// Nobody waits for an event, so it gets no number, and whether the script ran is not looked at.
void send_event(App& app, const Host& host, std::string_view kind, const json& payload)
{
    if (!host.torn_down)
        app.desktop.run_script(
            host.label,
            fmt::format("window.__oynHost&&window.__oynHost.event({},{});", to_text(kind), to_text(payload)));
}

void broadcast(App& app, const std::string& kind, const json& payload)
{
    for (const HostRef& host : app.part<Hosts>().running)
        if (host->subscriptions.contains(kind))
            send_event(app, *host, kind, payload);
}

void take_reply(Host& host, std::uint64_t number, Reply reply)
{
    // The entry is left in place; call_host removes it once it wakes. An unknown number is
    // ignored.
    if (auto call = host.calls.find(number); call != host.calls.end())
        call->second(std::move(reply));
}

} // namespace orvane_yorn::features::plugins
