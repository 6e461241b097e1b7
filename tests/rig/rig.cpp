/*
 * Runs the real program in a test and turns what it does into values that a test can ask for. A
 * page call goes into the recorder under a number, and all that the program does comes back as
 * lines of JSON through `record`, which sorts answers and errors into `replies` by that number.
 * Calls and queries let the loop run first, since the program works on the test's own thread and
 * nothing moves while the test does not wait. Connections that the program dials are made up and
 * kept in a list, where the test plays the server.
 */
#include "rig/rig.hpp"

#include "base/system.hpp"
#include "main/assembly.hpp"

#include <fstream>
#include <unistd.h>

namespace orvane_yorn::tests {
namespace {

// {"channel": …, "value": …}, one a line, in the folder YORN_ANSWERS.
void keep_for_the_page(const std::string& channel, const json& value)
{
    // Without the variable nothing is kept. The process number in the file name keeps test
    // programs that run side by side apart, and appending lets all rigs of one process share a
    // file.
    if (std::string folder = environment("YORN_ANSWERS"); !folder.empty())
        std::ofstream(fmt::format("{}/{}.jsonl", folder, getpid()), std::ios::app)
            << to_text({{"channel", channel}, {"value", value}}) << '\n';
}

} // namespace

Rig::Rig(const std::function<void(Setup&)>& adjust)
    : desktop([this](std::string line) { record(line); })
{
    Setup setup = assemble(folder.path, desktop);
    setup.services = {{"*", ""}};
    setup.voice = [this](App&) { return voice; };
    setup.dial = [this](App&) -> link::Dial {
        return [this](link::ConnectParams params, link::Listener listener) {
            return connections.emplace_back(std::make_shared<MadeUpConnection>(std::move(params), std::move(listener)));
        };
    };
    // Comes after the defaults, so that a test can replace them, and before the setup is moved
    // into the program.
    if (adjust)
        adjust(setup);
    app = std::make_unique<App>(std::move(setup));
    app->directory.commands_in_a_second = 1000; // the clock of a test stands still
    app->start();
}

Rig::~Rig()
{
    // This runs before any member is destroyed, so the connections have no listener left to call
    // while the program goes.
    for (const auto& connection : connections)
        *connection->listener = {};
}

void Rig::record(const std::string& written)
{
    const json& line = lines.emplace_back(json::parse(written));
    if (line.contains("event"))
        keep_for_the_page(line["event"], line["args"].empty() ? json() : line["args"][0]);
    // `emplace` keeps the first reply to a number; a second one would change nothing.
    if (line.contains("error"))
        replies.emplace(line["id"], fail(verbatim(text(line, "error"))));
    if (line.contains("answer")) {
        replies.emplace(line["id"], Reply(std::in_place, line["answer"]));
        keep_for_the_page(called.at(line["id"]), line["answer"]);
    }
}

int Rig::begin(const std::string& channel, const json& payload, const std::string& window)
{
    // The number is the call's place in `called`: the first call gets 0, the next 1. The channel
    // is stored before `take`, because an answer may come at once and `record` looks the channel
    // up with `at`, which throws for an unknown number.
    const int id = int(called.size());
    called.push_back(channel);
    desktop.take({{"id", id}, {"window", window}, {"channel", channel}, {"payload", payload}});
    loop.settle();
    return id;
}

Reply Rig::finish(int call)
{
    loop.until([&] { return is_answered(call); });
    return replies.at(call);
}

Reply Rig::call(const std::string& channel, const json& payload, const std::string& window)
{
    return finish(begin(channel, payload, window));
}

json Rig::get(const std::string& channel, const json& payload, const std::string& window)
{
    Reply reply = call(channel, payload, window);
    if (!reply)
        throw std::runtime_error(channel + " failed: " + reply.error().words);
    return *reply;
}

std::string Rig::error_of(const std::string& channel, const json& payload, const std::string& window)
{
    Reply reply = call(channel, payload, window);
    return reply ? "" : reply.error().words;
}

std::vector<json> Rig::events(std::string_view channel)
{
    // Lets work that is under way finish first, so that its events count too. Only the first
    // argument of each event is returned, and null for an event without any.
    loop.settle();
    std::vector<json> found;
    for (const json& line : lines)
        if (text(line, "event") == channel)
            found.push_back(line["args"].empty() ? json() : line["args"][0]);
    return found;
}

std::vector<json> Rig::desktop_lines(std::string_view kind)
{
    loop.settle();
    std::vector<json> found;
    std::ranges::copy_if(lines, std::back_inserter(found),
                         [&](const json& line) { return text(line, "desktop") == kind; });
    return found;
}

TabRef Rig::add_tab(const std::string& id)
{
    TabRef tab = app->directory.tabs.emplace_back(std::make_shared<Tab>(app->directory, id));
    app->directory.active = id;
    app->directory.microphone = id;
    tab->state = session::State::Connected;
    // The tab holds its connection and the connection holds this listener, so a strong reference
    // here would keep all of them alive in a circle.
    auto on_rows = [weak = std::weak_ptr(tab)](std::vector<codec::ParsedCommand> rows) {
        if (TabRef alive = weak.lock())
            alive->deliver(rows);
    };
    tab->connection = tab->attempt = app->directory.dial({}, {.on_rows = on_rows});
    return tab;
}

} // namespace orvane_yorn::tests
