/*
 * Turns a spoken sentence or a sine tone into Opus frames and plays such recordings into a World
 * at 20 ms a frame. Both sources yield 16 kHz mono samples, which one encoder cuts into frames. A
 * single timer serves everyone who is talking: it starts with the first talker, is set again after
 * each tick, and lapses when nobody is left. An empty frame closes a burst.
 */
#include "standin/speech.hpp"

#include "base/glib.hpp"

#include <cmath>
#include <cstring>
#include <numbers>
#include <opus.h>

namespace orvane_yorn::standin {
namespace {

constexpr int sample_rate = 16000; // that of flite's voices
constexpr std::size_t frame_samples = sample_rate / 50;
constexpr Loop::Time frame_time = 20ms;

// Samples after the last whole frame are dropped: 1000 samples give three frames of 320 and lose
// 40.
Recording encode(std::span<const std::int16_t> samples)
{
    const std::unique_ptr<OpusEncoder, decltype(&opus_encoder_destroy)> encoder(
        opus_encoder_create(sample_rate, 1, OPUS_APPLICATION_VOIP, nullptr), opus_encoder_destroy);
    opus_encoder_ctl(encoder.get(), OPUS_SET_BITRATE(32000));
    Recording frames;
    for (; samples.size() >= frame_samples; samples = samples.subspan(frame_samples)) {
        // At 32000 bits a second a frame averages 80 bytes, so 400 leaves room for larger ones.
        // The resize then keeps what was written.
        auto& frame = frames.emplace_back(400);
        frame.resize(opus_encode(encoder.get(), samples.data(), frame_samples, frame.data(), frame.size()));
    }
    return frames;
}

} // namespace

Recording speak(const std::string& voice, const std::string& sentence)
{
    constexpr std::size_t wave_header = 44;
    Failure failure;
    const Ref<GSubprocess> flite(g_subprocess_new(G_SUBPROCESS_FLAGS_STDOUT_PIPE, failure.slot(), "flite", "-voice",
                                                  voice.c_str(), "-t", sentence.c_str(), "-o", "/dev/stdout", nullptr));
    GBytes* output = nullptr;
    if (!flite || !g_subprocess_communicate(flite, nullptr, nullptr, &output, nullptr, failure.slot()))
        throw std::runtime_error(failure.text());
    const std::unique_ptr<GBytes, decltype(&g_bytes_unref)> wave(output, g_bytes_unref);
    std::size_t size = 0;
    const auto* bytes = static_cast<const char*>(g_bytes_get_data(output, &size));
    // Asks for one whole frame after the header, so the result has at least one.
    if (size < wave_header + 2 * frame_samples)
        throw std::runtime_error("flite said nothing");
    std::vector<std::int16_t> samples((size - wave_header) / 2);
    std::memcpy(samples.data(), bytes + wave_header, samples.size() * 2);
    return encode(samples);
}

// A whole number of hertz fits whole periods into a second, so the wave ends where it began. Of
// the 100 frames encoded, the last 50 are returned.
Recording tone(int hertz)
{
    // The first second lets the encoder settle.
    std::vector<std::int16_t> samples(2 * sample_rate);
    for (std::size_t at = 0; at < samples.size(); ++at)
        samples[at] = std::int16_t(8000 * std::sin(2 * std::numbers::pi * hertz * double(at) / sample_rate));
    const Recording both = encode(samples);
    return Recording(both.begin() + std::ssize(both) / 2, both.end());
}

Mouths::Mouths(World& world)
    : world(world)
{
    // Both maps are keyed by client number and must follow it together. The handler holds this
    // object, so it has to outlive the world's renumberings.
    world.on_renumbered.push_back([this](const Renumbering& changes) {
        renumber(talking, changes);
        renumber(voice_ids, changes);
    });
}

void Mouths::begin(int client_id, Speech speech)
{
    // Later talkers join the timer that already runs, so all share one rhythm.
    if (talking.empty()) {
        due = Loop::here().now();
        timer = Loop::here().after(0ms, [this] { tick(); });
    }
    talking[client_id] = {speech, speech.begins_at};
}

void Mouths::end(int client_id)
{
    if (auto talk = talking.extract(client_id))
        send(client_id, talk.mapped().speech, talk.mapped().sent, {});
}

void Mouths::tick()
{
    std::vector<int> finished;
    for (auto& [id, talk] : talking) {
        const Recording& frames = talk.speech.recording;
        // With 50 frames and a pause of 10, an endless speech sends frames at 0 to 49, the empty
        // one at 50, nothing until 59, and starts over at 60. Without a pause it has no empty
        // frame between rounds.
        const std::size_t at = talk.sent++ % (frames.size() + talk.speech.pause);
        if (talk.sent > frames.size() && !talk.speech.endless)
            finished.push_back(id);
        else if (at < frames.size())
            send(id, talk.speech, at, frames[at]);
        else if (at == frames.size())
            send(id, talk.speech, at, {});
    }
    // Ending erases from the map, so it waits until the loop over it is done.
    for (int id : finished)
        end(id);
    // Counts from the planned time, not from now, so delays don't add up: after a tick 5 ms late,
    // the next wait is 15 ms.
    due += frame_time;
    if (!talking.empty())
        timer = Loop::here().after(std::max(0ms, due - Loop::here().now()), [this] { tick(); });
}

void Mouths::send(int client_id, const Speech& speech, std::size_t at, std::span<const std::uint8_t> opus)
{
    // The voice id goes on across bursts of the same client and wraps from 65535 to 0.
    const protocol::VoiceFrame frame{.voice_id = voice_ids[client_id]++,
                                     .codec = 4,
                                     .whisper = speech.whisper.has_value(),
                                     .reset_hint = at < 5,
                                     .payload = opus};
    world.take_voice(client_id, frame, speech.whisper.value_or(protocol::WhisperTargets()));
}

} // namespace orvane_yorn::standin
