#include "rig/launch.hpp"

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

const Feature probe = {.name = "probe", .schemes = {{"yorn-echo", echo}}};

} // namespace

int main(int count, char** words)
{
    Launch launch = tests::launch_for_tests(count, words);
    launch.mock_capture_devices = !environment("ORVANE_YORN_MOCK_CAPTURE").empty();
    launch.more_features = {&probe};
    return run_with_windows(launch);
}
