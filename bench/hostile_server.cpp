// What a flooding server costs a connection with the program's own limits: processor time, memory, and the goodbye.
#include "base/system.hpp"
#include "i18n/i18n.hpp"
#include "link/caller.hpp"
#include "protocol/cipher.hpp"
#include "protocol/fragments.hpp"

#include <sys/resource.h>

using namespace orvane_yorn;
using namespace protocol;

namespace {

using Seconds = std::chrono::duration<double>;
using Flood = std::function<void(standin::Server&, standin::PeerId)>;

rusage usage()
{
    rusage used{};
    getrusage(RUSAGE_SELF, &used);
    return used;
}

// The server runs on the calling thread, so all the rest is the client's.
Seconds work_of_the_client()
{
    return Seconds(static_cast<double>(std::clock()) / CLOCKS_PER_SEC) - thread_time();
}

Flood wrong_macs()
{
    std::string datagram;
    // Sealed once, with other keys than the client's, and sent again and again, so the flood costs
    // the server little.
    Cipher("other keys").seal({Direction::FromServer, PacketType::Voice}, 0, std::string(480, 'x'), datagram);
    return [datagram](standin::Server& server, standin::PeerId peer) {
        for (int count = 0; count < 100; ++count)
            server.send_datagram(peer, datagram);
    };
}

Flood lines_of(std::string_view row, std::size_t rows, std::size_t lines_at_once)
{
    std::string line = "flood ";
    for (; rows > 0; --rows)
        line += row;
    return [=, fragments = fragments_of(line, Direction::FromServer)](standin::Server& server, standin::PeerId peer) {
        // Nothing new goes out until the last burst has arrived, so the client's own pace sets the
        // rate.
        for (std::size_t count = server.all_arrived() ? lines_at_once : 0; count > 0; --count)
            for (const Fragment& fragment : fragments)
                server.send_packet(peer, fragment.flags, fragment.payload);
    };
}

void measure(std::string_view name, const Flood& flood)
{
    tests::Caller caller;
    std::atomic<bool> leave = false, left = false;
    Seconds goodbye{};
    // Declared last, so it is joined before the flags and the caller it refers to are gone.
    std::jthread core([&] {
        tests::TestLoop loop;
        auto connection = link::over_udp()(
            caller.params, {[](auto) {}, [](Error why) { fmt::print("ended: {}\n", i18n::plain(why)); }});
        // On a busy machine the first burst of work is spread out, and would weigh too much in a short run.
        auto look = loop->after(38s, [&] { leave = true; });
        while (!leave)
            loop.iterate();
        const Moment asked = Clock::now();
        loop.wait(connection->close(""));
        connection.reset();
        goodbye = Clock::now() - asked;
        // Comes after goodbye is written, which is no atomic: the other thread reads that only
        // once it has seen this.
        left = true;
    });
    caller.wait_for([&] { return caller.peer != 0; });
    auto flood_while = [&](auto condition) {
        for (; condition(); caller.loop.poll())
            flood(caller.server, caller.peer);
    };
    const Moment start = Clock::now();
    flood_while([&] { return Clock::now() < start + 8s; });
    const Seconds before = work_of_the_client();
    flood_while([&] { return !leave; });
    // Only work and time after the first 8 s count: 6 s of work in the next 30 s give 0.2.
    const double share = (work_of_the_client() - before) / (Clock::now() - start - 8s);
    flood_while([&] { return !left; });
    fmt::print("{}, share of a core after 8 s: {:.2f} (floor: 0, limit: 0.5)\n", name, share);
    fmt::print("{}, disconnect: {:.0f} ms (floor: 0 ms, limit: 1500 ms)\n", name, 1000 * goodbye.count());
}

} // namespace

int main()
{
    measure("wrong MACs", wrong_macs());
    measure("short lines", lines_of("a=1 b=2|", 50, 500));
    measure("lines that unpack to 100,000 rows", lines_of("a=1 b=2|", 100'000, 4));
    fmt::print("most memory, with the server's: {} MiB (floor: 0 MiB, limit: 300 MiB)\n", usage().ru_maxrss / 1024);
}
