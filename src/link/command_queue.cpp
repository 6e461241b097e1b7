#include "link/command_queue.hpp"

#include "link/refusals.hpp"

#include <algorithm>
#include <cmath>

namespace orvane_yorn::link {

constexpr Loop::Time longest_insistence = 30s;
constexpr std::size_t most_tried = 100; // commands in a second
constexpr double haste = 0.05; // on the way back: from one command a second to ten in eight seconds

CommandQueue::CommandQueue(std::function<void(std::string)> send, FindPerson find_person,
                           std::function<Loop::Time()> steady_for, std::size_t first_pace)
    : questions(std::move(steady_for))
    , send(std::move(send))
    , find_person(std::move(find_person))
    , first_pace(first_pace)
{
}

Later<Result<Rows>> CommandQueue::ask(Command command, Loop::Time patience)
{
    const Place place(int(command.is_by_itself) + int(command.can_wait), ++count);
    Later<Result<Rows>> answer;
    waiting.emplace(place,
                    Entry{std::move(command), patience, Loop::here().now() + longest_insistence, answer.giver()});
    send_what_may_go();
    return answer;
}

void CommandQueue::end(const Error& error)
{
    for (auto& [place, entry] : std::exchange(waiting, {}))
        entry.give(fail(error));
    questions.fail_all(error);
    pace = {first_pace};
    wake.reset();
}

void CommandQueue::send_what_may_go()
{
    wake.reset();
    while (!waiting.empty()) {
        const Loop::Time now = Loop::here().now();
        const auto& [command, patience, latest, give] = waiting.begin()->second;
        const bool is_refused = now < pace.quiet_until && now >= latest && !command.can_wait;
        if (const Loop::Time turn = turn_of(command); turn > now && !is_refused) {
            const Loop::Time next_look = latest > now ? std::min(turn, latest) : turn;
            wake = Loop::here().after(next_look - now, [this] { send_what_may_go(); });
            return;
        }
        auto next = waiting.extract(waiting.begin());
        if (is_refused)
            next.mapped().give(fail(*pace.refusal));
        else if (const auto& is_wanted = next.mapped().command.is_wanted; is_wanted && !is_wanted())
            next.mapped().give(Rows());
        else
            send_now(next.key(), std::move(next.mapped()));
    }
}

Loop::Time CommandQueue::turn_of(const Command& command)
{
    const Loop::Time now = Loop::here().now();
    std::deque<Sent>& lately = pace.lately;
    while (!lately.empty() && lately.front().at + 1s <= now)
        lately.pop_front();
    const std::size_t most = most_now();
    // The user needn't wait for what the program does by itself.
    const std::size_t share = command.can_wait ? most / 2 : command.is_by_itself ? most * 4 / 5 : most;
    // Near the limit one goes after the other, or a refused one would come after those that were asked for later.
    const bool may_be_refused = 2 * lately.size() >= most && !std::ranges::all_of(lately, &Sent::is_answered);
    const bool is_full = lately.size() >= std::max<std::size_t>(share, 1) || may_be_refused;
    return std::max(
        {is_full ? lately.front().at + 1s : now, command.can_wait ? pace.next_in_passing : now, pace.quiet_until});
}

void CommandQueue::send_now(Place place, Entry entry)
{
    Command command = entry.command;
    for (Parameter& parameter : command.parameters) {
        if (!parameter.person)
            continue;
        const Result<std::int64_t> number = find_person(*parameter.person);
        if (!number)
            return entry.give(fail(number.error()));
        parameter.second = std::to_string(*number);
    }
    const Loop::Time now = Loop::here().now();
    pace.lately.push_back({place, now});
    if (command.can_wait)
        pace.next_in_passing = now + 5000ms / int(most_now());
    if (command.on_way)
        command.on_way(true);
    const Loop::Time patience = entry.patience;
    auto answered = [this, place, entry = std::move(entry)](Result<Rows> answer) {
        take_answer(place, entry, std::move(answer));
    };
    send(questions.ask(command, patience, std::move(answered)));
}

void CommandQueue::take_answer(Place place, const Entry& entry, Result<Rows> answer)
{
    for (Sent& sent : pace.lately)
        sent.is_answered |= sent.place == place;
    if (!answer && is_flooding(answer.error())) {
        slow_down(answer.error());
        if (entry.command.on_way)
            entry.command.on_way(false);
        waiting.emplace(place, entry);
    } else {
        try_more();
        entry.give(std::move(answer));
    }
    send_what_may_go();
}

// What a server refuses may count as well, so whoever is refused again at once waits longer.
void CommandQueue::slow_down(const Error& refusal)
{
    const Loop::Time now = Loop::here().now();
    if (now >= pace.quiet_until) { // else it belongs to the same burst
        pace.too_many = most_now();
        pace.most = std::max(first_pace, pace.too_many * 2 / 3);
        pace.refused_in_a_row = std::min(pace.refused_in_a_row + 1, 3);
    }
    const Loop::Time pause = std::max<Loop::Time>(wanted_pause(refusal), 500ms * (1 << pace.refused_in_a_row));
    pace.quiet_until = std::max(pace.quiet_until, now + pause);
    pace.refusal = refusal;
}

// A server that takes all that it gets may bear more.
void CommandQueue::try_more()
{
    pace.refused_in_a_row = 0;
    if (pace.lately.size() < pace.most || pace.most >= most_tried || ++pace.borne < 5)
        return;
    pace.borne = 0;
    ++pace.most;
}

// After a refusal two thirds of what was too many, soon nearly as many again, and after some hesitation ever more: a
// limit that stays is met seldom, and one that was there for a moment is soon forgotten.
std::size_t CommandQueue::most_now() const
{
    if (!pace.refusal)
        return pace.most;
    const double since = std::chrono::duration<double>(Loop::here().now() - pace.quiet_until).count();
    const double hesitation = std::cbrt(double(pace.too_many) / 3 / haste);
    const double regained = double(pace.too_many) + haste * std::pow(since - hesitation, 3);
    return std::size_t(std::clamp(regained, 1.0, double(pace.most)));
}

} // namespace orvane_yorn::link
