/*
 * Runs the yorn-console program as a child process and talks to it in JSON, one object a line.
 * Requests go into its input; answers and window events come out of its output, where next()
 * passes over lines without the wanted member. Closing the input lets the program end by itself,
 * while kill(), which the destructor also calls, ends it at once. Each test has a data folder of
 * its own.
 */
#include "rig/rig.hpp"

namespace orvane_yorn::tests {
namespace {

class Console {
public:
    explicit Console(const fs::path& folder, const char* argument = nullptr)
    {
        Ref<GSubprocessLauncher> launcher(g_subprocess_launcher_new(
            GSubprocessFlags(G_SUBPROCESS_FLAGS_STDIN_PIPE | G_SUBPROCESS_FLAGS_STDOUT_PIPE)));
        g_subprocess_launcher_setenv(launcher, "ORVANE_YORN_DATA", folder.c_str(), true);
        // The list of arguments ends at the first null, so without an argument the program gets
        // none.
        process = Ref<GSubprocess>(g_subprocess_launcher_spawn(
            launcher, nullptr, (build_folder() / "yorn-console").c_str(), argument, nullptr));
        output = Ref<GDataInputStream>(g_data_input_stream_new(g_subprocess_get_stdout_pipe(process)));
    }
    ~Console() { kill(); }

    void send(const json& line)
    {
        const std::string text = to_text(line) + "\n";
        g_output_stream_write_all(g_subprocess_get_stdin_pipe(process), text.data(), text.size(), nullptr, nullptr,
                                  nullptr);
    }

    // The next line with that member; null when the output ends first.
    json next(const char* with)
    {
        while (char* text = g_data_input_stream_read_line(output, nullptr, nullptr, nullptr))
            if (json line = json::parse(take_text(text)); line.contains(with))
                return line;
        return nullptr;
    }

    int finish()
    {
        g_output_stream_close(g_subprocess_get_stdin_pipe(process), nullptr, nullptr);
        // Reads on to the end of the output, so that the child can't block on a full pipe while it
        // is waited for.
        next("");
        g_subprocess_wait(process, nullptr, nullptr);
        return g_subprocess_get_status(process);
    }

    void kill()
    {
        g_subprocess_force_exit(process);
        // Waits until the process is really gone, so that a following start finds the folder free.
        g_subprocess_wait(process, nullptr, nullptr);
    }

private:
    Ref<GSubprocess> process;
    Ref<GDataInputStream> output;
};

TEST(Console, StartsAnswersAndEndsWithItsInput)
{
    TempFolder folder;
    Console console(folder.path / "data");
    EXPECT_EQ(console.next("ready"), json({{"ready", true}}));
    EXPECT_EQ(console.next("window")["window"], "main");
    console.send({{"id", 7}, {"channel", "app:get-system-locale"}});
    EXPECT_EQ(console.next("id"), json({{"id", 7}, {"answer", "de_DE.UTF-8"}}));
    EXPECT_EQ(console.finish(), 0);
    EXPECT_TRUE(json::parse(contents(folder.path / "data/settings.json")).contains("hwid"));
}

TEST(Console, ErrorsComeInTheChosenLanguage)
{
    TempFolder folder;
    Console console(folder.path);
    auto failure = [&] {
        console.send({{"id", 1}, {"channel", "connection:list-bans"}});
        return console.next("error")["error"];
    };
    EXPECT_EQ(failure(), "Nicht mit einem Server verbunden");
    console.send({{"id", 2}, {"channel", "app:sync-application-language"}, {"payload", {{"language", "tr"}}}});
    // On the way to the error, next() skips the answer to call 2.
    EXPECT_EQ(failure(), "Bir sunucuya bağlı değil");
}

TEST(Console, OneProgramHasAFolderUntilItDies)
{
    TempFolder parent;
    const fs::path folder = parent.path / std::string(120, 'x');
    Console first(folder);
    // The window shows that the first program is running and has the folder; a second one started
    // earlier could win it.
    ASSERT_FALSE(first.next("window").is_null());

    Console second(folder, "--autostart");
    EXPECT_TRUE(second.next("ready").is_null());
    EXPECT_EQ(second.finish(), 0);

    first.kill();
    EXPECT_FALSE(Console(folder).next("ready").is_null());
}

} // namespace
} // namespace orvane_yorn::tests
