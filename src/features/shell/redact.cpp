/*
 * Replaces home folders, secrets, hosts and IP addresses in log text with placeholders, and leaves
 * out lines that tell too much or that a pass could not finish. The text is taken line by line;
 * each line goes through a fixed chain of passes that rewrite it in place, and the chain ends at
 * the first pass that reports failure. Hosts and addresses become numbered tokens, kept in two
 * maps of the object, so the numbering depends on the order in which texts are handed in. The
 * patterns are shared by all objects, but the maps have no lock: one object must not be used from
 * two threads at once.
 */
#include "features/shell/redact.hpp"

#include "base/glib.hpp"
#include "base/text.hpp"
#include "desktop/page_view.hpp"

#include <arpa/inet.h>
#include <fmt/format.h>

namespace orvane_yorn::features::shell {
namespace {

using Groups = Pattern::Groups;

// Only names with one of these endings are found without a label such as "host=" or a scheme
// before them. A longer list finds more hosts but also takes more file and module names for hosts.
const std::string top_level_domains =
    "com|net|org|info|biz|xyz|dev|io|gg|me|tv|cc|eu|online|site|club|pro|live|cloud|host|network|tech|lan|local|"
    "internal|fun|games|icu|top|vip|store|shop|space|website|world|de|at|ch|nl|be|fr|uk|us|ca|au|ru|ua|by|pl|cz|sk|"
    "hu|ro|bg|hr|si|tr|ir|es|pt|it|se|dk|fi|br|ar|mx|jp|kr|cn|co";
// Also with a prefix, as in "client_server_password".
const std::string secret_name = R"(\w*(?:password|passwd|pwd|cpw|token|secret|api_?key|privilege_?key))";
// A log entry may have been cut before the closing quote.
const std::string in_quotes = R"("(?:[^"\\]++|\\.)*+"?)";

// clang-format off
struct Patterns {
    // Marks the start of a log entry; a line without it continues the entry above.
    Pattern timestamp_prefix{R"(^\[\d{4}-\d{2}-\d{2} \d{2}:\d{2}:\d{2}(?:\.\d+)?\] )"};
    // The last lookahead refuses a name that goes on after the ending: "example.com.txt" stays,
    // while "example.com." at the end of a sentence is found.
    Pattern domain_name{R"((?i)(?<![0-9A-Za-z_.\\/-])(?:[a-z0-9](?:[a-z0-9-]*[a-z0-9])?\.)+(?:)" + top_level_domains
                        + R"()(?![0-9A-Za-z_-]|\.[0-9A-Za-z_]))"};
    Pattern url{R"~((?i)\b([a-z][a-z0-9+.-]*)://(?:[^\s/@]+@)?(\[[^\]]+\]|[^\s/:?#'"),;]+))~"};
    Pattern connect_target{R"((?i)\b(connect target|connecting to|DNS)\s+(\[[^\]]+\]|[^\s:()\],]+)(:\d+)?)"};
    // With "=" the quote is group 2 and the value group 3, with ":" they are groups 4 and 5. After
    // a colon only a quoted value counts, so that prose like "server: started" stays as it is.
    Pattern host_field{R"((?i)\b(host|hostname|address|addr|server|serverAddress|remote))"
                       R"~((?:=(['"]?)([^\s'",;)}\]]+)\2|:\s*(['"])([^'"]+)\4))~"};
    Pattern placeholder_host{R"((?i)^(?:\?|\d+|unknown|undefined|null|none)$)"};
    Pattern secret_parameter{R"((?i)\b()" + secret_name + ")=(?:" + in_quotes + R"~(|'[^']*'?|[^\s&'",;)]*))~"};
    // Group 1 runs from the key's opening quote to the blanks after the colon and is put back
    // unchanged. The optional backslashes are for JSON that was logged inside another string.
    Pattern secret_member{R"((?i)(")" + secret_name + R"(\\?"\s*:\s*)(?:\\?)" + in_quotes + R"(|[^\s,}]+))"};
    Pattern hwid_parameter{R"((?i)[ \t]*\bhwid=[^\s,;)]*)"};
    // This is only a rough net: "12:30:45" gets through it too, and is_address decides in the end.
    Pattern ipv6_candidate{R"((?i)(?<![0-9A-Za-z_:.])[0-9a-f]*:[0-9a-f:.]*[0-9a-f](?:%[0-9A-Za-z_.-]+)?(?![0-9A-Za-z_:]))"};
    Pattern ipv4_candidate{R"((?<![0-9A-Za-z_.])(?:\d{1,3}\.){3}\d{1,3}(?![0-9A-Za-z_]|\.\d))"};
    Pattern windows_user_path{R"((?i)\b[a-z]:[\\/]+Users[\\/]+[^\\/\r\n'"<>|?*:]+)"};
    // Sticks and disks lie in a folder with the user's name too.
    Pattern unix_home_path{R"((?:(?<=file://)|(?<![0-9A-Za-z_.:/\\-]))/(?:home|Users|(?:run/)?media)/[^/\s'"]+)"};
    Pattern input_in_parentheses{R"(\(input=([^)]*)\))"};
    // The lookahead skips values that the pass for parentheses has just replaced; without it a
    // token would be given a token of its own.
    Pattern input_value{R"~(\binput=("[^"]*"|'[^']*'|(?!<server-)[^\s,;)]+))~"};
    // The first group is lazy, so only the last colon with digits counts as the port:
    // "play.example.com:9987" gives "play.example.com" and ":9987".
    Pattern host_and_port{R"(^(.*?)(:\d+)?$)"};
    Pattern hwid_fingerprint_line{R"((?i)\bhwid fingerprint\b)"};
    Pattern blacklist_resolution{"(?i)→|->|resolv"};
};
// clang-format on

