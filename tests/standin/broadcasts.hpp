#pragma once
#include "runtime/loop.hpp"
#include "standin/world_commands.hpp"

namespace orvane_yorn::standin {

enum class Picture { Camera = 0, Screen = 1 }; // by the server's numbers

// Of GStreamer's test picture.
struct Pattern {
    std::string name = "smpte";
    int width = 960, height = 540;
};

// The video side of a world: it takes in what clients broadcast, and hands it to those who watch.
class Broadcasts {
public:
    explicit Broadcasts(World& world);
    Broadcasts(const Broadcasts&) = delete;
    ~Broadcasts();

    // A simulated person shows something to whoever watches.
    void show(int client_id, Picture kind, Pattern pattern = {});
    // Somebody else answers for the video side, and reads what clients say.
    void leave_to_others();
    bool is_elsewhere() const;
    // As if the network between the server and that client's video were gone.
    void cut(int client_id);

    Result<> start(const Request& request);
    Result<> join(const Request& request);
    Result<> leave(const Request& request);
    Result<> list(const Request& request);
    Result<> describe(const Request& request);
    Result<> add_candidate(const Request& request);
    Result<> reset(const Request& request);

private:
    struct Inside;
    std::unique_ptr<Inside> inside;
};

} // namespace orvane_yorn::standin
