#pragma once
#include "base/system.hpp"
#include "main/program.hpp"

namespace orvane_yorn::tests {

// As the real program's, with the web services' addresses from ORVANE_YORN_SERVICES (the others are off) and the
// forum's keys from ORVANE_YORN_FORUM_KEYS.
inline Launch launch_for_tests(int count, char** words)
{
    Launch launch{.arguments = {words + 1, words + count}, .services = {{"*", ""}}, .automation = true};
    launch.forum_keys = environment("ORVANE_YORN_FORUM_KEYS");
    const json services = parse_json(environment("ORVANE_YORN_SERVICES")).value_or(json::object());
    for (const auto& [name, address] : services.items())
        launch.services[name] = text(address, bare);
    return launch;
}

} // namespace orvane_yorn::tests
