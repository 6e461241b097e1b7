#pragma once
#include "base/system.hpp"
#include "protocol/packet.hpp"

#include <deque>
#include <functional>

namespace orvane_yorn::protocol {

// Goes on while the machine sleeps: a server doesn't wait for it.
struct Clock {
    using duration = std::chrono::nanoseconds;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<Clock>;
    static constexpr bool is_steady = true;

    static time_point now() { return time_point(time_since_boot()); }
};
using Moment = Clock::time_point;

struct Pace {
    std::chrono::milliseconds shortest_resend{100}, longest_resend{1000};
    std::chrono::milliseconds ping{1000};
    std::chrono::milliseconds silence{30'000};
    std::chrono::milliseconds silence_after_move{5000};
};

// The round trip and how much it varies, smoothed as in TCP (RFC 6298).
class RoundTrip {
public:
    void measured(Clock::duration sample);
    // How long to wait for the acknowledgement of a packet that has gone out so many times.
    Clock::duration patience(const Pace& pace, int times_sent) const;
    // 0 as long as nothing was measured.
    Clock::duration average() const { return mean.value_or(Clock::duration()); }
    Clock::duration variation() const { return deviation; }

private:
    std::optional<Clock::duration> mean;
    Clock::duration deviation{};
};

// Command packets until they are acknowledged, each with a timer of its own.
class Resender {
public:
    // No packet leaves that is further ahead of the oldest unacknowledged one: the receiver would drop it.
    static constexpr std::size_t window = 128;

    Resender(Pace pace, Serial first);

    Serial next_serial() const { return oldest + packets.size(); }
    void add(std::string datagram);
    // False when no packet waited for that.
    bool acknowledge(std::uint16_t id, Moment now);
    void acknowledge_all();
    // Sends what is due, and tells when to look again.
    Moment transmit_due(Moment now, const std::function<void(std::string_view)>& transmit);

    std::size_t waiting() const { return packets.size(); }
    // When the oldest unacknowledged packet first went out.
    std::optional<Moment> waiting_since() const;

    RoundTrip round_trip;

private:
    struct Waiting {
        std::string datagram; // empty once it is acknowledged
        int times_sent = 0;
        Moment first_sent, due;
    };

    const Pace pace;
    Serial oldest;
    std::deque<Waiting> packets;
};

} // namespace orvane_yorn::protocol
