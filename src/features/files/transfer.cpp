/*
 * Moves a file's bytes over a TCP connection on pool threads that may block, while the caller
 * awaits a task. upload and both downloads pack their work into a closure, which `apart` runs on
 * the tab's threads together with a cancellable. There send_all or receive_all opens the
 * connection, which sends the key first, and then moves one piece after the other. Progress goes
 * back to the caller's loop through Reporter. A transfer breaks off when its task ends or when
 * Threads::stop cancels whatever is listed in `running`.
 */
#include "features/files/transfer.hpp"

#include "features/app.hpp"
#include "platform/paths.hpp"

#include <linux/sockios.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>

namespace orvane_yorn::features::files::transfer {
namespace {

constexpr std::size_t piece_size = 256 << 10; // each takes several calls of the system
constexpr guint patience_seconds = 30; // for connecting, and for each read or write
constexpr std::chrono::seconds patience_at_end = 3s;
// What a server has acknowledged may still wait there in the system's buffer, and be taken slowly.
constexpr std::uint64_t largest_buffer = 6 << 20, slowest_per_second = 128 << 10;
// In microseconds, because g_socket_condition_timed_wait and g_usleep both count in them.
constexpr std::chrono::microseconds between_looks = 100ms;
constexpr std::chrono::milliseconds progress_pause = 100ms;

fs::path notes_of_unfinished(const App& app)
{
    return app.store.folder() / "unfinished";
}

std::unexpected<Error> socket_failure(const Failure& failure)
{
    if (failure.is(G_IO_ERROR, G_IO_ERROR_TIMED_OUT))
        return fail("error.transferTimeout");
    // Cancelling comes from Threads::stop or from the end of the task, and is told as a closed
    // connection.
    if (failure.is(G_IO_ERROR, G_IO_ERROR_CANCELLED))
        return fail("error.connectionClosed");
    return fail("error.transferProblem", {{"error", failure.text()}});
}

std::unexpected<Error> incomplete(std::uint64_t moved, std::uint64_t size)
{
    return fail("error.transferIncomplete", {{"moved", moved}, {"size", size}});
}

// Tells the core of a transfer that runs elsewhere, unless the one who listens there has gone.
class Reporter {
public:
    Reporter(const std::shared_ptr<OnProgress>& listener, std::uint64_t total)
        : listener(listener)
        , total(total)
    {
    }

    void operator()(std::uint64_t moved)
    {
        const auto now = std::chrono::steady_clock::now();
        // The first call and the one that reaches `total` always get through. With calls at 0, 40,
        // 90 and 130 ms, those at 0 and 130 are posted, and the two between are dropped.
        if (last && now - *last < progress_pause && moved < total)
            return;
        last = now;
        home.post([listener = listener, moved] {
            if (auto tell = listener.lock(); tell && *tell)
                (*tell)(moved);
        });
    }

private:
    // Taken where the Reporter is made, so it has to be constructed on the loop that shall hear of
    // the progress, before the work goes to a pool thread.
    const Loop::Address home = Loop::here().address();
    // Weak, because the coroutine's frame owns the listener: a message that arrives after the task
    // has ended finds nothing to call.
    const std::weak_ptr<OnProgress> listener;
    const std::uint64_t total;
    std::optional<std::chrono::steady_clock::time_point> last;
};

// Lives on a thread that may wait.
class DataConnection {
public:
    static Result<DataConnection> open(const Endpoint& endpoint, GCancellable* stop)
    {
        const Ref<GSocketClient> client(g_socket_client_new());
        g_socket_client_set_timeout(client, patience_seconds);
        g_socket_client_set_enable_proxy(client, false);
        const Ref<GSocketConnectable> server(g_network_address_new(endpoint.host.c_str(), endpoint.port));
        Failure failure;
        DataConnection made;
        // Set before the key is written below, since write() passes this member on to the socket.
        made.stop = stop;
        made.connection = Ref<GSocketConnection>(g_socket_client_connect(client, server, stop, failure.slot()));
        if (!made.connection)
            return socket_failure(failure);
        made.socket = g_socket_connection_get_socket(made.connection);
        // Small writes such as the key go out at once instead of waiting for more bytes to join
        // them.
        g_socket_set_option(made.socket, IPPROTO_TCP, TCP_NODELAY, 1, nullptr);
        TRY(made.write(endpoint.ftkey));
        return made;
    }

