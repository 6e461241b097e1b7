#pragma once
#include "codec/codec.hpp"
#include "link/command.hpp"
#include "runtime/task.hpp"

namespace orvane_yorn::link {

inline constexpr Loop::Time usual_patience = 15s;

// The commands of one connection that still wait for their "error" line, and which rows belong to which of them.
class Questions {
public:
    struct Asked {
        std::string line;
        Later<Result<Rows>> answer;
    };

    Questions() = default;
    Questions(const Questions&) = delete;
    ~Questions() { fail_all({"Verbindung geschlossen"}); }

    Asked ask(const Command& command, Loop::Time patience);
    // Every row from the server, in order.
    void take(const codec::ParsedCommand& item);
    void fail_all(const Error& error);

private:
    // The return code may stand in any one row of a line, and the rows must keep their order.
    template <typename Value> using ByArrival = std::map<std::uint64_t, Value>;

    struct Pending {
        std::vector<std::string> gather;
        bool (*is_harmless)(const Error&);
        ByArrival<Row> rows;
        Later<Result<Rows>>::Giver give;
        Loop::Timer deadline;
    };

    bool is_wanted(const codec::ParsedCommand& item) const;
    void complete(const Row& error_line);

    std::map<std::string, Pending, std::less<>> pending; // by return code
    ByArrival<codec::ParsedCommand> unclaimed; // rows since the last "error" line
    std::size_t held_bytes = 0;
    std::uint64_t count = 0, arrivals = 0;
};

} // namespace orvane_yorn::link
