#pragma once
#include "base/descriptor.hpp"
#include "runtime/wait.hpp"
#include "video/picture.hpp"

typedef struct _XdpSession XdpSession;

namespace orvane_yorn::video {

class PipeWire;
class ScreenPictures;

// Captures a camera, what the user chooses in the desktop's own picker, or, on X11, the whole screen.
// Lives on one thread, and calls its events there.
class Capture {
public:
    struct Size {
        int width = 1920, height = 1080, frame_rate = 30; // at most
    };
    struct Settings {
        std::optional<std::string> camera; // its id
        bool is_whole_screen = false; // as the user has read; else the desktop asks them what to show
        std::shared_ptr<Gate> cameras; // one at a time: a camera may not open twice
        std::shared_ptr<Curtain> curtain; // null shows the room as it is
        Size picture, preview;
    };
    enum class State { Capturing, Cancelled, Ended, Failed };
    struct Events {
        std::function<void(State, std::string why)> on_state;
        std::function<void(Sample)> on_picture; // I420
        std::function<void(Preview)> on_preview; // the same, small and seldom
        std::function<void(Preview)> on_bare; // what is in front of the curtain and behind it, to find the person in
    };

    Capture(const Settings& settings, Events events);
    Capture(const Capture&) = delete;
    ~Capture();

private:
    Task<> open_camera();
    Task<> open_screen();
    void capture_whole_screen();
    void follow(std::uint32_t node, const Descriptor& connection);
    void run(const std::string& source);
    Events watched_events();
    void expect_picture();
    void fail_with(std::string why) { events.on_state(State::Failed, std::move(why)); }

    const Settings settings;
    const Events events;
    Ref<XdpSession> session;
    Descriptor remote; // PipeWire's
    std::optional<Gate::Pass> turn;
    std::unique_ptr<PipeWire> watch;
    std::unique_ptr<ScreenPictures> shared;
    GstElement* pipeline = nullptr;
    std::thread starter;
    Loop::Timer silence;
    bool has_begun = false;
    Home home;
    Tasks asking;
};

} // namespace orvane_yorn::video
