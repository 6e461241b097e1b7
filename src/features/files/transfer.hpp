#pragma once
#include "runtime/pool.hpp"
#include "runtime/task.hpp"
#include "store/part_file.hpp"

// The data connection of a file transfer: a TCP socket that takes the transfer's key first, and then carries nothing
// but the file.
namespace orvane_yorn {
class App;
}

namespace orvane_yorn::features::files::transfer {

// A tab's. Transfers wait for slow peers, so they leave the program's pool to others; and one server with slow files
// would take the threads of all.
struct Threads {
    Pool pool{"yorn-transfer", 16};
    std::set<GCancellable*> running; // what stops each transfer

    void stop();
};

struct Endpoint {
    std::string host; // a name or an IP address
    std::string ftkey;
    std::uint16_t port = 0;
    Threads* threads = nullptr;
};

// A local file, or bytes.
struct Source {
    std::shared_ptr<store::SourceFile> file;
    std::string bytes;

    std::uint64_t size() const { return file ? file->size() : bytes.size(); }
};

struct Destination {
    fs::path path;
    bool replaces = false; // the user has agreed to that
};

// Called on the core with the bytes moved so far: after the first piece, after the last one, and ten times a second
// at most in between.
using OnProgress = std::function<void(std::uint64_t moved)>;

// Each works on a thread of its own, and breaks off when its task ends. `size` bytes are moved, no more and no fewer.
Task<Result<>> upload(Endpoint endpoint, Source source, OnProgress on_progress = {});
Task<Result<>> download(App* app, Endpoint endpoint, std::uint64_t size, Destination destination,
                        OnProgress on_progress);
Task<Result<std::string>> download(Endpoint endpoint, std::uint64_t size);

// Removes the halves of files that a crash has left.
void clear_up(App& app);

} // namespace orvane_yorn::features::files::transfer
