#include "rig/launch.hpp"
#include "session/snapshot.hpp"

using namespace orvane_yorn;

namespace {

// A URI scheme that tells what it was asked.
Task<desktop::SchemeResponse> echo(App*, desktop::SchemeRequest request)
{
    co_await sleep(1ms);
    if (request.address.ends_with("/throw"))
        throw std::runtime_error("as asked");
    const json seen = {
        {"method", request.method}, {"address", request.address}, {"headers", request.headers}, {"body", request.body}};
    co_return desktop::SchemeResponse{201, "application/json", to_text(seen), {{"Access-Control-Allow-Origin", "*"}}};
}

// Another that sends the active tab's tree to all windows as an ordinary event, so not as a patch; or no tree.
Task<desktop::SchemeResponse> send_whole_tree(App* app, desktop::SchemeRequest request)
{
    app->emit("connection:on-tree-changed",
              request.address.ends_with("/none") ? json::array() : session::current_tree(*app->directory.active_tab()));
    co_return desktop::SchemeResponse{200, "text/plain", "", {{"Access-Control-Allow-Origin", "*"}}};
}

const Feature probe = {.name = "probe", .schemes = {{"yorn-echo", echo}, {"yorn-whole-tree", send_whole_tree}}};

} // namespace

int main(int count, char** words)
{
    Launch launch = tests::launch_for_tests(count, words);
    launch.mock_capture_devices = !environment("ORVANE_YORN_MOCK_CAPTURE").empty();
    launch.more_features = {&probe};
    return run_with_windows(launch);
}
