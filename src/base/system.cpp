/*
 * Wraps clocks, random numbers, the environment, devices, the allocator and thread names of the
 * system in plain calls.
 */
#include "base/system.hpp"

#include "base/glib.hpp"

#include <algorithm>
#include <array>
#include <malloc.h>
#include <pthread.h>
#include <sodium.h>
#include <unistd.h>

namespace orvane_yorn {
namespace {

std::chrono::nanoseconds read_clock(clockid_t clock)
{
    timespec time{};
    clock_gettime(clock, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

} // namespace

std::int64_t now_ms()
{
    // GLib counts in microseconds.
    return std::max<std::int64_t>(0, g_get_real_time() / 1000);
}

std::chrono::nanoseconds time_since_boot()
{
    return read_clock(CLOCK_BOOTTIME);
}

std::chrono::nanoseconds thread_time()
{
    return read_clock(CLOCK_THREAD_CPUTIME_ID);
}

std::string random_bytes(std::size_t count)
{
    // Runs once, at the first call. sodium_init() gives 1 when the library was set up before, so
    // only a negative answer is a failure, and g_error() then ends the program.
    static const bool ready = sodium_init() >= 0;
    if (!ready)
        g_error("the system has no source of random numbers");
    std::string bytes(count, 0);
    randombytes_buf(bytes.data(), count);
    return bytes;
}

std::string random_uuid()
{
    return take_text(g_uuid_string_random());
}

std::string environment(const char* name)
{
    const char* value = g_getenv(name);
    return value ? value : "";
}

bool has_graphics_card()
{
    // Looked up once; a device that appears later isn't noticed.
    static const bool has_card = std::ranges::any_of(std::array{"/dev/dri", "/dev/nvidiactl", "/dev/dxg"},
                                                     [](const char* device) { return access(device, F_OK) == 0; });
    return has_card;
}

void keep_freed_memory()
{
    // Blocks below 4 MiB now come from the heap, which keeps up to 8 MiB free at its top before
    // giving memory back.
    mallopt(M_MMAP_THRESHOLD, 4 << 20);
    mallopt(M_TRIM_THRESHOLD, 8 << 20);
}

void name_this_thread(const std::string& name)
{
    // A longer name would be refused as a whole, not shortened.
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
}

} // namespace orvane_yorn
