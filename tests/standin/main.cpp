/*
 * Runs the voice server as a program of its own, set up by its command line and then steered by
 * JSON orders on the standard input. The words become a Row of options, from which the world, the
 * network conditions and the background tasks are set up before the port is printed, so whoever
 * reads the port finds the world furnished. After that one loop on this thread drives everything,
 * and it ends only by an exception or by the end of a piped input.
 */
#include "base/number.hpp"
#include "identity/identity.hpp"
#include "runtime/wait.hpp"
#include "standin/control.hpp"
#include "standin/people.hpp"

#include <gio/gunixinputstream.h>
#include <sys/stat.h>

namespace orvane_yorn::standin {
namespace {

constexpr std::string_view usage = R"(A voice server on 127.0.0.1 to try the client with. It prints its port.

  --port N        that port, in place of a free one
  --demo          a small community that talks, chats and moves
  --channels N    so many channels in all
  --people N      so many people, spread over the channels
  --changes N     so many of them move or change each second
  --visitors N    so many of them come or go each second
  --talkers N     so many people in the default channel who never stop talking
  --cheerers N    so many there who talk in short bursts
  --loss N        so many packets in a hundred are lost, as many doubled, as many out of order
  --password TEXT the server's password
  --level N       the security level that identities need
  --conversations each channel has a conversation, also for those who aren't in it
  --guests        those who connect are guests, not admins
  --flood N       more than N commands a second are refused, and more than 3 N end in a ban of 10 seconds
  --late MS       answers take up to so many milliseconds, and come in parts
  --licence       the newer key agreement; the second line printed is the client's "licenseRootKey"

Each line of the standard input is an order in JSON, and gets one line as its answer: see tests/program/standin.mjs.
)";

// Gives nothing, which makes main() print the usage, for an unknown word, a missing value or a
// number outside 0 to 65535. An option given twice keeps its last value. A new option has to be
// entered in one of the two sets as well as in the usage text.
std::optional<Row> read_options(std::span<char*> words)
{
    const std::set<std::string_view> switches = {"--conversations", "--demo", "--guests", "--licence"};
    const std::set<std::string_view> numbers = {"--port",     "--channels", "--people",   "--changes",
                                                "--visitors", "--talkers",  "--cheerers", "--loss",
                                                "--level",    "--flood",    "--late"};
    Row options;
    for (std::size_t at = 0; at < words.size(); ++at) {
        const std::string name = words[at];
        // The password takes whatever word follows, even one that looks like an option. For
        // "--port abc" this is false, and as "--port" is no switch either, the words are refused.
        const bool has_value = at + 1 < words.size()
            && (name == "--password" || (numbers.contains(name) && parse_integer<std::uint16_t>(words[at + 1])));
        if (!has_value && !switches.contains(name))
            return {};
        options[name] = has_value ? words[++at] : "";
    }
    return options;
}

// The order matters: the community comes before the crowd, because it sets the limit of clients
// that settle_crowd() raises, and because its channels count towards "--channels" and take in part
// of the crowd.
void furnish(Control& control, Tasks& tasks, const Row& options)
{
    World& world = control.host.world;
    world.password = identity::hash_password(arg(options, "--password"));
    world.server["virtualserver_needed_identity_security_level"] = std::to_string(num(options, "--level"));
    world.keeps_conversations = options.contains("--conversations");
    if (options.contains("--guests"))
        world.server["virtualserver_default_server_group"] = std::to_string(guest_group);
    // "--loss 5" becomes 0.05, used alike for lost, doubled and reordered packets.
    const double loss = double(num(options, "--loss")) / 100;
    control.host.server.weather = {loss, loss, loss};
    const int commands = int(num(options, "--flood"));
    world.pace = {commands, 3 * commands};
    const Loop::Time late(num(options, "--late"));
    control.host.mood = {.most = late, .in_parts = late > 0ms};
    if (options.contains("--demo")) {
        settle_community(world);
        tasks.spawn(live(&world, &control.mouths));
        tasks.spawn(play_music(&world, &control.mouths));
    }
    settle_crowd(world, int(num(options, "--channels")), int(num(options, "--people")));
    // 0 must not reach stir() or come_and_go(), since both divide by their rate in
    // wait_for_turn().
    if (const int changes = int(num(options, "--changes")))
        tasks.spawn(stir(&world, changes));
    if (const int visitors = int(num(options, "--visitors")))
        tasks.spawn(come_and_go(&world, visitors));
    settle_talkers(world, control.mouths, int(num(options, "--talkers")), false);
    settle_talkers(world, control.mouths, int(num(options, "--cheerers")), true);
}

// Flushes each line, because output into a pipe is buffered in blocks and the reader would wait
// for the port or an answer.
void print_line(std::string_view line)
{
    fmt::print("{}\n", line);
    std::fflush(stdout);
}

// Takes one order at a time: the next line is read only after the answer to the last is printed,
// so answers keep the order of the orders. A line that isn't valid JSON goes to obey() as null and
// still gets its answer.
Task<> take_orders(Control* control)
{
    // `false` leaves the descriptor open when the stream goes, and the fstat() below still needs
    // it.
    const Ref<GInputStream> input(g_unix_input_stream_new(STDIN_FILENO, false));
    const Ref<GDataInputStream> lines(g_data_input_stream_new(input));
    for (;;) {
        const Ref<GAsyncResult> result = co_await gio(g_data_input_stream_read_line_async, lines, G_PRIORITY_DEFAULT);
        char* line = g_data_input_stream_read_line_finish(lines, result, nullptr, nullptr);
        if (!line)
            break;
        print_line(to_text(co_await control->obey(parse_json(take_text(line)).value_or(json()))));
    }
    // The end of a pipe means that whoever started the server is gone.
    struct stat source;
    // With a terminal or a file as its input, the server runs on after the last line. _Exit()
    // leaves at once, without unwinding the loop that is still running this task.
    if (fstat(STDIN_FILENO, &source) == 0 && (S_ISFIFO(source.st_mode) || S_ISSOCK(source.st_mode)))
        std::_Exit(0);
}

// The loop is declared first so that it outlives the control and the tasks when an exception
// leaves this function.
[[noreturn]] void serve(const Row& options)
{
    ThreadLoop loop;
    const bool licensed = options.contains("--licence");
    Control control(
        {.port = std::uint16_t(num(options, "--port")), .agreement = licensed ? Agreement::Newer : Agreement::Older});
    Tasks tasks;
    furnish(control, tasks, options);
    print_line(std::to_string(control.host.server.port()));
    if (licensed)
        print_line(root_key());
    tasks.spawn(take_orders(&control));
    for (;;)
        loop.iterate();
}

} // namespace
} // namespace orvane_yorn::standin

// Ends with 2 for words it can't read and with 1 when the server fails, such as by an exception
// while it is set up.
int main(int count, char** words)
{
    using namespace orvane_yorn::standin;
    const auto options = read_options({words + 1, words + count});
    if (!options) {
        fmt::print(stderr, "{}", usage);
        return 2;
    }
    try {
        serve(*options);
    } catch (const std::exception& failure) {
        fmt::print(stderr, "{}\n", failure.what());
        return 1;
    }
}
