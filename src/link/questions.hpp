#pragma once
#include "codec/codec.hpp"
#include "link/command.hpp"
#include "runtime/task.hpp"

namespace orvane_yorn::link {

inline constexpr Loop::Time usual_patience = 15s;

// The commands of one connection that still wait for their "error" line, and which lines belong to which of them.
class Questions {
public:
    using Answered = std::function<void(Result<Rows>)>;
    // `steady_for` tells how long the server has been within reach.
    explicit Questions(std::function<Loop::Time()> steady_for = [] { return Loop::Time::max(); })
        : steady_for(std::move(steady_for))
    {
    }
    Questions(const Questions&) = delete;
    ~Questions() { fail_all({"error.connectionClosed"}); }

    // The line to send.
    std::string ask(const Command& command, Loop::Time patience, Answered answered);
    // Every line from the server, in order.
    void take(const codec::Line& line);
    void fail_all(const Error& error);
    // Whether a command of that name still waits for its answer.
    bool awaits(std::string_view command_name) const;
    // Whether this line ends a command that the program has sent of its own accord.
    bool ends_own_question(const codec::ParsedCommand& line) const;

private:
    struct Pending {
        Command command;
        Parameters subjects; // what its rows may not contradict
        std::string code;
        std::uint64_t asked_at; // before the line of that number
        Answered give;
        Loop::Timer deadline;
    };
    struct Held {
        codec::Line rows;
        std::string code; // "" when no row has one
        std::uint64_t number;
        std::size_t bytes;
    };
    enum class Claim { None, Possible, Certain };

    void wait_for_answer(const std::string& code, Loop::Time patience, Loop::Time pause, Loop::Time latest);
    static Claim claim(const Pending& question, const Held& line);
    Claim best_claim(const Held& line) const;
    void complete(const Row& error_line);
    std::vector<codec::Line> take_lines_of(const Pending& question, Claim others_need);

    const std::function<Loop::Time()> steady_for;
    std::map<std::string, Pending, std::less<>> pending; // by return code
    std::vector<Held> held;
    std::size_t held_bytes = 0;
    std::uint64_t count = 0, lines_taken = 0;
};

} // namespace orvane_yorn::link
