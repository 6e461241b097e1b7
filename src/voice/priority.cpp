/*
 * Raises the calling thread by setpriority() or, where that is refused, by asking RealtimeKit over
 * the system bus, and if both fail the thread goes on as it was, with only a line in the log.
 */
#include "voice/priority.hpp"

#include "base/glib.hpp"
#include "base/log.hpp"

#include <sys/resource.h>
#include <unistd.h>

namespace orvane_yorn::voice {

void ask_for_priority()
{
    constexpr int nice_level = -11;
    // On Linux a thread's id moves that thread alone, so this must run on the thread that is to be
    // raised.
    const pid_t thread = gettid();
    if (setpriority(PRIO_PROCESS, id_t(thread), nice_level) == 0)
        return;
    // Ordinary users may not, but most desktops have a service that does it for them.
    Failure failure;
    const Ref<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, failure.slot()));
    g_autoptr(GVariant) reply = !bus
        ? nullptr
        : g_dbus_connection_call_sync(bus, "org.freedesktop.RealtimeKit1", "/org/freedesktop/RealtimeKit1",
                                      "org.freedesktop.RealtimeKit1", "MakeThreadHighPriority",
                                      g_variant_new("(ti)", guint64(thread), nice_level), nullptr,
                                      G_DBUS_CALL_FLAGS_NONE, 500, nullptr, failure.slot());
    if (!reply)
        log::debug("[audio] no priority for this thread: {}", failure.text());
}

} // namespace orvane_yorn::voice
