#pragma once
#include "runtime/loop.hpp"
#include "video/speaker.hpp"

#include <atomic>
#include <string>
#include <thread>

namespace orvane_yorn::video {

// The video thread. It listens on the loopback address, under a path that nobody can guess, to pages of one origin.
class Studio {
public:
    // Both may take most of a second, so neither belongs on the core.
    Studio(std::string page_origin, OpenSpeaker open_speaker);
    Studio(const Studio&) = delete;
    ~Studio();

    // "ws://127.0.0.1:PORT/SECRET"
    const std::string& address() const { return own_address; }
    // How many peer connections and captures there are.
    int lines() const { return count; }

private:
    void run(const std::string& page_origin, const OpenSpeaker& open_speaker, std::promise<std::string> address);

    std::atomic<int> count = 0;
    std::atomic<bool> is_over = false;
    std::string own_address;
    Loop::Address loop;
    std::thread thread;
};

// How the desktop lets a program capture the screen.
enum class CaptureWay { Picker, WholeScreen, None };
// Asks the session bus, so it blocks for a moment.
CaptureWay find_capture_way();

} // namespace orvane_yorn::video
