#pragma once
#include "link/connection.hpp"
#include "voice/voice.hpp"

namespace orvane_yorn::tests {

// A connection whose server is the test: lines in, lines out, no network.
class MadeUpConnection final : public link::Connection {
public:
    MadeUpConnection(link::ConnectParams params, link::Listener listener);

    // A line from the server; it arrives when the loop turns.
    void say(std::string_view line);
    // These lines, then the "error" line that closes the question.
    void answer(const codec::ParsedCommand& question, const std::vector<std::string>& lines = {},
                std::string_view outcome = "id=0 msg=ok");
    // The commands of that name that were sent so far (their first rows).
    std::vector<codec::ParsedCommand> asked(std::string_view name) const;

    link::Ping ping() const override { return {25ms, 1500us}; }
    std::optional<resolve::Address> server() const override { return address; }
    void send(std::string line) override;
    void send_voice(protocol::Uplink frame) override { frames.push_back(std::move(frame)); }
    void set_voice_encrypted(bool encrypted) override { voice_encrypted = encrypted; }
    Later<bool> close(std::string quit_message) override;

    // Called with every command, to answer it.
    std::function<void(const codec::ParsedCommand&)> on_command;

    const link::ConnectParams params;
    const std::shared_ptr<link::Listener> listener;
    std::vector<std::string> lines;
    std::vector<protocol::Uplink> frames;
    bool voice_encrypted = false;
    std::optional<std::string> goodbye;
    std::optional<resolve::Address> address; // nowhere, unless a test says so
};

// A voice engine that only remembers what it is told.
class MadeUpVoice final : public voice::Voice {
public:
    void push_downlink(const std::string&, const protocol::VoiceFrame&) override { ++frames_heard; }
    void drop_connection(const std::string& id) override { dropped.push_back(id); }
    void set_uplink(Send send) override { speak = std::move(send); }
    void set_talk_events(std::function<void(voice::TalkEvent)> tell) override { tell_talk = std::move(tell); }
    void set_hardware_events(std::function<void(voice::Hardware)> tell) override { tell_hardware = std::move(tell); }
    void set_audio_view(voice::AudioView next) override { view = std::move(next); }
    std::set<std::uint16_t> remote_talkers(const std::string&) const override { return talkers; }
    voice::TalkEvent own_talk() const override { return talk; }
    json state() const override
    {
        return {{"muted", view.muted},
                {"deafened", view.deafened},
                {"whisperHeld", view.whisper.is_held},
                {"whisperTarget", view.whisper.target}};
    }

    Send speak;
    std::function<void(voice::TalkEvent)> tell_talk;
    std::function<void(voice::Hardware)> tell_hardware;
    voice::AudioView view;
    std::atomic<int> frames_heard = 0;
    std::vector<std::string> dropped;
    std::set<std::uint16_t> talkers;
    voice::TalkEvent talk;
};

} // namespace orvane_yorn::tests
