/*
 * Parses any bytes as a command and requires valid UTF-8 in every name and value.
 */
#include "base/text.hpp"
#include "codec/codec.hpp"
#include "protocol/escape.hpp"
#include "target.hpp"

namespace orvane_yorn {

void fuzz::try_input(std::string_view bytes)
{
    for (const codec::ParsedCommand& item : codec::parse(bytes))
        for (const auto& [property, value] : item.row)
            require(valid_utf8(property) == property && valid_utf8(value) == value);

    // No text can break out of its value.
    const std::vector<codec::ParsedCommand> rows = codec::parse("say text=" + protocol::escape_cmd(bytes) + " end");
    // An unescaped space would add a property and an unescaped bar a row, so exactly these two
    // entries must come back.
    require(rows.size() == 1 && rows.front().row == Row{{"text", valid_utf8(bytes)}, {"end", ""}});
}

} // namespace orvane_yorn
