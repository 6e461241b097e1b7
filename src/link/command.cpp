#include "link/command.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "identity/identity.hpp"
#include "protocol/escape.hpp"

#include <fmt/format.h>
#include <utility>

namespace orvane_yorn::link {
namespace {

constexpr int security_level_too_low = 519;

} // namespace

std::string build_command(const Command& command, std::string_view return_code)
{
    std::string line = command.name;
    std::string tag = return_code.empty() ? "" : fmt::format(" return_code={}", return_code);
    for (const auto& [name, value] : command.parameters) {
        if (name == "|") {
            line += std::exchange(tag, "") + "|";
            continue;
        }
        line += (line.ends_with('|') ? "" : " ") + name;
        if (!value.empty())
            line += "=" + protocol::escape_cmd(value);
    }
    line += tag;
    for (const std::string& flag : command.flags)
        line += " -" + flag;
    return line;
}

Error server_error(const Row& error_line)
{
    const int id = parse_integer<int>(arg(error_line, "id")).value_or(-1);
    const std::string& extra = arg(error_line, "extra_msg");
    if (id == security_level_too_low) {
        auto level = parse_integer<unsigned>(trim(extra));
        return {level ? fmt::format("Server verlangt Identitäts-Sicherheitslevel {}", *level)
                      : "Server konnte die Identität nicht validieren",
                id};
    }
    std::string text = arg(error_line, "msg");
    if (text.empty())
        text = fmt::format("error {}", id);
    return {extra.empty() ? text : fmt::format("{} ({})", text, extra), id};
}

std::string password_for(std::string_view command, std::string_view typed)
{
    const bool as_typed = command == "conversationmessagedelete" || command == "serveredit";
    return as_typed ? std::string(typed) : identity::hash_password(typed);
}

} // namespace orvane_yorn::link
