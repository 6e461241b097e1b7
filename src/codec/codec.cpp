#include "codec/codec.hpp"

#include "base/text.hpp"
#include "protocol/escape.hpp"

#include <algorithm>
#include <span>

namespace orvane_yorn::codec {
namespace {

constexpr std::string_view padding(" \r\n\0", 4);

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
Row shared_by_later_rows(std::string_view name, Row first)
{
    if (name != "notifyclientmoved" && name != "notifycliententerview" && name != "notifyclientleftview")
        return {};
    std::erase_if(first, [](const auto& entry) {
        const std::string& property = entry.first;
        return property != "cfid" && property != "ctid" && property != "reasonid" && property != "reasonmsg"
            && property != "bantime" && !property.starts_with("invoker");
    });
    return first;
}

// Every row gets a copy of the name and of what is shared, so a short line can stand for far more than itself.
bool is_too_large(std::string_view line, std::string_view name, const Row& shared)
{
    constexpr std::size_t entry_bytes = 128, most_bytes = 64 << 20;
    std::size_t each_row = 2 * entry_bytes + name.size();
    for (const auto& [property, value] : shared)
        each_row += entry_bytes + property.size() + value.size();
    return std::ranges::count(line, '|') * each_row + std::ranges::count(line, ' ') * entry_bytes > most_bytes;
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

bool is_blank(std::string_view line)
{
    return line.find_first_not_of(padding) == line.npos;
}

std::size_t bytes_of(const Line& line)
{
    std::size_t bytes = 0;
    for (const ParsedCommand& item : line)
        bytes += item.name.size() + orvane_yorn::bytes_of(item.row);
    return bytes;
}

Line parse(std::string_view line)
{
    const std::string valid = valid_utf8(line);
    std::string_view rest = valid;
    rest = rest.substr(0, rest.find_last_not_of(padding) + 1);
    if (rest.empty())
        return {};
    const std::string name(rest.substr(0, rest.find_first_of(" |")));
    if (!name.contains('='))
        rest.remove_prefix(name.size());
    if (is_too_large(rest, name, {}))
        return {};
    const std::vector<std::string_view> texts = split(rest, '|');
    Line rows = {{name, read_row(texts.front())}};
    const Row shared = texts.size() > 1 ? shared_by_later_rows(name, rows.front().row) : Row();
    if (!shared.empty() && is_too_large(rest, name, shared))
        return {};
    for (std::string_view text : std::span(texts).subspan(1))
        rows.emplace_back(name, read_row(text)).row.insert(shared.begin(), shared.end());
    return rows;
}

} // namespace orvane_yorn::codec
