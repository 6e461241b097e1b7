#pragma once
#include <pulse/pulseaudio.h>
#include <utility>

// For the sound server's protocol.
namespace orvane_yorn {

// Whoever asks and waits for no answer.
inline void forget(pa_operation* operation)
{
    if (operation)
        pa_operation_unref(operation);
}

// One connection to the server, and the thread on which it calls its owner.
struct PulseConnection {
    PulseConnection() = default;
    PulseConnection(const PulseConnection&) = delete;
    ~PulseConnection()
    {
        pa_threaded_mainloop_stop(loop); // from here on nobody is called
        disconnect();
        pa_threaded_mainloop_free(loop);
    }

    // On that thread, before it runs, or with its lock; so are all that follow. A failure shows in the state.
    void connect(pa_context_notify_cb_t on_state, void* owner)
    {
        disconnect();
        context = pa_context_new(pa_threaded_mainloop_get_api(loop), "Orvane Yorn");
        pa_context_set_state_callback(context, on_state, owner);
        pa_context_connect(context, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr);
    }

    void disconnect()
    {
        if (!context)
            return;
        pa_context_set_state_callback(context, nullptr, nullptr);
        pa_context_set_subscribe_callback(context, nullptr, nullptr);
        pa_context_disconnect(context); // what it still owes is called off
        pa_context_unref(std::exchange(context, nullptr));
    }

    bool is_good() const { return context && PA_CONTEXT_IS_GOOD(pa_context_get_state(context)); }

    pa_threaded_mainloop* const loop = pa_threaded_mainloop_new();
    pa_context* context = nullptr;
};

} // namespace orvane_yorn
