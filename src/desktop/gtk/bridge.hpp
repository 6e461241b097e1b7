#pragma once
#include "base/glib.hpp"
#include "desktop/batch.hpp"
#include "desktop/desktop.hpp"
#include "runtime/wait.hpp"

#include <webkit2/webkit2.h>

namespace orvane_yorn::desktop {

// The shell's end of one window's line to its page. Every frame could reach a handler in the page's own script world,
// so the handler lives in a world of its own, where only the top document of our origin gets a script.
class Bridge {
public:
    struct Owner {
        std::string label;
        std::function<void(PageCall)> on_call;
        // An operation of the page on its own window.
        std::function<Result<json>(std::string_view operation, const json& argument)> on_operation;
        // All pages share one thread, so they take their batches one after the other.
        Gate& turns;
    };

    Bridge(Owner owner, WebKitWebView* view);
    Bridge(const Bridge&) = delete;
    ~Bridge();

    // Tells of keys that are pressed where pages of others are shown: in this view, or in frames of it and its
    // pop-outs.
    static void watch_keys(WebKitWebView* view, std::function<void(const json& key)> tell);

    // To be called when the page begins to load. Its document comes from this thread, so it still finds them.
    void tell_fonts();

    // Sends those that are for this window. `held` is let go when the page has taken them.
    void deliver(const Letters& letters, std::shared_ptr<void> held);
    bool listens(std::string_view channel) const { return channels.contains(channel) && shows_page(); }

private:
    void receive(std::string_view text);
    bool shows_page() const;
    void end_batch();
    // When the page has taken the last one.
    void send_next();
    Task<> send_in_turn();
    Later<bool> send_waiting();

    Owner owner;
    WebKitWebView* const view;
    const Ref<WebKitUserContentManager> manager;
    std::set<std::string, std::less<>> channels; // that the page listens to
    Letters waiting;
    std::vector<std::shared_ptr<void>> held_for_waiting;
    BatchWriter writer;
    bool has_turn = false;
    Job taken; // to be called when the page has taken the batch that it has; empty when it has none
    Tasks tasks;
};

} // namespace orvane_yorn::desktop
