/*
 * Lets a test play the part of the sound hardware: a System opens Streams by device name, and
 * starting one files its callbacks in the Side of its direction. speak and listen call that side's
 * on_data on the caller's thread, so no sound moves until the test asks. The streams, the systems
 * and the test share the map of sides, under one mutex.
 */
#pragma once
#include "voice/dsp.hpp"
#include "voice/sound_system.hpp"

#include <map>
#include <mutex>

namespace orvane_yorn::tests {

// Sound devices whose clock is the test: it speaks into the microphone and asks the speakers for their sound.
class MadeUpSound {
public:
    using Direction = voice::Direction;

    struct Hardware {
        std::vector<std::string> devices = {"built-in", "headset"};
        std::string usual = "built-in";
        voice::SampleFormat format = voice::SampleFormat::F32;
        std::string failing_step; // "open", "prepare" or "start"
    };

    // It must not outlive this.
    std::unique_ptr<voice::SoundSystem> system() { return std::make_unique<System>(*this); }

    // Swaps the hardware alone: a running stream keeps its callbacks, and the new format or
    // failing step shows at its next call.
    void plug(Direction direction, Hardware hardware)
    {
        const std::lock_guard held(lock);
        sides[direction].hardware = std::move(hardware);
    }

    // "" while it is closed.
    std::string running(Direction direction) { return locked(direction, &Side::running); }
    int starts(Direction direction) { return locked(direction, &Side::starts); }

    // The callbacks are copied out first, so on_error runs without the lock and may destroy the
    // stream, whose destructor takes it. A stream has to be started before this or hold_back is
    // called.
    void lose(Direction direction) { locked(direction, &Side::callbacks).on_error("gone"); }
    void hold_back(bool stalled) { locked(Direction::Input, &Side::callbacks).on_stall(stalled); }
    // Mono at 48 kHz.
    void speak(voice::dsp::Samples samples) { exchange(Direction::Input, samples); }
    voice::dsp::Samples listen(std::size_t length)
    {
        voice::dsp::Samples samples(length);
        exchange(Direction::Output, samples);
        return samples;
    }

private:
    struct Side {
        Hardware hardware;
        std::string running;
        int starts = 0;
        voice::DeviceStream::Callbacks callbacks;
    };

    struct Stream : voice::DeviceStream {
        Stream(MadeUpSound& sound, Direction direction, std::string name)
            : sound(sound)
            , direction(direction)
            , name(std::move(name))
        {
        }

        // The hardware and the count of starts outlive the stream. An on_data call under way holds
        // the lock, so this waits for it, and exchange finds no callback afterwards.
        ~Stream() override
        {
            const std::lock_guard held(sound.lock);
            sound.sides[direction].running.clear();
            sound.sides[direction].callbacks = {};
        }

        voice::StreamFormat format() const override { return {sound.locked(direction, &Side::hardware).format, 1}; }
        Result<> prepare() override { return step("prepare"); }

        Result<> start(Callbacks callbacks) override
        {
            if (Result<> started = step("start"); !started)
                return started;
            const std::lock_guard held(sound.lock);
            Side& side = sound.sides[direction];
            // The new value is built whole before it replaces the old one, so a first start makes
            // 1 of 0. A failed step has returned by now and isn't counted.
            side = {side.hardware, name, side.starts + 1, std::move(callbacks)};
            return {};
        }

        Result<> step(std::string_view which) const
        {
            return sound.locked(direction, &Side::hardware).failing_step == which ? fail(verbatim("busy")) : Result<>();
        }

        MadeUpSound& sound;
        const Direction direction;
        const std::string name;
    };

    struct System : voice::SoundSystem {
        explicit System(MadeUpSound& sound)
            : sound(sound)
        {
        }

        bool is_there() override { return !default_device(Direction::Output).empty(); }

        std::vector<voice::Device> devices(Direction side) override
        {
            const Hardware hardware = sound.locked(side, &Side::hardware);
            std::vector<voice::Device> devices;
            for (const std::string& name : hardware.devices)
                devices.push_back({name, name, name == hardware.usual});
            return devices;
        }
        std::string default_device(Direction side) override { return sound.locked(side, &Side::hardware).usual; }

        Result<std::unique_ptr<voice::DeviceStream>> open(Direction side, const std::string& name) override
        {
            auto stream = std::make_unique<Stream>(sound, side, name);
            // On failure the stream is destroyed on return; step has released the lock by then,
            // which the destructor needs.
            if (Result<> opened = stream->step("open"); !opened)
                return fail(opened.error());
            return stream;
        }

        MadeUpSound& sound;
    };

    template <typename T> T locked(Direction direction, T Side::* field)
    {
        const std::lock_guard held(lock);
        return sides[direction].*field;
    }

    void exchange(Direction direction, std::span<float> samples)
    {
        // Held during the callback, which must therefore not call back into this class. With no
        // stream started the samples stay as they are.
        const std::lock_guard held(lock);
        if (const auto& on_data = sides[direction].callbacks.on_data)
            on_data(std::as_writable_bytes(samples), 0);
    }

    std::mutex lock;
    std::map<Direction, Side> sides;
};

} // namespace orvane_yorn::tests
