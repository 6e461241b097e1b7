#pragma once
#include <csignal>
#include <sys/resource.h>

namespace orvane_yorn::tests {

// While it lives, no file of this process grows beyond `room` bytes.
class FullDisk {
public:
    explicit FullDisk(rlim_t room = 0)
    {
        std::signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &before);
        const rlimit full{room, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
    }
    FullDisk(const FullDisk&) = delete;
    ~FullDisk() { setrlimit(RLIMIT_FSIZE, &before); }

private:
    rlimit before;
};

} // namespace orvane_yorn::tests
