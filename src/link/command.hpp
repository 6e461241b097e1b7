#pragma once
#include "base/result.hpp"
#include "base/row.hpp"

namespace orvane_yorn::link {

// A pair named "|" begins the next row.
using Parameters = std::vector<std::pair<std::string, std::string>>;

struct Command {
    std::string name;
    Parameters parameters;
    // Many commands are answered by notifications. Those of these names count as this command's rows.
    std::vector<std::string> gather;
    std::vector<std::string> flags;
};

// name a=1 return_code=yorn-7|a=2 -flag
std::string build_command(const Command& command, std::string_view return_code = {});

// What an "error" line with an id other than 0 means to the user.
Error server_error(const Row& error_line);

} // namespace orvane_yorn::link
