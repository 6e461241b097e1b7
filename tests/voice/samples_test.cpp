#include "voice/device_samples.hpp"
#include "voice/signals.hpp"
#include "voice/wav.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace voice;
using namespace std::string_literals;
using testing::ElementsAre, testing::FloatNear;

template <typename... Values> std::string bytes(Values... values)
{
    return (std::string(reinterpret_cast<const char*>(&values), sizeof values) + ...);
}

std::string chunk(const std::string& id, const std::string& body)
{
    return id + bytes(std::uint32_t(body.size())) + body + std::string(body.size() % 2, '\0');
}

std::string format(std::uint16_t tag, std::uint16_t bits, std::uint16_t channels = 1, std::uint32_t rate = 48000,
                   const std::string& more = "")
{
    return chunk("fmt ", bytes(tag, channels, rate, 0, std::uint16_t(0), bits) + more);
}

const std::string riff = "RIFF\0\0\0\0WAVE"s;
using I16 = std::int16_t;

TEST(Resampler, JoinsChunksWithoutASeam)
{
    const Samples input = tone(44100, 0.4f, 500, 44100);
    Samples output;
    dsp::Resampler resampler(44100, 48000);
    for (std::size_t at = 0; at < input.size(); at += 147)
        resampler.process(std::span(input).subspan(at, 147), output);
    EXPECT_NEAR(output.size(), 48000, 1);
    for (std::size_t at = 2; at < output.size(); ++at)
        ASSERT_NEAR(output[at], 0.4 * std::sin(2 * std::numbers::pi * 500 * (at / 48000. - 1 / 44100.)), 0.001) << at;
}

TEST(Wav, EveryLayoutBecomesMonoAt48kHz)
{
    const std::pair<std::string, Samples> cases[] = {
        {format(1, 8) + chunk("data", "\x00\x80\xff"s), {-1, 0, 0.9921875f}},
        {format(1, 16, 2) + chunk("data", bytes(I16(16384), I16(-8192), I16(7))), {0.125f}},
        {format(1, 24, 0) + chunk("data", "\x00\x00\xc0\x80\x00\x00"s), {-0.5f, 0x1p-16f}},
        {format(1, 32) + chunk("data", bytes(1 << 29)), {0.25f}},
        {format(3, 32) + chunk("data", bytes(0.5f, NAN, INFINITY)), {0.5f, 0, 0}},
        {format(0xFFFE, 32, 1, 48000, bytes(0, 0, I16(3))) + chunk("data", bytes(0.5f)), {0.5f}},
        {format(3, 32, 1, 24000) + chunk("data", bytes(0.5f, 1.f)), {0, 0.25f, 0.5f, 0.75f}},
        {chunk("LIST", "odd") + format(1, 8) + chunk("data", "a") + format(3, 32) + chunk("data", bytes(1.f)), {1}},
        {format(1, 8) + "data" + bytes(0xFFFFFFFF) + "\xc0", {0.5f}},
        {format(2, 16) + chunk("data", "a"), {}},
    };
    for (const auto& [chunks, samples] : cases)
        EXPECT_EQ(dsp::decode_wav(riff + chunks).value_or(Samples{99}), samples) << testing::PrintToString(chunks);
    const std::string endless = riff + format(1, 8, 1, 1000) + chunk("data", std::string(100'000'000, '\x80'));
    EXPECT_EQ(dsp::decode_wav(endless, 48000).value().size(), 48000u);
}

TEST(Wav, WhatCannotBePlayedIsRefused)
{
    const std::string data = chunk("data", std::string(2000, 'a'));
    const std::pair<std::string, std::string> cases[] = {
        {"RIFF", "error.wavNot"},
        {riff, "error.wavNoFormat"},
        {riff + chunk("fmt ", "short") + data, "error.wavNoFormat"},
        {riff + format(1, 16), "error.wavNoData"},
        {riff + format(1, 0) + data, "error.wavFormat"},
        {riff + format(1, 12) + data, "error.wavFormat"},
        {riff + format(3, 64) + data, "error.wavFormat"},
        {riff + format(1, 8, 1, 0) + data, "error.wavFormat"}, // 33 minutes
    };
    for (const auto& [file, error] : cases) {
        const Result<Samples> samples = dsp::decode_wav(file);
        EXPECT_EQ(samples ? TextKey() : samples.error().key, error);
    }
}

TEST(Wav, ARecordingGetsThePlainHeader)
{
    EXPECT_EQ(dsp::wav_header(2),
              "RIFF" + bytes(40) + "WAVEfmt " + bytes(16, I16(1), I16(1), 48000, 96000, I16(2), I16(16)) + "data"
                  + bytes(4));
}

TEST(DeviceSamples, AreReadAsTheMeanOfTheirChannels)
{
    const std::tuple<StreamFormat, std::string, Samples> cases[] = {
        {{SampleFormat::I16, 2}, bytes(I16(16384), I16(-16384), I16(8192)), {0, 0.25f}},
        {{SampleFormat::U16, 1}, bytes(std::uint16_t(32768), std::uint16_t(65535)), {0, 32767 / 32768.f}},
        {{SampleFormat::I32, 1}, bytes(INT32_MIN), {-1}},
        {{SampleFormat::F32, 2}, bytes(0.5f, NAN, -INFINITY, 1.f), {0.25f, 0.5f}},
    };
    for (const auto& [layout, frames, samples] : cases) {
        Samples mono;
        read_frames(layout, std::as_bytes(std::span(frames)), mono);
        EXPECT_EQ(mono, samples);
    }
}

TEST(DeviceSamples, AreWrittenInTheDevicesLayout)
{
    const std::pair<StreamFormat, std::string> cases[] = {
        {{SampleFormat::F32, 1}, bytes(0.25f)},
        {{SampleFormat::F32, 4}, bytes(1.f, -0.5f, 0.25f, 0.25f)},
        {{SampleFormat::I32, 2}, bytes(INT32_MAX, -(1 << 30))},
        {{SampleFormat::I16, 2}, bytes(I16(32767), I16(-16384))},
        {{SampleFormat::U16, 2}, bytes(std::uint16_t(65535), std::uint16_t(16384))},
    };
    for (const auto& [layout, expected] : cases) {
        std::string frame(bytes_per_frame(layout), '?');
        write_frames(layout, Samples{1}, Samples{-0.5f}, reinterpret_cast<std::byte*>(frame.data()));
        EXPECT_EQ(frame, expected);
    }
}

TEST(SoftClip, BendsOnlyThePeaks)
{
    Samples samples = {0.8f, 1, -2, NAN};
    dsp::soft_clip(samples);
    EXPECT_THAT(samples, ElementsAre(0.8f, FloatNear(0.9523f, 1e-4f), FloatNear(-0.999998f, 1e-6f), 0));
}

} // namespace
} // namespace orvane_yorn::tests
