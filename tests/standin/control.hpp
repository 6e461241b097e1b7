#pragma once
#include "base/json.hpp"
#include "runtime/task.hpp"
#include "standin/host.hpp"
#include "standin/speech.hpp"

namespace orvane_yorn::standin {

// A stand-in that another process gives orders to; tests/program/standin.mjs lists them.
class Control {
public:
    explicit Control(Options options);

    // {"do": NAME, …} gives {"value": …} or {"error": TEXT}.
    Task<json> obey(json order);

    Host host;
    Mouths mouths{host.world};
    std::vector<std::string> heard; // the latest lines from clients
};

} // namespace orvane_yorn::standin
