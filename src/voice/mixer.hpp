#pragma once
#include "runtime/bell.hpp"
#include "voice/echo_canceller.hpp"
#include "voice/feed.hpp"
#include "voice/recording.hpp"
#include "voice/sound.hpp"
#include "voice/stream.hpp"

#include <set>

namespace orvane_yorn::voice {

struct StreamKey {
    std::uint16_t client_id;
    std::string connection_id;

    auto operator<=>(const StreamKey&) const = default;
};

// What the user has set for one client.
struct ClientAudio {
    float volume = 1;
    unsigned latency_ms = 0;
    bool muted = false;
};

// What a plugin has set for one client. It counts beside the user's own, so the user's needs no care when it goes.
struct PluginAudio {
    float volume = 1;
    bool muted = false;

    bool operator==(const PluginAudio&) const = default;
};

struct StereoGain {
    float left = 1, right = 1;
};

struct MixSettings {
    float volume = 1; // of all voices
    std::map<StreamKey, ClientAudio> clients;
    std::map<StreamKey, StereoGain> spatial_gains;
    std::map<std::string, std::map<StreamKey, PluginAudio>> plugins; // by their ids
    // Where plugins have put everybody. While they do, the user's own places don't count.
    std::optional<std::map<StreamKey, float>> plugin_places;
    std::vector<std::string> deafened_connections;
    std::set<std::pair<std::string, std::int64_t>> own_clients; // by connection; nobody wants to hear themself
    bool hears_whispers = true;
    bool has_whisper_exceptions = false;
    bool is_connected = false;
    bool feeds_echo_reference = false;
    std::shared_ptr<Recording> recording;
};

// All that is heard: the voices of every connection, and local sounds. Called on the core unless noted.
class Mixer {
public:
    // On a transport thread. True when there is news of the stream: it is new, or its client's lamp changes. A whisper
    // of somebody unknown is kept until they are introduced, where that matters; its beginning is news, too.
    bool push(const StreamKey& key, const protocol::VoiceFrame& frame);
    // Of an exception's whispers the opposite of `hears_whispers` holds. True when something was kept that is heard
    // now.
    bool introduce(const StreamKey& key, bool is_exception);
    void forget(const StreamKey& key);
    void forget_everybody();
    bool is_stranger(const StreamKey& key) const;
    // On the playback thread. Allocates nothing and waits for nobody.
    void render_block(dsp::Block& left, dsp::Block& right);
    // On the playback thread: nothing sounds, and nobody is there who could speak.
    bool is_quiet();
    // Rings when there may be something to play.
    const Bell news;

    // `change` must be quick.
    void adjust(const std::function<void(MixSettings&)>& change);
    void play_sound(std::shared_ptr<Sound> sound);
    // These two from any thread.
    void add_feed(std::shared_ptr<Feed> feed);
    void remove_feed(const std::shared_ptr<Feed>& feed);

    std::shared_ptr<const Stream> find(const StreamKey& key) const;
    std::set<std::uint16_t> talkers(const std::string& connection_id) const;
    // Answers the streams that were removed.
    std::vector<StreamKey> drop(const std::string& connection_id);
    // Answers those who have stopped talking, and lets go of what is over. Due every 100 ms unless the mixer is idle.
    std::vector<StreamKey> watch(Loop::Time now);
    bool is_idle() const;

    EchoReference echo_reference;

private:
    // All that the playback thread needs, looked up beforehand.
    struct Scene {
        struct Talker {
            std::shared_ptr<Stream> stream;
            StereoGain gain;
            unsigned latency_ms;
        };

        std::vector<Talker> talkers;
        std::vector<std::shared_ptr<Sound>> sounds;
        std::vector<std::pair<std::shared_ptr<Feed>, float>> feeds; // with their gain
        bool is_connected = false;
        bool feeds_echo_reference = false;
        std::shared_ptr<Recording> recording;
    };

    struct Kept {
        protocol::VoiceFrame frame;
        std::vector<std::uint8_t> payload;
    };

    bool keep(const StreamKey& key, const protocol::VoiceFrame& frame);
    // Null when there are too many.
    std::shared_ptr<Stream> open_stream(const StreamKey& key);
    float gain_of(const StreamKey& key) const;
    StereoGain place_of(const StreamKey& key) const;
    void publish();

    mutable std::mutex lock; // never taken by the playback thread
    std::map<StreamKey, std::shared_ptr<Stream>> streams;
    std::map<StreamKey, bool> introduced; // and whether they are an exception
    std::map<StreamKey, std::vector<Kept>> strangers; // with what they have whispered so far
    std::vector<std::shared_ptr<Sound>> sounds;
    std::vector<std::shared_ptr<Feed>> feeds;
    MixSettings settings;
    Latest<Scene> scene;
};

} // namespace orvane_yorn::voice
