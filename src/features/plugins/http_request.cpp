/*
 * Reads one HTTP request out of bytes that arrive in pieces, and writes the bytes of an answer.
 * The reader gathers pieces until the blank line after the head, takes the head apart, and then
 * fills the body up to the announced length. Its state goes from Head to Body to Whole, or from
 * Head to Refused with the status to answer; in the last two further bytes change nothing. Answers
 * announce their length and close the connection.
 */
#include "features/plugins/http_request.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <fmt/format.h>
#include <glib.h>

namespace orvane_yorn::features::plugins {
namespace {

// 64 << 20 is 67,108,864 bytes; a body of exactly that length is still taken.
constexpr std::size_t longest_head = 65'536, longest_body = 64 << 20;
constexpr std::string_view line_end = "\r\n", head_end = "\r\n\r\n";

// A status that isn't in the table still gets a phrase: 418 goes out as "HTTP/1.1 418 Status".
std::string_view phrase(int status)
{
    static const std::map<int, std::string_view> phrases = {{200, "OK"},
                                                            {201, "Created"},
                                                            {204, "No Content"},
                                                            {301, "Moved Permanently"},
                                                            {302, "Found"},
                                                            {304, "Not Modified"},
                                                            {400, "Bad Request"},
                                                            {403, "Forbidden"},
                                                            {404, "Not Found"},
                                                            {405, "Method Not Allowed"},
                                                            {408, "Request Timeout"},
                                                            {411, "Length Required"},
                                                            {413, "Payload Too Large"},
                                                            {431, "Request Header Fields Too Large"},
                                                            {500, "Internal Server Error"},
                                                            {502, "Bad Gateway"},
                                                            {503, "Service Unavailable"}};
    const auto found = phrases.find(status);
    return found == phrases.end() ? "Status" : found->second;
}

// A name with a line break in it would begin a line of its own.
bool is_token(std::string_view name)
{
    auto is_part = [](char c) { return g_ascii_isalnum(c) || std::string_view("!#$%&'*+-.^_`|~").contains(c); };
    return !name.empty() && std::ranges::all_of(name, is_part);
}

// Cuts the first line off `text` and returns it without its line end. A last line without one
// takes all that is left, so a loop until `text` is empty comes to an end.
std::string_view next_line(std::string_view& text)
{
    const std::size_t end = text.find(line_end);
    const std::string_view line = text.substr(0, end);
    text.remove_prefix(end == text.npos ? text.size() : end + line_end.size());
    return line;
}

} // namespace

RequestReader::State RequestReader::refuse(int status)
{
    refusal = status;
    return state = State::Refused;
}

RequestReader::State RequestReader::take(std::string_view bytes)
{
    // In this state the body is shorter than body_size, so the difference can't wrap. With 10
    // bytes announced and 7 there, a piece of 5 gives 3, and the other 2 are dropped.
    if (state == State::Body) {
        body += bytes.substr(0, body_size - body.size());
        return read_body();
    }
    if (state != State::Head)
        return state;
    // The end of the head may be split between two pieces, so the search goes back four bytes:
    // with 100 bytes there it starts at 96. The maximum keeps it at 0 while fewer than four are
    // there.
    const std::size_t seen = std::max(buffer.size(), head_end.size()) - head_end.size();
    buffer += bytes;
    const std::size_t end = buffer.find(head_end, seen);
    // A head that never ends can't fill the memory.
    if (end == buffer.npos)
        return buffer.size() > longest_head ? refuse(431) : state;
    if (read_head(valid_utf8(std::string_view(buffer).substr(0, end))) == State::Refused)
        return state;
    // The position counts in the raw buffer, whatever valid_utf8 has made of the head. Without an
    // announced length body_size is 0, so the body is empty and the request is whole at once.
    body = buffer.substr(end + head_end.size(), body_size);
    buffer.clear();
    return read_body();
}

// Leaves the state at Head when all is well, since read_body decides what comes next. It keeps
// copies alone, as the text may not outlive the call.
RequestReader::State RequestReader::read_head(std::string_view text)
{
    const std::string_view request = next_line(text);
    // "GET /a HTTP/1.1" gives the method "GET" and the target "/a"; the version isn't looked at. A
    // line without a blank leaves the target empty and is refused with 400.
    const std::size_t blank = std::min(request.find(' '), request.size());
    head.method = ascii_lower(request.substr(0, blank));
    std::ranges::transform(head.method, head.method.begin(), g_ascii_toupper);
    const std::string_view rest = request.substr(std::min(blank + 1, request.size()));
    head.target = rest.substr(0, rest.find(' '));
    if (head.method.empty() || !head.target.starts_with('/'))
        return refuse(400);
    while (!text.empty()) {
        const std::string_view line = next_line(text);
        const std::size_t colon = line.find(':');
        if (line.empty())
            continue;
        if (colon == line.npos)
            return refuse(400);
        // Of a field that is sent twice the last value counts.
        head.fields[ascii_lower(trim(line.substr(0, colon)))] = trimmed(line.substr(colon + 1));
    }
    // A chunked body doesn't tell its length beforehand, and this reader knows the end by the
    // length alone. A request with both fields is refused here, too.
    if (const auto coding = head.fields.find("transfer-encoding");
        coding != head.fields.end() && ascii_lower(coding->second).contains("chunked"))
        return refuse(411);
    if (const auto length = head.fields.find("content-length"); length != head.fields.end()) {
        const auto size = parse_integer<std::uint64_t>(length->second);
        if (!size)
            return refuse(400);
        if (*size > longest_body)
            return refuse(413);
        body_size = *size;
    }
    return state;
}

RequestReader::State RequestReader::read_body()
{
    return state = body.size() < body_size ? State::Body : State::Whole;
}

bool is_for_this_machine(const HttpHead& head)
{
    const auto field = head.fields.find("host");
    if (field == head.fields.end())
        return true;
    std::string_view host = field->second;
    // Cuts off the port, then the brackets of an IPv6 address: "[::1]:8080" becomes "[::1]" and
    // then "::1".
    host = host.substr(0, host.rfind(':'));
    // When there is nothing but brackets, start is the size, and the substring is empty instead of
    // out of range.
    const std::size_t start = std::min(host.find_first_not_of("[]"), host.size());
    host = host.substr(start, host.find_last_not_of("[]") + 1 - start);
    return host == "127.0.0.1" || host == "localhost" || host == "::1";
}

std::string response_head(int status, const HttpFields& fields, std::size_t body_size)
{
    std::string bytes = fmt::format("HTTP/1.1 {} {}\r\n", status, phrase(status));
    for (const auto& [name, value] : fields) {
        // The length and the closing are written below, and a second, different length or a
        // transfer coding would contradict them.
        if (name == "connection" || name == "content-length" || name == "transfer-encoding" || !is_token(name))
            continue;
        std::string line = value;
        // Without its line breaks a value can't begin another field: "a\r\nb: c" goes out as "ab:
        // c".
        std::erase_if(line, [](char c) { return c == '\r' || c == '\n' || c == '\0'; });
        bytes += fmt::format("{}: {}\r\n", name, line);
    }
    return bytes + fmt::format("content-length: {}\r\nconnection: close\r\n\r\n", body_size);
}

std::string response_bytes(int status, const HttpFields& fields, std::string_view body)
{
    return response_head(status, fields, body.size()).append(body);
}

} // namespace orvane_yorn::features::plugins