    Result<> write(std::string_view bytes)
    {
        // A send may take only a part of the bytes, so the rest is offered again until none is
        // left.
        while (!bytes.empty()) {
            Failure failure;
            const gssize count = g_socket_send(socket, bytes.data(), bytes.size(), stop, failure.slot());
            if (count < 0)
                return socket_failure(failure);
            bytes.remove_prefix(count);
        }
        return {};
    }

    // 0 when the server has closed.
    Result<std::size_t> read(char* into, std::size_t most)
    {
        Failure failure;
        const gssize count = g_socket_receive(socket, into, most, stop, failure.slot());
        if (count < 0)
            return socket_failure(failure);
        return std::size_t(count);
    }

    // The server closes when it has taken all of `size` bytes. It needn't, so after a while they count as taken.
    Result<> finish(std::uint64_t size)
    {
        // Shuts only the writing side: the server sees the end of the data, while reading stays
        // possible and shows when it closes.
        g_socket_shutdown(socket, false, true, nullptr);
        // The extra patience grows with the size: 1 MiB gives 8 s, and from 6 MiB on it stays at
        // 48 s, so the longest quiet wait at the end is 51 s.
        const std::chrono::seconds taking(std::min(size, largest_buffer) / slowest_per_second);
        auto last_moved = std::chrono::steady_clock::now();
        std::uint64_t left = unacknowledged();
        while (!is_over() && !g_cancellable_is_cancelled(stop)) {
            const auto now = std::chrono::steady_clock::now();
            // While bytes are unacknowledged, each change in their number starts the 30 s anew, so
            // a slow but moving server isn't given up. Once none are left, the shorter patience
            // counts from the last change.
            if (now - last_moved > (left > 0 ? std::chrono::seconds(patience_seconds) : patience_at_end + taking))
                break;
            char rest[256];
            // Whatever the server sends now is read and dropped. After its close the socket stays
            // readable and the wait returns at once, so the 10 ms sleep keeps the loop from
            // spinning.
            if (g_socket_condition_timed_wait(socket, G_IO_IN, between_looks.count(), stop, nullptr)
                && TRY(read(rest, sizeof rest)) == 0)
                g_usleep(between_looks.count() / 10); // it has closed its side, and may still be taking from ours
            const std::uint64_t before = std::exchange(left, unacknowledged());
            if (left != before)
                last_moved = now;
        }
        // The key's bytes are in the same queue, so `left` can exceed `size`; the min keeps the
        // subtraction from wrapping below 0.
        if (left > 0)
            return incomplete(size - std::min(left, size), size);
        // Of a broken connection the system has thrown away what was still to be sent.
        Failure failure;
        // Fetches the error pending on the socket, so that an empty queue after a reset isn't
        // taken for success.
        if (!g_socket_check_connect_result(socket, failure.slot()))
            return socket_failure(failure);
        return {};
    }

private:
    // Bytes that haven't reached the server's machine. The goodbye after them counts as one.
    std::uint64_t unacknowledged() const
    {
        // Holds only after the shutdown in finish(), as one is taken off for the goodbye. A count
        // of 1 means that just the goodbye is open and gives 0; with all acknowledged, or a failed
        // ioctl, the max turns -1 into 0.
        int count = 0;
        ioctl(g_socket_get_fd(socket), SIOCOUTQ, &count);
        return std::max(count - 1, 0);
    }

    // Closed by both sides, or broken.
    bool is_over() const
    {
        tcp_info info{};
        socklen_t size = sizeof info;
        return getsockopt(g_socket_get_fd(socket), IPPROTO_TCP, TCP_INFO, &info, &size) != 0
            || info.tcpi_state == TCP_CLOSE;
    }

