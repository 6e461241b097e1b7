/*
 * Runs one connection on a thread of its own and links it with the core. The thread that start
 * makes opens the socket and lets a Worker take turns until the client has an outcome or a stop is
 * requested. Calls from outside become orders in Shared, which the Worker carries out at the start
 * of a turn, so the Client is used by that thread alone. Lines go the other way as jobs posted to
 * the core, while voice is handed over directly on the connection's thread. Both sides report
 * their processor time, by which the server is throttled.
 */
#include "link/transport.hpp"

#include "base/system.hpp"
#include "link/client.hpp"
#include "link/socket.hpp"
#include "link/throttle.hpp"
#include "runtime/bell.hpp"

namespace orvane_yorn::link {

using protocol::Clock;
using protocol::Moment;
using Order = std::move_only_function<void(Client&, Moment)>;

// While so much waits for the core, no further line is taken, and the server has to wait.
constexpr std::size_t most_bytes_for_the_core = 1 << 20;
// A second of speech: older frames would be of no use to anybody.
constexpr int most_waiting_frames = 50;
// Between these, orders are looked at: a flood must not keep a goodbye from leaving.
constexpr int datagrams_in_a_turn = 64, lines_in_a_turn = 256;

// Where the threads meet. Jobs for the core keep it alive.
struct Transport::Shared {
    // An order that comes after the Worker's end is dropped silently. The bell rings outside the
    // lock, so that the woken thread doesn't find it held.
    void order(Order next)
    {
        {
            std::lock_guard hold(lock);
            if (!takes_orders)
                return;
            orders.push_back(std::move(next));
        }
        bell.ring();
    }

    // The orders are swapped out, so they run without the lock and may queue others meanwhile.
    // With false the queue closes in the same step, and nothing can slip in behind the last
    // orders.
    std::vector<Order> take_orders(bool further_ones)
    {
        std::lock_guard hold(lock);
        takes_orders = further_ones;
        return std::exchange(orders, {});
    }

    // On the core.
    void hand_over(codec::Line line, std::size_t bytes)
    {
        const auto before = thread_time();
        // fetch_sub gives the count before this line was taken off. If that had reached the limit,
        // the Worker may have stopped taking lines and be asleep, so it has to be woken.
        const bool was_full = bytes_for_the_core.fetch_sub(bytes) >= most_bytes_for_the_core;
        if (was_full)
            bell.ring();
        events.on_rows(std::move(line));
        work_of_the_core += (thread_time() - before).count();
    }

    const Events events;
    // Taken from the running loop, so a Transport must be made on the core's thread.
    const Loop::Address core = Loop::here().address();
    const Bell bell;

    std::atomic<bool> accepted = false, voice_encrypted = false, leaving = false;
    std::atomic<int> waiting_frames = 0;
    std::atomic<std::size_t> bytes_for_the_core = 0;
    std::atomic<Clock::rep> work_of_the_core = 0;
    std::atomic<Clock::duration> round_trip{}, its_variation{};
    // Starts at the clock's epoch, so until the first doubt steady_for counts from there.
    std::atomic<Moment> last_in_doubt{};

    std::mutex lock;
    // This and the flag below are guarded by the lock.
    std::vector<Order> orders;
    bool takes_orders = true;
};

class Transport::Worker {
public:
    Worker(const Transport& owner, Socket connected, ConnectParams params)
        : shared(owner.shared)
        , socket(std::move(connected))
        , throttle(owner.limits.burst_of_work)
        , client(std::move(params), owner.limits,
                 {.transmit = [this](std::string_view datagram) { socket.send(datagram); },
                  .solve = [this](protocol::Puzzle puzzle) { solve(std::move(puzzle)); },
                  .on_voice =
                      [this](const protocol::VoiceFrame& frame) {
                          // The flag is set as soon as leave is called, so voice falls silent
                          // before the goodbye is even sent.
                          if (!shared->leaving && shared->events.on_voice)
                              shared->events.on_voice(frame);
                      }},
                 Clock::now())
    {
    }

    Result<> run(std::stop_token stop)
    {
        // A stop may come during a wait, which only the bell can end early.
        const std::stop_callback wake(stop, [this] { shared->bell.ring(); });
        while (!stop.stop_requested() && !client.outcome())
            turn();
        return client.outcome().value_or(Result<>());
    }

private:
    void turn()
    {
        for (Order& order : shared->take_orders(true))
            order(client, Clock::now());
        // Renewed in each turn while the doubt lasts, so steady_for counts from its end.
        if (client.is_in_doubt(Clock::now())) {
            shared->last_in_doubt = Clock::now();
            if (socket.follow_own_address())
                client.moved(Clock::now());
        }
        // A client that is leaving listens even when the server has used up its share, or the
        // answer to the goodbye would be held up.
        const bool listens = client.is_leaving() || Clock::now() >= throttle.rests_until();
        const bool has_more = listens && listen();
        const Moment due = client.tick(Clock::now());
        shared->round_trip = client.round_trip().average();
        shared->its_variation = client.round_trip().variation();
        if (socket.found_port_closed())
            return client.port_is_closed();
        count_work();
        // The descriptor is left out here: datagrams that nobody reads would end the wait at once,
        // again and again.
        if (!listens)
            wait(std::min(due, throttle.rests_until()), -1);
        else if (!has_more)
            wait(due, socket.descriptor());
    }

