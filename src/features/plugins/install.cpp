/*
 * Puts plugins into the plugins folder, replaces them and removes them. A package is first copied
 * or unpacked into a staging folder, where its manifest is read; then the target is chosen by the
 * id, the running host is stopped, and two renames swap the old folder for the new one. Installing
 * and uninstalling hold the `operations` gate while they change files, and do that work on the
 * pool. A download ends in the same path as a local archive. What an interrupted swap leaves
 * behind is sorted out by finish_installs.
 */
#include "features/plugins/install.hpp"

#include "base/text.hpp"
#include "base/url.hpp"
#include "features/plugins/host.hpp"
#include "features/plugins/plugins.hpp"
#include "platform/archive.hpp"
#include "platform/http.hpp"
#include "platform/paths.hpp"

namespace orvane_yorn::features::plugins {
namespace {

// finish_installs knows leftovers by these beginnings, and the dot hides them from the scan. The
// second is followed by the name of the folder that was moved aside.
constexpr char staging[] = ".install", replaced[] = ".old-";

// A package that is being installed, in a folder beside the others. The scan passes over names with a dot.
struct Staged {
    // Owns the files: root is this folder or lies in it, so it has to live until commit has moved
    // root away.
    platform::Temporary folder;
    fs::path root; // where the manifest is
    Manifest manifest;
};

// The folder itself, or the first one in it that has a manifest.
fs::path manifest_root(const fs::path& folder)
{
    // Archives often hold a single folder with everything in it. When no manifest is found, the
    // folder itself is returned, and reading its manifest then gives the error.
    if (!store::is_file(folder / "manifest.json"))
        for (const fs::path& below : platform::entries_of(folder))
            if (store::is_file(below / "manifest.json"))
                return below;
    return folder;
}

Result<> unpack(const fs::path& archive, const fs::path& folder)
{
    // Asked beforehand because errno tells the reason here, such as a missing permission.
    if (access(archive.c_str(), R_OK) != 0)
        return fail("error.pluginZipUnreadable", {{"error", g_strerror(errno)}});
    const Result<> unpacked = platform::unpack(archive, folder, platform::ArchiveKind::Zip, platform::BadNames::Refuse);
    if (unpacked)
        return {};
    // Three reasons get words of their own; another one is passed on as it is. Either way it ends
    // up inside the general error about the archive.
    const Error& why = unpacked.error();
    const Error told = why.id == platform::too_many_entries ? Error{"error.pluginTooMany"}
        : why.id == platform::too_large                     ? Error{"error.pluginTooLarge"}
        : why.id == platform::bad_name                      ? Error{"error.pluginUnsafePath", {{"path", why.words}}}
                                                            : why;
    return fail("error.pluginZip", {{"error2", told}});
}

// Looks for the manifest before anything is copied: the user may have picked their whole home folder.
Result<> copy(const fs::path& source, const fs::path& plugins, const fs::path& target)
{
    // Only this folder is copied. When the picked folder has no manifest but its "demo" has one,
    // what lies beside "demo" stays out.
    const fs::path root = manifest_root(source);
    TRY(read_manifest(root));
    if (platform::is_inside(source, plugins))
        return fail("error.pluginFolderInside");
    return platform::copy_folder(root, target, {.entries = SIZE_MAX, .bytes = UINT64_MAX});
}

// Blocks, so it runs on the pool. When a step fails, the temporary folder goes, and with it the
// half-made copy.
Result<Staged> stage(const fs::path& plugins, const fs::path& source)
{
    // System calls end a path at a null character and would look at another file than the one
    // named.
    if (source.native().contains('\0') || !store::exists(source))
        return fail("error.pluginPath");
    const bool is_folder = store::is_folder(source);
    if (!is_folder && platform::extension(source) != ".zip")
        return fail("error.pluginKind");
    // Lies in the plugins folder so that commit can rename it into place: a rename doesn't work
    // from one file system to another.
    platform::Temporary folder = TRY(platform::Temporary::folder(staging, plugins));
    TRY(is_folder ? copy(source, plugins, folder.path) : unpack(source, folder.path));
    const fs::path root = manifest_root(folder.path);
    Manifest manifest = TRY(read_manifest(root));
    return Staged{std::move(folder), root, std::move(manifest)};
}

// What the user has made with the plugin, in place of what the package brings.
Result<> keep_user_files(const fs::path& old, const fs::path& package)
{
    std::error_code problem;
    // Copied and not moved, so the old folder is still complete if a later step fails. What the
    // old one doesn't have stays as the package brings it.
    for (const char* name : {"storage.json", "sounds"}) {
        const bool is_folder = store::is_folder(old / name);
        if (!is_folder && !store::is_file(old / name))
            continue;
        // The package's own goes first: copy_file refuses to overwrite, and a folder would end up
        // with the files of both.
        fs::remove_all(package / name, problem);
        if (is_folder && !problem) {
            TRY(platform::copy_folder(old / name, package / name, {.entries = SIZE_MAX, .bytes = UINT64_MAX}));
        } else if (!problem) {
            fs::copy_file(old / name, package / name, problem);
        }
        if (problem)
            return fail(verbatim(problem.message()));
    }
    return {};
}

// Where a package with that id goes: a plugin may lie in a folder with another name, and a folder with its name may be
// another plugin's.
Result<fs::path> folder_for(const std::vector<Installed>& plugins, const fs::path& plugins_folder,
                            const std::string& id)
{
    const auto same = std::ranges::find(plugins, id, [](const Installed& it) { return it.manifest.id; });
    if (same != plugins.end() && !same->folder.empty())
        return same->folder;
    const fs::path folder = plugins_folder / id;
    const auto holder = std::ranges::find(plugins, folder, &Installed::folder);
    const Result<Manifest> manifest = read_manifest(folder); // of a second copy, which isn't in the list
    // The list is asked first, then the manifest in the folder. A folder that is missing or has no
    // readable manifest counts as free. If the folder "radio" holds the plugin "tuner", a new
    // "radio" is refused.
    const std::string owner = holder != plugins.end() ? holder->manifest.id : manifest ? manifest->id : id;
    if (owner != id)
        return fail("error.pluginFolderTaken", {{"folder", id}, {"id", owner}});
    return folder;
}

struct Committed {
    bool enabled = false;
    std::string name_before; // of an enabled plugin that went by another name, so the new one waits for the user
};

// The new folder is whole before it takes the old one's place.
Result<Committed> commit(const fs::path& target, const Staged& staged)
{
    // "demo" is moved to ".old-demo" in the same parent folder, where finish_installs looks for
    // it.
    const fs::path aside = target.parent_path() / (replaced + target.filename().string());
    std::error_code problem, ignored;
    // A folder can't be renamed onto one that has something in it, so a leftover would block the
    // swap.
    fs::remove_all(aside, ignored);
    const bool replaces = store::exists(target);
    // Another plugin with the same id must not start unasked.
    const Result<Manifest> old = replaces ? read_manifest(target) : fail(Error());
    // An enabled "Radio" stays enabled when the new manifest says "Radio", too; with "Tuner" it
    // ends up disabled. So does one whose old manifest can't be read.
    const bool was_enabled = old && read_enabled(target), enabled = was_enabled && old->name == staged.manifest.name;
    // All of this changes the staged folder alone, so a failure up to here leaves the old plugin
    // in place.
    TRY(replaces ? keep_user_files(target, staged.root) : Result<>());
    TRY(write_enabled(staged.root, enabled));
    ensure_package_json(staged.root, staged.manifest.id);

    if (replaces)
        fs::rename(target, aside, problem);
    if (problem)
        return fail("error.pluginOldFolder", {{"error", problem.message()}});
    // Between the two renames there is no plugin at the target. If this one fails, the old folder
    // is put back; if the program ends here, finish_installs does that.
    fs::rename(staged.root, target, problem);
    if (problem) {
        if (replaces)
            fs::rename(aside, target, ignored);
        return fail(verbatim(problem.message()));
    }
    fs::remove_all(aside, ignored);
    return Committed{enabled, was_enabled && !enabled ? old->name : ""};
}

void report_progress(App& app, const std::string& catalog_id, std::string message, double progress)
{
    app.emit("soundpack:on-download-progress",
             {{"catalogId", catalog_id}, {"message", std::move(message)}, {"progress", progress}});
}

// One event for each fiftieth.
platform::Progress progress_for(App* app, std::string catalog_id)
{
    return [app, catalog_id, last = 0.](std::uint64_t received, std::uint64_t announced) mutable {
        // Without an announced length this stays at 0, and no event follows. More bytes than
        // announced still count as 1.
        const double done = announced ? std::min(1., double(received) / double(announced)) : 0;
        if (done - last < 0.02)
            return;
        last = done;
        report_progress(*app, catalog_id, "Plugin wird heruntergeladen…", done);
    };
}

} // namespace

void finish_installs(const fs::path& plugins)
{
    std::error_code ignored;
    for (const fs::path& left : platform::entries_of(plugins)) {
        const std::string name = left.filename();
        // The array's size counts the closing null, hence the 1: five characters are cut, and
        // ".old-demo" gives "demo". The minimum keeps substr from throwing on shorter names.
        const fs::path target = plugins / name.substr(std::min(name.size(), std::size(replaced) - 1));
        // With no folder at the target the swap was cut short, and the old one goes back.
        // Otherwise the old one is no longer needed, and a staging folder never is.
        if (name.starts_with(replaced) && !store::exists(target))
            fs::rename(left, target, ignored);
        else if (name.starts_with(replaced) || name.starts_with(staging))
            fs::remove_all(left, ignored);
    }
}

Task<Result<>> install(App* app, std::string path)
{
    Gate::Pass turn = co_await app->part<Hosts>().operations.enter();
    const fs::path plugins = plugins_folder(*app);
    Staged staged = CO_TRY(co_await on(app->pool, [plugins, path] { return stage(plugins, path); }));
    const std::string id = staged.manifest.id;
    const std::vector<Installed> present = co_await installed(app);
    const fs::path target =
        CO_TRY(co_await on(app->pool, [present, plugins, id] { return folder_for(present, plugins, id); }));
    // Has to be asked before the host is stopped; a failed installation starts the old plugin
    // again by it.
    const bool was_running = app->part<Hosts>().by_id(id) != nullptr;
    co_await stop_host(app, id);
    // The host is stopped by now, so the plugin doesn't write to its files while they are copied.
    // The package is moved in so that deleting its rest happens on the pool, too.
    const Result<Committed> committed = co_await on(app->pool, [target, package = std::move(staged)]() mutable {
        const Staged own = std::move(package); // what is left of it is removed here
        return commit(target, own);
    });
    if (committed && !committed->name_before.empty())
        app->part<Hosts>().failures[id] = {.why = {"error.pluginRenamed", {{"name", committed->name_before}}}};
    // Starting runs the plugin's own code, which may take long, and other operations needn't wait
    // for that.
    turn.end();
    if (committed ? committed->enabled : was_running)
        co_await start_enabled(app, id, committed ? " after install" : " after a failed install");
    // The error is returned only after the old plugin has had its chance to start again.
    CO_TRY(committed);
    co_return {};
}

Task<Result<>> install_from(App* app, std::string catalog_id, std::string address)
{
    catalog_id = trimmed(catalog_id);
    if (catalog_id.empty())
        co_return fail("error.missing", {{"detail", "catalogId fehlt"}});
    const std::optional<Url> url = Url::parse(address);
    if (!url || (url->scheme != "http" && url->scheme != "https"))
        co_return fail("error.invalid", {{"detail", "Ungültige Download-URL"}});
    report_progress(*app, catalog_id, "Plugin-Download wird gestartet…", 0);
    // Lives in this coroutine until install has returned, so the archive is there while it is
    // unpacked.
    const platform::Temporary file = CO_TRY(platform::Temporary::file("oyn-plugin", ".zip"));
    platform::HttpRequest request{.url = address,
                                  .whole_limit = {},
                                  .silence_limit = 60s,
                                  .most_bytes = 1 << 30,
                                  .progress = progress_for(app, catalog_id)};
    const Result<platform::Download> fetched = co_await platform::download(&app->pool, file.path, std::move(request));
    // A file that couldn't be stored here is told as such, and not as a failed download.
    if (!fetched)
        co_return fetched.error().id == platform::http_not_stored
            ? fail(platform::without_id(fetched.error()))
            : fail("error.downloadFailedWith", {{"error", fetched.error()}});
    // The body of an error answer is no archive.
    if (!fetched->response.succeeded())
        co_return fail("error.downloadFailed", {{"status", fmt::format("HTTP {}", fetched->response.status)}});
    report_progress(*app, catalog_id, "Plugin wird installiert…", 1);
    co_return co_await install(app, file.path);
}

Task<Result<>> uninstall(App* app, std::string id)
{
    // Held to the end, so nothing is started or installed while the folder is being deleted.
    const Gate::Pass turn = co_await app->part<Hosts>().operations.enter();
    const Installed plugin = CO_TRY(co_await find(app, id));
    co_await stop_host(app, id);
    co_return co_await on(app->pool, [folder = plugin.folder, pages = browsing_data(*app, id)]() -> Result<> {
        std::error_code problem, ignored;
        // Browsing data that can't be removed doesn't fail the call; a plugin folder that can't be
        // removed does.
        fs::remove_all(pages, ignored);
        fs::remove_all(folder, problem);
        return problem ? fail("error.pluginFolder", {{"error", problem.message()}}) : Result<>();
    });
}

} // namespace orvane_yorn::features::plugins
