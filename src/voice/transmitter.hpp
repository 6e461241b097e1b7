#pragma once
#include "voice/activation.hpp"
#include "voice/denoiser.hpp"
#include "voice/echo_canceller.hpp"
#include "voice/feed.hpp"
#include "voice/recording.hpp"
#include "voice/sound.hpp"
#include "voice/voice.hpp"

struct OpusEncoder;

namespace orvane_yorn::voice {

// All that the core tells the encoder's thread.
struct TransmitControls {
    AudioPrefs prefs;
    std::optional<Audience> audience; // nothing is sent without one
    bool ptt_held = false;
    bool whisper_held = false;
    // How much the microphone had given when these last changed. An encoder that lags behind must not send what was
    // said before, to somebody else or to nobody.
    std::uint64_t since_position = 0;
    bool level_test = false;
    std::shared_ptr<Feed> monitor; // for the user's own ears, untouched
    std::shared_ptr<Sound> sound;
    bool sound_replaces_voice = false;
    std::shared_ptr<Recording> recording;
    Voice::Send send;
};

struct Captured {
    std::span<const float> samples;
    unsigned rate = dsp::sample_rate;
    unsigned ms_since_microphone = 0;
    std::uint64_t position = 0; // of their end, among all samples of all input streams
};

// From the microphone's samples to Opus frames. Lives on the encoder's thread.
class Transmitter {
public:
    struct Listener {
        std::function<void(TalkEvent)> on_talk;
        std::function<void(float)> on_level;
    };

    Transmitter(EchoReference& echo_reference, Listener listener);

    // From the core. Whatever is captured after this call is treated by these controls or later ones.
    void control(TransmitControls next) { controls.publish(std::move(next)); }

    void process(const Captured& captured);
    // Ends the transmission and forgets what was under way.
    void input_closed();

private:
    using Frame = std::array<float, dsp::frame_size>;

    struct DestroyEncoder {
        void operator()(OpusEncoder* encoder) const;
    };

    // What is known of the signal since the input was opened.
    struct Signal {
        unsigned rate = dsp::sample_rate;
        dsp::Resampler resampler{rate, dsp::sample_rate};
        dsp::Samples resampled;
        std::optional<EchoCanceller> echo_canceller;
        std::optional<Denoiser> denoiser;
        Frame frame;
        bool is_half_filled = false;
        float energy = 0;
        float speech_probability = 0;
    };

    void process_block(const TransmitControls& now, dsp::Block& block, const Captured& source);
    void clean(const TransmitControls& now, dsp::Block& block, unsigned ms_since_microphone);
    void process_frame(const TransmitControls& now, Frame& frame, bool is_overtaken);
    void drop_onset(const TransmitControls& now, std::size_t kept = 0);
    void send_frame(const TransmitControls& now, const Frame& frame);
    void stop_sending(const TransmitControls& now);

    EchoReference& echo_reference;
    const Listener listener;
    Latest<TransmitControls> controls;
    std::unique_ptr<OpusEncoder, DestroyEncoder> encoder;
    std::optional<Signal> signal;
    AutoGain auto_gain;
    Activation activation;
    std::vector<Frame> onset; // the last frames that weren't sent, as long as they may still be
    std::uint64_t since_position = 0; // that of the last frame's controls
    std::uint64_t frame_count = 0;
    std::optional<Audience> sending_to; // of the last frame, while a transmission runs
};

} // namespace orvane_yorn::voice
