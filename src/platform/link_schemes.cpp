#include "platform/link_schemes.hpp"

#include "base/text.hpp"
#include "i18n/i18n.hpp"
#include "platform/process.hpp"
#include "runtime/wait.hpp"

namespace orvane_yorn::platform {
namespace {

constexpr char entry_name[] = "orvane-yorn-handler.desktop";

// A desktop entry's command is unescaped twice: as a value, then as a command line.
std::string as_command(std::string path)
{
    for (const char* special : {"\\", "\"", "`", "$"})
        path = replace_all(path, special, std::string("\\") + special);
    for (auto [from, to] : {std::pair{"\\", "\\\\"}, {"\n", "\\n"}, {"%", "%%"}})
        path = replace_all(path, from, to);
    // xdg-open takes quotes for a part of the name.
    return path.find_first_of(" \t'\\><~|&;*?#()") == path.npos ? path : '"' + path + '"';
}

Result<> write_entry(const fs::path& folder)
{
    fs::path program = TRY(running_executable());
    const std::string entry =
        fmt::format("[Desktop Entry]\nType=Application\nName=Orvane Yorn\nExec={} %u\n"
                    "Terminal=false\nNoDisplay=true\nMimeType=x-scheme-handler/{};\n",
                    as_command(own_app_image().value_or(program)), fmt::join(desktop_schemes, ";x-scheme-handler/"));
    g_mkdir_with_parents(g_get_user_config_dir(), 0700); // xdg-mime doesn't make it
    return store::write_atomic(folder / entry_name, entry, 0644);
}

Task<Result<>> run_tool(std::vector<std::string> words)
{
    Result<Exit> exit = co_await run_program(words);
    if (!exit || !exit->succeeded())
        co_return fail(verbatim(fmt::format("{}: {}", words[0], exit ? exit->text() : exit.error().words)));
    co_return Result<>();
}

} // namespace

Task<> register_schemes(Pool* pool)
{
    // Starting other programs holds up this one's threads, and so its first window.
    co_await sleep(2s);
    const fs::path folder = fs::path(g_get_user_data_dir()) / "applications";
    Result<> done = co_await on(*pool, [folder] { return write_entry(folder); });
    if (done)
        done = co_await run_tool({"update-desktop-database", folder});
    for (std::string_view scheme : desktop_schemes)
        if (done)
            done = co_await run_tool({"xdg-mime", "default", entry_name, fmt::format("x-scheme-handler/{}", scheme)});
    if (!done)
        log::warn("protocol registration: {}", i18n::plain(done.error()));
}

} // namespace orvane_yorn::platform
