#include "session/intake.hpp"

#include "base/system.hpp"

namespace orvane_yorn::session {
namespace {

constexpr std::size_t most_waiting_bytes = 128 << 20;
constexpr auto longest_turn = 10ms;

} // namespace

bool Intake::add(std::size_t bytes, Job job)
{
    waiting.emplace_back(bytes, std::move(job));
    waiting_bytes += bytes;
    if (!next_turn)
        work();
    return waiting_bytes <= most_waiting_bytes;
}

void Intake::work()
{
    const auto began = thread_time();
    while (!waiting.empty() && worked + thread_time() - began < longest_turn) {
        auto [bytes, job] = std::move(waiting.front());
        waiting.pop_front();
        waiting_bytes -= bytes;
        job();
    }
    const std::chrono::nanoseconds took = thread_time() - began;
    const protocol::Moment now = protocol::Clock::now();
    throttle.spend(std::chrono::duration_cast<protocol::Clock::duration>(took), now);
    if ((worked += took) < longest_turn)
        return;
    const auto rest = std::chrono::ceil<Loop::Time>(throttle.rests_until() - now);
    next_turn = Loop::here().after(std::max<Loop::Time>(rest, 0ms), [this] {
        worked = {};
        next_turn.reset();
        work();
    });
}

} // namespace orvane_yorn::session
