#pragma once
#include "base/descriptor.hpp"
#include "runtime/task.hpp"
#include "video/picture.hpp"

typedef struct _XdpSession XdpSession;

namespace orvane_yorn::video {

// Captures what the user chose in the desktop's own picker or, on X11 without one, the whole screen.
// Lives on one thread, and calls its events there.
class Screen {
public:
    struct Settings {
        int width = 1920, height = 1080, frame_rate = 30; // at most
    };
    enum class State { Capturing, Cancelled, Ended, Failed };
    struct Events {
        std::function<void(State, std::string why)> on_state;
        std::function<void(Sample)> on_picture; // I420
        std::function<void(Preview)> on_preview; // the same, small and seldom
    };

    Screen(const Settings& settings, Events events);
    Screen(const Screen&) = delete;
    ~Screen();

private:
    void capture_without_portal();
    Task<> ask_the_user();
    void run(const std::string& source);
    void fail_with(std::string why) { events.on_state(State::Failed, std::move(why)); }

    const Settings settings;
    const Events events;
    Ref<XdpSession> session;
    Descriptor remote; // PipeWire's
    GstElement* pipeline = nullptr;
    std::thread starter;
    Home home;
    Tasks asking;
};

} // namespace orvane_yorn::video
