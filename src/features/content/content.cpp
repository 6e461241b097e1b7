/*
 * Plays sound files, serves pictures of packs and of the catalog to pages through schemes of their
 * own, and does the feature's work at start. Reading and decoding run in the pool, while the
 * coroutines that answer wait for them. Both kinds of pictures pass through found_picture, which
 * prepares the bytes or answers 404. The Feature at the end joins this with the commands and the
 * theme handlers that are defined elsewhere.
 */
#include "features/content/content.hpp"

#include "base/log.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "features/audio/audio.hpp"
#include "features/chosen_paths.hpp"
#include "features/content/catalog.hpp"
#include "features/content/catalog_pictures.hpp"
#include "features/content/commands.hpp"
#include "features/content/documents.hpp"
#include "features/pictures.hpp"
#include "features/windows/windows.hpp"
#include "platform/paths.hpp"
#include "video/sound_file.hpp"
#include "voice/engine.hpp"
#include "voice/wav.hpp"

#include <cmath>

namespace orvane_yorn::features::content {
namespace {

// {path}, or {packId, file} as the pack names it.
std::optional<fs::path> sound_path(const SoundPacks& packs, const json& request)
{
    // A path with a zero character counts as not given, since the system would end the name there;
    // the pack's file is looked up instead.
    if (const std::string path = trimmed(text(request, "path")); !path.empty() && !path.contains('\0'))
        return path;
    return packs.playable_file(text(request, "packId"), text(request, "file"));
}

// Each message and each newcomer plays one, and the last sixteen are kept while they last.
constexpr std::size_t longest_sound = 30 * voice::dsp::sample_rate;

Result<voice::dsp::Samples> load_sound(const fs::path& path)
{
    Result<voice::dsp::Samples> samples = voice::dsp::load_wav(path, longest_sound);
    // The compressed reader gets its turn when the file can't be read as WAV. If both fail, the
    // WAV reader's error is the answer.
    if (!samples)
        if (auto other = video::read_compressed_sound(path, longest_sound))
            return std::move(*other);
    return samples;
}

Task<Reply> play_local_sound(Ctx ctx, json payload)
{
    using Sound = std::pair<std::string, Result<voice::dsp::Samples>>;
    const double volume = std::min(number(payload, "volume").value_or(1), 1.);
    // NaN gets through std::min above, as no comparison with it holds, so isfinite has to stop it.
    // Without a volume 1 applies, and 1.5 is cut to 1.
    const bool audible = std::isfinite(volume) && volume > 0;
    auto load = [packs = SoundPacks{ctx.app->store.folder()}, payload, audible]() -> Sound {
        const auto path = sound_path(packs, payload);
        if (!path)
            return {"", fail("error.soundFileMissing")};
        // A silent sound is not decoded, but its path was still looked up, so a missing file in a
        // pack is reported at volume 0 too.
        return {*path, audible ? load_sound(*path) : voice::dsp::Samples()};
    };
    auto [path, samples] = co_await on(ctx.app->pool, load);
    if (!samples) {
        log::info("[sound] {} can't be played: {}", path, i18n::plain(samples.error()));
        co_return fail(samples.error());
    }
    if (!audible)
        co_return ok();
    log::debug("[sound] play {} ({:.0f} %)", path, volume * 100);
    // The payload's 0.5 is passed on as 50 percent.
    audio::engine(*ctx.app).play_local_sound(std::move(*samples), volume * 100);
    co_return ok();
}

void start(App& app)
{
    const SoundPacks packs{app.store.folder()};
    packs.restore_replaced();
    // The unfinished folders are listed here, before the job is posted, and not inside it. A
    // download that starts while the job waits makes its folder in the same place, and the job
    // must not remove that one.
    app.pool.post([packs, left_behind = platform::entries_of(unfinished(packs.data))] {
        packs.prune_cache();
        std::ranges::for_each(left_behind, remove_folder);
    });
}

Task<> return_to_standard_look(App* app)
{
    (void)co_await app->call("main", "theme:set-active", "");
}

// A theme may hide everything, the settings among it. This is the way back.
void on_launch(App& app, const std::vector<std::string>& arguments, bool)
{
    if (std::ranges::count(arguments, "--standard-look") > 0)
        app.tasks.spawn(return_to_standard_look(&app));
}

// "/imported/PACK/FILE", also without its first part.
std::optional<fs::path> requested_pack_file(const SoundPacks& packs, std::string_view path)
{
    std::vector<std::string> pieces;
    // A path of slashes alone, or an empty one, gives npos, which is cut to the length because
    // remove_prefix may not go past the end.
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    for (std::string_view piece : split(path, '/'))
        pieces.push_back(valid_utf8(url_decode(piece)));
    // Three pieces are needed because a pack may itself be called "imported": in "/imported/a.png"
    // it is the pack, in "/imported/blue/a.png" the pack is "blue".
    if (pieces.size() >= 3 && pieces[0] == "imported")
        pieces.erase(pieces.begin());
    const auto folder = packs.folder_of(pieces[0]);
    pieces.erase(pieces.begin());
    // The rest may lie deeper: "/imported/blue/img/a.png" looks for "img/a.png" in the folder of
    // "blue".
    return folder ? platform::file_within(*folder, join(pieces, "/")) : std::nullopt;
}

Task<desktop::SchemeResponse> serve_pack_picture(App* app, desktop::SchemeRequest request)
{
    const std::string path = Url::parse(request.address).value_or(Url{}).path;
    auto read = [packs = SoundPacks{app->store.folder()}, path] {
        const auto file = requested_pack_file(packs, path);
        return file ? store::bytes_of(*file, pictures::pack.most_bytes) : "";
    };
    // "no-cache" makes the page check again before it uses a stored copy, since a pack's picture
    // can be replaced under the same name.
    co_return co_await found_picture(app, pictures::pack, co_await on(app->pool, read), "no-cache");
}

Task<desktop::SchemeResponse> serve_catalog_picture(App* app, desktop::SchemeRequest request)
{
    const auto hash = picture_hash(Url::parse(request.address).value_or(Url{}).path);
    // load may wait for the server here. It answers nothing for a hash whose address isn't known,
    // and that ends as 404.
    const auto path = hash ? co_await app->part<CatalogPictures>().load(*hash) : std::nullopt;
    if (!path)
        co_return not_found();
    auto read = [path = *path] { return store::bytes_of(path); };
    // A page may keep this for a week, as long as the file counts as fresh on the disk. The
    // address comes from the picture's source, so another source has another address.
    co_return co_await found_picture(app, pictures::pack, co_await on(app->pool, read), "public, max-age=604800");
}

} // namespace

desktop::SchemeResponse not_found()
{
    return {404, "text/plain", "Not found", {}};
}

desktop::SchemeResponse found(std::string media_type, std::string bytes, const char* caching)
{
    // These schemes are other origins to a page. The second header lets its scripts read the
    // answer all the same.
    return {200,
            std::move(media_type),
            std::move(bytes),
            {{"Cache-Control", caching}, {"Access-Control-Allow-Origin", "*"}}};
}

Task<desktop::SchemeResponse> found_picture(App* app, pictures::Place place, std::string bytes, const char* caching)
{
    Result<pictures::Picture> picture = co_await pictures::prepare(app, place, std::move(bytes));
    co_return picture ? found(std::string(picture->media_type), std::move(picture->bytes), caching) : not_found();
}

Task<Result<fs::path>> file_to_import(Ctx ctx, json payload, desktop::FileDialog dialog)
{
    const std::optional<fs::path> path = co_await chosen_path(ctx, text(payload, "path"), std::move(dialog));
    // Without a path from the payload or the dialog the import ends as an error, so callers
    // needn't tell a cancelled choice from a failed one.
    co_return path ? Result<fs::path>(*path) : fail(verbatim("Import abgebrochen"));
}

json opened(App& app, const fs::path& folder)
{
    windows::open_folder(app, folder);
    return {{"ok", true}, {"path", valid_utf8(folder.string())}};
}

const Commands commands = {{"voice:play-local-sound", play_local_sound}};

// The command tables are entered by address. Those of other source files may not be constructed
// yet when this runs, so their contents must not be read here.
const Feature feature = {
    .name = "content",
    .commands = {&commands, &download_commands, &pack_commands, &theme_commands, &preview_commands},
    .start = start,
    .on_window = leave_out_theme_when_pages_end,
    .on_launch = on_launch,
    .schemes = {{"dvk-soundpack", serve_pack_picture},
                {"dvk-catalog-img", serve_catalog_picture},
                {"yorn-theme", serve_theme_file},
                {"yorn-picture", pictures::serve}},
};

} // namespace orvane_yorn::features::content
