#include "support/files.hpp"

#include <csignal>
#include <gmock/gmock.h>

// Of the address sanitizer; null in other builds.
extern "C" [[gnu::weak]] void __lsan_do_leak_check();

// No test sees the user's folders, language, sound devices, proxy or session bus.
static int run_tests(int count, char** words)
{
    const orvane_yorn::tests::TempFolder home;
    setenv("HOME", home.path.c_str(), 1);
    setenv("LANG", "de_DE.UTF-8", 1);
    setenv("ALSA_CONFIG_PATH", "/dev/null", 1);
    setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
    setenv("GIO_USE_VFS", "local", 1);
    setenv("GSETTINGS_BACKEND", "memory", 1);
    for (const char* name : {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME", "ORVANE_YORN_DATA", "http_proxy",
                             "HTTP_PROXY", "https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
        unsetenv(name);
    std::signal(SIGPIPE, SIG_IGN);
    testing::InitGoogleMock(&count, words);
    return RUN_ALL_TESTS();
}

// As the program ends, too: libraries' threads may still be ending, and OpenSSL would free what is theirs once more.
int main(int count, char** words)
{
    const int outcome = run_tests(count, words);
    if (__lsan_do_leak_check)
        __lsan_do_leak_check();
    std::fflush(nullptr);
    std::_Exit(outcome);
}
