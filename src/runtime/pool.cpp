#include "runtime/pool.hpp"

#include "base/system.hpp"

namespace orvane_yorn {

Pool::Pool(std::string name, std::size_t most_threads)
    : name(std::move(name))
    , most_threads(most_threads)
{
}

Pool::~Pool()
{
    {
        std::lock_guard hold(lock);
        ending = true;
    }
    wake.notify_all();
    for (std::thread& thread : threads)
        thread.join();
}

void Pool::post(Job job)
{
    std::lock_guard hold(lock);
    jobs.push_back(std::move(job));
    if (jobs.size() > idle && threads.size() < most_threads && !ending)
        threads.emplace_back(&Pool::work, this);
    wake.notify_one();
}

void Pool::work()
{
    name_this_thread(name);
    for (;;) {
        std::unique_lock hold(lock);
        ++idle;
        wake.wait(hold, [this] { return ending || !jobs.empty(); });
        --idle;
        if (jobs.empty())
            return;
        Job job = std::move(jobs.front());
        jobs.pop_front();
        hold.unlock();
        job();
    }
}

} // namespace orvane_yorn
