#pragma once
#include "session/fixture.hpp"

namespace orvane_yorn::tests {

// The connected session, with a server that answers each command as the test has told it to.
struct Info : Session {
    void SetUp() override
    {
        Session::SetUp();
        tab = connect();
        rig.server().on_command = [this, &server = rig.server()](const codec::ParsedCommand& command) {
            if (!unanswered.contains(command.name))
                server.answer(command, lines[command.name],
                              outcomes.contains(command.name) ? outcomes[command.name] : "id=0 msg=ok");
        };
    }

    // The commands since the last call, without their return codes.
    Texts all_sent()
    {
        Texts commands;
        for (const std::string& line : std::exchange(rig.server().lines, {}))
            commands.push_back(line.substr(0, line.find(" return_code=")));
        return commands;
    }

    TabRef tab;
    // By the command's name.
    std::map<std::string, Texts> lines;
    std::map<std::string, std::string> outcomes;
    std::set<std::string> unanswered;
    const std::string denied = "id=768 msg=denied";
};

// The record has at least these members.
inline void expect_members(const json& record, std::string_view members)
{
    const json wanted = json::parse(members);
    for (const auto& [name, value] : wanted.items())
        EXPECT_EQ(to_text(member(record, name)), to_text(value)) << name;
}

} // namespace orvane_yorn::tests