const Patterns& patterns()
{
    static const Patterns compiled;
    return compiled;
}

bool is_address(int family, std::string_view text)
{
    // Large enough for both families: inet_pton writes 4 bytes for AF_INET and 16 for AF_INET6.
    // Only its verdict is used.
    in6_addr room;
    return inet_pton(family, std::string(text).c_str(), &room) == 1;
}

bool is_ip_literal(std::string_view text)
{
    text.remove_prefix(text.starts_with('['));
    text.remove_suffix(text.ends_with(']'));
    return is_address(AF_INET, text) || is_address(AF_INET6, text);
}

Groups host_and_port(std::string_view text)
{
    // The groups are the whole text, the host and the port with its colon. Without a match the
    // whole text counts as the host.
    Groups parts = patterns().host_and_port.find(text);
    return parts.empty() ? Groups{text, text, ""} : parts;
}

std::string stable_token(std::map<std::string, std::string>& tokens, std::string_view prefix, std::string_view key)
{
    // An existing entry stays as it is, so size() + 1 is used only for a new key: the first host
    // gets <server-1>, the second <server-2>, and the first in capitals <server-1> again.
    return tokens.try_emplace(lower(key), fmt::format("<{}-{}>", prefix, tokens.size() + 1)).first->second;
}

// In any letter case, with either slash, and also as a file address spells it.
std::optional<Pattern> home_path_pattern(std::string_view folder)
{
    const std::string path = replace_all(valid_utf8(folder), "\\", "/");
    std::vector<std::string_view> names = split(path, '/');
    std::erase(names, "");
    const bool has_drive = !names.empty() && names[0].size() == 2 && g_ascii_isalpha(names[0][0]) && names[0][1] == ':';
    // The root folder or a bare drive has no name to hide, and a pattern made from it would match
    // far too much.
    if (names.size() == (has_drive ? 1 : 0))
        return {};
    std::vector<std::string> pieces;
    for (std::string_view name : names) {
        // Percent-encodes what is not listed, a space as %20, and because of the last argument
        // also all non-ASCII letters.
        const std::string encoded =
            take_text(g_uri_escape_string(std::string(name).c_str(), ";,/?:@&=+$!*'()#", false));
        pieces.push_back(fmt::format("(?:{}|{})", Pattern::escape(name), Pattern::escape(encoded)));
    }
    // The lookahead demands the end of the name, so a home of "/home/me" does not match within
    // "/home/me2". The doubled brace is fmt's way to write a single one.
    return Pattern(
        fmt::format(R"~((?i){}{}(?![^\\/\s'",;:)\]}}>]))~", has_drive ? "" : R"([\\/])", join(pieces, R"([\\/]+)")));
}

// Plugins may write anything there, and their makers don't know that logs leave the machine.
bool tells_too_much(std::string_view line)
{
    return line.contains("[ft]") || line.contains(" [plugin:") || patterns().hwid_fingerprint_line.matches(line)
        || (line.contains("[voip-blacklist]") && patterns().blacklist_resolution.matches(line));
}

std::string_view unquoted(std::string_view value)
{
    // A value made only of quotes has no first other character; min() then turns npos into the
    // full length and the result is empty.
    value.remove_prefix(std::min(value.find_first_not_of("\"'"), value.size()));
    value.remove_suffix(value.ends_with('"') || value.ends_with('\''));
    return trim(value);
}

} // namespace

Redaction::Redaction(std::string_view home_folder)
    : home(home_path_pattern(home_folder))
{
}

std::string Redaction::server_token(std::string_view host)
{
    // Must come before the port is split off: "2001:db8::1" would otherwise lose its last group as
    // the port ":1".
    if (is_address(AF_INET6, host))
        return stable_token(servers, "server", host);
    const Groups parts = host_and_port(host);
    return stable_token(servers, "server", parts[1]).append(parts[2]);
}