    // Only the time left is carried over, as the bell may go by another clock. The cap keeps a far
    // moment from overflowing; waking early just costs a turn.
    void wait(Moment until, int descriptor)
    {
        const Clock::duration left = std::min<Clock::duration>(until - Clock::now(), 1min);
        shared->bell.wait(Bell::Moment::clock::now() + left, descriptor);
    }

    // True when lines may be left that could be taken at once.
    bool listen()
    {
        const Moment now = Clock::now();
        std::optional<std::string_view> datagram;
        // What follows "initserver" must be acknowledged with the client id that it brings.
        const int most = client.is_accepted() || client.is_leaving() ? datagrams_in_a_turn : 1;
        // The count is tested first, so that no datagram is taken from the socket and then lost.
        for (int count = 0; count < most && (datagram = socket.receive()); ++count)
            client.receive(*datagram, now);
        for (int count = 0; count < lines_in_a_turn; ++count) {
            if (shared->bytes_for_the_core >= most_bytes_for_the_core || !pass_on_line(now))
                return false;
            // Tested after a line has been passed on, so each turn gets on by at least one,
            // however long the datagrams took.
            if (Clock::now() - now > 5ms)
                break;
        }
        return true;
    }

    bool pass_on_line(Moment now)
    {
        std::optional<codec::Line> line = client.next_line(now);
        // Set before the line is posted, so that the core can already send when it hears of the
        // acceptance.
        shared->accepted = client.is_accepted();
        if (!line || line->empty())
            return line.has_value();
        const std::size_t bytes = bytes_of(*line);
        // Added before the job is posted; otherwise the core could subtract first, and the
        // unsigned count would wrap round.
        shared->bytes_for_the_core += bytes;
        shared->core.post(
            [shared = shared, line = std::move(*line), bytes]() mutable { shared->hand_over(std::move(line), bytes); });
        return true;
    }

    // Charges what has been added since the last turn: if the total goes from 40 ms to 46 ms, 6 ms
    // are spent, which take 18 ms to pay off.
    void count_work()
    {
        const auto total = thread_time() + Clock::duration(shared->work_of_the_core);
        throttle.spend(total - std::exchange(work_so_far, total), Clock::now());
    }

    // Solved on another thread, so that the connection's turns go on meanwhile. The solution comes
    // back as an order, since the Client belongs to the Worker's thread. A new puzzle stops the
    // solver before it and waits for its end.
    void solve(protocol::Puzzle puzzle)
    {
        solver = std::jthread([shared = shared, puzzle = std::move(puzzle)](std::stop_token stop) {
            name_this_thread("yorn-puzzle");
            shared->order([solution = protocol::solve(puzzle, stop)](Client& client, Moment now) {
                client.solved(solution, now);
            });
        });
    }

    const std::shared_ptr<Shared> shared;
    Socket socket;
    Throttle throttle;
    Clock::duration work_so_far{};
    Client client;
    // Declared last and so destroyed first: its thread is joined while the client still exists.
    std::jthread solver;
};

Transport::Transport(Limits limits, Events events)
    : limits(limits)
    , shared(new Shared{std::move(events)})
{
}

// Ending the thread requests a stop and waits for it. Jobs already posted hold Shared and may
// still call the events afterwards.
Transport::~Transport() = default;

void Transport::start(const resolve::Address& server, ConnectParams params)
{
    thread = std::jthread([this, server, params = std::move(params)](std::stop_token stop) mutable {
        name_this_thread("yorn-link");
        Result<> outcome;
        try {
            Result<Socket> socket = Socket::to(server);
            // The Worker is gone at the end of this statement, its solver too, before the queue is
            // closed below.
            outcome = socket ? Worker(*this, std::move(*socket), std::move(params)).run(stop) : fail(socket.error());
        } catch (const std::exception& problem) {
            // An exception that left the thread's function would end the whole program.
            outcome = fail(verbatim(problem.what()));
        }
        shared->accepted = false;
        shared->take_orders(false);
        // Posted by the thread that posted the lines, after the last of them.
        shared->core.post([shared = shared, outcome] { shared->events.on_over(outcome); });
    });
}

Ping Transport::ping() const
{
    return {shared->round_trip, shared->its_variation};
}

std::chrono::milliseconds Transport::steady_for() const
{
    return std::chrono::floor<std::chrono::milliseconds>(Clock::now() - shared->last_in_doubt.load());
}

// Before the server has accepted the client, a line is dropped without notice.
void Transport::send(std::string line)
{
    if (shared->accepted)
        shared->order([line = std::move(line)](Client& client, Moment) mutable { client.send(std::move(line)); });
}

void Transport::send_voice(protocol::Uplink frame)
{
    if (!shared->accepted || shared->waiting_frames >= most_waiting_frames)
        return;
    ++shared->waiting_frames;
    // A plain pointer, because the order lies in Shared itself: a shared one would keep Shared
    // alive in a circle. Whether to encrypt is looked up when the frame leaves, not when it is
    // queued.
    shared->order([meeting = shared.get(), frame = std::move(frame)](Client& client, Moment) {
        --meeting->waiting_frames;
        client.send_voice(frame, meeting->voice_encrypted);
    });
}

void Transport::set_voice_encrypted(bool encrypted)
{
    shared->voice_encrypted = encrypted;
}

// Only the first call counts, with its message. Unlike send, it also works before the client is
// accepted.
void Transport::leave(std::string quit_message)
{
    if (!shared->leaving.exchange(true))
        shared->order([text = std::move(quit_message)](Client& client, Moment now) { client.leave(text, now); });
}

} // namespace orvane_yorn::link
