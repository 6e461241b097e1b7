#pragma once
#include "voice/transmitter.hpp"

namespace orvane_yorn::voice {

// Whom the user whispers to. Ids count only on the connection that they were taken from. When all have left whom it was
// meant for, it stays, reaching nobody: without it, what the user takes for a whisper would go to the whole channel.
class Whisper {
public:
    // The page's record of whom the next hold is for; null when there is none.
    json target;
    // With the ids that a hold still reaches.
    json present_target() const;

    // Takes the ids from the target. When the user means them, the voice is sent whatever keys and level say; for a
    // plugin only its way changes. False when there are none. An earlier hold then goes on; without one, what the user
    // takes for a whisper reaches nobody until the release.
    bool hold(const std::string& connection_id, bool meant_by_user = true);
    // True when there was a hold.
    bool release();
    bool has_key() const { return held_list_id || (held_for_nobody && !held); }
    // The user may still hold it, and takes the rest of the sentence for a whisper. So it stays one, maybe to nobody,
    // until they pause; only the microphone isn't held open any more. False when there was no key.
    bool lose_key();
    // The same for one that is held without a key, when the plugin that aimed it has ended.
    void end_with_pause();
    bool ends_with_pause() const { return until_pause; }
    bool is_held() const { return held.has_value(); }
    // No key has to be down for it.
    bool lasts() const { return held && !held_list_id; }
    bool opens_microphone() const { return held && held_by_user && !until_pause; }
    // And not by a plugin.
    bool is_meant_by_user() const { return (held && held_by_user) || held_for_nobody; }
    bool is_held_on(const std::string& connection_id) const { return held && held->connection_id == connection_id; }
    // Whom it reaches there.
    protocol::WhisperTargets held_on(const std::string& connection_id) const
    {
        return is_held_on(connection_id) ? *held->whisper : protocol::WhisperTargets();
    }
    bool has_lost_everybody() const { return held && held->whisper == protocol::WhisperTargets(); }
    // Whether the hold came from a list that isn't among these {"id", "binding"}.
    bool is_held_list_missing_from(const json& holds) const;

    // While the list isn't empty, all speech is whispered to it.
    void set_list(const std::string& connection_id, protocol::WhisperTargets targets);
    // All its ids will be given to others.
    void connection_lost(const std::string& connection_id);
    // So will this one. True when it was meant.
    bool client_left(const std::string& connection_id, std::uint16_t client_id);
    bool channel_removed(const std::string& connection_id, std::uint64_t channel_id);
    // True when the hold was meant for them, and reaches them again.
    bool client_returned(const std::string& connection_id, std::uint16_t client_id, std::string_view unique_id);

    // Nobody, when a whisper is meant for another connection than the one that transmits, when it may not pass, or when
    // all have left whom it was meant for.
    std::optional<Audience> audience(const std::string& transmitting, bool may_whisper) const;

private:
    struct Listener {
        std::string unique_id;
        std::uint16_t client_id = 0; // 0: out of view
    };

    template <class Id>
    bool forget(const std::string& connection_id, std::vector<Id> protocol::WhisperTargets::* ids, Id id);

    std::optional<Audience> held, list;
    std::vector<Listener> listeners; // whom the hold names by more than their number
    std::optional<std::string> held_list_id;
    bool held_by_user = false, held_for_nobody = false, until_pause = false;
};

// "clientIds" and "channelIds", without the ids below `least` and those that no client can have.
protocol::WhisperTargets whisper_targets(const json& payload, std::uint64_t least);

} // namespace orvane_yorn::voice
