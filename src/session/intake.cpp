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

// Whoever has waited for it goes on before the next one is taken in: what they do with an answer must not undo the news
// behind it.
void Intake::work()
{
    const auto began = thread_time();
    auto [bytes, job] = std::move(waiting.front());
    waiting.pop_front();
    waiting_bytes -= bytes;
    job();
    const std::chrono::nanoseconds took = thread_time() - began;
    const protocol::Moment now = protocol::Clock::now();
    throttle.spend(std::chrono::duration_cast<protocol::Clock::duration>(took), now);
    Loop::Time rest{};
    if ((worked += took) >= longest_turn) {
        worked = {};
        rest = std::max(rest, std::chrono::ceil<Loop::Time>(throttle.rests_until() - now));
    } else if (waiting.empty()) {
        return;
    }
    next_turn = Loop::here().after(rest, [this] {
        next_turn.reset();
        if (!waiting.empty())
            work();
    });
}

} // namespace orvane_yorn::session
