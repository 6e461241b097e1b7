#pragma once
#include "base/result.hpp"
#include "runtime/bell.hpp"

#include <functional>
#include <memory>
#include <span>
#include <vector>

// The system's sound devices. One thread opens them, while another one may look which there are; every call may block.
namespace orvane_yorn::voice {

enum class Direction { Input, Output };

// In the order in which they are preferred. The engine works with the first four.
enum class SampleFormat { F32, I32, I16, U16, I8, U8, U32, F64 };

struct StreamFormat {
    SampleFormat sample = SampleFormat::F32;
    unsigned channels = 2;
    unsigned rate = 48000;
};

struct Device {
    std::string name; // what it is opened by
    std::string label; // what people call it
    bool is_usual = false; // the system's default

    bool operator==(const Device&) const = default;
};

// An open device. Once it is destroyed it calls nobody any more.
class DeviceStream {
public:
    // Both are called on a real-time thread of the stream's own.
    struct Callbacks {
        // Interleaved frames, to be read or to be filled. `delay_ms` lies between them and the air.
        std::function<void(std::span<std::byte> frames, unsigned delay_ms)> on_data;
        // For speakers: whether there will be nothing to hear until further notice. They may stand still then.
        std::function<bool()> is_quiet;
        // Rings when that may have ended.
        const Bell* news = nullptr;
        // The stream is lost.
        std::function<void(std::string)> on_error;
        // For a microphone: whether it has stopped giving sound, though nothing is wrong with it. Another program may
        // hold it.
        std::function<void(bool)> on_stall;
    };

    virtual ~DeviceStream() = default;

    virtual StreamFormat format() const = 0;
    virtual Result<> prepare() = 0;
    virtual Result<> start(Callbacks callbacks) = 0;
};

class SoundSystem {
public:
    virtual ~SoundSystem() = default;

    // Whether it runs on this machine.
    virtual bool is_there() { return true; }
    // Opens none of them: a device that is in use is listed too.
    virtual std::vector<Device> devices(Direction direction) = 0;
    // What to open for whoever follows the system's choice; "" when there is none.
    virtual std::string default_device(Direction direction) = 0;
    virtual Result<std::unique_ptr<DeviceStream>> open(Direction direction, const std::string& name) = 0;
    // `tell` is called on any thread when devices have come or gone, as far as the system says so.
    virtual void on_change(std::function<void()>) {}
};

// The sound cards themselves.
std::unique_ptr<SoundSystem> alsa_sound_system();
// PulseAudio or PipeWire.
std::unique_ptr<SoundSystem> sound_server();

// The two ways to the devices. The server is preferred where one runs: it shares the cards among all programs.
struct SoundSystems {
    std::unique_ptr<SoundSystem> server, cards;
};

} // namespace orvane_yorn::voice
