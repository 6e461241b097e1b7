/*
 * Starts other programs through GSubprocess and finds the file that this program runs from.
 * run_program and start_program both go through spawn, which sets up the streams and the
 * environment. run_program then waits in wait_for, which turns the child's end into an Exit, while
 * start_program lets go at once. Only a limit ties the child's life to the task, by way of a
 * Leash.
 */
#include "platform/process.hpp"

#include "base/system.hpp"
#include "runtime/wait.hpp"

namespace orvane_yorn::platform {
namespace {

Result<Ref<GSubprocess>> spawn(const std::vector<std::string>& words, Streams streams)
{
    std::vector<const char*> list;
    for (const std::string& word : words)
        list.push_back(word.c_str());
    list.push_back(nullptr);
    const int out = streams == Streams::Captured ? G_SUBPROCESS_FLAGS_STDOUT_PIPE : G_SUBPROCESS_FLAGS_STDOUT_SILENCE;
    // GSubprocess passes on output and errors unless told otherwise, but gives the child an empty
    // stdin, so Inherited has to ask for that one alone.
    const int flags =
        streams == Streams::Inherited ? G_SUBPROCESS_FLAGS_STDIN_INHERIT : out | G_SUBPROCESS_FLAGS_STDERR_SILENCE;
    Failure failure;
    Ref<GSubprocessLauncher> launcher(g_subprocess_launcher_new(GSubprocessFlags(flags)));
    for (const char* variable : own_variables)
        g_subprocess_launcher_unsetenv(launcher, variable);
    Ref<GSubprocess> child(g_subprocess_launcher_spawnv(launcher, list.data(), failure.slot()));
    if (!child)
        return fail(verbatim(failure.text()));
    return child;
}

// Ended with the task: nobody would read its output any more.
struct Leash {
    GSubprocess* child;
    ~Leash()
    {
        if (child)
            g_subprocess_force_exit(child);
    }
};

Task<Exit> wait_for(Ref<GSubprocess> child, Streams streams)
{
    Exit exit;
    if (streams == Streams::Captured) {
        // Read before waiting: a child that has filled the pipe would block and never end if
        // nobody emptied it.
        Ref<GAsyncResult> talked = co_await gio(g_subprocess_communicate_async, child, nullptr);
        GBytes* output = nullptr;
        Failure ignored;
        g_subprocess_communicate_finish(child, talked, &output, nullptr, ignored.slot());
        if (output)
            exit.output.assign(static_cast<const char*>(g_bytes_get_data(output, nullptr)), g_bytes_get_size(output));
        g_clear_pointer(&output, g_bytes_unref);
    }
    co_await gio(g_subprocess_wait_async, child);
    // GLib allows each getter only for its own kind of end. The other number stays 0, which
    // succeeded() counts on.
    if (g_subprocess_get_if_signaled(child))
        exit.signal = g_subprocess_get_term_sig(child);
    else
        exit.status = g_subprocess_get_exit_status(child);
    co_return exit;
}

} // namespace

Result<fs::path> running_executable()
{
    std::error_code problem;
    fs::path path = fs::read_symlink("/proc/self/exe", problem);
    if (problem)
        return fail(verbatim(problem.message()));
    // So the system names a file that was replaced meanwhile, as by an update of the package.
    constexpr std::string_view replaced = " (deleted)";
    // A file may really have such a name, so the ending is cut off only when no file is found
    // under it.
    if (path.native().ends_with(replaced) && !fs::exists(path, problem))
        path = path.native().substr(0, path.native().size() - replaced.size());
    return path;
}

std::optional<fs::path> own_app_image()
{
    std::error_code ignored;
    const fs::path image = environment("APPIMAGE"), mounted = environment("APPDIR");
    // A program that is started from another AppImage inherits both variables.
    const fs::path inside =
        running_executable().value_or("").lexically_relative(fs::weakly_canonical(mounted, ignored));
    // With /tmp/m mounted, /tmp/m/usr/bin/app gives usr/bin/app, while /usr/bin/app gives a path
    // that begins with "..": then the variables belong to another program. Without APPDIR, the
    // image file alone decides.
    if (!fs::is_regular_file(image, ignored) || (!mounted.empty() && (inside.empty() || *inside.begin() == "..")))
        return {};
    return image;
}

std::string Exit::text() const
{
    return signal ? fmt::format("signal: {}", signal) : fmt::format("exit status: {}", status);
}

Task<Result<Exit>> run_program(std::vector<std::string> words, Streams streams, std::optional<Loop::Time> limit)
{
    Ref<GSubprocess> child = CO_TRY(spawn(words, streams));
    if (!limit)
        co_return co_await wait_for(child, streams);
    // Declared after `child`, so it goes first and its bare pointer is still valid then.
    Leash leash{child};
    std::optional<Exit> exit = co_await within(*limit, wait_for(child, streams));
    if (!exit)
        co_return fail(verbatim(fmt::format("{} took too long", words[0])));
    // The child has ended by itself, so there is nothing left to kill.
    leash.child = nullptr;
    co_return std::move(*exit);
}

Result<> start_program(const std::vector<std::string>& words)
{
    TRY(spawn(words, Streams::Discarded));
    return {};
}

} // namespace orvane_yorn::platform
