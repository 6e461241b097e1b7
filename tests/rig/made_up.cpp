/*
 * Stands in for a server connection by recording what is sent and feeding the test's lines to the
 * listener through the loop.
 */
#include "rig/made_up.hpp"

namespace orvane_yorn::tests {

MadeUpConnection::MadeUpConnection(link::ConnectParams params, link::Listener listener)
    : params(std::move(params))
    , listener(std::make_shared<link::Listener>(std::move(listener)))
{
}

void MadeUpConnection::say(std::string_view line)
{
    // The lambda shares the listener, so a line still queued when close() empties it is dropped
    // quietly. on_rows is copied before the call because the handler may itself close the
    // connection and clear the original.
    Loop::here().post([listener = listener, rows = codec::parse(line)] {
        if (auto on_rows = listener->on_rows)
            on_rows(rows);
    });
}

void MadeUpConnection::answer(const codec::ParsedCommand& question, const std::vector<std::string>& before,
                              std::string_view outcome)
{
    for (const std::string& line : before)
        say(line);
    // Echoing the question's return_code ties this error line to its command.
    say(fmt::format("error {} return_code={}", outcome, arg(question.row, "return_code")));
}

std::vector<codec::ParsedCommand> MadeUpConnection::asked(std::string_view name) const
{
    std::vector<codec::ParsedCommand> commands;
    for (const std::string& line : lines)
        if (line.substr(0, line.find(' ')) == name)
            commands.push_back(codec::parse(line).front());
    return commands;
}

void MadeUpConnection::send(std::string line)
{
    // Recorded before on_command runs, so asked() already counts this command inside the handler.
    lines.push_back(line);
    if (on_command)
        on_command(codec::parse(line).front());
}

Later<bool> MadeUpConnection::close(std::string quit_message)
{
    goodbye = std::move(quit_message);
    *listener = {};
    return Later<bool>(true);
}

} // namespace orvane_yorn::tests