    Ref<GSocketConnection> connection;
    // Borrowed from `connection`, which keeps it alive; it must not be released here.
    GSocket* socket = nullptr;
    GCancellable* stop = nullptr;
};

// `read(char*, most)` gives the next bytes, 0 at the end.
template <typename Read>
Result<> send_all(const Endpoint& endpoint, std::uint64_t size, Read read, Reporter report, GCancellable* stop)
{
    DataConnection server = TRY(DataConnection::open(endpoint, stop));
    std::vector<char> piece(piece_size);
    // 600 KiB go as 256, 256 and 88. The report runs after each piece is counted. With a size of 0
    // the loop is skipped, and the server gets the key and then the goodbye.
    for (std::uint64_t sent = 0; sent < size; report(sent)) {
        const std::size_t count = TRY(read(piece.data(), std::min<std::uint64_t>(size - sent, piece.size())));
        // The source ended before `size`, for example because the file has become shorter since
        // its size was read.
        if (count == 0)
            return incomplete(sent, size);
        TRY(server.write({piece.data(), count}));
        sent += count;
    }
    return server.finish(size);
}

// `write(string_view)` takes the bytes as they come.
template <typename Write>
Result<> receive_all(const Endpoint& endpoint, std::uint64_t size, Write write, Reporter report, GCancellable* stop)
{
    DataConnection server = TRY(DataConnection::open(endpoint, stop));
    std::vector<char> piece(piece_size);
    for (std::uint64_t received = 0; received < size; report(received)) {
        const std::size_t count =
            TRY(server.read(piece.data(), std::min<std::uint64_t>(size - received, piece.size())));
        if (count == 0)
            return incomplete(received, size);
        TRY(write(std::string_view(piece.data(), count)));
        received += count;
    }
    // Nothing to wait for as in finish(): all `size` bytes are already here.
    return {};
}

// Ending the task stops the work as well.
template <typename Work, typename T = std::invoke_result_t<Work&, GCancellable*>>
Task<T> apart(Threads* threads, Work work)
{
    // Lives in the coroutine's frame, so its destructor runs both when the work is done and when
    // the task is dropped halfway. `running` has no lock, so tasks and Threads::stop must use it
    // on the same thread.
    struct Stop {
        std::set<GCancellable*>& running;
        Ref<GCancellable> signal{g_cancellable_new()};
        ~Stop()
        {
            // Leaves the set while `signal` still holds its reference, so the set has no pointer
            // to a freed object.
            running.erase(signal);
            g_cancellable_cancel(signal);
        }
    } stop{threads->running};
    stop.running.insert(stop.signal);
    // The job holds a reference of its own, because the thread may still look at the signal after
    // this frame is gone.
    auto job = [work = std::move(work), signal = stop.signal]() mutable { return work(signal); };
    co_return co_await on(threads->pool, std::move(job));
}

} // namespace

void Threads::stop()
{
    for (GCancellable* transfer : running)
        g_cancellable_cancel(transfer);
}

Task<Result<>> upload(Endpoint endpoint, Source source, OnProgress on_progress)
{
    const auto listener = std::make_shared<OnProgress>(std::move(on_progress));
    auto work = [endpoint, report = Reporter(listener, source.size()), source = std::move(source)](GCancellable* stop) {
        // Made when the work runs and not at capture: a short string carries its characters along
        // when it is moved, and an earlier view would point to the old place.
        std::string_view left = source.bytes;
        auto read = [&](char* into, std::size_t most) -> Result<std::size_t> {
            if (source.file)
                return source.file->read(into, most);
            // At the end of the bytes this copies 0, which is what send_all takes for the end.
            const std::size_t count = left.copy(into, most);
            left.remove_prefix(count);
            return count;
        };
        return send_all(endpoint, source.size(), read, report, stop);
    };
    co_return co_await apart(endpoint.threads, std::move(work));
}

Task<Result<>> download(App* app, Endpoint endpoint, std::uint64_t size, Destination destination,
                        OnProgress on_progress)
{
    const auto listener = std::make_shared<OnProgress>(std::move(on_progress));
    // The folder is worked out here, so that the pool thread needn't touch the App.
    auto work = [=, notes = notes_of_unfinished(*app),
                 report = Reporter(listener, size)](GCancellable* stop) -> Result<> {
        // Created before connecting, so a destination that can't be written fails without the
        // server being asked.
        store::PartFile file = TRY(store::PartFile::create(destination.path, notes));
        auto write = [&](std::string_view bytes) { return file.write(bytes); };
        // An error returns here, so only a complete file gets to put_into_place.
        TRY(receive_all(endpoint, size, write, report, stop));
        return file.put_into_place(destination.replaces);
    };
    co_return co_await apart(endpoint.threads, std::move(work));
}

Task<Result<std::string>> download(Endpoint endpoint, std::uint64_t size)
{
    // An empty listener: the reports are posted, find nobody and do nothing.
    auto work = [=, report = Reporter({}, size)](GCancellable* stop) -> Result<std::string> {
        std::string bytes;
        auto write = [&](std::string_view more) -> Result<> {
            bytes += more;
            return {};
        };
        TRY(receive_all(endpoint, size, write, report, stop));
        return bytes;
    };
    co_return co_await apart(endpoint.threads, std::move(work));
}

void clear_up(App& app)
{
    for (const fs::path& note : platform::entries_of(notes_of_unfinished(app)))
        app.pool.post([note] { store::PartFile::remove_abandoned(note); });
}

} // namespace orvane_yorn::features::files::transfer
