#pragma once
#include "base/glib.hpp"
#include "desktop/desktop.hpp"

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
    };

    explicit Bridge(Owner owner);
    Bridge(const Bridge&) = delete;
    ~Bridge();

    // For the window's web view.
    WebKitUserContentManager* content() const { return manager; }
    void attach(WebKitWebView* shown) { view = shown; }

    // Sends those that are for this window. `held` is let go when the page has taken them.
    // All pages share one thread, so they take a large load in turns, with room for a frame in between: `turn` counts
    // the windows that got one before this.
    void deliver(const std::vector<PageMessage>& messages, std::shared_ptr<void> held, int& turn);
    bool listens(std::string_view channel) const { return channels.contains(channel) && shows_page(); }

private:
    void receive(std::string_view text);
    bool shows_page() const;

    Owner owner;
    Ref<WebKitUserContentManager> manager{webkit_user_content_manager_new()};
    WebKitWebView* view = nullptr;
    std::set<std::string, std::less<>> channels; // that the page listens to
};

} // namespace orvane_yorn::desktop
