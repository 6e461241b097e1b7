/*
 * Splits addresses into their parts, resolves references against them and writes them out again,
 * and codes form fields and data addresses. Url::parse() cleans the text, takes off scheme,
 * fragment and query in that order, then hands the authority to read_authority() and a path with a
 * leading slash to without_dot_segments(). default_port() decides throughout whether the web's
 * rules apply. Url::resolve() joins the base and the reference as text and parses the result, so
 * both ways end in the same normal form.
 */
#include "base/url.hpp"

#include "base/glib.hpp"
#include "base/number.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <arpa/inet.h>
#include <fmt/format.h>

namespace orvane_yorn {
namespace {

// The schemes with the web's own rules: a backslash is a slash, and the host is a domain or an IP address.
std::optional<std::uint16_t> default_port(std::string_view scheme)
{
    static constexpr std::pair<std::string_view, std::uint16_t> ports[] = {
        {"http", 80}, {"https", 443}, {"ws", 80}, {"wss", 443}, {"ftp", 21}};
    for (auto [name, port] : ports)
        if (name == scheme)
            return port;
    return {};
}

template <typename Keep> std::string percent_encode(std::string_view text, Keep keep)
{
    std::string encoded;
    for (unsigned char c : text)
        encoded += keep(c) ? std::string(1, char(c)) : fmt::format("%{:02X}", c);
    return encoded;
}

std::string encode_these(std::string_view text, std::string_view these)
{
    // No caller lists "%", so escapes that are already there stay as they are; encode_all_but()
    // would turn their "%" into "%25".
    return percent_encode(text, [&](unsigned char c) { return c >= 0x20 && c < 0x7F && !these.contains(char(c)); });
}

std::string encode_all_but(std::string_view text, std::string_view kept)
{
    return percent_encode(text, [&](unsigned char c) { return g_ascii_isalnum(c) || kept.contains(char(c)); });
}

std::string without_white_space(std::string_view text)
{
    // Read as unsigned, since bytes from 0x80 on could otherwise be negative and count as blanks.
    while (!text.empty() && static_cast<unsigned char>(text.front()) <= ' ')
        text.remove_prefix(1);
    while (!text.empty() && static_cast<unsigned char>(text.back()) <= ' ')
        text.remove_suffix(1);
    std::string clean(text);
    std::erase_if(clean, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
    return clean;
}

std::string scheme_of(std::string_view text)
{
    std::string_view scheme = text.substr(0, text.find(':'));
    auto allowed = [](char c) { return g_ascii_isalnum(c) || c == '+' || c == '-' || c == '.'; };
    // The size test fails when there is no colon, and it also keeps an empty text from being
    // indexed.
    bool valid = scheme.size() < text.size() && g_ascii_isalpha(text[0]) && std::ranges::all_of(scheme, allowed);
    return valid ? ascii_lower(scheme) : "";
}

// Takes the mark and what follows it off the text.
std::optional<std::string_view> take_from(std::string_view& text, char mark)
{
    std::size_t at = text.find(mark);
    if (at == text.npos)
        return {};
    // The old view is returned from behind the mark while the text keeps what came before it. An
    // empty rest differs from none: "a?" has an empty query, "a" has no query.
    return std::exchange(text, text.substr(0, at)).substr(at + 1);
}

// Decimal, octal with a leading "0", or hexadecimal with "0x".
std::optional<std::uint64_t> ipv4_number(std::string_view part)
{
    int base = part.starts_with("0x") ? 16 : part.starts_with('0') ? 8 : 10;
    // A bare "0x" counts as zero.
    if (base == 16 && (part = part.substr(2)).empty())
        return 0;
    // On overflow from_chars() passes over all digits but leaves the value alone. The result is
    // then UINT64_MAX, a number that ipv4_host() finds too large, rather than no number.
    std::uint64_t value = UINT64_MAX;
    auto [end, problem] = std::from_chars(part.data(), part.data() + part.size(), value, base);
    return !part.empty() && end == part.data() + part.size() ? std::optional(value) : std::nullopt;
}

// The last part fills all bytes that are left: "127.1" is 127.0.0.1.
std::optional<std::string> ipv4_host(const std::vector<std::string_view>& parts)
{
    if (parts.size() > 4)
        return {};
    std::uint64_t address = 0;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        // Earlier parts hold one byte each. In "1.256" the last one has 24 bits, so the result is
        // 1.0.1.0.
        std::size_t bits = i + 1 < parts.size() ? 8 : 8 * (4 - i);
        auto value = ipv4_number(parts[i]);
        if (!value || *value >> bits)
            return {};
        address = address << bits | *value;
    }
    return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

std::optional<std::string> ipv6_host(std::string_view inside)
{
    unsigned char bytes[16];
    char buffer[INET6_ADDRSTRLEN];
    // A zero byte would end the C string early and let the rest go unread.
    if (inside.contains('\0') || inet_pton(AF_INET6, std::string(inside).c_str(), bytes) != 1)
        return {};
    std::string host = inet_ntop(AF_INET6, bytes, buffer, sizeof buffer);
    if (host.contains('.'))
        host = fmt::format("{}:{:x}:{:x}", host.substr(0, host.rfind(':')), bytes[12] << 8 | bytes[13],
                           bytes[14] << 8 | bytes[15]);
    return "[" + host + "]";
}

std::optional<std::string> domain_host(std::string_view text)
{
    auto forbidden = [](unsigned char c) {
        return c <= ' ' || std::string_view("#%/:<>?@[\\]^|\x7F").contains(char(c));
    };
    std::string decoded = url_decode(text);
    // Checked after decoding, so that an escaped slash is caught too. Broken UTF-8 shows in that
    // valid_utf8() changes it.
    if (decoded != valid_utf8(decoded) || std::ranges::any_of(decoded, forbidden))
        return {};
    std::string host = take_text(g_hostname_to_ascii(decoded.c_str()));
    // Tested again because the conversion normalizes characters and may turn a full-width mark
    // into a plain one.
    if (host.empty() || std::ranges::any_of(host, forbidden))
        return {};
    if (decoded.ends_with('.') && !host.ends_with('.'))
        host += '.';
    std::vector<std::string_view> parts = split(host, '.');
    // A final dot leaves an empty piece, which must not hide that the host is an IPv4 address.
    if (parts.size() > 1 && parts.back().empty())
        parts.pop_back();
    // A last part of digits makes the host an address even when it is no valid number: "a.08" is
    // refused, not taken for a domain.
    bool digits = !parts.back().empty() && parts.back().find_first_not_of("0123456789") == std::string_view::npos;
    return digits || ipv4_number(parts.back()) ? ipv4_host(parts) : host;
}

std::optional<std::string> read_host(std::string_view text, bool web)
{
    if (text.starts_with('['))
        return text.ends_with(']') ? ipv6_host(text.substr(1, text.size() - 2)) : std::nullopt;
    if (web)
        return domain_host(text);
    if (text.contains('\0') || text.find_first_of(" #/:<>?@[\\]^|") != text.npos)
        return {};
    return encode_these(text, "");
}

bool read_authority(Url& url, std::string_view text)
{
    // The last "@" counts, so "a@b@host" has the user "a@b", written "a%40b".
    if (std::size_t at = text.rfind('@'); at != text.npos) {
        std::string_view user = text.substr(0, at);
        // This also shortens the user to what stands before the first colon, so it comes before
        // the encoding. Later colons belong to the password.
        std::string_view password = take_from(user, ':').value_or("");
        constexpr std::string_view reserved = " \"<>`{}/:;=@[\\]^|";
        url.credentials =
            encode_these(user, reserved) + (password.empty() ? "" : ":") + encode_these(password, reserved);
        text.remove_prefix(at + 1);
    }
    // The colons inside an IPv6 address are skipped by searching from its closing bracket.
    if (std::size_t at = text.find(':', text.starts_with('[') ? text.find(']') : 0); at != text.npos) {
        std::string_view digits = text.substr(at + 1);
        url.port = parse_integer<std::uint16_t>(digits);
        // "host:" is accepted and has no port. A port without a host, a plus sign, or a number
        // that doesn't fit 16 bits is refused.
        if (at == 0 || digits.starts_with('+') || (!digits.empty() && !url.port))
            return false;
        if (url.port == default_port(url.scheme))
            url.port.reset();
        text = text.substr(0, at);
    }
    url.host = read_host(text, default_port(url.scheme).has_value());
    return url.host.has_value();
}

std::string without_dot_segments(std::string_view path)
{
    std::string result;
    // The path must start with a slash, which is skipped here.
    std::vector<std::string_view> segments = split(path.substr(1), '/');
    for (const std::string_view& segment : segments) {
        std::string dots = replace_all(ascii_lower(segment), "%2e", ".");
        // What is there starts with a slash, so rfind() finds one: "/a/b" becomes "/a". At the
        // root there is nothing to take away.
        if (dots == ".." && !result.empty())
            result.erase(result.rfind('/'));
        if (dots != "." && dots != "..")
            result += "/" + encode_these(segment, " \"<>`{}");
        else if (&segment == &segments.back())
            result += '/';
    }
    return result;
}

} // namespace

std::optional<Url> Url::parse(std::string_view text)
{
    const std::string clean = without_white_space(text);
    Url url{.scheme = scheme_of(clean)};
    if (url.scheme.empty())
        return {};
    const bool web = default_port(url.scheme).has_value();
    std::string_view rest = std::string_view(clean).substr(url.scheme.size() + 1);
    // The fragment goes first, because a "?" behind the "#" belongs to it.
    if (auto fragment = take_from(rest, '#'))
        url.fragment = encode_these(*fragment, " \"<>`");
    if (auto query = take_from(rest, '?'))
        url.query = encode_these(*query, web ? " \"<>'" : " \"<>");

    // Done once query and fragment are off, as backslashes in them stay. The named copy must
    // outlive the views into it.
    const std::string slashed = web ? replace_all(rest, "\\", "/") : std::string(rest);
    rest = slashed;
    if (web || rest.starts_with("//")) {
        // The web's schemes take any number of slashes here, even none; others need exactly the
        // two that mark an authority.
        rest.remove_prefix(web ? std::min(rest.find_first_not_of('/'), rest.size()) : 2);
        std::string_view authority = rest.substr(0, rest.find('/'));
        if (!read_authority(url, authority))
            return {};
        rest.remove_prefix(authority.size());
    }
    url.path = rest.starts_with('/') ? without_dot_segments(rest) : web ? "/" : encode_these(rest, "");
    return url;
}

std::optional<Url> Url::resolve(std::string_view reference) const
{
    const bool web = default_port(scheme).has_value();
    std::string rest = without_white_space(reference);
    // "http:page" against an http base is relative, so its scheme is dropped. Any other scheme
    // makes the reference complete in itself.
    if (std::string named = scheme_of(rest); web && named == scheme)
        rest.erase(0, named.size() + 1);
    else if (!named.empty())
        return parse(rest);

    auto slash_at = [&](std::size_t at) { return at < rest.size() && (rest[at] == '/' || (web && rest[at] == '\\')); };
    // Two slashes bring a host of their own, so only the scheme is taken over.
    if (slash_at(0) && slash_at(1))
        return parse(scheme + ":" + rest);
    Url kept = *this;
    kept.fragment.reset();
    if (!rest.empty() && rest[0] != '#') {
        kept.query.reset();
        // Without a host there is no path to build on; such a base takes an empty reference or a
        // fragment.
        if (!host)
            return {};
        // A query alone keeps the path. Otherwise the part after the last slash gives way: "/a/b"
        // with "c" becomes "/a/c".
        if (rest[0] != '?')
            kept.path = slash_at(0) ? "" : path.empty() ? "/" : path.substr(0, path.rfind('/') + 1);
    }
    // Parsing again also removes dot segments: "/a/b" with "../c" is joined to "/a/../c" and ends
    // as "/c".
    return parse(kept.text() + rest);
}

std::string Url::origin() const
{
    return scheme + "://" + host.value_or("") + (port ? fmt::format(":{}", *port) : "");
}

std::string Url::text() const
{
    std::string all = host ? origin() : scheme + ":";
    // The 3 skips "://". parse() sets credentials only along with a host, so that mark is there.
    if (!credentials.empty())
        all.insert(scheme.size() + 3, credentials + "@");
    return all + path + (query ? "?" + *query : "") + (fragment ? "#" + *fragment : "");
}

std::string url_encode(std::string_view text)
{
    return encode_all_but(text, "-_.!~*'()");
}

std::string url_decode(std::string_view text)
{
    std::string decoded;
    for (std::size_t at = 0; at < text.size(); ++at) {
        // Without two hexadecimal digits behind it a "%" stays as it is. The text is decoded once:
        // "%2541" gives "%41".
        auto byte = text[at] == '%' && at + 2 < text.size() ? from_hex(text.substr(at + 1, 2)) : std::nullopt;
        decoded += byte ? byte->front() : text[at];
        at += byte ? 2 : 0;
    }
    return decoded;
}

std::string data_in(std::string_view address)
{
    const std::size_t comma = address.find(',');
    if (!address.starts_with("data:") || comma == address.npos)
        return "";
    // Escapes are undone first, since the digits of base64 may be written with them, such as "%2B"
    // for a plus.
    const std::string payload = url_decode(address.substr(comma + 1));
    return address.substr(0, comma).ends_with(";base64") ? from_base64(trim(payload)).value_or("") : payload;
}

std::string form_encode(const FormFields& fields)
{
    // Blanks pass the encoder and become "+" afterwards, when a real plus is already "%2B": "a
    // b+c" gives "a+b%2Bc".
    auto encode = [](std::string_view text) { return replace_all(encode_all_but(text, "*-._ "), " ", "+"); };
    std::vector<std::string> pairs;
    for (const auto& [name, value] : fields)
        pairs.push_back(encode(name) + "=" + encode(value));
    return join(pairs, "&");
}

FormFields form_decode(std::string_view query)
{
    // In the opposite order a plus that came from "%2B" would end as a blank.
    auto decode = [](std::string_view text) { return valid_utf8(url_decode(replace_all(text, "+", " "))); };
    FormFields fields;
    for (std::string_view name : split(query, '&')) {
        if (name.empty())
            continue;
        // This cuts the name at the first "=", so it must run before the name is decoded: "a=b=c"
        // gives "a" and "b=c".
        std::string_view value = take_from(name, '=').value_or("");
        fields.emplace_back(decode(name), decode(value));
    }
    return fields;
}

} // namespace orvane_yorn
