#include "voice/echo_canceller.hpp"

#include <webrtc/modules/audio_processing/include/audio_processing.h>

namespace orvane_yorn::voice {

const webrtc::StreamConfig mono(dsp::sample_rate, 1);

EchoCanceller::EchoCanceller(EchoReference& reference)
    : reference(reference)
{
    reference.played.keep_newest(0);
    webrtc::Config config;
    config.Set(new webrtc::ExtendedFilter(true));
    module.reset(webrtc::AudioProcessing::Create(config));
    module->Initialize(webrtc::ProcessingConfig{{mono, mono, mono, mono}});
    // The higher levels swallow the own voice while somebody else talks.
    module->echo_cancellation()->set_suppression_level(webrtc::EchoCancellation::kLowSuppression);
    module->echo_cancellation()->Enable(true);
}

EchoCanceller::~EchoCanceller() = default;

void EchoCanceller::process(dsp::Block& block, unsigned ms_since_microphone)
{
    reference.played.keep_newest(dsp::sample_rate);
    for (dsp::Block played; reference.played.size() >= played.size();) {
        float* channel = reference.played.read(played).data();
        module->ProcessReverseStream(&channel, mono, mono, &channel);
    }
    // A delay that is 60 ms too low does no harm, one that is 30 ms too high does.
    constexpr int margin = 30;
    module->set_stream_delay_ms(std::clamp(int(reference.ms_to_speaker + ms_since_microphone) - margin, 0, 500));
    float* channel = block.data();
    module->ProcessStream(&channel, mono, mono, &channel);
}

} // namespace orvane_yorn::voice
