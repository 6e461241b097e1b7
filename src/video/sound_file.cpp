#include "video/sound_file.hpp"

#include "video/frame.hpp"
#include "video/pipeline.hpp"

#include <fstream>

namespace orvane_yorn::video {
namespace {

constexpr GstClockTime longest_wait = 5 * GST_SECOND;

// GStreamer reads much else, playlists that lead to the net among it.
bool is_known(const std::filesystem::path& path)
{
    std::string begin(4, '\0');
    std::ifstream(path, std::ios::binary).read(begin.data(), std::streamsize(begin.size()));
    const bool is_mpeg_frame = begin[0] == '\xff' && (begin[1] & '\xe0') == '\xe0';
    return begin == "OggS" || begin.starts_with("ID3") || is_mpeg_frame;
}

} // namespace

std::optional<std::vector<float>> read_compressed_sound(const std::filesystem::path& path, std::size_t most_samples)
{
    if (!is_known(path))
        return {};
    gst_init(nullptr, nullptr);
    const Result<GstElement*> parsed =
        parse_pipeline("filesrc name=file ! decodebin ! audioconvert ! audioresample"
                       " ! audio/x-raw,format=F32LE,layout=interleaved,rate=48000,channels=1"
                       " ! appsink name=samples sync=false max-buffers=16");
    if (!parsed)
        return {};
    GstElement* pipeline = *parsed;
    g_object_set(part_of(pipeline, "file"), "location", path.c_str(), nullptr);
    auto* sink = GST_APP_SINK(part_of(pipeline, "samples"));
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    std::vector<float> sound;
    while (sound.size() < most_samples) {
        g_autoptr(GstSample) piece = gst_app_sink_try_pull_sample(sink, longest_wait);
        if (!piece)
            break;
        with_bytes(gst_sample_get_buffer(piece), [&](std::string_view bytes) {
            const auto* samples = reinterpret_cast<const float*>(bytes.data());
            sound.insert(sound.end(), samples, samples + bytes.size() / sizeof(float));
        });
    }
    const bool is_read = sound.size() >= most_samples || gst_app_sink_is_eos(sink);
    sound.resize(std::min(sound.size(), most_samples));
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(pipeline);
    return is_read && !sound.empty() ? std::optional(std::move(sound)) : std::nullopt;
}

} // namespace orvane_yorn::video
