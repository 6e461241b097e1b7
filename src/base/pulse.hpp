#pragma once
#include <pulse/pulseaudio.h>

// For the sound server's protocol.
namespace orvane_yorn {

// Whoever asks and waits for no answer.
inline void forget(pa_operation* operation)
{
    if (operation)
        pa_operation_unref(operation);
}

} // namespace orvane_yorn
