// The receiving half of a transport: packets in, encoded pictures and decoded sound out.
#include "video/transport.hpp"

namespace orvane_yorn::video {
namespace {

const std::map<std::string, std::string> unpackers = {
    {"VP8", "rtpvp8depay wait-for-keyframe=true request-keyframe=true ! appsink"},
    {"H264",
     "rtph264depay wait-for-keyframe=true request-keyframe=true"
     " ! capsfilter caps=video/x-h264,stream-format=avc,alignment=au ! appsink"},
    // Decoded here: the web view leaks every piece of sound that a page copies out of its decoder.
    {"OPUS",
     "valve name=gate ! rtpopusdepay ! opusdec plc=true ! audioconvert"
     " ! capsfilter caps=audio/x-raw,format=F32LE,layout=interleaved,rate=48000,channels=2 ! appsink"}};

Frame frame_of(FrameHead head, GstSample* sample)
{
    GstBuffer* buffer = gst_sample_get_buffer(sample);
    head.key = !GST_BUFFER_FLAG_IS_SET(buffer, GST_BUFFER_FLAG_DELTA_UNIT);
    head.microseconds = double(GST_BUFFER_PTS(buffer)) / 1000;
    Frame frame;
    // The web view decodes H.264 only with a description.
    const GValue* sets = gst_structure_get_value(gst_caps_get_structure(gst_sample_get_caps(sample), 0), "codec_data");
    if (sets && head.key)
        with_bytes(gst_value_get_buffer(sets), [&](std::string_view bytes) {
            head.description_size = std::uint16_t(bytes.size());
            frame.bytes = bytes;
        });
    frame.head = head;
    with_bytes(buffer, [&](std::string_view bytes) { frame.bytes += bytes; });
    return frame;
}

// Somebody's camera could otherwise fill the memory of all who look at it. Those that follow a picture that was left
// out are of no use either.
class SizeGuard {
public:
    // Told of the size that is left out, and of none when pictures pass again.
    SizeGuard(std::string codec, std::function<void(PictureSize)> on_left_out)
        : codec(std::move(codec))
        , on_left_out(std::move(on_left_out))
    {
    }

    bool lets_pass(const Frame& frame)
    {
        PictureSize size{};
        if (codec == "VP8")
            size = vp8_size(frame.bytes);
        else if (codec == "H264" && frame.head.key)
            size = h264_size(std::string_view(frame.bytes).substr(0, frame.head.description_size));
        if (size != PictureSize()) {
            const PictureSize unfit = is_too_large(size) ? size : PictureSize();
            if (std::exchange(left_out, unfit) != unfit)
                on_left_out(unfit);
        }
        return left_out == PictureSize();
    }

private:
    std::string codec;
    std::function<void(PictureSize)> on_left_out;
    PictureSize left_out{};
};

// What belongs to a picture is kept until its last packet comes, which a stranger may never send.
void bound_pictures(GstElement* bin)
{
    on_passing(bin, "sink", GST_PAD_PROBE_TYPE_BUFFER, [bytes = std::size_t(0)](GstPadProbeInfo* info) mutable {
        constexpr std::size_t most = 4 << 20;
        GstBuffer* packet = GST_PAD_PROBE_INFO_BUFFER(info);
        std::uint8_t marker = 0;
        gst_buffer_extract(packet, 1, &marker, 1);
        bytes = marker & 0x80 ? 0 : bytes + gst_buffer_get_size(packet);
        return bytes > most ? GST_PAD_PROBE_DROP : GST_PAD_PROBE_OK;
    });
}

} // namespace

void Transport::add_receiver(GstPad* pad)
{
    std::uint32_t ssrc, type;
    if (std::sscanf(GST_PAD_NAME(pad), "recv_rtp_src_0_%u_%u", &ssrc, &type) != 2)
        return;
    const auto codec = remote.codecs.find(int(type));
    const auto unpacker = codec == remote.codecs.end() ? unpackers.end() : unpackers.find(codec->second);
    const bool is_known = unpacker != unpackers.end(); // a pad left unlinked would stop the whole pipeline
    GstElement* bin = add((is_known ? unpacker->second : "fakesink") + " name=end sync=false async=false");
    if (!bin)
        return;
    auto on_left_out = [this, ssrc](PictureSize size) {
        home.post([this, ssrc, size] { events.on_left_out(ssrc, size); });
    };
    if (is_known)
        on_samples(part_of(bin, "end"),
                   [this, ssrc, type, is_sound = codec->second == "OPUS",
                    guard = SizeGuard(codec->second, on_left_out)](GstSample* sample) mutable {
                       Frame frame = frame_of({.ssrc = ssrc, .payload_type = std::uint8_t(type)}, sample);
                       if (!guard.lets_pass(frame))
                           return;
                       home.post([this, is_sound, frame = std::move(frame)]() mutable {
                           if (!is_sound)
                               return events.on_frame(std::move(frame));
                           const auto* samples = reinterpret_cast<const float*>(frame.bytes.data());
                           events.on_sound(frame.head.ssrc, {samples, frame.bytes.size() / sizeof(float)});
                       });
                   });
    if (is_known && codec->second != "OPUS") // sound has no ends
        bound_pictures(bin);
    {
        std::lock_guard guard(receivers_lock);
        Receiver& receiver = receivers[static_cast<GstPad*>(gst_object_ref(pad))] = {ssrc, bin, part_of(bin, "gate")};
        if (receiver.gate)
            g_object_set(receiver.gate, "drop", gboolean(!heard.contains(ssrc)), nullptr);
    }
    gst_element_sync_state_with_parent(bin);
    g_autoptr(GstPad) sink = gst_element_get_static_pad(bin, "sink");
    gst_pad_link(pad, sink);
}

void Transport::remove_receiver(GstPad* pad)
{
    std::unique_lock guard(receivers_lock);
    auto gone = receivers.extract(pad);
    guard.unlock();
    if (!gone)
        return;
    gst_object_unref(pad);
    home.post([this, bin = gone.mapped().bin] {
        gst_element_set_state(bin, GST_STATE_NULL);
        gst_bin_remove(GST_BIN(pipeline), bin);
    });
}

void Transport::set_heard(std::uint32_t ssrc, bool wanted)
{
    std::lock_guard guard(receivers_lock);
    if (!wanted)
        heard.erase(ssrc);
    else
        heard.insert(ssrc);
    for (const auto& [pad, receiver] : receivers)
        if (receiver.ssrc == ssrc && receiver.gate)
            g_object_set(receiver.gate, "drop", gboolean(!wanted), nullptr);
}

void Transport::ask_for_key_frame(std::uint32_t ssrc)
{
    std::vector<Ref<GstElement>> bins;
    {
        std::lock_guard guard(receivers_lock);
        for (const auto& [pad, receiver] : receivers)
            if (receiver.ssrc == ssrc && !receiver.gate)
                bins.emplace_back(gst_object_ref(receiver.bin));
    }
    for (const auto& bin : bins)
        gst_element_send_event(bin, gst_video_event_new_upstream_force_key_unit(GST_CLOCK_TIME_NONE, false, 0));
}

} // namespace orvane_yorn::video
