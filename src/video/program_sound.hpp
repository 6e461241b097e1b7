#pragma once
#include "base/pulse.hpp"
#include "runtime/home.hpp"

#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <vector>

namespace orvane_yorn::video {

// What all other programs play, as one sound. Each is recorded for itself: in the speakers' whole sound there are the
// voices of those who are to hear it, and they would hear themselves. Lives on one thread, and calls its events there.
class ProgramSound {
public:
    // Interleaved stereo at 48 kHz, in pieces of 20 ms. It goes on while nobody plays anything.
    using Piece = std::vector<std::int16_t>;
    struct Events {
        std::function<void(bool is_there)> on_state; // without a sound server there is none, and nothing comes after it
        std::function<void(const Piece&)> on_piece;
    };

    explicit ProgramSound(Events events);
    ProgramSound(const ProgramSound&) = delete;
    ~ProgramSound();

    // How long ago a piece sounded when it comes. It changes more slowly than time passes. From any thread.
    std::chrono::milliseconds lag() const { return std::chrono::milliseconds(std::lround(smooth_lag_ms)); }

private:
    struct Program;

    void follow_state();
    void look();
    void take_in(const pa_sink_input_info& info);
    void meet(Program& program, const pa_client_info* client);
    void record(Program& program, const char* monitor);
    void mix(pa_time_event* timer);
    void mix_piece();

    const Events events;
    const Home home;
    PulseConnection server;
    std::uint64_t due = 0; // when the next piece is, by the server's clock in microseconds
    std::uint64_t next_look = UINT64_MAX; // for those of whom nothing was known yet
    std::atomic<double> smooth_lag_ms = 85; // which is usual
    std::map<std::uint32_t, std::unique_ptr<Program>> programs; // by the number that the server gives their sound
};

} // namespace orvane_yorn::video
