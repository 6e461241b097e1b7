/*
 * Mixes two tracks into one WAV file in memory. feed() leaves samples in a track's ring, collect()
 * moves them to `kept` and mixes as far as both tracks reach, and finish() mixes the rest and then
 * writes the true length into the header.
 */
#include "voice/recording.hpp"

#include "base/log.hpp"
#include "voice/wav.hpp"

namespace orvane_yorn::voice {

void Track::feed(std::span<const float> samples)
{
    std::array<std::int16_t, dsp::frame_size> pcm;
    std::ranges::transform(samples, pcm.begin(), dsp::to_pcm);
    fresh.write(std::span(pcm).first(samples.size()));
}

void Track::collect()
{
    for (std::array<std::int16_t, dsp::frame_size> room; fresh.size() > 0;) {
        const std::span samples = fresh.read(room);
        kept.insert(kept.end(), samples.begin(), samples.end());
    }
}

Recording::Recording()
    : wav(dsp::wav_header(0))
{
    // Costs nothing until it is used, and moving all that was recorded would hold up the core.
    wav.reserve(wav.size() + dsp::half_an_hour * sizeof(std::int16_t));
}

void Recording::collect()
{
    microphone.collect();
    playback.collect();
    // A device that is away feeds nothing. What it gives afterwards must not come too early.
    constexpr std::size_t usual_lag = dsp::sample_rate / 4;
    const std::size_t length = std::max(microphone.kept.size(), playback.kept.size());
    // A track up to a quarter of a second behind is waited for, as mix() takes only the shorter
    // length. One further behind is filled with silence up to the longer.
    for (Track* track : {&microphone, &playback})
        if (track->kept.size() + usual_lag < length)
            track->kept.resize(length);
    mix(std::min(microphone.kept.size(), playback.kept.size()));
}

void Recording::finish()
{
    collect();
    const std::size_t length = std::max(microphone.kept.size(), playback.kept.size());
    for (Track* track : {&microphone, &playback})
        track->kept.resize(length);
    mix(length);
    const std::string header = dsp::wav_header(dsp::samples_in_wav(wav.size()));
    wav.replace(0, header.size(), header);
}

void Recording::mix(std::size_t count)
{
    // Once the file is full this is 0: nothing more is appended, but the samples are still erased
    // below, so `kept` doesn't grow on.
    const std::size_t room = dsp::half_an_hour - dsp::samples_in_wav(wav.size());
    for (std::size_t at = 0; at < std::min(count, room); ++at) {
        const int one = microphone.kept[at], other = playback.kept[at];
        // Added as int, so 30000 and 10000 give 32767 and don't wrap around.
        const auto sum = std::int16_t(std::clamp(one + other, -32768, 32767));
        // Judged by each track and not by the sum, since 100 and -100 cancel out and are still
        // sound.
        is_silent = is_silent && one == 0 && other == 0;
        wav.append(reinterpret_cast<const char*>(&sum), sizeof sum);
    }
    if (room > 0 && count >= room)
        log::warn("[audio] the recording is full after 30 minutes");
    for (Track* track : {&microphone, &playback})
        track->kept.erase(track->kept.begin(), track->kept.begin() + std::ptrdiff_t(count));
}

} // namespace orvane_yorn::voice
