// A server with 500 channels and 2,000 clients: what one tree costs, and how busy the core is while 50 things change
// each second. All times are the core thread's own processor time.
#include "base/system.hpp"
#include "main/assembly.hpp"
#include "rig/made_up.hpp"
#include "rig/recorder.hpp"
#include "session/snapshot.hpp"
#include "support/files.hpp"
#include "support/median.hpp"

#include <benchmark/benchmark.h>

using namespace orvane_yorn;

namespace {

// Plays a big server to the whole core through a made-up connection. The row functions write the
// server's lines, Core feeds them in and runs the loop until it is idle, and CountingDesktop takes
// the trees that come out. main() enters the server, lets people move for five seconds, and then
// times the tree builder alone on the state that is left, against writing the same JSON.
constexpr int channel_count = 500;
constexpr int client_count = 2000;
constexpr int rows_per_line = 50;

std::string channel_row(int id)
{
    // The first 50 channels are at the top, the others below them, nine each. Channel 151 has the
    // parent 1 + 151 % 50 = 2 and follows 101, the one before it under that parent; 51 to 100 come
    // first under theirs and follow 0.
    const int parent = id <= 50 ? 0 : 1 + id % 50;
    const int follows = id <= 50 ? id - 1 : id > 100 ? id - 50 : 0;
    return fmt::format(
        "cid={0} cpid={1} channel_order={2} channel_name=Channel\\s{0} channel_topic=Topic channel_codec=4 "
        "channel_codec_quality=6 channel_maxclients=-1 channel_maxfamilyclients=-1 channel_flag_permanent=1 "
        "channel_flag_semi_permanent=0 channel_flag_default=0 channel_flag_password=0 channel_codec_is_unencrypted=1 "
        "channel_delete_delay=0 channel_flag_maxclients_unlimited=1 channel_flag_maxfamilyclients_unlimited=0 "
        "channel_flag_maxfamilyclients_inherited=1 channel_needed_talk_power=0 channel_icon_id={3}",
        id, parent, follows, id % 4 * 1000);
}

std::string client_row(int id)
{
    // Seven shares no factor with 500, so any 500 ids in a row reach each channel once, and 2,000
    // clients make four in each. Client 2 is in channel 1 + 14 = 15. The second group is one of 10
    // to 29, all of which are among the 50 groups sent.
    return fmt::format(
        "cfid=0 ctid={1} reasonid=2 clid={0} client_unique_identifier={0:027}= client_nickname=Person\\s{0} "
        "client_input_muted=0 client_output_muted=0 client_outputonly_muted=0 client_input_hardware=1 "
        "client_output_hardware=1 client_is_recording=0 client_database_id={0} "
        "client_channel_group_id=8 client_servergroups=8,{2} client_away=0 client_away_message client_type=0 "
        "client_flag_avatar client_talk_power={2} client_talk_request=0 client_talk_request_msg client_description "
        "client_is_talker=0 client_is_priority_speaker=0 client_unread_messages=0 client_nickname_phonetic "
        "client_needed_serverquery_view_power=75 client_icon_id=0 client_is_channel_commander=0 client_country=DE "
        "client_channel_group_inherited_channel_id={1} client_badges "
        R"(client_meta_data={{"orvAct":{{"d":"","k":"game","n":"Game\s{3}"}}}})",
        id, 1 + id * 7 % channel_count, 10 + id % 20, id % 300);
}

std::string group_row(int id)
{
    return fmt::format("sgid={0} name=Group\\s{0} iconid={1} sortid={0} namemode={2}", id, id > 9 ? id * 100 : 0,
                       id % 10 == 0);
}

double milliseconds_of(const auto& work)
{
    const auto before = thread_time();
    work();
    return std::chrono::duration<double, std::milli>(thread_time() - before).count();
}

// Takes everything at once, and like the real one without copying it.
struct CountingDesktop : tests::Recorder {
    CountingDesktop()
        : Recorder([](std::string) {})
    {
    }

    Later<bool> deliver(std::vector<PageMessage> messages) override
    {
        // The messages came by value and go away with this call; only the number of trees is kept.
        // The answer is ready at once, so the core never waits for a page.
        trees += std::ranges::count(messages, "connection:on-tree-changed", &PageMessage::subject);
        return Later<bool>(true);
    }

