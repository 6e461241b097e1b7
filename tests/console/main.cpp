// yorn-console: the real core with a recorder in place of the desktop. One JSON object a line, in and out.
#include "features/shell/shell.hpp"
#include "rig/launch.hpp"
#include "rig/recorder.hpp"

#include <iostream>
#include <unistd.h>

using namespace orvane_yorn;

namespace {

void read_input(Loop::Address core, tests::Recorder& recorder, App& app)
{
    for (std::string text; std::getline(std::cin, text);)
        if (std::optional<json> line = parse_json(text); line && line->is_object())
            core.post([&recorder, line = std::move(*line)] { recorder.take(line); });
    // Twice: the calls that were just taken are posted once more before they begin.
    core.post([core, &app] { core.post([&app] { features::shell::quit_now(app); }); });
}

} // namespace

int main(int count, char** words)
{
    // The standard output belongs to the recorder; what the program prints goes to the error stream.
    FILE* out = fdopen(dup(STDOUT_FILENO), "w");
    dup2(STDERR_FILENO, STDOUT_FILENO);
    auto write = [out](std::string line) {
        line += '\n';
        std::fwrite(line.data(), 1, line.size(), out);
        std::fflush(out);
    };

    const Launch launch = tests::launch_for_tests(count, words);
    const fs::path folder = store::data_folder();
    std::unique_ptr<Instance> instance = begin(folder, launch);
    if (!instance)
        return 0;
    tests::Recorder recorder(write);
    recorder.has_tray = true;
    recorder.on_exit = [] {
        std::fflush(stdout);
        std::_Exit(0);
    };
    write(R"({"ready":true})");
    run_core(folder, launch, recorder, *instance, [&](App& app) {
        std::thread(read_input, Loop::here().address(), std::ref(recorder), std::ref(app)).detach();
    });
}
