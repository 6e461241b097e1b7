#pragma once
#include "voice/wav.hpp"

#include <complex>
#include <numbers>
#include <opus.h>
#include <random>

// Sound to put in, and ways to look at what comes out.
namespace orvane_yorn::tests {

using voice::dsp::block_size, voice::dsp::frame_size, voice::dsp::Samples;
using Packet = std::vector<std::uint8_t>;

// The suppressor takes a steady tone for speech.
inline Samples tone(std::size_t length, float amplitude = 0.4f, double hertz = 500, unsigned rate = 48000)
{
    Samples samples(length);
    for (std::size_t at = 0; at < length; ++at)
        samples[at] = amplitude * float(std::sin(2 * std::numbers::pi * hertz * double(at) / rate));
    return samples;
}

// White without `dullness`. With 0.98 it is a rumble that the suppressor never takes for speech.
inline Samples noise(std::size_t length, float amplitude, float dullness)
{
    std::minstd_rand random(7);
    Samples samples(length);
    float last = 0;
    for (float& sample : samples)
        sample = last = dullness * last + amplitude * (float(random() % 2001) / 1000 - 1);
    return samples;
}

inline float peak(std::span<const float> samples)
{
    float most = 0;
    for (float sample : samples)
        most = std::max(most, std::abs(sample));
    return most;
}

// The highest amplitude of that tone in any 20 ms.
inline float loudness(std::span<const float> samples, double hertz = 500, unsigned rate = 48000)
{
    double most = 0;
    for (const std::size_t length = rate / 50; samples.size() >= length; samples = samples.subspan(length)) {
        std::complex<double> sum;
        for (std::size_t at = 0; at < length; ++at)
            sum += double(samples[at]) * std::polar(1., 2 * std::numbers::pi * hertz * double(at) / rate);
        most = std::max(most, 2 * std::abs(sum) / double(length));
    }
    return float(most);
}

inline std::vector<std::int16_t> pcm_of(std::span<const float> samples)
{
    std::vector<std::int16_t> pcm(samples.size());
    std::ranges::transform(samples, pcm.begin(), voice::dsp::to_pcm);
    return pcm;
}

inline std::string wav_file(std::span<const std::int16_t> pcm)
{
    return voice::dsp::wav_header(pcm.size()).append(reinterpret_cast<const char*>(pcm.data()), pcm.size_bytes());
}

// As another client sends it. Two channels are interleaved.
inline std::vector<Packet> encoded(std::span<const float> samples, int channels = 1)
{
    OpusEncoder* encoder = opus_encoder_create(48000, channels, OPUS_APPLICATION_VOIP, nullptr);
    opus_encoder_ctl(encoder, OPUS_SET_INBAND_FEC(1));
    opus_encoder_ctl(encoder, OPUS_SET_PACKET_LOSS_PERC(10));
    std::vector<Packet> packets;
    for (; samples.size() >= frame_size * channels; samples = samples.subspan(frame_size * channels)) {
        Packet& packet = packets.emplace_back(1275);
        packet.resize(opus_encode_float(encoder, samples.data(), frame_size, packet.data(), int(packet.size())));
    }
    opus_encoder_destroy(encoder);
    return packets;
}

// As another client hears these `Uplink`s.
inline Samples decoded(auto&& frames)
{
    OpusDecoder* decoder = opus_decoder_create(48000, 1, nullptr);
    Samples samples;
    for (const auto& frame : frames) {
        std::array<float, frame_size> room;
        const int size = int(frame.opus.size());
        if (size > 0 && opus_decode_float(decoder, frame.opus.data(), size, room.data(), frame_size, 0) == frame_size)
            samples.insert(samples.end(), room.begin(), room.end());
    }
    opus_decoder_destroy(decoder);
    return samples;
}

} // namespace orvane_yorn::tests
