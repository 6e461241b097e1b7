/*
 * Captured samples are resampled, cut into blocks and cleaned, and two blocks at a time make a
 * frame. Each frame then goes out as an Opus packet, waits as a possible beginning of speech, or
 * is dropped. The controls are read anew for each block, so a change from the core can take hold
 * in the middle of a capture. `sending_to` says whether a transmission runs: its first packet sets
 * it and tells the listener, and stop_sending clears it.
 */
#include "voice/transmitter.hpp"

#include "base/log.hpp"

#include <opus.h>

namespace orvane_yorn::voice {
namespace {

constexpr int longest_packet = 1275;
// As much as listeners buffer anyway.
constexpr std::size_t longest_onset = 5;

// Keeps a stage for as long as it is wanted; one that comes back starts without history.
template <typename Stage, typename... Arguments>
Stage* stage_if(bool wanted, std::optional<Stage>& stage, Arguments&... arguments)
{
    if (!wanted)
        stage.reset();
    else if (!stage)
        stage.emplace(arguments...);
    return wanted ? &*stage : nullptr;
}

// A whisper whose targets change is still the same transmission; another connection, or a change
// between speech and whisper, ends one and begins the next.
bool continues(const Audience& last, const Audience& next)
{
    return last.connection_id == next.connection_id && last.whisper.has_value() == next.whisper.has_value();
}

} // namespace

void Transmitter::DestroyEncoder::operator()(OpusEncoder* encoder) const
{
    opus_encoder_destroy(encoder);
}

Transmitter::Transmitter(EchoReference& echo_reference, Listener listener)
    : echo_reference(echo_reference)
    , listener(std::move(listener))
    , encoder(opus_encoder_create(dsp::sample_rate, 1, OPUS_APPLICATION_VOIP, nullptr))
{
    // Without an encoder the rest still runs: send_frame then gets a size of 0 and returns before
    // anything is sent or told.
    if (!encoder) {
        log::error("[audio] opus encoder unavailable");
        return;
    }
    opus_encoder_ctl(encoder.get(), OPUS_SET_INBAND_FEC(1));
    // Opus adds its redundant copy only when it also expects some loss, so both settings are
    // needed.
    opus_encoder_ctl(encoder.get(), OPUS_SET_PACKET_LOSS_PERC(10));
}

void Transmitter::process(const Captured& captured)
{
    if (!signal || signal->rate != captured.rate)
        signal.emplace(captured.rate);
    dsp::Samples& resampled = signal->resampled;
    signal->resampler.process(captured.samples, resampled);

    std::span<const float> rest = resampled;
    for (dsp::Block block; rest.size() >= block.size(); rest = rest.subspan(block.size())) {
        std::ranges::copy(rest.first(block.size()), block.begin());
        process_block(controls.get(), block, captured);
    }
    resampled.erase(resampled.begin(), resampled.end() - std::ssize(rest));
}

void Transmitter::input_closed()
{
    stop_sending(controls.get());
    drop_onset(controls.get());
    signal.reset();
}

void Transmitter::process_block(const TransmitControls& now, dsp::Block& block, const Captured& source)
{
    const float gain = float(now.prefs.microphone_volume) / 100;
    for (float& sample : block)
        sample = dsp::harmless(sample * gain);
    // Measured after the volume but before the cleaning; it sums over both blocks until
    // process_frame takes it.
    signal->energy += dsp::sum_of_squares(block);
    if (now.monitor)
        for (float sample : block)
            now.monitor->write(std::array{sample, sample});
    clean(now, block, source.ms_since_microphone);

    // The first block finds false and goes to the front; the second finds true, goes behind it and
    // completes the frame.
    const bool completes_frame = std::exchange(signal->is_half_filled, !signal->is_half_filled);
    std::ranges::copy(block, signal->frame.begin() + (completes_frame ? block.size() : 0));
    if (completes_frame)
        process_frame(now, signal->frame, source.position <= now.since_position);
}

void Transmitter::clean(const TransmitControls& now, dsp::Block& block, unsigned ms_since_microphone)
{
    const AudioPrefs& prefs = now.prefs;
    if (auto* canceller = stage_if(prefs.echo_cancellation, signal->echo_canceller, echo_reference))
        canceller->process(block, ms_since_microphone);
    const unsigned strength = prefs.noise_suppression_strength;
    // At strength 0 the denoiser may still run, because the activation needs its speech
    // probability. The higher one of the two blocks counts.
    if (auto* denoiser = stage_if(strength > 0 || Activation::listens_for_speech(prefs), signal->denoiser))
        signal->speech_probability = std::max(signal->speech_probability, denoiser->process(block, strength));
    if (prefs.auto_gain)
        auto_gain.process(block);
    else
        auto_gain = {};
}

void Transmitter::process_frame(const TransmitControls& now, Frame& frame, bool is_overtaken)
{
    const float level = dsp::level_of(std::sqrt(std::exchange(signal->energy, 0) / dsp::frame_size));
    if (++frame_count % 2 == 0 && now.level_test)
        listener.on_level(level);
    const float speech = std::exchange(signal->speech_probability, 0);
    // is_open stands first so that the activation sees each frame, even while a whisper is held.
    const bool speaks = activation.is_open(now.prefs, now.ptt_held, level, speech) || now.whisper_held;
    const bool has_new_terms = std::exchange(since_position, now.since_position) != now.since_position;

    const bool has_sound = now.sound && !now.sound->is_over();
    if (has_sound) {
        // A sound is sent whatever the keys say, but it doesn't take the room along.
        if (now.sound_replaces_voice || !speaks)
            frame.fill(0);
        now.sound->add_to(frame);
    }
    const bool sends = now.audience && (speaks || has_sound);
    if (!sends)
        stop_sending(now);

    // Speech begins before it is loud enough to tell: "Fire" would be "ire".
    const bool is_awaited = now.audience && now.prefs.voice_activation && !now.prefs.push_to_talk && !has_sound;
    // Frames kept under the earlier terms must not go out under the new ones.
    if (has_new_terms || !is_awaited)
        drop_onset(now);
    onset.push_back(frame);
    // While speech is awaited, a sixth frame pushes out the oldest and five stay. When it opens,
    // those five and this one are sent at once. A frame captured before the last change is dropped
    // even if it would be sent.
    if (!sends || is_overtaken)
        return drop_onset(now, is_awaited && !is_overtaken ? longest_onset : 0);
    for (const Frame& next : onset) {
        if (now.recording)
            now.recording->microphone.feed(next);
        send_frame(now, next);
    }
    onset.clear();
}

void Transmitter::drop_onset(const TransmitControls& now, std::size_t kept)
{
    // Frame() is all zeros: silence takes the place of each dropped frame, so that the recorded
    // microphone keeps time.
    for (; onset.size() > kept; onset.erase(onset.begin()))
        if (now.recording)
            now.recording->microphone.feed(Frame());
}

void Transmitter::send_frame(const TransmitControls& now, const Frame& frame)
{
    const Audience& audience = *now.audience;
    // The old transmission must end first: that empties `sending_to`, so the reset below then
    // happens too.
    if (sending_to && !continues(*sending_to, audience))
        stop_sending(now);
    // Each packet carries a rough copy of the one before, which this audience may not have been meant to hear.
    if (encoder && sending_to != audience)
        opus_encoder_ctl(encoder.get(), OPUS_RESET_STATE);

    std::array<std::int16_t, dsp::frame_size> pcm;
    std::ranges::transform(frame, pcm.begin(), dsp::to_pcm);
    std::array<std::uint8_t, longest_packet> packet;
    const int size = encoder ? opus_encode(encoder.get(), pcm.data(), pcm.size(), packet.data(), packet.size()) : 0;
    if (size <= 0)
        return;
    if (now.send)
        now.send(audience.connection_id, {{packet.begin(), packet.begin() + size}, audience.whisper});
    if (!sending_to)
        listener.on_talk({.own = true,
                          .connection_id = audience.connection_id,
                          .talking = true,
                          .whispering = audience.whisper.has_value()});
    sending_to = audience;
}

void Transmitter::stop_sending(const TransmitControls& now)
{
    if (!sending_to)
        return;
    const Audience last = *std::exchange(sending_to, {});
    // An empty packet marks the end, addressed as the last one was.
    if (now.send)
        now.send(last.connection_id, {{}, last.whisper});
    activation = {};
    listener.on_talk({.own = true, .connection_id = last.connection_id});
}

} // namespace orvane_yorn::voice
