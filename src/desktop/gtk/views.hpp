#pragma once
#include "base/glib.hpp"
#include "desktop/gtk/start.hpp"

#include <webkit2/webkit2.h>

namespace orvane_yorn::desktop {

// Makes web views. Those of the page share one process and one storage; all others get their own.
class Views {
public:
    explicit Views(const StartOptions& options);

    WebKitWebContext* page_context() const { return own_context; }

    // `related` is a view of the page that exists, if there is one.
    Ref<WebKitWebView> for_page(WebKitWebView* related) const;
    Ref<WebKitWebView> for_popout(WebKitWebView* opener) const;
    // For foreign pages, plugins' among them. `core` outlives it.
    Ref<WebKitWebView> for_others(const WindowOptions& window, Listener& core);

    // A view of the page, or a pop-out of it.
    void adapt_to_videos(WebKitWebView* view) const;
    bool shows_videos = false;

private:
    Ref<WebKitWebContext> context_for(const WindowOptions& window, Listener& core);

    const StartOptions options;
    WebKitWebContext* own_context;
    std::map<std::string, Ref<WebKitWebContext>> outside_contexts; // by folder
};

} // namespace orvane_yorn::desktop
