/*
 * Holds each command packet until it is acknowledged, and sends it again after a wait drawn from
 * measured round trips. A packet's place in the queue plus the oldest serial is its own serial, so
 * entries leave from the front alone. Each acknowledgement may yield a sample that shapes the
 * waits transmit_due sets next.
 */
#include "protocol/resender.hpp"

#include <algorithm>

namespace orvane_yorn::protocol {

void RoundTrip::measured(Clock::duration sample)
{
    // Needs the old mean, so it goes first. Mean 100 ms, deviation 20 ms and sample 140 ms give a
    // deviation of 25 ms, then a mean of 105 ms.
    deviation = mean ? (3 * deviation + std::chrono::abs(*mean - sample)) / 4 : sample / 2;
    mean = mean ? (7 * *mean + sample) / 8 : sample;
}

Clock::duration RoundTrip::patience(const Pace& pace, int times_sent) const
{
    const Clock::duration shortest = pace.shortest_resend, longest = pace.longest_resend;
    // Unmeasured and with the default pace, the waits are 300, 600, then 1000 ms.
    const Clock::duration first = mean ? std::max(shortest, *mean + 4 * deviation) : 3 * shortest;
    // On a line slower than the longest wait, resending sooner than the round trip would only clog it.
    return std::min(first * (1 << std::min(times_sent - 1, 8)), std::max(longest, mean ? *mean * 3 / 2 : longest));
}

Resender::Resender(Pace pace, Serial first)
    : pace(pace)
    , oldest(first)
{
}

void Resender::add(std::string datagram)
{
    packets.push_back({std::move(datagram)});
}

bool Resender::acknowledge(std::uint16_t id, Moment now)
{
    // Wraps with the 16 bits: when the oldest is 65534, id 1 gives place 3.
    const std::size_t place = static_cast<std::uint16_t>(id - oldest);
    if (place >= packets.size() || packets[place].times_sent == 0 || packets[place].datagram.empty())
        return false;
    // Of a packet sent twice, nobody knows which one was acknowledged.
    if (packets[place].times_sent == 1)
        round_trip.measured(now - packets[place].first_sent);
    packets[place].datagram.clear();
    // A packet acknowledged out of turn stays as an empty entry, or the places behind it would
    // shift.
    for (; !packets.empty() && packets.front().datagram.empty(); ++oldest)
        packets.pop_front();
    return true;
}

void Resender::acknowledge_all()
{
    // Counts the packets, so it must come before they are cleared.
    oldest = next_serial();
    packets.clear();
}

Moment Resender::transmit_due(Moment now, const std::function<void(std::string_view)>& transmit)
{
    // Stays at the maximum when nothing waits.
    Moment next = Moment::max();
    const auto end = packets.begin() + std::min(window, packets.size());
    for (auto packet = packets.begin(); packet != end; ++packet) {
        if (packet->datagram.empty())
            continue;
        if (packet->times_sent == 0)
            packet->first_sent = packet->due = now;
        if (packet->due <= now) {
            transmit(packet->datagram);
            packet->due = now + round_trip.patience(pace, ++packet->times_sent);
        }
        next = std::min(next, packet->due);
    }
    return next;
}

std::optional<Moment> Resender::waiting_since() const
{
    if (packets.empty() || packets.front().times_sent == 0)
        return {};
    return packets.front().first_sent;
}

} // namespace orvane_yorn::protocol
