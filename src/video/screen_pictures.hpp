#pragma once
#include "video/pipeline.hpp"
#include "video/pipewire.hpp"

#include <spa/param/video/raw.h>

namespace orvane_yorn::video {

// What the desktop shares through PipeWire: a screen, or a window that changes its size. (GStreamer's own source goes
// on with the first size, and doesn't know that only a part may count.)
class ScreenPictures {
public:
    // Called on PipeWire's thread.
    struct Events {
        // As BGRx. A still one comes four times a second, for whoever begins to watch.
        std::function<void(const Sample&)> on_picture;
        std::function<void(std::string why)> on_failure;
    };

    // The connection has to outlast it. It shows so many pictures a second at most.
    ScreenPictures(const PipeWire& connection, std::uint32_t node, int frame_rate, Events events);
    ScreenPictures(const ScreenPictures&) = delete;
    ~ScreenPictures();

private:
    void accept(const spa_pod* chosen);
    void read();
    Sample copied(const spa_buffer& buffer) const;
    void show_in(std::int64_t microseconds);
    void show();

    pw_thread_loop* const loop;
    const std::int64_t period; // in microseconds
    const Events events;
    pw_stream* stream = nullptr;
    spa_hook hook = {};
    spa_source* timer = nullptr;
    spa_video_info_raw format = {};
    Sample last;
    std::int64_t due = 0;
};

} // namespace orvane_yorn::video
