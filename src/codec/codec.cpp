#include "codec/codec.hpp"

#include "base/text.hpp"
#include "protocol/escape.hpp"

namespace orvane_yorn::codec {
namespace {

Row read_row(std::string_view text)
{
    Row row;
    for (std::string_view token : split(text, ' ')) {
        std::size_t at = token.find('=');
        if (!token.empty())
            row[std::string(token.substr(0, at))] = at == token.npos ? "" : unescape(token.substr(at + 1));
    }
    return row;
}

// When several clients move together, the server says where and why in the first row only.
void share_first_row(std::vector<ParsedCommand>& rows)
{
    const std::string& name = rows.front().name;
    if (name != "notifyclientmoved" && name != "notifycliententerview" && name != "notifyclientleftview")
        return;
    for (const auto& [property, value] : rows.front().row)
        if (property == "cfid" || property == "ctid" || property == "reasonid" || property == "reasonmsg"
            || property == "bantime" || property.starts_with("invoker"))
            for (ParsedCommand& later : rows)
                later.row.try_emplace(property, value);
}

} // namespace

std::string unescape(std::string_view text)
{
    std::string plain;
    plain.reserve(text.size());
    for (std::size_t at = 0; at < text.size(); ++at) {
        std::size_t letter =
            text[at] == '\\' && at + 1 < text.size() ? protocol::escape_letters.find(text[at + 1]) : text.npos;
        plain += letter == text.npos ? text[at] : protocol::escaped_characters[letter];
        at += letter != text.npos;
    }
    return plain;
}

std::vector<ParsedCommand> parse(std::string_view line)
{
    const std::string valid = valid_utf8(line);
    std::string_view rest = valid;
    rest = rest.substr(0, rest.find_last_not_of(std::string_view(" \r\n\0", 4)) + 1);
    if (rest.empty())
        return {};
    const std::string name(rest.substr(0, rest.find_first_of(" |")));
    if (!name.contains('='))
        rest.remove_prefix(name.size());
    std::vector<ParsedCommand> rows;
    for (std::string_view text : split(rest, '|'))
        rows.push_back({name, read_row(text)});
    share_first_row(rows);
    return rows;
}

} // namespace orvane_yorn::codec
