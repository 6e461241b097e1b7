#pragma once
#include "base/text.hpp"
#include "rig/rig.hpp"

namespace orvane_yorn::tests {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Texts = std::vector<std::string>;

// "Lobby(Kim Me Sub) Games": the names in a tree, channels with what is in them.
inline std::string outline(const json& nodes)
{
    Texts names;
    for (const json& node : nodes) {
        const json& children = member(node, "children");
        names.push_back(text(node, "name") + (children.empty() ? "" : "(" + outline(children) + ")"));
    }
    return join(names, " ");
}

// The core with a server that the test plays. The user is client 1, "Me", and sits in the Lobby with Kim.
struct Session : testing::Test {
    explicit Session(const std::function<void(orvane_yorn::Setup&)>& adjust = {})
        : rig(adjust)
    {
        rig.app->set_language("en");
    }

    void SetUp() override { rig.loop->advance(0s); }

    TabRef dial(json request = json::object())
    {
        request.emplace("address", "one.example");
        request.emplace("nickname", "Me");
        rig.get("connection:connect", request);
        return rig.app->directory.active_tab();
    }

    // As a real server: it sends its lists unasked and refuses to be asked for them.
    void accept(const std::string& more = "", const std::string& own_name = "Me")
    {
        accept_at(rig.server(), more, own_name);
    }

    void accept_at(MadeUpConnection& server, const std::string& more = "", const std::string& own_name = "Me")
    {
        server.on_command = [&server](const codec::ParsedCommand& command) {
            server.answer(command, {}, command.name.ends_with("list") ? "id=2568 msg=no" : "id=0 msg=ok");
        };
        server.say("initserver virtualserver_name=One virtualserver_unique_identifier=S aclid=1 " + more);
        server.say("channellist cid=1 cpid=0 channel_order=0 channel_name=Lobby"
                   "|cid=2 cpid=0 channel_order=1 channel_name=Games|cid=3 cpid=2 channel_order=0 channel_name=Chess");
        server.say("notifycliententerview reasonid=2 ctid=1 clid=1 client_unique_identifier=me= client_nickname="
                   + own_name
                   + "|clid=2 client_nickname=Kim client_unique_identifier=kim+="
                     "|ctid=3 clid=3 client_nickname=Lee client_unique_identifier=lee=");
        rig.loop.settle();
    }

    // Connected, past the quiet first seconds, and with nothing recorded.
    TabRef connect(json request = json::object())
    {
        TabRef tab = dial(std::move(request));
        accept();
        pass(5s);
        rig.lines.clear();
        rig.server().lines.clear();
        return tab;
    }

    void say(std::string_view line)
    {
        rig.server().say(line);
        rig.loop.settle();
    }

    void fall_silent()
    {
        std::exchange(*rig.server().listener, {}).on_end(verbatim("silence"));
        rig.loop.settle();
    }

    void pass(Loop::Time time)
    {
        rig.loop.settle();
        for (; time > 0ms; time -= 100ms) {
            rig.loop->advance(100ms);
            rig.loop.settle();
        }
    }

    // One member of each event on that channel.
    Texts seen(std::string_view channel, std::string_view name)
    {
        Texts values;
        for (const json& event : rig.events(channel))
            values.push_back(text(event, name));
        return values;
    }
    Texts states() { return seen("connection:on-state-changed", "state"); }
    Texts log() { return seen("connection:on-event-log", "text"); }
    Texts cues() { return seen("connection:on-sound-event", "key"); }

    json last(std::string_view channel)
    {
        const std::vector<json> events = rig.events(channel);
        return events.empty() ? json() : events.back();
    }

    // Below the server's node, as the page was last told.
    std::string shown_tree()
    {
        pass(200ms);
        return outline(last("connection:on-tree-changed")["tree"][0]["children"]);
    }

    // The last command, without its return code.
    std::string sent()
    {
        const std::string line = rig.server().lines.empty() ? "" : rig.server().lines.back();
        return line.substr(0, line.find(" return_code="));
    }

    Rig rig;
};

} // namespace orvane_yorn::tests
