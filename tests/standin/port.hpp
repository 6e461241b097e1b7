#pragma once
#include <cstdint>
#include <functional>
#include <glib.h>
#include <string_view>

namespace orvane_yorn::standin {

// A UDP port on 127.0.0.1, served by this thread's main context. Clients are known by their own ports.
class Port {
public:
    struct Handlers {
        std::function<void(std::uint16_t from, std::string_view datagram)> on_datagram;
        // After datagrams, and at the time that was last asked for.
        std::function<void()> on_wake;
    };

    Port(std::uint16_t wanted, Handlers handlers);
    Port(const Port&) = delete;
    ~Port();

    std::uint16_t number() const { return own; }
    void send(std::uint16_t to, std::string_view datagram) const;
    // On GLib's monotonic clock; 0 is at once, -1 never.
    void wake_at(gint64 microseconds) const { g_source_set_ready_time(source, microseconds); }

    // Seems closed to all others, but stays taken: nobody else gets it before `reopen`.
    void shut();
    void reopen();

private:
    void bind_to(std::uint16_t wanted);
    void dispatch();

    const Handlers handlers;
    GSource* source = nullptr;
    gpointer watch = nullptr;
    int descriptor = -1;
    std::uint16_t own = 0;
};

} // namespace orvane_yorn::standin
