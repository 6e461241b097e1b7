// The sending half of a transport: pictures in, packets out.
#include "video/transport.hpp"

#include "base/log.hpp"

#include <algorithm>

namespace orvane_yorn::video {
namespace {

// Only the newest picture waits: when the encoder falls behind, the next one takes its place. The
// limit in bytes is off, as one raw picture can exceed the default.
constexpr char pictures[] =
    "appsrc name=pictures is-live=true format=time max-bytes=0 max-buffers=1 leaky-type=downstream ! ";
// On one thread: several spin for each other, which on a busy machine took ten times the work.
constexpr char vp8_encoder[] =
    "vp8enc name=encoder deadline=1 cpu-used=-6 threads=1 lag-in-frames=0 end-usage=cbr keyframe-mode=disabled"
    " buffer-size=1000 buffer-initial-size=500 buffer-optimal-size=600 max-intra-bitrate=900 static-threshold=100"
    " min-quantizer=2 max-quantizer=56 dropframe-threshold=30 undershoot=100 overshoot=15 error-resilient=default"
    " ! rtpvp8pay name=packer picture-id-mode=15-bit mtu=1200";

// For servers that take nothing else.
constexpr char h264_encoder[] =
    "openh264enc name=encoder rate-control=bitrate complexity=low gop-size=100000 multi-thread=1 enable-frame-skip=true"
    " ! rtph264pay name=packer config-interval=-1 aggregate-mode=zero-latency mtu=1200";
constexpr char sound_encoder[] =
    "appsrc name=sound is-live=true format=time caps=audio/x-raw,format=S16LE,layout=interleaved,rate=48000,channels=2"
    " ! opusenc bitrate=128000 complexity=5 dtx=true inband-fec=true packet-loss-percentage=5 ! rtpopuspay";

// The one by which GStreamer stamps packets.
GstClockTime clock_time()
{
    // Times given to `path` have to be on this clock, not the pipeline's running time that stamps
    // the buffers below.
    return g_get_monotonic_time() * GST_USECOND;
}

// Leaves room for the numbers by which the other side reports on every packet.
std::string reporting(int extension)
{
    if (extension == 0)
        return "";
    return fmt::format(" ! capsfilter caps=\"application/x-rtp,extmap-{}=(string){}\"", extension,
                       feedback_extension_uri);
}

// It looks at sequence numbers only, so every sender needs its own, in front of the funnel.
constexpr char resender[] = " ! rtprtxqueue name=resender max-size-packets=1000 max-size-time=600";

} // namespace

void Transport::set_sender(std::uint32_t ssrc, const SenderSettings& settings)
{
    // Makes the entry if the SSRC is new. The bin comes only with the first picture, so until then
    // apply() does nothing and the settings wait here.
    Sender& sender = senders[ssrc];
    sender.settings = settings;
    apply(sender);
}

void Transport::apply(const Sender& sender) const
{
    if (!sender.bin)
        return;
    const SenderSettings& settings = sender.settings;
    // Squared, the share bites harder on those that give way: of 2,000,000 at a share of 0.8 they
    // keep 1,280,000, the others 1,600,000.
    const double allowed = settings.gives_way ? share * share : share;
    GstElement* encoder = part_of(sender.bin, "encoder");
    const int bitrate = int(settings.bitrate * allowed);
    // H.264 may peak a quarter above its target. For VP8, 30 and 56 are the values in vp8_encoder;
    // a sender that keeps its frame rate drops no frames and may get coarser instead.
    if (sender.is_h264)
        g_object_set(encoder, "bitrate", bitrate, "max-bitrate", bitrate + bitrate / 4, nullptr);
    else
        g_object_set(encoder, "target-bitrate", bitrate, "dropframe-threshold", settings.keeps_frame_rate ? 0 : 30,
                     "max-quantizer", settings.keeps_frame_rate ? 63 : 56, nullptr);
    if (settings.payload_type)
        g_object_set(part_of(sender.bin, "packer"), "pt", settings.payload_type, nullptr);
}

void Transport::send(std::uint32_t ssrc, GstSample* picture)
{
    const auto found = senders.find(ssrc);
    if (!has_keys || !is_verified || found == senders.end() || !found->second.settings.payload_type)
        return;
    Sender& sender = found->second;
    // Skipped before the encoder sees it, so no later frame refers to it. `due` stays, and the
    // next picture may go as soon as there is room.
    if (path.is_full(clock_time()))
        return;
    const GstClockTime now = gst_element_get_current_running_time(pipeline);
    const GstClockTime period = GST_SECOND / std::clamp(sender.settings.frame_rate, 1, 120);
    // A quarter of a period early is still in time, or jitter could cost every other picture. At
    // 30 a second that is 8.3 ms.
    if (now + period / 4 < sender.due)
        return;
    // An early picture doesn't shift the rhythm: with `due` at 100 ms and a picture at 92, the
    // next is due at 133.3. After a pause it starts from `now`. The inner min() keeps the unsigned
    // difference from wrapping just after the start.
    sender.due = std::max(sender.due, now - std::min(now, period)) + period;
    if (!sender.bin)
        add_sender(ssrc, sender);
    if (!sender.bin)
        return;
    g_autoptr(GstBuffer) buffer = gst_buffer_copy(gst_sample_get_buffer(picture)); // shares the pixels
    GST_BUFFER_PTS(buffer) = GST_BUFFER_DTS(buffer) = now;
    GST_BUFFER_DURATION(buffer) = period;
    g_autoptr(GstSample) stamped = gst_sample_new(buffer, gst_sample_get_caps(picture), nullptr, nullptr);
    gst_app_src_push_sample(GST_APP_SRC(part_of(sender.bin, "pictures")), stamped);
}

// Key frame requests travel up to the encoder by themselves.
void Transport::add_sender(std::uint32_t ssrc, Sender& sender)
{
    const auto codec = remote.codecs.find(sender.settings.payload_type);
    sender.is_h264 = codec != remote.codecs.end() && codec->second == "H264";
    // The SSRC lands on the payloader, the last element of either description. Neither names a
    // target bitrate, so apply() has to follow.
    sender.bin = send_from(fmt::format("{}{} ssrc={}", pictures, sender.is_h264 ? h264_encoder : vp8_encoder, ssrc));
    apply(sender);
}

void Transport::send_sound(std::uint32_t ssrc, int payload_type, std::span<const std::int16_t> stereo)
{
    if (!has_keys || !is_verified)
        return;
    if (!sound) {
        // Built once: later calls keep the first SSRC and payload type.
        GstElement* bin = send_from(fmt::format("{} pt={} ssrc={}", sound_encoder, payload_type, ssrc));
        sound = bin ? part_of(bin, "sound") : nullptr;
    }
    if (!sound)
        return;
    const GstClockTime now = gst_element_get_current_running_time(pipeline);
    g_autoptr(GstBuffer) buffer = gst_buffer_new_memdup(stereo.data(), stereo.size_bytes());
    // It was switched off for a while.
    if (now > sound_end + GST_SECOND / 2) {
        sound_end = now;
        GST_BUFFER_FLAG_SET(buffer, GST_BUFFER_FLAG_DISCONT);
    }
    // Pieces are stamped end to end, not by their arrival, so a slightly late one leaves no gap.
    GST_BUFFER_PTS(buffer) = sound_end;
    // 1920 values are 960 points in time, or 20 ms. Multiplied first, as 960 / 48000 would be 0.
    GST_BUFFER_DURATION(buffer) = stereo.size() / 2 * GST_SECOND / 48000;
    sound_end += GST_BUFFER_DURATION(buffer);
    // This call takes the reference, unlike gst_app_src_push_sample() in send().
    gst_app_src_push_buffer(GST_APP_SRC(sound), g_steal_pointer(&buffer));
}

GstElement* Transport::send_from(const std::string& source)
{
    GstElement* bin = add(source + reporting(remote.feedback_extension) + resender);
    if (bin) {
        // The pipeline runs already, so a new bin has to be brought to its state. If there is
        // none, add() has reported why.
        gst_element_link(bin, part("funnel"));
        gst_element_sync_state_with_parent(bin);
    }
    return bin;
}

// Where the other side reports on pictures alone, sound would look like a way that carries nothing.
bool Transport::is_sound(GstBuffer* packet) const
{
    // The second byte of an RTP header holds the marker bit, then seven bits of payload type: 0xEF
    // means 111.
    std::uint8_t type = 0;
    gst_buffer_extract(packet, 1, &type, 1);
    const auto codec = remote.codecs.find(type & 0x7f);
    return codec != remote.codecs.end() && codec->second == "OPUS";
}

// All packets go down this pad, and what the other side says of them comes up.
void Transport::watch_path()
{
    constexpr int kinds =
        GST_PAD_PROBE_TYPE_BUFFER | GST_PAD_PROBE_TYPE_BUFFER_LIST | GST_PAD_PROBE_TYPE_EVENT_UPSTREAM;
    // Runs on GStreamer's threads, while follow_path() asks `path` from the transport's timer.
    // Events pass on, as the resender further up answers requests for lost packets.
    on_passing(part("funnel"), "src", kinds, [this](GstPadProbeInfo* info) {
        if (info->type & GST_PAD_PROBE_TYPE_BUFFER) {
            if (!is_sound(GST_PAD_PROBE_INFO_BUFFER(info)))
                path.take_departure(1, clock_time());
        } else if (info->type & GST_PAD_PROBE_TYPE_BUFFER_LIST)
            path.take_departure(int(gst_buffer_list_length(GST_PAD_PROBE_INFO_BUFFER_LIST(info))), clock_time());
        else if (GstEvent* event = GST_PAD_PROBE_INFO_EVENT(info); gst_event_has_name(event, "RTPTWCCPackets"))
            path.take_report(gst_event_get_structure(event), clock_time());
        else if (gst_event_has_name(event, "GstRTPRetransmissionRequest"))
            path.take_loss();
        return GST_PAD_PROBE_OK;
    });
}

void Transport::follow_path()
{
    int wanted = 0;
    // Sums the full bitrates, as the share is applied to those: with 2,500,000 and 500,000 wanted,
    // a share of 0.5 leaves the first 1,250,000 and the second, if it gives way, 125,000.
    for (const auto& [ssrc, sender] : senders)
        if (sender.bin && sender.settings.payload_type)
            wanted += sender.settings.bitrate;
    if (wanted == 0)
        return;
    const double before = std::exchange(share, path.part_of(wanted));
    if (share == before)
        return;
    if (share < before)
        log::debug("[video] the path carries {:.0f} % of the wanted bitrate", 100 * share);
    for (const auto& [ssrc, sender] : senders)
        apply(sender);
}

} // namespace orvane_yorn::video
