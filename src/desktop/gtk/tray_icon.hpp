#pragma once
#include "base/glib.hpp"
#include "desktop/menu.hpp"

#include <functional>

namespace orvane_yorn::desktop {

// The icon in the notification area: a status-notifier item with its menu, on the session bus. It lasts as long as the
// process, and never waits for the bus.
class TrayIcon {
public:
    explicit TrayIcon(std::function<void(TrayEvent)> tell);
    TrayIcon(const TrayIcon&) = delete;

    // `placed` is called once it is known whether a notification area has taken the icon.
    void show(Tray next, std::function<void(bool)> placed);

private:
    void offer_on(GDBusConnection* connection);
    void announce();
    void settle(bool is_placed);
    void emit(const char* path, const char* interface, const char* signal, GVariant* values = nullptr);

    GVariant* property(std::string_view interface, std::string_view name) const;
    // The reply; null for a method without one.
    GVariant* call(std::string_view method, GVariant* arguments);
    GVariant* entry_properties(int id) const;
    GVariant* layout(int id) const;
    void menu_event(GVariant* event);

    std::function<void(TrayEvent)> tell;
    Tray shown;
    unsigned revision = 0;
    Ref<GDBusConnection> bus;
    std::optional<bool> is_placed;
    std::vector<std::function<void(bool)>> waiting;
};

} // namespace orvane_yorn::desktop
