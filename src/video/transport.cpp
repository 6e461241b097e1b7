/*
 * Connects to one peer: libnice finds the path, and one GStreamer pipeline does DTLS, SRTP and RTP
 * over it. open() builds everything, then gather() looks for local candidates, and start() takes
 * the other side's description and runs the pipeline. on_ice() lets DTLS begin, and Connected
 * needs both the keys and a certificate that matches. Callbacks post to `home`, where become()
 * keeps the state; Failed is final. From the first Connected on, look_after() watches for silence
 * and adapts the senders.
 */
#include "video/transport.hpp"

#include "base/signals.hpp"

namespace orvane_yorn::video {
namespace {

// In microseconds, as g_get_monotonic_time() counts.
constexpr gint64 disconnected_after = 3 * G_USEC_PER_SEC, failed_after = 8 * G_USEC_PER_SEC;
constexpr Loop::Time connected_within = 10s, look_every = 250ms;
constexpr int most_streams = 64; // that the other side may open
constexpr int most_candidates = 50; // each is knocked at, wherever it is

gpointer inner(GstElement* bin, const char* factory)
{
    g_autoptr(GstIterator) all = gst_bin_iterate_all_by_element_factory_name(GST_BIN(bin), factory);
    g_auto(GValue) first = G_VALUE_INIT;
    gst_iterator_next(all, &first);
    // The pointer is borrowed: the bin keeps the element alive, not the value.
    return g_value_get_object(&first);
}

// In hexadecimal, lower case; "" for a kind that GLib doesn't know.
std::string fingerprint_of(const std::string& pem, const std::string& type)
{
    static const std::map<std::string, GChecksumType> types = {{"sha-1", G_CHECKSUM_SHA1},
                                                               {"sha-256", G_CHECKSUM_SHA256},
                                                               {"sha-384", G_CHECKSUM_SHA384},
                                                               {"sha-512", G_CHECKSUM_SHA512}};
    constexpr std::string_view begin = "-----BEGIN CERTIFICATE-----";
    const std::size_t from = pem.find(begin), to = pem.find("-----END CERTIFICATE-----");
    const auto found = types.find(type);
    // An unknown kind, or a text without both marks, gives "", which on_certificate() takes for a
    // mismatch.
    if (from == pem.npos || to == pem.npos || found == types.end())
        return "";
    gsize size;
    // The hash is of the binary certificate, not of its text.
    g_autofree guchar* der = g_base64_decode(pem.substr(from + begin.size(), to - from - begin.size()).c_str(), &size);
    return take_text(g_compute_checksum_for_data(found->second, der, size));
}

std::string text_property(GstElement* element, const char* name)
{
    char* text = nullptr;
    g_object_get(element, name, &text, nullptr);
    return take_text(text);
}

// The decoder must have its connection-id before the encoder.
std::string transport_description()
{
    // The same id on both elements makes them share one handshake; a fresh one keeps transports
    // apart.
    const std::string dtls = " connection-id=" + take_text(g_uuid_string_random()), ice = " stream=1 component=1";
    // Both valves begin closed, until on_certificate() opens them. `held` is where start() stops
    // what comes in.
    return "rtpbin name=rtp rtp-profile=savpf latency=500 do-retransmission=true do-lost=true autoremove=true "
           "max-streams="
        + std::to_string(most_streams) + " nicesrc name=in" + ice + " ! queue name=held ! dtlssrtpdec name=dec" + dtls
        + " dec.rtp_src ! valve name=rtp_gate drop=true ! rtp.recv_rtp_sink_0"
          " dec.rtcp_src ! valve name=rtcp_gate drop=true ! rtp.recv_rtcp_sink_0"
          " dtlssrtpenc name=enc"
        + dtls + " ! nicesink name=out sync=false async=false" + ice
        + " rtpfunnel name=funnel ! rtp.send_rtp_sink_0"
          " rtp.send_rtp_src_0 ! enc.rtp_sink_0 rtp.send_rtcp_src_0 ! enc.rtcp_sink_0";
}

} // namespace

Transport::Transport(const Settings& settings, Events events)
    : events(std::move(events))
{
    credentials = open(settings);
}

Transport::~Transport()
{
    if (pipeline) {
        // If ICE never connected, `enc` is still locked and wouldn't follow the pipeline down to
        // NULL.
        gst_element_set_locked_state(part("enc"), false);
        gst_element_set_state(pipeline, GST_STATE_NULL);
        gst_object_unref(pipeline);
    }
    for (const auto& [pad, receiver] : receivers)
        gst_object_unref(pad);
    // Closing takes further turns of the loop, so the reference is dropped only when it is done.
    if (agent)
        nice_agent_close_async(agent, [](GObject* agent, GAsyncResult*, gpointer) { g_object_unref(agent); }, nullptr);
}

Result<Credentials> Transport::open(const Settings& settings)
{
    // On failure this returns before there is a pipeline or an agent, which is why the destructor
    // checks for both.
    GstElement* parsed = TRY(parse_pipeline(transport_description()));
    pipeline = parsed;
    agent = nice_agent_new_full(g_main_context_get_thread_default(), NICE_COMPATIBILITY_RFC5245,
                                NICE_AGENT_OPTION_ICE_TRICKLE);
    // With the option "consent freshness" a gap of four seconds can end the connection.
    g_object_set(agent, "keepalive-conncheck", true, "upnp", false, "ice-tcp", false, nullptr);
    if (!settings.stun_address.empty())
        g_object_set(agent, "stun-server", settings.stun_address.c_str(), "stun-server-port", settings.stun_port,
                     nullptr);
    NiceAddress only;
    // A text that isn't an address is passed over, and the agent finds the local ones itself.
    if (!settings.only_address.empty() && nice_address_set_from_string(&only, settings.only_address.c_str()))
        nice_agent_add_local_address(agent, &only);
    // One component carries both RTP and RTCP; nicesrc and nicesink name it in the description as
    // stream 1, component 1.
    nice_agent_add_stream(agent, 1);
    // Until the pipeline runs nobody else reads, and a STUN server's answer would be lost.
    nice_agent_attach_recv(
        agent, 1, 1, g_main_context_get_thread_default(), [](NiceAgent*, guint, guint, guint, char*, gpointer) {},
        nullptr);
    watch_ice();
    watch_dtls();
    watch_rtp();
    watch_path();
    allow_resending();
    on_errors(pipeline, [this](std::string why) { home.post([this, why] { become(State::Failed, why); }); });

    g_autofree char *ufrag = nullptr, *password = nullptr;
    nice_agent_get_local_credentials(agent, 1, &ufrag, &password);
    return Credentials{ufrag, password, fingerprint_of(text_property(part("dec"), "pem"), "sha-256")};
}

// Once the pipeline runs, what the agent tells comes on the pipeline's thread.
void Transport::watch_ice()
{
    g_object_set(part("in"), "agent", agent, nullptr);
    g_object_set(part("out"), "agent", agent, nullptr);
    // It outlives the transport.
    connect(agent, "new-candidate-full", [this, road = home.road()](NiceAgent* agent, NiceCandidate* found) {
        const std::string line = take_text(nice_agent_generate_local_candidate_sdp(agent, found));
        road.post([this, line = line.substr(2)] { events.on_candidate(line); }); // without "a="
    });
    // An empty line tells that there are no more.
    connect(agent, "candidate-gathering-done",
            [this, road = home.road()](NiceAgent*, guint) { road.post([this] { events.on_candidate(""); }); });
    connect(agent, "component-state-changed", [this, road = home.road()](NiceAgent*, guint, guint, guint state) {
        road.post([this, state] { on_ice(state); });
    });
    on_passing(part("in"), "src", GST_PAD_PROBE_TYPE_BUFFER | GST_PAD_PROBE_TYPE_BUFFER_LIST, [this](GstPadProbeInfo*) {
        // STUN doesn't get here, as libnice handles it itself, so this tells of DTLS, RTP and
        // RTCP.
        heard_at = g_get_monotonic_time();
        return GST_PAD_PROBE_OK;
    });
}

void Transport::watch_dtls()
{
    connect(part("dec"), "notify::peer-pem", [this](GstElement* decoder, GParamSpec*) {
        // Read at once: the decoder's thread may free it for the next one.
        home.post([this, pem = text_property(decoder, "peer-pem")] { on_certificate(pem); });
    });
    connect(part("enc"), "on-key-set", [this](GstElement*) {
        home.post([this] {
            // Keys and certificate may be posted in either order; whichever comes second connects.
            has_keys = true;
            if (is_verified)
                become(State::Connected);
        });
    });
}

void Transport::watch_rtp()
{
    GstElement* rtp = part("rtp");
    connect(rtp, "request-pt-map", [this](GstElement*, guint, guint type) { return caps_of(type); });
    connect(rtp, "pad-added", [this](GstElement*, GstPad* pad) { add_receiver(pad); });
    connect(rtp, "pad-removed", [this](GstElement*, GstPad* pad) { remove_receiver(pad); });
    connect(rtp, "new-jitterbuffer", [](GstElement*, GstElement* buffer, guint, guint) {
        // The first packet starts the stream without waiting out the 500 ms of latency, and no
        // retransmission is asked for merely because the next packet is expected by now.
        g_object_set(buffer, "faststart-min-packets", 1, "rtx-next-seqnum", false, nullptr);
    });
    g_autoptr(GObject) session = nullptr;
    g_signal_emit_by_name(rtp, "get-internal-session", 0, &session);
    // Left alone, feedback gets 5 % of what flows, and the far side never dares to send more.
    g_object_set(session, "bandwidth", 1e6, "rtcp-min-interval", guint64(0), nullptr);
}

// There is no retransmission SSRC: a lost packet is sent again as it was, which libsrtp refuses by default.
void Transport::allow_resending()
{
    // The window has to cover the 1000 packets that the resender keeps, or old ones would be
    // refused.
    g_object_set(inner(part("enc"), "srtpenc"), "allow-repeat-tx", true, "replay-window-size", 1024, nullptr);
    g_object_set(inner(part("dec"), "srtpdec"), "replay-window-size", 1024, nullptr);
}

void Transport::gather(bool controlling)
{
    g_object_set(agent, "controlling-mode", gboolean(controlling), nullptr);
    nice_agent_gather_candidates(agent, 1);
}

void Transport::start(Remote described)
{
    // Kept before the pipeline runs, since its callbacks look up codecs in it.
    remote = std::move(described);
    nice_agent_set_remote_credentials(agent, 1, remote.ufrag.c_str(), remote.password.c_str());
    g_object_set(part("enc"), "is-client", gboolean(remote.dtls_client), nullptr);
    // DTLS waits until ICE has a path: what it sent earlier would be lost and repeated only after a second.
    gst_element_set_locked_state(part("enc"), true);
    g_autoptr(GstPad) pad = gst_element_get_static_pad(part("held"), "src");
    // Packets from the other side wait in the queue behind this, until on_ice() removes it.
    hold = gst_pad_add_probe(pad, GstPadProbeType(GST_PAD_PROBE_TYPE_BLOCK | GST_PAD_PROBE_TYPE_BUFFER), nullptr,
                             nullptr, nullptr);
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    // become() puts look_after() in its place at the first Connected.
    timer = Loop::here().after(connected_within, [this] { become(State::Failed, "there is no path"); });
}

void Transport::add_candidate(const std::string& line)
{
    // Lines that can't be parsed count too.
    if (++candidates > most_candidates)
        return;
    if (NiceCandidate* candidate = nice_agent_parse_remote_candidate_sdp(agent, 1, ("a=" + line).c_str())) {
        // A list of one on the stack; the agent copies the candidate, so it is freed here.
        GSList one{candidate, nullptr};
        nice_agent_set_remote_candidates(agent, 1, 1, &one);
        nice_candidate_free(candidate);
    }
}

void Transport::on_ice(guint ice)
{
    if (ice == NICE_COMPONENT_STATE_FAILED)
        become(State::Failed, "there is no path");
    GstElement* encoder = part("enc");
    // `hold` is 0 before start() and again once opened, so the steps below happen once.
    if (ice != NICE_COMPONENT_STATE_CONNECTED || !hold)
        return;
    // The encoder has to run first, so that the decoder's answers have a way out when the held
    // packets go on.
    gst_element_set_locked_state(encoder, false);
    gst_element_sync_state_with_parent(encoder);
    g_autoptr(GstPad) pad = gst_element_get_static_pad(part("held"), "src");
    gst_pad_remove_probe(pad, std::exchange(hold, 0));
}

// The DTLS elements accept any certificate. Nothing passes in either direction before this check.
void Transport::on_certificate(const std::string& pem)
{
    const std::string seen = fingerprint_of(pem, remote.fingerprint_type);
    // Compared as text, so the other side's has to be in lower case and without colons.
    if (seen.empty() || seen != remote.fingerprint)
        return become(State::Failed, "the other side has a wrong certificate");
    g_object_set(part("rtp_gate"), "drop", false, nullptr);
    g_object_set(part("rtcp_gate"), "drop", false, nullptr);
    is_verified = true;
    if (has_keys)
        become(State::Connected);
}

void Transport::become(State next, std::string why)
{
    // Repeats tell nothing, and nothing leads out of Failed.
    if (state == next || state == State::Failed)
        return;
    if (!state && next == State::Connected) {
        // Silence counts from here. A later return from Disconnected finds `state` set, and the
        // timer running already.
        heard_at = g_get_monotonic_time();
        timer = Loop::here().after(look_every, [this] { look_after(); });
    }
    state = next;
    events.on_state(next, std::move(why));
}

// ICE itself takes most of a minute to notice a dead path.
void Transport::look_after()
{
    timer = Loop::here().after(look_every, [this] { look_after(); });
    follow_path();
    const gint64 now = g_get_monotonic_time();
    bool expects_packets = path.is_in_use(now * GST_USECOND); // whoever gets pictures reports on them
    {
        // Receivers come and go on GStreamer's threads.
        std::lock_guard guard(receivers_lock);
        expects_packets |= !receivers.empty();
    }
    // Where nothing is expected, silence means nothing. Once disconnected it has to go on growing,
    // though, or eight seconds would never be reached.
    if (!expects_packets && state == State::Connected)
        heard_at = now;
    // The way may be dead in one direction only.
    const gint64 silence = std::max<gint64>(now - heard_at, path.unanswered(now * GST_USECOND) / GST_USECOND);
    if (silence > failed_after)
        become(State::Failed, "nothing has come for some time");
    else
        become(silence > disconnected_after ? State::Disconnected : State::Connected);
}

GstCaps* Transport::caps_of(guint payload_type) const
{
    // An unknown payload type becomes video with an empty encoding name.
    const auto found = remote.codecs.find(int(payload_type));
    const std::string codec = found == remote.codecs.end() ? "" : found->second;
    const bool is_sound = codec == "OPUS";
    GstCaps* caps = gst_caps_new_simple("application/x-rtp", "media", G_TYPE_STRING, is_sound ? "audio" : "video",
                                        "payload", G_TYPE_INT, int(payload_type), "clock-rate", G_TYPE_INT,
                                        is_sound ? 48000 : 90000, "encoding-name", G_TYPE_STRING, codec.c_str(),
                                        "rtcp-fb-nack-pli", G_TYPE_BOOLEAN, true, nullptr);
    if (remote.feedback_extension) // makes the session send feedback for congestion control
        gst_caps_set_simple(caps, ("extmap-" + std::to_string(remote.feedback_extension)).c_str(), G_TYPE_STRING,
                            feedback_extension_uri, nullptr);
    return caps;
}

GstElement* Transport::add(const std::string& description)
{
    Failure failure;
    // `true` makes pads of what is left unlinked, so the bin can be linked like one element. The
    // pipeline owns it and callers only borrow; on failure they get null, and the state changes
    // later, on `home`.
    GstElement* bin = gst_parse_bin_from_description(description.c_str(), true, failure.slot());
    if (bin)
        gst_bin_add(GST_BIN(pipeline), bin);
    else
        home.post([this, why = failure.text()] { become(State::Failed, why); });
    return bin;
}

} // namespace orvane_yorn::video
