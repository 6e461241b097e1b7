#pragma once
#include "base/result.hpp"
#include "runtime/task.hpp"
#include "store/files.hpp"

// This program's own file, and other programs.
namespace orvane_yorn::platform {

// They name this program's sound streams and choose how it paints: other programs that it starts must not inherit them.
inline constexpr const char* own_variables[] = {"PULSE_PROP_OVERRIDE", "PIPEWIRE_ALSA", "GDK_GL",
                                                "WEBKIT_DISABLE_COMPOSITING_MODE", "WEBKIT_DISABLE_DMABUF_RENDERER"};

Result<fs::path> running_executable();
// The AppImage that this program runs from, if it does.
std::optional<fs::path> own_app_image();

struct Exit {
    int status = 0;
    int signal = 0; // when one ended it
    std::string output; // with Streams::Captured

    bool succeeded() const { return status == 0 && signal == 0; }
    // "exit status: 1", "signal: 9"
    std::string text() const;
};

enum class Streams { Discarded, Inherited, Captured };

// No shell is involved. Fails only when the program can't be started, or is ended by the limit. It lives on when the
// task ends, unless it has a limit.
Task<Result<Exit>> run_program(std::vector<std::string> words, Streams streams = Streams::Discarded,
                               std::optional<Loop::Time> limit = {});
Result<> start_program(const std::vector<std::string>& words);

} // namespace orvane_yorn::platform
