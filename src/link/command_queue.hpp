#pragma once
#include "link/questions.hpp"

namespace orvane_yorn::link {

// The one way of all commands to a server. Servers refuse those that come too quickly, and ban who goes on all the
// same. So the queue knows what it has sent lately and what this server bears, and lets the user's own commands pass.
// What was refused for its pace has had no effect: it is sent again after the pause that the server asks for.
class CommandQueue {
public:
    // The number that somebody has now, or why they can't be reached.
    using FindPerson = std::function<Result<std::int64_t>(const Person&)>;

    // `send` takes the lines; `steady_for` tells how long the server has been within reach. A server of which nothing
    // is known yet gets `first_pace` commands in a second.
    CommandQueue(std::function<void(std::string)> send, FindPerson find_person, std::function<Loop::Time()> steady_for,
                 std::size_t first_pace);
    CommandQueue(const CommandQueue&) = delete;
    ~CommandQueue() { end({"error.connectionClosed"}); }

    // Sent at once if the server bears it. The answer is the command's rows, the server's error, or an error when
    // `patience` runs out. What a server refuses for its pace for half a minute is refused. A command for somebody who
    // has left before its turn isn't sent.
    Later<Result<Rows>> ask(Command command, Loop::Time patience);
    // The connection is over: whoever waits gets this error. The next one may bear more, or less.
    void end(const Error& error);

    // Take the server's lines.
    Questions questions;

private:
    // Who passes whom, and among equals who came first.
    using Place = std::pair<int, std::uint64_t>;
    struct Entry {
        Command command;
        Loop::Time patience, latest;
        Later<Result<Rows>>::Giver give;
    };
    struct Sent {
        Place place;
        Loop::Time at;
        bool is_answered = false;
    };
    struct Pace {
        std::size_t most; // commands in a second, unless some were refused lately
        std::size_t too_many = 0; // were refused last
        std::optional<Error> refusal; // the last one for its sake
        int refused_in_a_row = 0;
        Loop::Time quiet_until{}, next_in_passing{};
        std::deque<Sent> lately; // within the last second
        int borne = 0; // since it was last given more
    };

    void send_what_may_go();
    void send_now(Place place, Entry entry);
    void take_answer(Place place, const Entry& entry, Result<Rows> answer);
    void slow_down(const Error& refusal);
    void try_more();
    std::size_t most_now() const;
    // As far as it is known now.
    Loop::Time turn_of(const Command& command);

    const std::function<void(std::string)> send;
    const FindPerson find_person;
    const std::size_t first_pace;
    std::map<Place, Entry> waiting;
    std::uint64_t count = 0;
    Pace pace{first_pace};
    Loop::Timer wake;
};

} // namespace orvane_yorn::link
