// Preloaded into the program and its web processes: while the file named by YORN_DISK_IS_FULL exists, nothing can be
// written in the data folder. A limit on file sizes would also hit the memory that these processes share. While the one
// named by YORN_DISK_HANGS exists, no write is ever confirmed.
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

bool is_there(const char* variable)
{
    const char* file = std::getenv(variable);
    return file && access(file, F_OK) == 0;
}

bool lacks_space(int descriptor)
{
    char link[32], path[PATH_MAX] = {};
    const char* folder = std::getenv("ORVANE_YORN_DATA");
    std::snprintf(link, sizeof link, "/proc/self/fd/%d", descriptor);
    const int before = errno;
    const bool full = readlink(link, path, sizeof path - 1) > 0 && std::strncmp(path, folder, std::strlen(folder)) == 0
        && is_there("YORN_DISK_IS_FULL");
    errno = full ? ENOSPC : before;
    return full;
}

} // namespace

extern "C" ssize_t write(int descriptor, const void* bytes, size_t size)
{
    return lacks_space(descriptor) ? -1 : syscall(SYS_write, descriptor, bytes, size);
}

extern "C" int fsync(int descriptor)
{
    while (is_there("YORN_DISK_HANGS"))
        usleep(50'000);
    return int(syscall(SYS_fsync, descriptor));
}

extern "C" ssize_t pwrite64(int descriptor, const void* bytes, size_t size, off64_t offset)
{
    return lacks_space(descriptor) ? -1 : syscall(SYS_pwrite64, descriptor, bytes, size, offset);
}
