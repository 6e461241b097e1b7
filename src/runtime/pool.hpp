#pragma once
#include "runtime/loop.hpp"

#include <condition_variable>
#include <deque>
#include <string>
#include <thread>

namespace orvane_yorn {

// Threads for work that blocks, started as they are needed. With one thread, jobs run in order.
// Ending the pool waits for all that was posted.
class Pool {
public:
    Pool(std::string name, std::size_t most_threads);
    ~Pool();

    void post(Job job);

private:
    void work();

    const std::string name;
    const std::size_t most_threads;
    std::mutex lock;
    std::condition_variable wake;
    std::deque<Job> jobs;
    std::size_t idle = 0;
    bool ending = false;
    std::vector<std::thread> threads;
};

} // namespace orvane_yorn
