// A gigabyte up and down over loopback, beside the same server served by a plain copy loop, while page calls go on.
// Both force the downloaded file to the disk, and find none in its place. Medians of several rounds.
#include "rig/rig.hpp"
#include "standin/direct.hpp"
#include "support/median.hpp"

#include <fcntl.h>
#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

using namespace orvane_yorn;

namespace {

constexpr std::uint64_t size = 1ull << 30;

// Until the end, or until so many bytes are through.
void copy(int from, int to, std::uint64_t most = UINT64_MAX)
{
    // The limit is looked at between pieces only, so a last read may go past it. A gigabyte is
    // 16,384 full pieces and comes out even.
    std::vector<char> piece(65536);
    for (std::uint64_t done = 0; done < most;) {
        const ssize_t count = read(from, piece.data(), piece.size());
        if (count <= 0)
            return;
        // A socket may take less than it is offered, so the rest of the piece is offered again
        // until all of it is gone.
        for (ssize_t written = 0; written < count;) {
            const ssize_t more = write(to, piece.data() + written, count - written);
            if (more < 0)
                return;
            written += more;
        }
        done += count;
    }
}

// The first letter of a key says what its client wants: "d" to get the file, "u" to send it and hear of the end, "p" to
// send it plainly.
class FileServer {
public:
    // `on_uploaded` is called on the server's own thread.
    FileServer(const fs::path& folder, std::function<void()> on_uploaded)
        : folder(folder)
        , on_uploaded(std::move(on_uploaded))
        , listener(socket(AF_INET, SOCK_STREAM, 0))
    {
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        bind(listener, reinterpret_cast<sockaddr*>(&address), length);
        listen(listener, 4);
        // No port was asked for, so the system chose one at bind(). It is read back here, before
        // the thread starts, for port() and connect() to use.
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
        thread = std::jthread([this] { serve(); });
    }
    ~FileServer()
    {
        // Makes the waiting accept() fail, which ends the loop in serve(). The descriptor is
        // closed only after the join, so the thread never calls accept() on a number that is
        // already free.
        shutdown(listener, SHUT_RDWR);
        thread.join();
        close(listener);
    }

    std::uint16_t port() const { return ntohs(address.sin_port); }
    int connect() const
    {
        const int made = socket(AF_INET, SOCK_STREAM, 0);
        ::connect(made, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        return made;
    }

private:
    void serve()
    {
        // One client at a time, to its end. The close stands in the loop's header so that the
        // early continue passes through it too, and for a download it is how the client learns of
        // the end.
        for (int client; (client = accept(listener, nullptr, nullptr)) >= 0; close(client)) {
            char key = 0;
            if (read(client, &key, 1) != 1)
                continue;
            const fs::path path = folder / (key == 'd' ? "source" : "uploaded");
            const int file = open(path.c_str(), key == 'd' ? O_RDONLY : O_WRONLY | O_CREAT | O_TRUNC, 0600);
            key == 'd' ? copy(file, client) : copy(client, file);
            close(file);
            // The file is closed by now, so whoever hears of the end finds it complete. A plain
            // upload has the key "p" and tells nobody.
            if (key == 'u')
                on_uploaded();
        }
    }

    const fs::path folder;
    const std::function<void()> on_uploaded;
    const int listener;
    sockaddr_in address{};
    std::jthread thread;
};

double seconds_of(const auto& work)
{
    const auto before = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - before).count();
}

void plain_upload(const FileServer& server, const fs::path& source)
{
    const int file = open(source.c_str(), O_RDONLY), connection = server.connect();
    if (write(connection, "p", 1) == 1)
        copy(file, connection);
    // Tells the server that the file is over, or its copy() would go on reading. The loop below
    // then waits for the server to close, which it does after closing its file, so the time covers
    // the whole way.
    shutdown(connection, SHUT_WR);
    char rest;
    while (read(connection, &rest, 1) > 0) {}
    close(connection);
    close(file);
}

void plain_download(const FileServer& server, const fs::path& destination)
{
    const int file = open(destination.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600), connection = server.connect();
    if (write(connection, "d", 1) == 1)
        copy(connection, file, size);
    fsync(file);
    close(connection);
    close(file);
}

long peak_kib()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}

constexpr int rounds = 5;

// One way of transfer with its results over all rounds. The two runs of a round follow each other
// closely, so a slow spell of the machine tends to hit both, and their ratio is taken for each
// round before the median.
struct Direction {
    const char* name;
    fs::path folder;
    std::vector<double> own{}, plain{}, shares{}; // seconds, and their ratios
    double slowest_call = 0; // of the page calls meanwhile
    long grown_kib = 0;

