#pragma once
#include "session/tab.hpp"

namespace orvane_yorn::session {

// What one connection may cost in memory, and in time of the core and of the page. No real server comes near either
// limit; a hostile one loses its connection, and the other tabs go on.
class Allowance {
public:
    // What is done for the server outside its lines: its tree is built, and the windows take its news. Collected with
    // the next line.
    struct Debt {
        std::chrono::nanoseconds time{};
    };

    // What features keep for the tab, in bytes. Each says how to weigh it when the tab enters its server.
    struct Kept {
        std::map<std::string_view, std::size_t (*)(Tab&)> by_feature;
    };

    explicit Allowance(Tab& tab)
        : tab(tab)
    {
    }

    void begin_line();
    // Before each row of the line; false once the server has asked too much.
    bool covers(const Row& row);
    void end_line();

    // What an event takes the page, about.
    static std::chrono::nanoseconds time_to_show(const json& event);

    bool exceeded = false;

private:
    Tab& tab;
    std::size_t unweighed_bytes = 0;
    std::chrono::nanoseconds strain{};
    std::chrono::nanoseconds work_mark{};
    std::chrono::steady_clock::time_point line_mark = std::chrono::steady_clock::now();
};

} // namespace orvane_yorn::session
