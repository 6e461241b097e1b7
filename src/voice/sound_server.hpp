#pragma once
#include "voice/sound_system.hpp"

#include <condition_variable>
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

private:
    // On the server's thread.
    void follow_state();
    void ask();
    void answered();

    // With the loop's lock.
    void connect();
    void disconnect();

    void know(std::optional<View> now);

    const std::function<void()> on_change;
    pa_threaded_mainloop* const loop;
    pa_context* context = nullptr;

    struct Answers;
    std::shared_ptr<Answers> answers; // while a question is under way
    bool is_outdated = false;

    std::mutex lock;
    std::condition_variable news;
    std::optional<View> known;
    bool is_undecided = false;
};

} // namespace orvane_yorn::voice
