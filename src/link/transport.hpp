#pragma once
#include "link/connection.hpp"
#include "link/times.hpp"
#include "resolve/resolve.hpp"

#include <thread>

namespace orvane_yorn::link {

// The thread of one connection, with its socket. Made on the core.
class Transport {
public:
    struct Events {
        // On the core, in order. `on_over` is the last, and comes exactly once.
        std::function<void(codec::Line)> on_rows;
        std::function<void(Result<>)> on_over;
        // On the transport's thread.
        std::function<void(const protocol::VoiceFrame&)> on_voice;
    };

    Transport(Limits limits, Events events);
    // Stops without a goodbye.
    ~Transport();

    void start(const resolve::Address& server, ConnectParams params);
    bool has_started() const { return thread.joinable(); }
    Ping ping() const;
    std::chrono::milliseconds steady_for() const;

    // From any thread; they never wait.
    void send(std::string line);
    void send_voice(protocol::Uplink frame);
    void set_voice_encrypted(bool encrypted);
    void leave(std::string quit_message);

private:
    struct Shared;
    class Worker;

    const Limits limits;
    const std::shared_ptr<Shared> shared;
    std::jthread thread;
};

} // namespace orvane_yorn::link
