#include "features/plugins/watch.hpp"

#include "features/audio/audio.hpp"
#include "features/plugins/host.hpp"
#include "voice/engine.hpp"

namespace orvane_yorn::features::plugins {
namespace {

// As it was at the last look.
struct Memory {
    std::string active_id;
    std::set<std::int64_t> talkers;
    std::optional<session::MuteState> mute;
    bool connected = false;
};

std::string name_of(const Row& client, std::int64_t id)
{
    const std::string& nickname = arg(client, "client_nickname");
    return nickname.empty() ? std::to_string(id) : nickname;
}

bool is_person(const Row& client)
{
    return !client.empty() && arg(client, "client_type") != "1";
}

void tell_talk(App& app, const Tab* tab, Memory& memory)
{
    std::set<std::int64_t> talkers;
    if (tab)
        for (const std::int64_t id : tab->talkers)
            if (id > 0 && is_person(tab->clients[id]))
                talkers.insert(id);
    const std::string active_id = tab ? tab->id : "";
    if (std::exchange(memory.active_id, active_id) != active_id)
        memory.talkers.clear();
    const std::set<std::int64_t> before = std::exchange(memory.talkers, talkers);
    std::vector<std::int64_t> changed;
    std::ranges::set_symmetric_difference(before, talkers, std::back_inserter(changed));
    for (const std::int64_t id : changed)
        if (const Row& client = tab->clients[id]; !client.empty()) // who has left is not told of
            broadcast(app, "talk",
                      {{"clientId", id}, {"name", name_of(client, id)}, {"talking", talkers.contains(id)}});
}

void tell_changes(App& app)
{
    Memory& memory = app.part<Memory>();
    const TabRef tab = app.directory.active_tab();
    const bool connected = tab && tab->connected();
    if (connected != memory.connected)
        broadcast(app, "connection", {{"connected", connected}});
    memory.connected = connected;

    const session::MuteState mute = tab ? tab->mute_state() : session::MuteState();
    if (mute != memory.mute)
        broadcast(app, "mute", {{"microphoneMuted", mute.input_muted}, {"soundMuted", mute.output_muted}});
    memory.mute = mute;
    tell_talk(app, tab.get(), memory);
}

void fire_shortcuts(App& app)
{
    const Hosts& hosts = app.part<Hosts>();
    for (const HostRef& host : hosts.running)
        for (const std::string& accelerator : host->shortcuts.pressed(hosts.is_down))
            send_event(app, *host, "__shortcut", {{"accel", accelerator}});
}

// Keys are looked at more often than connections.
void tick(App& app, int number)
{
    constexpr auto step = 50ms;
    constexpr int steps = 4;
    Hosts& hosts = app.part<Hosts>();
    if (hosts.running.empty()) {
        hosts.next_tick = nullptr;
        app.part<Memory>() = {};
        return;
    }
    if (hosts.is_down)
        fire_shortcuts(app);
    if (number % steps == 0) {
        tell_changes(app);
        apply_scene(app);
    }
    const int next = number + (hosts.is_down ? 1 : steps);
    hosts.next_tick = Loop::here().after(step * (next - number), [&app, next] { tick(app, next); });
}

// To the ear.
bool is_alike(const std::optional<spatial::Scene::Gains>& a, const std::optional<spatial::Scene::Gains>& b)
{
    auto sounds_like = [](const auto& one, const auto& other) {
        return one.first == other.first && std::abs(one.second - other.second) <= 0.01f;
    };
    return a.has_value() == b.has_value() && (!a || std::ranges::equal(*a, *b, sounds_like));
}

} // namespace

void watch(App& app)
{
    if (!app.part<Hosts>().next_tick)
        app.part<Hosts>().next_tick = Loop::here().after(200ms, [&app] { tick(app, 0); });
}

TabRef voice_tab(App& app)
{
    const TabRef tab = app.directory.find(app.directory.transmit);
    return tab ? tab : app.directory.active_tab();
}

std::vector<Client> clients_of(const Tab& tab)
{
    std::vector<Client> clients;
    for (const Row& row : tab.clients)
        if (is_person(row))
            clients.push_back({tab.clients.id_of(row), name_of(row, tab.clients.id_of(row))});
    return clients;
}

void apply_scene(App& app)
{
    Hosts& hosts = app.part<Hosts>();
    const spatial::Scene& scene = hosts.scene;
    std::vector<voice::StreamKey> others;
    if (const TabRef tab = scene.is_on() ? voice_tab(app) : nullptr)
        for (const Row& row : tab->clients)
            if (const std::int64_t id = tab->clients.id_of(row);
                is_person(row) && id != tab->own_client_id && id <= UINT16_MAX)
                others.push_back({std::uint16_t(id), tab->id});
    std::optional<spatial::Scene::Gains> gains = scene.gains(others);
    if (is_alike(gains, hosts.applied))
        return;
    hosts.applied = std::move(gains);
    audio::engine(app).place_by_plugins(hosts.applied);
}

void publish_scene(App& app)
{
    // A game moves thirty people twenty times a second, and only the last scene counts.
    app.outbox.emit_latest("plugin-scene", "voice:on-spatial-changed", [&app] {
        const spatial::Scene& scene = app.part<Hosts>().scene;
        const TabRef tab = voice_tab(app);
        // The page's own placing of voices may be on.
        return to_text(scene.is_held() ? scene.snapshot(tab ? tab->id : "") : audio::engine(app).spatial_state());
    });
}

} // namespace orvane_yorn::features::plugins
