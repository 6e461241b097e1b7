#pragma once
#include "voice/sound_system.hpp"

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

struct pa_context;
struct pa_threaded_mainloop;

namespace orvane_yorn::voice {

// What PulseAudio or PipeWire tells of its devices. Both speak PulseAudio's protocol; the sound goes through ALSA.
class SoundServer {
public:
    struct View {
        std::vector<Device> inputs, outputs; // what hears the speakers comes after the microphones
        // Without a microphone, a stream that names no device records what the speakers play.
        bool has_usual_input = false, has_usual_output = false;

        bool operator==(const View&) const = default;
    };

    // `on_change` is called on a thread of the server's own.
    explicit SoundServer(std::function<void()> on_change);
    ~SoundServer();

    // Nothing while no server answers. Waits a moment for its first answer.
    std::optional<View> view();

    // For the thread that records from it. A server puts the stream of a microphone that is unplugged elsewhere, maybe
    // on what the speakers play, so this has to know at once. "default" is what the user has chosen on the desktop.
    bool still_has_input(const std::string& name) const;

private:
    // On the server's thread.
    void follow_state();
    void ask();
    void answered();

    // With the loop's lock.
    void connect();
    void disconnect();

    void know(std::optional<View> now);
    void on_input_removed(std::uint32_t index);

    const std::function<void()> on_change;
    pa_threaded_mainloop* const loop;
    pa_context* context = nullptr;

    struct Answers;
    std::shared_ptr<Answers> answers; // while a question is under way
    bool is_outdated = false;

    mutable std::mutex lock;
    std::condition_variable news;
    std::optional<View> known;
    std::map<std::uint32_t, std::string> input_names;
    bool is_undecided = false;
};

} // namespace orvane_yorn::voice
