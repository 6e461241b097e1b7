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

bool Track::collect()
{
    const bool had_room = kept.size() < dsp::half_an_hour;
    for (std::array<std::int16_t, dsp::frame_size> room; fresh.size() > 0;)
        if (std::span samples = fresh.read(room); kept.size() < dsp::half_an_hour)
            kept.insert(kept.end(), samples.begin(), samples.end());
    return had_room && kept.size() >= dsp::half_an_hour;
}

void Recording::collect()
{
    for (auto [track, name] : {std::pair(&microphone, "microphone"), std::pair(&playback, "playback")})
        if (track->collect())
            log::warn("[audio] recording: the {} track is full after 30 minutes", name);
    // A device that is away feeds nothing. What it gives afterwards must not come too early.
    constexpr std::size_t usual_lag = dsp::sample_rate / 4;
    const std::size_t length = std::max(microphone.kept.size(), playback.kept.size());
    for (Track* track : {&microphone, &playback})
        if (track->kept.size() + usual_lag < length)
            track->kept.resize(length);
}

std::string Recording::take_wav()
{
    std::vector<std::int16_t> mixed(std::max(microphone.kept.size(), playback.kept.size()));
    bool silent = true;
    for (Track* track : {&microphone, &playback}) {
        auto sum = mixed.begin();
        for (std::int16_t sample : std::exchange(track->kept, {})) {
            silent = silent && sample == 0;
            *sum = std::int16_t(std::clamp(*sum + sample, -32768, 32767));
            ++sum;
        }
    }
    return silent ? "" : dsp::encode_wav(mixed);
}

} // namespace orvane_yorn::voice
