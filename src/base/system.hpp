#pragma once
#include <chrono>
#include <cstdint>
#include <string>

namespace orvane_yorn {

// The wall clock, in milliseconds since 1970; 0 before that. Durations are measured with the loop's time.
std::int64_t now_ms();

// Goes on while the machine sleeps, unlike the clocks by which everybody waits.
std::chrono::nanoseconds time_since_boot();

// The processor time that this thread has used.
std::chrono::nanoseconds thread_time();

// From the system's secure source.
std::string random_bytes(std::size_t count);
// Version 4, hyphenated, lower case.
std::string random_uuid();

// "" when the variable isn't set.
std::string environment(const char* name);

bool has_graphics_card();

// Has the allocator keep a few freed megabytes. A large tree is written ten times a second, and fetching its memory
// from the system anew each time costs as much as writing it.
void keep_freed_memory();

// Linux takes 15 characters; the rest is cut.
void name_this_thread(const std::string& name);

} // namespace orvane_yorn
