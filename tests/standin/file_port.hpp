#pragma once
#include "runtime/task.hpp"
#include "standin/world.hpp"

namespace orvane_yorn::standin {

// The TCP port on 127.0.0.1 that moves the contents of the world's files, on this thread's loop.
class FilePort {
public:
    explicit FilePort(World& world);
    ~FilePort();

private:
    World& world;
    Tasks tasks;
};

} // namespace orvane_yorn::standin
