#include "voice/stream.hpp"

#include <opus.h>

namespace orvane_yorn::voice {
namespace {

constexpr std::uint8_t opus_voice = 4, opus_music = 5; // mono and stereo
constexpr std::size_t longest_packet = 120 * dsp::samples_per_ms;
constexpr int most_repaired = 4, most_concealed = 5;
constexpr unsigned least_prebuffer_ms = 100;

} // namespace

void Stream::DestroyDecoder::operator()(OpusDecoder* decoder) const
{
    opus_decoder_destroy(decoder);
}

bool Stream::push(const protocol::VoiceFrame& frame)
{
    const std::lock_guard held(decoding);
    if (frame.payload.empty()) {
        ended = true;
        last_sequence = frame.voice_id;
        return false;
    }
    // The first packets of a burst all carry the hint; only the first of them may start afresh.
    const bool in_burst = talking && !ended;
    if (frame.reset_hint && !in_burst) {
        decoder = nullptr;
        last_sequence = {};
    }
    const int lost = last_sequence ? std::int16_t(frame.voice_id - *last_sequence) - 1 : 0;
    if ((frame.codec != opus_voice && frame.codec != opus_music) || lost < 0)
        return false;

    last_sequence = frame.voice_id;
    ++packets;
    ended = false;
    if (!make_decoder(frame.codec == opus_music ? 2 : 1))
        return false;
    if (in_burst && lost <= most_repaired)
        repair(lost - concealed, frame.payload);
    concealed = 0;
    decode(frame.payload, longest_packet, false);

    const bool changed = whispering.exchange(frame.whisper) != frame.whisper;
    return !talking.exchange(true) || changed;
}

bool Stream::make_decoder(int wanted_channels)
{
    if (!decoder || channels != wanted_channels)
        decoder.reset(opus_decoder_create(dsp::sample_rate, channels = wanted_channels, nullptr));
    return decoder != nullptr;
}

// Without a packet the decoder makes something up; `recover` takes the packet's rough copy of the one before it.
void Stream::decode(std::span<const std::uint8_t> packet, std::size_t most_samples, bool recover)
{
    std::array<std::int16_t, 2 * longest_packet> pcm;
    const int count =
        opus_decode(decoder.get(), packet.data(), int(packet.size()), pcm.data(), int(most_samples), recover);
    if (count <= 0)
        return;
    if (channels == 2)
        for (int at = 0; at < count; ++at)
            pcm[at] = std::int16_t((pcm[2 * at] + pcm[2 * at + 1]) / 2);
    queue.write(std::span(pcm).first(count));
}

void Stream::repair(int lost, std::span<const std::uint8_t> next_packet)
{
    for (; lost > 1; --lost)
        decode({}, dsp::frame_size, false);
    if (lost == 1)
        decode(next_packet, dsp::frame_size, true);
}

std::span<const std::int16_t> Stream::pull(Pcm& room, unsigned latency_ms, int& concealments)
{
    const std::size_t prebuffer = std::max(latency_ms, least_prebuffer_ms) * dsp::samples_per_ms;
    queue.keep_newest(prebuffer + most_backlog_ms * dsp::samples_per_ms);
    // In this order: samples of the next burst must not pass for the rest of the last one.
    const std::size_t queued = queue.size();
    const bool is_rest = ended;
    if (buffering && queued < (is_rest ? 1 : prebuffer))
        return {};
    buffering = is_rest && queued <= dsp::block_size;
    if (queued < dsp::block_size && !is_rest && !bridge_underrun(concealments))
        return {};
    return squeeze(queue.read(std::span(room).first(catch_up.frames_for_block(queued, prebuffer))), 1);
}

bool Stream::bridge_underrun(int& concealments)
{
    const std::unique_lock held(decoding, std::try_to_lock);
    if (queue.size() >= dsp::block_size)
        return true;
    if (!held) // the packet is being decoded this very moment
        return false;
    if (talking && decoder && concealed < most_concealed && concealments > 0) {
        decode({}, dsp::frame_size, false);
        ++concealed;
        --concealments;
    }
    buffering = queue.size() < dsp::block_size;
    return !buffering;
}

bool Stream::watch(Loop::Time now)
{
    const std::lock_guard held(decoding);
    if (packets_seen != packets || !last_packet)
        last_packet = now;
    packets_seen = packets;
    if (!talking || (now - *last_packet < 400ms && !(ended && queue.size() == 0)))
        return false;
    talking = false;
    ended = true; // else a rest below the prebuffer would come out in front of the next sentence
    return true;
}

bool Stream::is_forgotten(Loop::Time now) const
{
    return !talking && last_packet && now - *last_packet >= 60s;
}

} // namespace orvane_yorn::voice
