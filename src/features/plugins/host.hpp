#pragma once
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/plugins/manifest.hpp"
#include "features/plugins/shortcuts.hpp"
#include "features/plugins/spatial.hpp"
#include "voice/mixer.hpp"

// Each enabled plugin runs in a host: a hidden web view of its own, whose page loads the plugin's scripts and reaches
// the program through the bridge alone.
namespace orvane_yorn::features::plugins {

class Server;

// A flood of requests would starve the other plugins and the windows. The program's own scripts send only some at a
// time, and wait for nothing here.
class Pace {
public:
    static constexpr int some = 50;

    // How long this request has to wait.
    Loop::Time take();

private:
    static constexpr double most_per_ms = 0.5, most_at_once = 2000;
    double left = most_at_once;
    Loop::Time mark = Loop::here().now();
};

// Counts what goes on, for as long as it exists.
class Counted {
public:
    explicit Counted(int& all)
        : all(all)
    {
        ++all;
    }
    Counted(const Counted&) = delete;
    ~Counted() { --all; }

private:
    int& all;
};

// A long call of a page that is still coming.
struct LongCall {
    void add(std::string piece)
    {
        length += piece.size();
        pieces.push_back(std::move(piece));
    }
    std::size_t size() const { return length + data_size; }

    std::vector<std::string> pieces; // of its text, which are put together where that holds up nobody
    std::size_t length = 0; // of all of them
    std::vector<std::uint8_t> data; // the bytes that go with it, which come first
    std::size_t data_size = 0; // when all are there
};

// One running plugin.
struct Host {
    std::string id;
    fs::path folder;
    Manifest manifest;
    std::set<std::string> permissions; // as declared, trimmed
    std::string token; // the key in its page's addresses
    std::string body_key; // with it the page's own script may send bodies
    std::string label; // of its hidden window

    bool key_taken = false;
    bool activated = false; // and not being stopped
    bool opens_ui = false;
    bool torn_down = false;
    std::optional<Error> failure; // why it has ended, unless somebody has stopped it
    Gate starting;
    bool has_page = false;
    Later<bool> ready; // its page can be called
    Later<bool>::Giver on_ready = ready.giver();
    std::map<std::uint64_t, Later<Reply>::Giver> calls; // the page's answers that are awaited
    std::map<std::uint64_t, std::string> bodies; // of requests to its servers, for its page to fetch
    std::map<std::string, LongCall> begun;
    Pace pace;
    int requests = 0; // that are being answered
    std::size_t logged = 0; // bytes
    std::size_t most_stored = 256 << 20; // bytes of its "storage.json"
    Loop::Time next_link{}; // a loop of links would fill the screen with browser windows
    Gate file_work, dialogs; // one after another, so that a plugin takes neither the whole pool nor the whole screen
    int open_dialogs = 0;

    // What it has, and what it has changed for the user.
    std::set<std::string> subscriptions;
    std::vector<fs::path> granted; // what the user picked in its file dialogs
    std::map<std::uint16_t, std::unique_ptr<Server>> servers;
    std::map<std::uint64_t, std::string> windows; // their labels
    Shortcuts shortcuts;

    Host();
    ~Host();
};
using HostRef = std::shared_ptr<Host>;

// A part of the tabs whose clients are placed.
struct Placing {
    spatial::Scene* scene = nullptr;
};

// All hosts, and what they share. A part of the program.
struct Hosts {
    std::vector<HostRef> running;
    std::uint64_t counter = 1; // numbers their windows and calls
    Gate operations; // starting, stopping, installing
    spatial::Scene scene;
    std::optional<spatial::Scene::Gains> applied; // as the voice engine has them
    std::string transmitting; // whose sound went into the user's voice last
    struct Failure {
        Error why;
        bool had_ui = false; // the menu still offers it: opening it starts the plugin again
    };
    std::map<std::string, Failure> failures; // of plugins that don't run but should, by their ids
    // Whether a key combination is down now. This desktop tells no program about keys pressed elsewhere.
    std::function<bool(const voice::hotkeys::Binding&)> is_down;
    Loop::Timer next_tick;

    HostRef by_id(std::string_view id) const;
    HostRef by_token(std::string_view token) const;
    // With the plugin's own number for that window.
    std::pair<HostRef, std::uint64_t> by_window(std::string_view label) const;
};

// Callers of these two hold `operations`. The first gives the plugin a host unless it has one.
Task<Result<HostRef>> host_for(App* app, Installed plugin);
Task<> stop_host(App* app, std::string id);
// Runs the plugin's own code, which may take a minute, or never come back. Being stopped meanwhile is no failure.
Task<Result<>> activate(App* app, HostRef host);

// Ends it at once, whatever it does. Its windows and servers go, all that it has changed is the user's again, and
// nothing that it has asked for before takes any of that back.
void tear_down(App& app, const HostRef& host, std::optional<Error> failure = {});
void tear_down_all(App& app);
// As whom it asks for whispers.
std::string whisperer(const Host& host);

// The id of the error for a page that has not answered in time.
inline constexpr int host_is_silent = -1;
// Has the host's page run a method; its answer, or an error when that takes longer.
Task<Reply> call_host(App* app, HostRef host, std::string method, json arguments, Loop::Time limit);
void send_event(App& app, const Host& host, std::string_view kind, const json& payload);
// To those that have subscribed to that kind.
void broadcast(App& app, const std::string& kind, const json& payload);

// From the page. An unknown number changes nothing.
void take_reply(Host& host, std::uint64_t number, Reply reply);

} // namespace orvane_yorn::features::plugins
