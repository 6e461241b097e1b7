#pragma once
#include "audio/made_up_sound.hpp"
#include "features/audio/audio.hpp"
#include "rig/rig.hpp"
#include "session/audio.hpp"
#include "voice/engine.hpp"
#include "voice/signals.hpp"

namespace orvane_yorn::tests {

using enum voice::Direction;

// A connection that keeps the voice it is given.
class Ear final : public link::Connection {
public:
    void send(std::string) override {}
    void set_voice_encrypted(bool) override {}
    Later<bool> close(std::string) override { return Later<bool>(true); }

    void send_voice(protocol::Uplink frame) override
    {
        const std::lock_guard held(lock);
        frames.push_back(std::move(frame));
    }

    std::vector<protocol::Uplink> heard() const
    {
        const std::lock_guard held(lock);
        return frames;
    }

private:
    mutable std::mutex lock;
    std::vector<protocol::Uplink> frames;
};

// The log's warnings, for as long as it lives.
class Warnings {
public:
    Warnings()
    {
        log::set_sink([this](log::Level level, std::string_view, std::string_view line) {
            const std::lock_guard held(lock);
            if (level >= log::Level::Warn && line.starts_with("[audio]"))
                lines.emplace_back(line);
        });
    }

    ~Warnings() { log::set_sink(nullptr); }

    void forget()
    {
        const std::lock_guard held(lock);
        lines.clear();
    }

    std::vector<std::string> all() const
    {
        const std::lock_guard held(lock);
        return lines;
    }

private:
    mutable std::mutex lock;
    std::vector<std::string> lines;
};

// The rig with the real engine. The loop's time stands still.
struct Studio {
    // Without cards the devices are made up.
    explicit Studio(voice::SoundSystems systems = {}, std::map<std::string, std::string> files = {})
        : rig([&](Setup& setup) {
            Loop::here().advance(0s);
            for (const auto& [name, bytes] : files)
                put_file(setup.folder / name, bytes);
            setup.voice = [&](App& app) {
                if (!systems.cards)
                    systems.cards = sound.system();
                return features::audio::start_engine(app, std::move(systems));
            };
        })
    {
        settle();
    }

    voice::Engine& engine() { return features::audio::engine(*rig.app); }
    json state() { return rig.get("voice:get-state"); }

    // The devices' thread works in order, and no change takes it more rounds than these.
    void settle()
    {
        for (int round = 0; round < 6; ++round)
            rig.get("voice:get-devices");
    }

    void wait(Loop::Time time)
    {
        rig.loop->advance(time);
        settle();
    }

    // A connected, active tab.
    std::shared_ptr<Ear> connect(const std::string& id = "a")
    {
        auto ear = std::make_shared<Ear>();
        rig.add_tab(id)->connection = ear;
        session::audio_changed(rig.app->directory);
        settle();
        return ear;
    }

    // What one loud frame becomes.
    protocol::Uplink next_frame(const Ear& ear)
    {
        const std::size_t before = ear.heard().size();
        sound.speak(tone(frame_size));
        rig.loop.until([&] { return ear.heard().size() > before && !ear.heard().back().opus.empty(); });
        return ear.heard().back();
    }

    // A burst from that client, with its end.
    void hear(const std::string& connection, std::uint16_t client, std::span<const float> samples, bool whisper = false)
    {
        std::uint16_t id = 0;
        for (const Packet& packet : encoded(samples))
            engine().push_downlink(connection, {++id, client, 4, whisper, true, packet});
        engine().push_downlink(connection, {++id, client, 4});
    }

    Warnings warnings;
    MadeUpSound sound;
    Rig rig;
};

} // namespace orvane_yorn::tests
