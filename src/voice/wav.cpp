/*
 * Decodes WAV bytes into mono samples at `sample_rate`, and builds the header of a 16-bit mono
 * file. decode_wav walks the chunks and remembers format and data, whichever comes first;
 * decode_samples then picks a reader from the table, averages the channels and resamples in
 * pieces. What can't be decoded comes back as an error key.
 */
#include "voice/wav.hpp"

#include "store/files.hpp"

#include <bit>
#include <cstring>

namespace orvane_yorn::voice::dsp {
namespace {

static_assert(std::endian::native == std::endian::little);

// Copied, since a field may lie unaligned. The caller makes sure that the whole field is within
// `bytes`.
template <typename T> T field(std::string_view bytes, std::size_t at = 0)
{
    T value;
    std::memcpy(&value, bytes.data() + at, sizeof value);
    return value;
}

template <typename... Fields> void append(std::string& bytes, Fields... values)
{
    (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
}

constexpr std::uint16_t whole_numbers = 1, floats = 3, extensible = 0xFFFE;

struct Encoding {
    std::uint16_t tag, bits;
    float (*read)(std::string_view);
};

// The whole-number readers bring a sample to the range from -1 to 1. 8 bits are unsigned with 128
// as silence: 192 gives 64 / 128 = 0.5. Of 24 bits the upper two bytes carry the sign: 00 00 40
// gives 256 * 16384 / 8388608 = 0.5.
constexpr Encoding encodings[] = {
    {whole_numbers, 8, [](std::string_view at) { return float(field<std::uint8_t>(at) - 128) * 0x1p-7f; }},
    {whole_numbers, 16, [](std::string_view at) { return float(field<std::int16_t>(at)) * 0x1p-15f; }},
    {whole_numbers, 24,
     [](std::string_view at) { return float(field<std::uint8_t>(at) + 256 * field<std::int16_t>(at, 1)) * 0x1p-23f; }},
    {whole_numbers, 32, [](std::string_view at) { return float(field<std::int32_t>(at)) * 0x1p-31f; }},
    {floats, 32, [](std::string_view at) { return harmless(field<float>(at)); }},
};

struct Format {
    std::uint16_t tag, bits;
    std::size_t channels;
    std::uint32_t rate;
};

// tag:2 channels:2 rate:4 bytes-a-second:4 bytes-a-frame:2 bits:2 [… real tag:2 at 24]
Format read_format(std::string_view body)
{
    const auto tag = field<std::uint16_t>(body);
    // The real tag ends at byte 26, hence the check. Channels and rate are divisors later, and so
    // at least 1.
    return {.tag = tag == extensible && body.size() >= 26 ? field<std::uint16_t>(body, 24) : tag,
            .bits = field<std::uint16_t>(body, 14),
            .channels = std::max<std::size_t>(field<std::uint16_t>(body, 2), 1),
            .rate = std::max(field<std::uint32_t>(body, 4), 1u)};
}

Result<Samples> decode_samples(const Format& format, std::string_view data, std::optional<std::size_t> most)
{
    const auto unsupported = fail("error.wavFormat");
    // 12 bits take two bytes, though the table decides whether they can be read. 0 bits would mean
    // a division by zero below.
    const std::size_t width = (format.bits + 7) / 8;
    if (width == 0)
        return unsupported;
    std::size_t frames = data.size() / (width * format.channels);
    // `most` counts samples after resampling: 48000 of them need 44100 frames of a file at 44.1
    // kHz.
    if (most)
        frames = std::min(frames, *most * format.rate / sample_rate);
    if (frames == 0)
        return Samples();
    const auto encoding = std::ranges::find_if(
        encodings, [&](const Encoding& known) { return known.tag == format.tag && known.bits == format.bits; });
    // A small file that claims a tiny rate would fill the memory.
    constexpr std::uint32_t lowest_rate = 1000;
    const std::size_t length = frames * sample_rate / format.rate;
    // `length` already respects `most`, so a longer file passes when only its start is wanted.
    if (encoding == std::end(encodings) || format.rate < lowest_rate || length > half_an_hour)
        return unsupported;

    Samples resampled;
    resampled.reserve(length + 2);
    Resampler resampler(format.rate, sample_rate);
    // In pieces, since a high rate makes a short sound of very many samples.
    for (std::size_t rest = frames; rest > 0;) {
        Samples mono(std::min<std::size_t>(rest, sample_rate));
        for (float& sample : mono) {
            for (std::size_t channel = 0; channel < format.channels; ++channel, data.remove_prefix(width))
                sample += encoding->read(data);
            sample /= float(format.channels);
        }
        resampler.process(mono, resampled);
        rest -= mono.size();
    }
    return resampled;
}

} // namespace

// "RIFF" size:4 "WAVE", then chunks: id:4 size:4 body, padded to an even length
Result<Samples> decode_wav(std::string_view bytes, std::optional<std::size_t> most)
{
    if (bytes.size() < 12 || !bytes.starts_with("RIFF") || bytes.substr(8, 4) != "WAVE")
        return fail("error.wavNot");
    std::optional<Format> format;
    std::optional<std::string_view> data;
    // `at` and `size` have 64 bits, so a large claimed size can't make the sum wrap. A body that
    // claims more than the file holds is cut at the file's end. A chunk of 5 bytes moves on by 8 +
    // 5 + 1 = 14.
    for (std::uint64_t at = 12; at + 8 <= bytes.size();) {
        const std::uint64_t size = field<std::uint32_t>(bytes, at + 4);
        const std::string_view id = bytes.substr(at, 4), body = bytes.substr(at + 8, size);
        if (id == "fmt " && body.size() >= 16)
            format = read_format(body);
        if (id == "data")
            data = body;
        at += 8 + size + size % 2;
    }
    if (!format)
        return fail("error.wavNoFormat");
    if (!data)
        return fail("error.wavNoData");
    return decode_samples(*format, *data, most);
}

Result<Samples> load_wav(const std::filesystem::path& path, std::optional<std::size_t> most)
{
    const auto bytes = store::read_file(path, 256 << 20);
    if (!bytes || !*bytes)
        return fail(
            "error.soundUnreadable",
            {{"error",
              bytes ? verbatim(std::make_error_code(std::errc::no_such_file_or_directory).message()) : bytes.error()}});
    return decode_wav(**bytes, most);
}

std::string wav_header(std::size_t samples)
{
    using std::uint16_t, std::uint32_t;
    // One second is 48000 samples or 96000 bytes. The size after "RIFF" leaves out the first 8 of
    // the 44 header bytes, which makes 96036.
    const auto size = uint32_t(samples * sizeof(std::int16_t));
    std::string bytes = "RIFF";
    append(bytes, 36 + size);
    bytes += "WAVEfmt ";
    append(bytes, uint32_t(16), whole_numbers, uint16_t(1), sample_rate, 2 * sample_rate, uint16_t(2), uint16_t(16));
    bytes += "data";
    append(bytes, size);
    return bytes;
}

std::size_t samples_in_wav(std::size_t file_size)
{
    constexpr std::size_t header = 44;
    // `file_size` must be at least 44, as the subtraction is unsigned. 96044 bytes give 48000
    // samples.
    return (file_size - header) / sizeof(std::int16_t);
}

} // namespace orvane_yorn::voice::dsp
