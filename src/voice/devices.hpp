#pragma once
#include "runtime/home.hpp"
#include "runtime/pool.hpp"
#include "runtime/task.hpp"
#include "voice/capture.hpp"
#include "voice/mixer.hpp"

namespace orvane_yorn::voice {

// The device with the chosen id, else that with the chosen label; nothing stands for the default.
std::optional<std::string> pick_device(const std::vector<Device>& devices, const DeviceChoice& choice);

// Keeps the speakers open, and the microphone while it is wanted. Lives on the core; whatever may block is done on a
// thread of its own.
class Devices {
public:
    struct Events {
        std::function<void()> on_change; // of an `error` or `is_input_open`
        // Another one stands in for a chosen device that is away; "" when it is back.
        std::function<void(Direction, const std::string& chosen, const std::string& stand_in)> on_stand_in;
        std::function<void()> on_list_change; // some have come or gone, or another one is the usual one
    };

    // `prefs` has what the user has chosen.
    Devices(SoundSystems systems, const AudioPrefs& prefs, Mixer& mixer, Capture& capture, Events events);
    ~Devices();

    // Opens both streams, or closes and opens them again.
    void reopen();
    void want_input(bool wanted);

    bool is_input_open() const { return !input.place.name.empty(); }
    // What stands in its way.
    const std::optional<Error>& error(Direction direction) const
    {
        return (direction == Direction::Input ? input : output).error;
    }
    // The newest of the two.
    const std::optional<Error>& error() const;
    // The answer to "voice:get-devices".
    Task<json> list();

private:
    struct Place {
        SoundSystem* system = nullptr;
        std::string name; // of a device; "" for none

        bool operator==(const Place&) const = default;
    };

    struct Opened {
        Place place;
        std::string chosen, stand_in;
    };

    struct Side {
        const Direction direction;
        bool wanted = false;
        bool stale = false; // has to be closed, and opened if it is wanted
        Place place; // where it is open
        std::string away; // the chosen one while another stands in for it
        std::optional<Error> error;
        Loop::Time opened{-1h};
        Loop::Timer retry;
        std::unique_ptr<DeviceStream> stream; // the devices' thread's, as the next one
        std::string followed; // the label of what the desktop had chosen last
    };

    // On the core.
    const DeviceChoice& choice_for(Direction direction) const
    {
        return direction == Direction::Input ? prefs.input : prefs.output;
    }
    void settle();
    Task<> renew_stale();
    Task<> watch();
    Task<> look();
    void note_outcome(Side& side, const Result<Opened>& opened);
    void note_stand_in(Side& side, const Opened& opened);
    void stream_failed(Side& side, const std::string& why);
    void input_stalled(bool stands_still);

    // On the devices' thread; `entries` on the lister.
    SoundSystem& system_for(const DeviceChoice& choice) const;
    Place resolve(Direction direction, const DeviceChoice& choice) const;
    json entries(Direction direction, const DeviceChoice& choice) const;
    Result<Opened> open(Side& side, const DeviceChoice& choice);
    Opened described(Side& side, const DeviceChoice& choice, const Place& place) const;
    void close(Side& side);

    const SoundSystems systems;
    const AudioPrefs& prefs;
    Mixer& mixer;
    Capture& capture;
    const Events events;
    Side output{Direction::Output, true}, input{Direction::Input};
    const Side* failed_last = &output;
    bool renewing = false, changed_meanwhile = false;
    const Home home;
    Tasks tasks;
    Pool thread{"yorn-audio-devices", 1}, lister{"yorn-audio-list", 1};
};

} // namespace orvane_yorn::voice
