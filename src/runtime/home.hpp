#pragma once
#include "runtime/loop.hpp"

namespace orvane_yorn {

// Brings what other threads have to tell to the thread on which its owner lives. Nothing arrives once it is gone.
class Home {
public:
    // For those threads. May outlive it.
    struct Road {
        Loop::Address address;
        std::weak_ptr<bool> alive;

        void post(Job job) const
        {
            address.post([alive = alive, job = std::move(job)]() mutable {
                if (alive.lock())
                    job();
            });
        }
    };

    Road road() const { return {address, alive}; }
    void post(Job job) const { road().post(std::move(job)); }

private:
    const Loop::Address address = Loop::here().address();
    const std::shared_ptr<bool> alive = std::make_shared<bool>(true);
};

} // namespace orvane_yorn
