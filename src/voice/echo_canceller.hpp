#pragma once
#include "voice/dsp.hpp"
#include "voice/realtime.hpp"

namespace webrtc {
class AudioProcessing;
}

namespace orvane_yorn::voice {

// What the speakers get, on its way from the playback thread to the encoder's.
struct EchoReference {
    Ring<float, 1 << 16> played;
    std::atomic<unsigned> ms_to_speaker = 0;
};

// Takes what the speakers played out of the microphone's signal, which comes out 8 ms late.
class EchoCanceller {
public:
    // What was played before is of no use to a new one.
    explicit EchoCanceller(EchoReference& reference);
    ~EchoCanceller();

    void process(dsp::Block& block, unsigned ms_since_microphone);

private:
    EchoReference& reference;
    std::unique_ptr<webrtc::AudioProcessing> module;
};

} // namespace orvane_yorn::voice
