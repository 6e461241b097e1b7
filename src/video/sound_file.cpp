/*
 * Decodes an Ogg or MP3 file into floats with a GStreamer pipeline that lives for one call. The
 * first bytes choose the decoders, then samples are pulled, blocking, until there are enough, the
 * stream ends or the time is up. Only the first two count as success.
 */
#include "video/sound_file.hpp"

#include "video/frame.hpp"
#include "video/pipeline.hpp"

#include <fstream>

namespace orvane_yorn::video {
namespace {

constexpr auto longest_time = 5s; // altogether, on one of the threads that all share

// The decoders by name. GStreamer would find them by itself, and much else: playlists that lead to the net among it.
const char* decoders_for(const std::filesystem::path& path)
{
    // A page header of 27 bytes and a table of one segment, as the first page holds just one short
    // packet.
    constexpr std::size_t first_page_head = 28;
    // Zeros stay where the file is shorter or can't be read, so nothing matches.
    std::string begin(64, '\0');
    std::ifstream(path, std::ios::binary).read(begin.data(), std::streamsize(begin.size()));
    const std::string_view stream = std::string_view(begin).substr(first_page_head);
    if (begin.starts_with("OggS"))
        return stream.starts_with("\x01vorbis") ? "oggdemux ! vorbisdec"
            : stream.starts_with("OpusHead")    ? "oggdemux ! opusdec"
                                                : nullptr;
    // A frame begins with eleven set bits: 0xFF, then for example 0xFB, where 0xFB & 0xE0 = 0xE0.
    const bool is_mpeg_frame = begin[0] == '\xff' && (begin[1] & '\xe0') == '\xe0';
    return begin.starts_with("ID3") || is_mpeg_frame ? "id3demux ! mpegaudioparse ! mpg123audiodec" : nullptr;
}

} // namespace

std::optional<std::vector<float>> read_compressed_sound(const std::filesystem::path& path, std::size_t most_samples)
{
    const char* decoders = decoders_for(path);
    if (!decoders)
        return {};
    gst_init(nullptr, nullptr);
    const Result<GstElement*> parsed =
        parse_pipeline(fmt::format("filesrc name=file ! {} ! audioconvert ! audioresample"
                                   " ! audio/x-raw,format=F32LE,layout=interleaved,rate=48000,channels=1"
                                   " ! appsink name=samples sync=false max-buffers=16",
                                   decoders));
    if (!parsed)
        return {};
    GstElement* pipeline = *parsed;
    // Set as a property, so no character of the path is read as pipeline syntax.
    g_object_set(part_of(pipeline, "file"), "location", path.c_str(), nullptr);
    auto* sink = GST_APP_SINK(part_of(pipeline, "samples"));
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    std::vector<float> sound;
    const auto latest = std::chrono::steady_clock::now() + longest_time;
    while (sound.size() < most_samples) {
        const std::chrono::nanoseconds left = latest - std::chrono::steady_clock::now();
        // The time left is cut at 0, since a negative number would become an enormous unsigned
        // wait.
        g_autoptr(GstSample) piece =
            gst_app_sink_try_pull_sample(sink, GstClockTime(std::max<std::int64_t>(left.count(), 0)));
        if (!piece)
            break;
        with_bytes(gst_sample_get_buffer(piece), [&](std::string_view bytes) {
            const auto* samples = reinterpret_cast<const float*>(bytes.data());
            sound.insert(sound.end(), samples, samples + bytes.size() / sizeof(float));
        });
    }
    // Asked before the pipeline stops, as a stopped sink says it is at its end too.
    const bool is_read = sound.size() >= most_samples || gst_app_sink_is_eos(sink);
    // The last piece may overshoot: 47,500 + 1152 is cut back to 48,000.
    sound.resize(std::min(sound.size(), most_samples));
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(pipeline);
    return is_read && !sound.empty() ? std::optional(std::move(sound)) : std::nullopt;
}

} // namespace orvane_yorn::video
