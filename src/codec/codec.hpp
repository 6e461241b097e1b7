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

// The rows of one line.
using Line = std::vector<ParsedCommand>;

// About what it takes in memory.
std::size_t bytes_of(const Line& line);

std::string unescape(std::string_view text);

bool is_blank(std::string_view line);

// name a=1 b=2|a=3 b=4
// No rows for a blank line, and for one whose rows would take more than 64 MiB.
Line parse(std::string_view line);

} // namespace orvane_yorn::codec
