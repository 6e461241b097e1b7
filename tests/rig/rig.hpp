#pragma once
#include "features/app.hpp"
#include "rig/made_up.hpp"
#include "rig/recorder.hpp"
#include "support/files.hpp"
#include "support/loop.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {

// The real core on the test's thread, with a recorder for a desktop, and made-up connections and voice engine.
// Every answer and event is also kept in a file, to be checked against the page's schemas.
class Rig {
public:
    // `adjust` may change what the program is made of, and fill its folder, before it starts.
    explicit Rig(const std::function<void(Setup&)>& adjust = {});
    ~Rig();

    // A page call, waited for.
    Reply call(const std::string& channel, const json& payload = {}, const std::string& window = "main");
    // The answer; a failure fails the test.
    json get(const std::string& channel, const json& payload = {}, const std::string& window = "main");
    // The error text; "" when the call succeeded.
    std::string error_of(const std::string& channel, const json& payload = {}, const std::string& window = "main");

    // A call in two steps, for a test that plays the server in between.
    int begin(const std::string& channel, const json& payload = {}, const std::string& window = "main");
    bool is_answered(int call) const { return replies.contains(call); }
    Reply finish(int call);

    // The arguments of the events on that channel so far.
    std::vector<json> events(std::string_view channel);
    // What the desktop was told of that kind so far: "open", "title", …
    std::vector<json> desktop_lines(std::string_view kind);

    // A connected, active tab without further ado; its connection is `server()`.
    TabRef add_tab(const std::string& id = "tab-1");
    // The newest connection.
    MadeUpConnection& server() { return *connections.back(); }

    TestLoop loop;
    TempFolder folder;
    std::vector<json> lines; // all that the recorder wrote; a test may clear it
    Recorder desktop;
    std::shared_ptr<MadeUpVoice> voice = std::make_shared<MadeUpVoice>();
    std::vector<std::shared_ptr<MadeUpConnection>> connections;
    std::unique_ptr<App> app;

private:
    void record(const std::string& line);

    std::vector<std::string> called; // the channel of each call
    std::map<int, Reply> replies;
};

} // namespace orvane_yorn::tests
