#pragma once
#include "base/glib.hpp"
#include "runtime/task.hpp"

#include <webkit2/webkit2.h>

namespace orvane_yorn::desktop {

// Shows the pages' notifications on the desktop. The web view would do that too, but under a name of its own, and what
// strangers write would be read as markup.
class Notifications {
public:
    // A click on a notification calls this, after its page has heard of it.
    explicit Notifications(std::function<void()> on_click);

    void show(WebKitNotification* notification);

private:
    Task<> send(Ref<WebKitNotification> notification);
    // Its number there; 0 when it isn't shown.
    Task<std::uint32_t> notify(std::string title, std::string body);
    void listen_on(Ref<GDBusConnection> connection);
    void on_signal(std::string_view signal, std::uint32_t id, const std::string& detail);
    Task<std::shared_ptr<GVariant>> call(const char* method, GVariant* arguments);

    const std::function<void()> on_click;
    Ref<GDBusConnection> bus;
    std::deque<std::pair<std::uint32_t, Ref<WebKitNotification>>> shown; // the newest last
    bool has_failed = false;
    Tasks tasks;
};

} // namespace orvane_yorn::desktop
