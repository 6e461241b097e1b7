#include "link/command.hpp"

#include "identity/identity.hpp"
#include "protocol/escape.hpp"

#include <fmt/format.h>
#include <utility>

namespace orvane_yorn::link {

std::string build_command(const Command& command, std::string_view return_code)
{
    std::string line = command.name;
    std::string tag = return_code.empty() ? "" : fmt::format(" return_code={}", return_code);
    for (const Parameter& parameter : command.parameters) {
        const std::string &name = parameter.first, &value = parameter.second;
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

std::string password_for(std::string_view command, std::string_view typed)
{
    const bool as_typed = command == "conversationmessagedelete" || command == "serveredit";
    return as_typed ? std::string(typed) : identity::hash_password(typed);
}

} // namespace orvane_yorn::link