    std::int64_t trees = 0;
};

// The app with a made-up server, voice and desktop, all on the calling thread. The app is declared
// after the loop, the folder and the desktop it works with, so it is gone before them.
struct Core {
    Core()
    {
        Setup setup = assemble(folder.path, desktop);
        setup.services = {{"*", ""}};
        setup.voice = [](App&) { return std::make_shared<tests::MadeUpVoice>(); };
        setup.dial = [this](App&) -> link::Dial {
            return [this](link::ConnectParams params, link::Listener listener) {
                // Kept in server as well, so that the benchmark can speak for the other side.
                return server = std::make_shared<tests::MadeUpConnection>(params, listener);
            };
        };
        app = std::make_unique<App>(std::move(setup));
        app->start();
        // Opening the tab has to dial before it returns, because the next line already uses
        // server.
        tab = app->directory.open_tab({.address = "big.example"}, "tab", "Big");
        server->on_command = [this](const auto& command) { server->answer(command); };
    }

    // Reading the line counts too, though a real connection does that on its own thread.
    void say(const std::string& line)
    {
        server->say(line);
        // Polls until nothing is left to do, with each poll measured as a turn of its own. What
        // say() does directly, above, counts in the totals but not in the longest turn.
        for (bool busy = true; busy;)
            turn([&] { busy = loop.poll(); });
    }

    void turn(const auto& work) { longest_turn = std::max(longest_turn, milliseconds_of(work)); }

    void say_rows(std::string_view name, int count, std::string (*row)(int))
    {
        for (int first = 1; first <= count; first += rows_per_line) {
            std::string line(name);
            // Fills the line without looking at count, which therefore has to be a multiple of
            // rows_per_line: 60 would send 100 rows.
            for (int id = first; id < first + rows_per_line; ++id)
                line += (id == first ? " " : "|") + row(id);
            say(line);
        }
    }

    void enter()
    {
        // The own client is number 1 here, and its row comes with the others. Channels go before
        // clients, whose rows name them.
        say("initserver virtualserver_name=Big virtualserver_unique_identifier=0123456789abcdefghijklmnopq= aclid=1");
        say_rows("channellist", channel_count, channel_row);
        say_rows("notifyservergrouplist", 50, group_row);
        say_rows("notifycliententerview", client_count, client_row);
    }

    void change_for(std::chrono::seconds time)
    {
        const Loop::Time start = loop->now();
        for (int change = 1; change <= time / 20ms; ++change) {
            // Five seconds make 250 changes, for clients 3 to 252, so the own client stays where
            // it is.
            say(fmt::format("notifyclientmoved clid={} ctid={} reasonid=0", 2 + change, 1 + change % channel_count));
            bool due = false;
            // Each moment is counted from the start and not from the last change, so the work in
            // between doesn't slow the rate down. Change 10 is followed by a wait until 200 ms.
            const Loop::Timer timer = loop->after(start + change * 20ms - loop->now(), [&] { due = true; });
            while (!due)
                turn([&] { loop.iterate(); });
        }
    }

    ThreadLoop loop;
    tests::TempFolder folder;
    double longest_turn = 0;
    CountingDesktop desktop;
    std::shared_ptr<tests::MadeUpConnection> server;
    std::unique_ptr<App> app;
    TabRef tab;
};

} // namespace

int main()
{
    keep_freed_memory();
    Core core;
    const Loop::Time start = core.loop->now();
    const double entering = milliseconds_of([&] { core.enter(); });
    const double changing = milliseconds_of([&] { core.change_for(5s); });
    // Divided into milliseconds of work below, so the loop's clock has to count in milliseconds as
    // well. 500 ms of work in 5,500 ms would be 9.1 %.
    const double passed = double((core.loop->now() - start).count());
    fmt::print("entering, {} channels and {} clients: {:.0f} ms\n", core.tab->channels.size(), core.tab->clients.size(),
               entering);
    fmt::print("core load, entering and then 50 changes a second ({} trees): {:.1f} % (limit: 25 %)\n",
               core.desktop.trees, 100 * (entering + changing) / passed);
    fmt::print("longest turn of the core: {:.1f} ms (limit: 20 ms)\n", core.longest_turn);

    const tree::TreeInput input = session::tree_input(*core.tab);
    // The floor writes exactly what the builder wrote, read back into values, so both sides
    // produce the same content.
    const json values = json::parse(tree::build(input).text);
    std::vector<double> ours, bare_writing;
    for (int round = 0; round < 51; ++round) {
        // DoNotOptimize keeps the compiler from dropping work whose result nobody reads. Both
        // sides take turns, so a slow spell reaches both.
        ours.push_back(milliseconds_of([&] { benchmark::DoNotOptimize(tree::build(input)); }));
        bare_writing.push_back(milliseconds_of([&] { benchmark::DoNotOptimize(values.dump()); }));
    }
    fmt::print("building and writing the tree, {} KB: {:.2f} ms (floor: {:.2f} ms, the same JSON written alone)\n",
               values.dump().size() / 1000, median(ours), median(bare_writing));
    fmt::print("tree against that floor: {:.2f} (limit: 2)\n", median(ours) / median(bare_writing));
}
