#include "platform/updates.hpp"

#include "base/payload.hpp"
#include "base/url.hpp"
#include "i18n/i18n.hpp"
#include "platform/process.hpp"
#include "runtime/wait.hpp"

#include <fcntl.h>
#include <fstream>
#include <sys/file.h>
#include <unistd.h>

namespace orvane_yorn::platform {
namespace {

struct Kind {
    std::string_view file_ending;
    std::string_view first_bytes;
    std::vector<std::string> probe; // succeeds for a file that such a package owns
    std::vector<std::string> installer;
};

const Kind app_image = {"x86_64.AppImage",
                        "\x7f"
                        "ELF"};
const Kind package_kinds[] = {
    // dpkg alone would put in a version whose dependencies are missing, and leave apt refusing everything else.
    // The same version counts as new, too.
    {"amd64.deb", "!<arch>\n", {"dpkg", "-S"}, {"apt-get", "install", "--yes", "--reinstall"}},
    {"x86_64.rpm", "\xed\xab\xee\xdb", {"rpm", "-qf"}, {"rpm", "-U", "--replacepkgs"}},
};

struct Target {
    const Kind* kind;
    fs::path program;
};

std::optional<Version> offer_in(const json& entries)
{
    if (entries.is_array())
        for (const json& entry : entries)
            if (text(entry, "platform") == "linux" && opt_text(entry, "arch").value_or("x64") == "x64")
                return entry.contains("version") ? std::optional(version_of(entry["version"])) : std::nullopt;
    return {};
}

// Nothing but the connection vouches for an update. So only a service on this machine may speak plain http, and no
// redirect may lead off https.
bool needs_https(const std::string& service_url)
{
    const Url url = Url::parse(service_url).value_or(Url{});
    return url.scheme != "http" || (url.host != "127.0.0.1" && url.host != "[::1]" && url.host != "localhost");
}

Error download_hint()
{
    return {"error.updateHint", {{"page", text(build_record(), "downloadPage")}}};
}

Task<Result<Target>> find_target()
{
    if (std::optional<fs::path> image = own_app_image())
        co_return Target{&app_image, *image};
    fs::path program = CO_TRY(running_executable());
    for (const Kind& kind : package_kinds) {
        Result<Exit> exit = co_await run_program({kind.probe[0], kind.probe[1], program});
        if (exit && exit->succeeded())
            co_return Target{&kind, program};
    }
    co_return fail("error.updateNotHere", {{"error", download_hint()}});
}

// It comes to lie beside the one that it replaces.
fs::path unfinished_image(const fs::path& image)
{
    return image.parent_path() / fmt::format(".{}.update", image.filename().string());
}

// Programs with data folders of their own may run from one AppImage. Each would put what another one has half
// downloaded into its place.
class ImageLock {
public:
    explicit ImageLock(const fs::path& image)
        : file(open(image.c_str(), O_RDONLY | O_CLOEXEC))
        , taken(flock(file, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
    {
    }

    bool is_taken() const { return taken; }

private:
    const Descriptor file;
    const bool taken;
};

std::unexpected<Error> image_not_replaced(const fs::path& image, const Error& why)
{
    return fail("error.updateImage", {{"path", image.string()}, {"error2", why}, {"error", download_hint()}});
}

// Some sites answer an unknown address with a page or a message, and the status 200.
bool begins_with(const fs::path& file, std::string_view bytes)
{
    std::string start(bytes.size(), 0);
    std::ifstream(file, std::ios::binary).read(start.data(), std::ssize(start));
    return start == bytes;
}

// Answers the file's SHA-256.
Task<Result<std::string>> fetch_package(Installation job, const Kind* kind, fs::path file, std::string url,
                                        bool https_only)
{
    if (job.waiting->url == url && store::exists(file))
        co_return job.waiting->sha256_hex;
    Download fetched = CO_TRY(co_await download(job.pool, file,
                                                {.url = url,
                                                 .whole_limit = {},
                                                 .silence_limit = 60s,
                                                 .most_bytes = 1 << 30,
                                                 .https_only = https_only,
                                                 .progress = job.progress}));
    if (!fetched.response.succeeded())
        co_return fail(
            "error.withDetail",
            {{"error", fmt::format("Update-Download HTTP {}", fetched.response.status_text())}, {"detail", url}});
    job.log(fmt::format("{} SHA-256 {}", kind == &app_image ? "AppImage" : "Package", fetched.sha256_hex));
    if (fetched.size == 0)
        co_return fail("error.updateEmpty", {{"error", download_hint()}});
    // Where no length was announced, a connection that broke looks like the end. Packages are checked by their
    // installers.
    if (kind == &app_image && fetched.response.header("content-length").empty())
        co_return fail("error.downloadIncomplete", {{"received", fetched.size}, {"size", "?"}});
    if (!co_await on(*job.pool, [file, kind] { return begins_with(file, kind->first_bytes); }))
        co_return fail("error.updateNoPackage", {{"error", download_hint()}});
    if (kind != &app_image)
        *job.waiting = {url, fetched.sha256_hex};
    co_return fetched.sha256_hex;
}

Result<> replace_app_image(const fs::path& image, const fs::path& package)
{
    std::error_code problem;
    fs::permissions(package, fs::perms(0755), problem);
    if (!problem)
        fs::rename(package, image, problem);
    return problem ? image_not_replaced(image, verbatim(problem.message())) : Result<>();
}

// Runs as root: the user's programs could swap the file while its password is typed. So a copy that only root can write
// is checked and installed.
constexpr const char* install_checked = R"(
sum=$1 package=$2
shift 2
folder=$(mktemp -d) || exit 1
trap 'rm -rf "$folder"' EXIT
copy=$folder/${package##*/}
cp -- "$package" "$copy" && echo "$sum  $copy" | sha256sum --check --quiet && "$@" "$copy")";

Task<Result<>> install_package(Installation job, const Kind* kind, std::string package, std::string sha256_hex)
{
    std::vector<std::string> words = {"pkexec",   "/bin/sh", "-c", install_checked, "orvane-yorn-update",
                                      sha256_hex, package};
    words.insert(words.end(), kind->installer.begin(), kind->installer.end());
    job.log(fmt::format("pkexec {} {}", fmt::join(kind->installer, " "), package));

    Result<Exit> exit = co_await run_program(words, Streams::Inherited);
    if (!exit)
        co_return fail("error.updateNoPkexec",
                       {{"detail", exit.error()}, {"path", package}, {"error", download_hint()}});
    if (exit->status == 126 || exit->status == 127)
        co_return fail("error.updateDenied");
    *job.waiting = {}; // should it be damaged, the next try brings another one
    if (!exit->succeeded())
        co_return fail("error.updateFailed", {{"detail", exit->text()}, {"path", package}});
    co_return Result<>();
}

} // namespace

std::string update_channel(const json& settings)
{
    return opt_text(settings, "updateChannel").value_or("beta");
}

Task<Result<std::optional<Version>>> fetch_offer(Services services, std::string channel)
{
    const std::string url = CO_TRY(service_url(services, "updates", "/api.php?type=update-info"));
    const Result<HttpResponse> response = co_await http({.url = url, .https_only = needs_https(url)});
    if (!response)
        co_return fail(without_id(response.error()));
    const json reply = CO_TRY(json_of(*response, url));
    co_return reply.contains(channel) ? offer_in(reply[channel]) : std::nullopt;
}

std::string download_request_url(const Services& services, const Version& version, const std::string& channel)
{
    return fmt::format("{}/api.php?type=update-download&platform=linux&arch=x64&version={}&channel={}",
                       service_address(services, "updates"), version.text(), url_encode(channel));
}

Task<Result<fs::path>> install_update(Installation job)
{
    const bool https_only = needs_https(job.request_url);
    Result<HttpResponse> pointer =
        co_await http({.url = job.request_url, .whole_limit = 60s, .https_only = https_only, .wants_body = no_body});
    if (!pointer)
        co_return fail(without_id(pointer.error()));
    if (!pointer->succeeded())
        co_return fail(
            "error.withDetail",
            {{"error", fmt::format("Update-Download HTTP {}", pointer->status_text())}, {"detail", job.request_url}});
    Target target = CO_TRY(co_await find_target());

    // The packages of all kinds lie beside the file that the service points to.
    const std::string name = fmt::format("OrvaneYorn-{}-{}", job.version, target.kind->file_ending);
    const std::string package_url = Url::parse(pointer->url).value().resolve(name).value().text();
    job.log("Downloading " + package_url);
    const bool is_image = target.kind == &app_image;
    const fs::path package = is_image ? unfinished_image(target.program) : job.folder / name;
    std::error_code ignored;
    if (!is_image && fs::create_directory(job.folder, ignored))
        fs::permissions(job.folder, fs::perms::owner_all, ignored);
    std::optional<ImageLock> lock;
    if (is_image && lock.emplace(target.program).is_taken())
        co_return image_not_replaced(target.program, verbatim(g_strerror(EBUSY)));
    const Result<std::string> fetched = co_await fetch_package(job, target.kind, package, package_url, https_only);
    Result<> done;
    if (fetched && is_image)
        done = replace_app_image(target.program, package);
    else if (fetched)
        done = co_await install_package(job, target.kind, package, *fetched);
    else if (is_image && fetched.error().id == http_not_stored)
        done = image_not_replaced(target.program, fetched.error());
    else
        done = fail(fetched.error());
    // A whole package stays when it isn't installed: for the next try, or for the user, who is told where it lies.
    if (is_image ? !done : done || !fetched)
        fs::remove(package, ignored);
    if (!done)
        co_return fail(done.error());
    if (is_image)
        job.log(fmt::format("AppImage {} updated", target.program.string()));
    co_return target.program;
}

void restart_after_exit(const fs::path& program)
{
    Result<> started = start_program({"sh", "-c", R"(while kill -0 "$1" 2>/dev/null; do sleep 0.3; done; exec "$2")",
                                      "orvane-yorn-restart", std::to_string(getpid()), program});
    if (!started)
        log::warn("[updater] restart failed: {}", i18n::plain(started.error()));
}

void clear_unfinished_updates(const fs::path& folder)
{
    std::error_code ignored;
    fs::remove_all(folder, ignored);
    if (const std::optional<fs::path> image = own_app_image(); image && !ImageLock(*image).is_taken())
        fs::remove(unfinished_image(*image), ignored);
}

} // namespace orvane_yorn::platform
