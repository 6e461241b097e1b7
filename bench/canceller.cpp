// What the echo canceller's library takes away by itself, with nothing around it: the floor for echo.mjs.
#include "voice/dsp.hpp"
#include "voice/wav.hpp"

#include <webrtc/modules/audio_processing/include/audio_processing.h>

using namespace orvane_yorn::voice::dsp;

namespace {

constexpr std::size_t piece = 3 * sample_rate;
constexpr int device_ms = 50; // for which speakers and microphone hold it back

Samples spoken_text()
{
    FILE* speaker = popen("flite -o /dev/stdout -t 'Everybody talks at once in this channel, and nobody listens to "
                          "what the others have to say.'",
                          "r");
    std::string file(1 << 22, '\0');
    file.resize(std::fread(file.data(), 1, file.size(), speaker));
    pclose(speaker);
    return decode_wav(file).value();
}

// In the three seconds after the first three. Half of what is played comes back, so much later.
double decibels_taken(const Samples& played, int air_ms)
{
    const webrtc::StreamConfig mono(sample_rate, 1);
    webrtc::Config config;
    config.Set(new webrtc::ExtendedFilter(true));
    const std::unique_ptr<webrtc::AudioProcessing> module(webrtc::AudioProcessing::Create(config));
    module->Initialize(webrtc::ProcessingConfig{{mono, mono, mono, mono}});
    module->echo_cancellation()->set_suppression_level(webrtc::EchoCancellation::kLowSuppression);
    module->echo_cancellation()->Enable(true);

    const std::size_t air = std::size_t(device_ms + air_ms) * samples_per_ms;
    double echo = 0, rest = 0;
    for (std::size_t at = 0; at < 2 * piece; at += block_size) {
        Block far, near;
        for (std::size_t i = 0; i < block_size; ++i) {
            far[i] = played[(at + i) % played.size()];
            near[i] = at + i < air ? 0 : played[(at + i - air) % played.size()] / 2;
        }
        echo += at < piece ? 0 : sum_of_squares(near);
        float* channel = far.data();
        module->ProcessReverseStream(&channel, mono, mono, &channel);
        module->set_stream_delay_ms(device_ms + air_ms - 30);
        channel = near.data();
        module->ProcessStream(&channel, mono, mono, &channel);
        rest += at < piece ? 0 : sum_of_squares(near);
    }
    return 10 * std::log10(echo / std::max(rest, 1e-9));
}

} // namespace

int main()
{
    const Samples played = spoken_text();
    for (int air_ms : {5, 30, 60})
        fmt::print("the echo canceller alone, {} ms of air: {:.0f} dB\n", air_ms, decibels_taken(played, air_ms));
}
