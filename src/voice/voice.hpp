#pragma once
#include "base/json.hpp"
#include "protocol/voice_frame.hpp"

#include <functional>
#include <set>

namespace orvane_yorn::voice {

using protocol::Uplink;

struct TalkEvent {
    bool own = false; // the user's voice; there is no client id then
    std::string connection_id;
    std::uint16_t client_id = 0;
    bool talking = false;
    bool whispering = false;
};

// What the user's computer has, and can be used.
struct Hardware {
    bool microphone = true;
    bool speakers = true;

    bool operator==(const Hardware&) const = default;
};

// Who hears the own voice.
struct Audience {
    std::string connection_id;
    std::optional<protocol::WhisperTargets> whisper;

    bool operator==(const Audience&) const = default;
};

// The newest one that the user or a plugin wants.
struct WhisperView {
    json target; // as the page shows it; null when none was ever chosen
    bool is_held = false;
    bool opens_microphone = false; // whatever keys and level say

    bool operator==(const WhisperView&) const = default;
};

// What the tabs together want of the engine.
struct AudioView {
    bool muted = false;
    bool deafened = false;
    bool mic_elsewhere = false;
    std::optional<Audience> audience; // nothing for nobody
    WhisperView whisper;
    bool any_connected = false; // the microphone is open only while it is wanted
    std::vector<std::string> deafened_connections;
    // By connection, the clients that are the user's own, there by another one.
    std::set<std::pair<std::string, std::int64_t>> own_clients;

    bool operator==(const AudioView&) const = default;
};

// The voice engine as tabs and connections see it. Called on the core unless noted.
class Voice {
public:
    virtual ~Voice() = default;

    // From a connection's transport thread.
    virtual void push_downlink(const std::string& connection_id, const protocol::VoiceFrame& frame) = 0;
    virtual void drop_connection(const std::string& connection_id) = 0;

    // `send` is called on the encoder's thread, with the connection that the frame is for.
    using Send = std::function<void(const std::string& connection_id, Uplink)>;
    virtual void set_uplink(Send send) = 0;
    // `tell` is called on the core.
    virtual void set_talk_events(std::function<void(TalkEvent)> tell) = 0;
    // Likewise, when that has changed. Until then there is everything.
    virtual void set_hardware_events(std::function<void(Hardware)> tell) = 0;

    virtual void set_audio_view(AudioView view) = 0;

    virtual std::set<std::uint16_t> remote_talkers(const std::string& connection_id) const = 0;
    virtual TalkEvent own_talk() const = 0; // the last that was told
    // The record of "voice:on-state-changed".
    virtual json state() const = 0;
};

} // namespace orvane_yorn::voice
