#pragma once
#include "runtime/loop.hpp"
#include "standin/world.hpp"

namespace orvane_yorn::standin {

// Opus frames of 20 ms.
using Recording = std::vector<std::vector<std::uint8_t>>;

// Spoken by the program "flite" in one of its voices: "slt", "rms", "awb", "kal16". Throws when that fails.
Recording speak(const std::string& voice, const std::string& sentence);
// One second that can be repeated without a click.
Recording tone(int hertz);

// Plays recordings into the world as the voices of simulated people, at the pace of the loop's time.
class Mouths {
public:
    explicit Mouths(World& world);
    Mouths(const Mouths&) = delete;

    struct Speech {
        Recording recording;
        bool endless = false;
        std::size_t pause = 0; // frames, before an endless one begins again
        std::size_t begins_at = 0; // frames after its start, so that not all say the same
        std::optional<protocol::WhisperTargets> whisper;
    };

    void begin(int client_id, Speech speech);
    void end(int client_id);

private:
    struct Talk {
        Speech speech;
        std::size_t sent = 0;
    };

    void tick();
    void send(int client_id, const Speech& speech, std::size_t at, std::span<const std::uint8_t> opus);

    World& world;
    std::map<int, Talk> talking;
    std::map<int, std::uint16_t> voice_ids;
    Loop::Time due{};
    Loop::Timer timer;
};

} // namespace orvane_yorn::standin
