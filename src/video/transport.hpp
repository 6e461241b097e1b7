#pragma once
#include "base/json.hpp"
#include "video/frame.hpp"
#include "video/path.hpp"
#include "video/picture_size.hpp"
#include "video/pipeline.hpp"

#include <nice/agent.h>

namespace orvane_yorn::video {

enum class State {
    Connected,
    Disconnected, // nothing has come for some seconds; it may yet come back
    Failed, // for good
};

struct Credentials {
    std::string ufrag, password;
    std::string fingerprint; // SHA-256, lower case, without colons
};

// What the other side's first description says.
struct Remote {
    std::string ufrag, password;
    std::string fingerprint_type, fingerprint; // "sha-256", then lower case without colons
    bool dtls_client = false; // our role
    std::map<int, std::string> codecs; // payload type → "VP8", "H264" or "OPUS"
    int feedback_extension = 0; // for congestion control; 0 when there is none
};

struct SenderSettings {
    int payload_type = 0; // 0: don't send
    int bitrate = 1'200'000;
    int frame_rate = 30;
    bool keeps_frame_rate = false; // rather than sharpness, when the bitrate is short
    bool gives_way = false; // to the others, when the path is narrow
};

inline constexpr char feedback_extension_uri[] =
    "http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01";

// One bundled ICE and DTLS-SRTP transport with its RTP session. It knows no session descriptions and no transceivers:
// pictures go in by SSRC and are encoded here; encoded pictures and decoded sound come out by SSRC.
// Lives on one thread, and calls its events there.
class Transport {
public:
    struct Settings {
        std::string stun_address; // "" for none; an IP address
        int stun_port = 0;
        std::string only_address; // the local address to use, in place of all but loopback
    };
    struct Events {
        std::function<void(std::string line)> on_candidate; // "" after the last one
        std::function<void(State, std::string why)> on_state;
        std::function<void(Frame)> on_frame;
        // Pictures of this size are too large to be handed on; (0, 0) when they are no longer.
        std::function<void(std::uint32_t ssrc, PictureSize)> on_left_out = [](std::uint32_t, PictureSize) {};
        std::function<void(std::uint32_t ssrc, std::span<const float> stereo)> on_sound; // at 48 kHz
    };

    Transport(const Settings& settings, Events events);
    Transport(const Transport&) = delete;
    ~Transport();

    // An error when the system lacks a GStreamer plugin.
    const Result<Credentials>& own() const { return credentials; }

    void gather(bool controlling);
    // Once.
    void start(Remote remote);
    void add_candidate(const std::string& line);

    void set_sender(std::uint32_t ssrc, const SenderSettings& settings);
    void send(std::uint32_t ssrc, GstSample* picture);
    // The next piece of the one sound that is sent: interleaved stereo at 48 kHz.
    void send_sound(std::uint32_t ssrc, int payload_type, std::span<const std::int16_t> stereo);
    // What GStreamer makes itself: a description that ends with RTP packets. Null when a plugin is missing.
    GstElement* send_from(const std::string& source);

    // At first nobody hears a sound, and it isn't decoded.
    void set_heard(std::uint32_t ssrc, bool wanted);
    void ask_for_key_frame(std::uint32_t ssrc);

private:
    struct Sender {
        SenderSettings settings;
        GstElement* bin = nullptr;
        bool is_h264 = false;
        GstClockTime due = 0; // of the next picture
    };
    struct Receiver {
        std::uint32_t ssrc = 0;
        GstElement* bin = nullptr;
        GstElement* gate = nullptr; // before the sound decoder
    };

    GstElement* part(const std::string& name) const { return part_of(pipeline, name); }
    GstElement* add(const std::string& description);
    Result<Credentials> open(const Settings& settings);
    void watch_ice();
    void watch_dtls();
    void watch_rtp();
    void watch_path();
    void allow_resending();

    void on_ice(guint state);
    void on_certificate(const std::string& pem);
    void become(State next, std::string why = "");
    void look_after();
    void follow_path();
    bool is_sound(GstBuffer* packet) const;

    GstCaps* caps_of(guint payload_type) const;
    void add_sender(std::uint32_t ssrc, Sender& sender);
    void apply(const Sender& sender) const;
    void add_receiver(GstPad* pad);
    void remove_receiver(GstPad* pad);

    const Events events;
    NiceAgent* agent = nullptr;
    GstElement* pipeline = nullptr;
    Result<Credentials> credentials;

    Remote remote; // fixed once the pipeline runs
    int candidates = 0; // that it has named
    gulong hold = 0;
    std::optional<State> state;
    bool is_verified = false, has_keys = false;
    std::atomic<gint64> heard_at = 0;

    std::map<std::uint32_t, Sender> senders;
    GstElement* sound = nullptr;
    GstClockTime sound_end = 0; // of the last piece
    Path path;
    double share = 1; // of the allowed bitrates

    std::mutex receivers_lock; // they are made on the network's thread
    std::map<GstPad*, Receiver> receivers;
    std::set<std::uint32_t> heard;

    Loop::Timer timer;
    Home home; // the last one, so that it goes first
};

} // namespace orvane_yorn::video
