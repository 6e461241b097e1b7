#pragma once
#include "protocol/voice_frame.hpp"
#include "runtime/loop.hpp"
#include "voice/catch_up.hpp"
#include "voice/realtime.hpp"

struct OpusDecoder;

namespace orvane_yorn::voice {

inline constexpr unsigned most_latency_ms = 2000;

// One remote voice between its packets and the mixer. Packets are decoded where they arrive; the playback thread
// reads the samples without a lock, and only ever tries the decoder's.
class Stream {
public:
    using Pcm = std::array<std::int16_t, CatchUp::most_frames>;

    // On the transport thread. True when the client has begun to talk, or changed between speech and whisper.
    bool push(const protocol::VoiceFrame& frame);

    // So much is about to come at once, and is to be heard from its beginning.
    void allow_delay(unsigned ms) { most_backlog_ms += ms; }

    // On the playback thread: the next block, or less of it. Concealing a gap uses up one of `concealments`.
    std::span<const std::int16_t> pull(Pcm& room, unsigned latency_ms, int& concealments);

    // On the core, about ten times a second. True when the client has stopped talking.
    bool watch(Loop::Time now);
    bool is_forgotten(Loop::Time now) const;

    bool is_talking() const { return talking; }
    bool is_whispering() const { return whispering; }

private:
    struct DestroyDecoder {
        void operator()(OpusDecoder* decoder) const;
    };

    bool make_decoder(int wanted_channels);
    void decode(std::span<const std::uint8_t> packet, std::size_t most_samples, bool recover);
    void repair(int lost, std::span<const std::uint8_t> next_packet);
    bool bridge_underrun(int& concealments);

    std::mutex decoding; // for the next four, and for writing to the queue and the flags
    std::unique_ptr<OpusDecoder, DestroyDecoder> decoder;
    int channels = 0;
    std::optional<std::uint16_t> last_sequence;
    int concealed = 0; // frames that were made up since the last packet

    Ring<std::int16_t, 1 << 17> queue;
    std::atomic<bool> talking = false, whispering = false, ended = false;
    std::atomic<unsigned> packets = 0, most_backlog_ms = 300;

    // The playback thread's.
    bool buffering = true;
    CatchUp catch_up;

    // The core's.
    unsigned packets_seen = 0;
    std::optional<Loop::Time> last_packet;
};

} // namespace orvane_yorn::voice
