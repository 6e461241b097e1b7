#pragma once
#include "base/glib.hpp"
#include "runtime/task.hpp"

#include <webkit2/webkit2.h>

namespace orvane_yorn::desktop {

// Shows the pages' notifications on the desktop. The web view would do that too, but under a name of its own, and what
// strangers write would be read as markup.
class Notifications {
public:
    // A click on a notification calls this.
    explicit Notifications(std::function<void()> on_click);

    void show(WebKitNotification* notification);

private:
    Task<> send(std::string title, std::string body);
    Task<std::shared_ptr<GVariant>> call(const char* method, GVariant* arguments);

    const std::function<void()> on_click;
    Ref<GDBusConnection> bus;
    std::set<std::uint32_t> shown;
    bool has_failed = false;
    Tasks tasks;
};

} // namespace orvane_yorn::desktop