    void measure(tests::Rig& rig, const std::string& channel, const json& payload, const auto& plainly)
    {
        const long before = peak_kib();
        own.push_back(seconds_of([&] { transfer(rig, channel, payload); }));
        // The peak never falls, so only growth beyond all earlier peaks shows. Later rounds mostly
        // add nothing, and the largest is kept.
        grown_kib = std::max(grown_kib, peak_kib() - before);
        clear();
        plain.push_back(seconds_of(plainly));
        clear();
        // Speed is the inverse of time: 1 s for the plain copy and 1.25 s for the program give 0.8
        // of its speed.
        shares.push_back(plain.back() / own.back());
    }

    void print() const
    {
        fmt::print("{} of 1 GiB: {:.2f} s; plain copy {:.2f} s ({:.2f} of its speed, limit 0.5); slowest page call "
                   "meanwhile {:.1f} ms; memory grew by {} KiB\n",
                   name, median(own), median(plain), median(shares), slowest_call * 1000, grown_kib);
    }

private:
    void transfer(tests::Rig& rig, const std::string& channel, const json& payload)
    {
        const int call = rig.begin(channel, payload);
        while (!rig.is_answered(call)) {
            // Asked again and again while the transfer is under way, so a transfer that holds up
            // the loop shows as a slow answer here.
            slowest_call = std::max(slowest_call, seconds_of([&] { rig.get("connection:get-connections"); }));
            std::this_thread::sleep_for(5ms);
            rig.loop.settle();
        }
        if (const Reply reply = rig.finish(call); !reply)
            throw std::runtime_error(reply.error().words);
    }

    void clear() const
    {
        for (const char* left : {"uploaded", "downloaded", "plain"})
            fs::remove(folder / left);
        // Writes out what is still waiting for the disk, so that one run's leftovers don't slow
        // the next one down.
        sync();
    }
};

} // namespace

int main()
{
    standin::World world;
    tests::Rig rig([&](Setup& setup) { setup.dial = [&](App&) { return standin::dial_directly(world); }; });
    const fs::path folder = rig.folder.path, source = folder / "source";
    {
        // Despite its name, zero gives random bytes. The fsync() below gets them to the disk
        // before the first run is timed.
        const int file = open(source.c_str(), O_WRONLY | O_CREAT, 0600), zero = open("/dev/urandom", O_RDONLY);
        copy(zero, file, size);
        fsync(file);
        close(zero);
        close(file);
    }
    // As servers do. Who says nothing of an upload's end is given a moment to refuse it after all.
    Row complete = {{"status", "2065"}, {"msg", "file transfer complete"}};
    // The address is taken here, on the loop's own thread. The callback runs on the server's
    // thread and only posts, so world and complete are touched on one thread alone.
    const FileServer server(folder, [&, home = Loop::here().address()] {
        home.post([&] {
            world.tell(world.clients.at(world.real_clients().front()), "notifystatusfiletransfer", {complete});
        });
    });
    world.script = [&](standin::Client& sender, std::string_view name, const Row& row) {
        const bool up = name == "ftinitupload";
        if (!up && name != "ftinitdownload")
            return false;
        // Kept for the message that follows the upload, which has to name the same transfer. One
        // row is enough because transfers run one after another.
        complete["clientftfid"] = arg(row, "clientftfid");
        world.tell(sender, "error", {{{"id", "0"}, {"msg", "ok"}, {"return_code", arg(row, "return_code")}}});
        // The key's letter is the first byte the server will read, and picks what it does with the
        // connection.
        world.tell(sender, up ? "notifystartupload" : "notifystartdownload",
                   {{{"clientftfid", arg(row, "clientftfid")},
                     {"ftkey", up ? "u" : "d"},
                     {"port", std::to_string(server.port())},
                     {"size", std::to_string(size)}}});
        return true;
    };
    rig.get("connection:connect", {{"address", "one.example"}, {"nickname", "Me"}});
    rig.loop.settle();

    // Serves both ways: an upload takes sourcePath, a download destinationPath, whose name is one
    // of those that clear() removes.
    const json place = {{"channelId", 1},
                        {"path", "/"},
                        {"name", "source"},
                        {"sourcePath", source.string()},
                        {"destinationPath", (folder / "downloaded").string()}};
    Direction up{"upload", folder}, down{"download", folder};
    for (int round = 0; round < rounds; ++round) {
        up.measure(rig, "connection:upload-channel-file", place, [&] { plain_upload(server, source); });
        down.measure(rig, "connection:download-channel-file", place, [&] { plain_download(server, folder / "plain"); });
    }
    up.print();
    down.print();
}
