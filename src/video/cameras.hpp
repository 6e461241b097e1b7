#pragma once
#include "base/descriptor.hpp"
#include "base/result.hpp"
#include "runtime/task.hpp"

#include <thread>
#include <vector>

// The cameras that the desktop lets the user have. A device or a service may hang, so all that asks them runs apart.
namespace orvane_yorn::video {

// For `on(apart, …)`: work whose end nobody has to wait for.
struct Apart {
    void post(Job job) const { std::thread(std::move(job)).detach(); }
};
inline constexpr Apart apart;

struct Camera {
    std::string id, name;
    std::uint32_t node = 0; // PipeWire's
    std::string file; // of a camera that PipeWire doesn't know
};

// Whether the desktop has that one, such as "Camera"; an error when it hangs or crashes. Blocks for a moment.
Result<bool> has_portal(const char* name);

// Unless the desktop's settings forbid them, or the user whom it may ask.
Task<Result<bool>> are_cameras_allowed();
Task<std::vector<Camera>> find_cameras();

// A way to PipeWire on which they can be seen; -1 without one.
Descriptor connect_to_cameras();

} // namespace orvane_yorn::video