// Addresses are left for their own pass.
std::string Redaction::host_token(std::string_view raw)
{
    // Dots at the end, often those of a sentence, are set aside and put back after the token. Text
    // made only of dots gives an empty host and is returned unchanged.
    const std::string_view host = raw.substr(0, raw.find_last_not_of('.') + 1);
    if (host.empty() || is_ip_literal(host) || is_ip_literal(host_and_port(host)[1])
        || patterns().placeholder_host.matches(host))
        return std::string(raw);
    return server_token(host).append(raw.substr(host.size()));
}

bool Redaction::redact_inputs(std::string& line)
{
    // The value goes straight to server_token, so even an IP address typed here becomes a server
    // token. An empty input stays as it is.
    auto in_parentheses = [this](const Groups& found) {
        return trim(found[1]).empty() ? std::string(found[0]) : "(input=" + server_token(trim(found[1])) + ")";
    };
    auto value = [this](const Groups& found) {
        return unquoted(found[1]).empty() ? std::string(found[0]) : "input=" + server_token(unquoted(found[1]));
    };
    return patterns().input_in_parentheses.replace_all(line, in_parentheses)
        && patterns().input_value.replace_all(line, value);
}

bool Redaction::redact_hosts(std::string& line)
{
    // Addresses with these schemes name no server. Home folders in file addresses have been
    // replaced by an earlier pass.
    static const std::set<std::string> local_schemes = {"file",
                                                        "node",
                                                        "data",
                                                        "ipc",
                                                        "about",
                                                        "asset",
                                                        "chrome",
                                                        "dvk-app",
                                                        "electron",
                                                        "devtools",
                                                        desktop::page_scheme};
    auto url = [this](const Groups& found) {
        return local_schemes.contains(ascii_lower(found[1])) ? std::string(found[0])
                                                             : fmt::format("{}://{}", found[1], host_token(found[2]));
    };
    auto target = [this](const Groups& found) {
        // A dot or a port is needed to tell a host from prose: "connecting to server" stays,
        // "connecting to myhost:9987" becomes "connecting to <server-1>:9987".
        return found[2].contains('.') || !found[3].empty()
            ? fmt::format("{} {}{}", found[1], host_token(found[2]), found[3])
            : std::string(found[0]);
    };
    auto field = [this](const Groups& found) {
        return found[3].empty() ? fmt::format("{0}: {1}{2}{1}", found[1], found[4], host_token(found[5]))
                                : fmt::format("{0}={1}{2}{1}", found[1], found[2], host_token(found[3]));
    };
    return patterns().url.replace_all(line, url) && patterns().connect_target.replace_all(line, target)
        && patterns().host_field.replace_all(line, field);
}

bool Redaction::redact_ips(std::string& line)
{
    auto of_family = [this](int family) {
        return [this, family](const Groups& found) {
            // The zone is no part of the key but is replaced with the rest: "fe80::1%eth0" and
            // "fe80::1" get the same token.
            const std::string_view address = found[0].substr(0, found[0].find('%'));
            return is_address(family, address) ? stable_token(ips, "ip", address) : std::string(found[0]);
        };
    };
    return patterns().ipv6_candidate.replace_all(line, of_family(AF_INET6))
        && patterns().ipv4_candidate.replace_all(line, of_family(AF_INET));
}

// False when a pass gave up: such a line may still hold anything.
bool Redaction::redact_line(std::string& line)
{
    const Patterns& all = patterns();
    auto as_home = [](const Groups&) { return "<home>"; };
    // The order matters. The user's own folder goes before the general patterns, which would leave
    // the rest of an unusual home path in place. Secrets go before hosts, so that a password with
    // a dot is removed and not numbered as a server. Bare domain names come last: the tokens set
    // by then hold no dot and can't match again.
    return (!home || home->replace_all(line, as_home)) && all.windows_user_path.replace_all(line, as_home)
        && all.unix_home_path.replace_all(line, as_home)
        && all.secret_member.replace_all(line,
                                         [](const Groups& found) { return fmt::format("{}\"<removed>\"", found[1]); })
        && all.secret_parameter.replace_all(line,
                                            [](const Groups& found) { return fmt::format("{}=<removed>", found[1]); })
        && all.hwid_parameter.replace_all(line, [](const Groups&) { return ""; }) && redact_inputs(line)
        && redact_hosts(line) && redact_ips(line)
        && all.domain_name.replace_all(line, [this](const Groups& found) { return server_token(found[0]); });
}

std::string Redaction::redact_log_text(std::string_view text)
{
    std::vector<std::string> kept;
    bool dropped = false;
    for (std::string_view original : split(text, '\n')) {
        std::string line(original);
        // An entry is dropped as a whole: after a dropped line, the lines without a time stamp go
        // too, and the next stamped line is judged anew.
        const bool continues_dropped_entry = dropped && !patterns().timestamp_prefix.matches(line);
        // redact_line must stand last, as it changes the line and hands out tokens; lines already
        // condemned don't reach it.
        dropped = continues_dropped_entry || tells_too_much(line) || !redact_line(line);
        if (!dropped)
            kept.push_back(std::move(line));
    }
    return join(kept, "\n");
}

} // namespace orvane_yorn::features::shell
