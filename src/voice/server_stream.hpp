#pragma once
#include "voice/sound_system.hpp"

namespace orvane_yorn::voice {

// In frames.
struct ServerTiming {
    unsigned buffer, request, piece;
    unsigned largest_buffer; // up to which it grows where a busy machine lets it run dry
};

// Sound from or to a server that speaks PulseAudio's protocol. Without a device it is what the user has chosen on the
// desktop, also when that changes. A named device is kept, and the stream is lost with it.
std::unique_ptr<DeviceStream> server_stream(Direction direction, std::string device, const ServerTiming& timing);

} // namespace orvane_yorn::voice
