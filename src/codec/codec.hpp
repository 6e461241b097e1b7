#pragma once
#include "base/row.hpp"

namespace orvane_yorn::codec {

// One row of a line from the server.
struct ParsedCommand {
    // A reply has no name: its line's first token stands here, as received ("cid=5").
    std::string name;
    // All properties, unescaped and valid UTF-8; that first token too.
    Row row;

    bool is_reply() const { return name.contains('='); }
};

std::string unescape(std::string_view text);

bool is_blank(std::string_view line);

// name a=1 b=2|a=3 b=4
// No rows for a blank line, and for one whose rows would take more than 64 MiB.
std::vector<ParsedCommand> parse(std::string_view line);

} // namespace orvane_yorn::codec
