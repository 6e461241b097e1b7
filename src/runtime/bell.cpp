#include "runtime/bell.hpp"

#include <algorithm>
#include <cerrno>
#include <poll.h>
#include <sys/eventfd.h>
#include <system_error>

namespace orvane_yorn {

using namespace std::chrono_literals;

Bell::Bell()
    : handle(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
{
    if (handle < 0)
        throw std::system_error(errno, std::generic_category(), "eventfd");
}

void Bell::ring() const
{
    eventfd_write(handle, 1);
}

void Bell::wait(Moment until, int also) const
{
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - Moment::clock::now());
    pollfd watched[] = {{handle, POLLIN}, {also, POLLIN}};
    poll(watched, 2, static_cast<int>(std::clamp<std::chrono::milliseconds>(left, 0ms, 1min).count()));
    if (eventfd_t rings; watched[0].revents)
        eventfd_read(handle, &rings);
}

} // namespace orvane_yorn
