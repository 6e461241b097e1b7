/*
 * Uploads, deletes and shows avatars. An upload is read, fitted to the server's limit, stored
 * there and then announced by its MD5, which also becomes part of the file name in the disk cache.
 * To show an avatar, resolve_avatar tries that cache first and turns to the server only when the
 * cache has nothing usable.
 */
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/coalesced.hpp"
#include "features/disk_cache.hpp"
#include "features/files/avatar.hpp"
#include "features/files/commands.hpp"
#include "features/files/icons.hpp"
#include "features/files/local_file.hpp"
#include "features/files/remote.hpp"
#include "features/permissions/permissions.hpp"
#include "features/pictures.hpp"
#include "protocol/hash.hpp"

namespace orvane_yorn::features::files {
namespace {

// The message in upload_avatar spells this limit out as "64 MiB", so both have to change together.
constexpr std::size_t largest_picture = 64 << 20;
constexpr char size_permission[] = "i_client_max_avatar_filesize";

std::string md5_hex(std::string_view bytes)
{
    return to_hex(protocol::md5(bytes));
}

// One file for each picture that a client ever had.
fs::path avatar_cache_path(const App& app, const std::string& unique_id, const std::string& hash)
{
    // Both parts come from outside and end up in a file name, hence sanitize for each.
    return app.store.folder() / "avatars" / fmt::format("{}-{}.bin", icons::sanitize(unique_id), icons::sanitize(hash));
}

json empty_answer()
{
    return {{"status", "empty"}};
}

json loaded_answer(const pictures::Picture& picture)
{
    return {{"status", "loaded"}, {"url", pictures::data_url(picture)}};
}

Task<Reply> fetch_avatar(App* app, TabRef tab, std::string file_id, std::string hash, fs::path kept)
{
    const FtPath file = paths::resolve_args("/avatar_" + file_id);
    std::string bytes = CO_TRY(co_await download_bytes(app, tab, download_attempts(0, file, "")));
    // Else a picture that was changed meanwhile would be shown for the old one for ever.
    const bool is_current = hash.size() != 32 || ascii_lower(hash) == md5_hex(bytes);
    // This moves the bytes away, so the hash above has to be taken first. A hash that isn't 32
    // characters long can't be an MD5 in hex, and counts as current.
    const Result<pictures::Picture> picture = co_await pictures::prepare(app, pictures::avatar, std::move(bytes));
    if (!picture)
        co_return empty_answer();
    // A picture that doesn't match is still shown, but not kept. What is kept is the prepared
    // picture, whose own MD5 may differ from the hash in its file name.
    if (is_current)
        co_await keep_on_disk(app, kept, picture->bytes);
    co_return loaded_answer(*picture);
}

Task<Reply> upload_avatar(Ctx ctx, json payload)
{
    const TabRef tab = CO_TRY(ctx.connected_tab());
    const Error too_large{"error.pictureTooLarge", {{"limit", "64 MiB"}}};
    const std::string bytes =
        CO_TRY(co_await given_file(ctx.app, std::move(payload), "filePath", largest_picture, too_large));
    // Waited for so that the permission's value can be known below; if it still isn't,
    // effective_max goes by 200000 bytes.
    co_await permissions::look_up(tab, {size_permission});
    const std::uint64_t limit = CO_TRY(avatar::effective_max(permissions::own_value(*tab, size_permission)));
    auto prepare = [bytes, limit] { return avatar::prepare_upload(bytes, limit); };
    const std::string prepared = CO_TRY(co_await on(ctx.app->pool, std::move(prepare)));
    // Possible for a moving picture, which isn't shrunk, and for one that no attempt made small
    // enough.
    if (prepared.size() > limit)
        co_return fail(
            "error.avatarTooLarge",
            {{"size", avatar::format_byte_size(prepared.size())}, {"limit", avatar::format_byte_size(limit)}});
    // Done before the upload, so that a picture which can't be shown fails while the server is
    // still unchanged.
    const pictures::Picture seen = CO_TRY(co_await pictures::prepare(ctx.app, pictures::avatar, prepared));

    const FtPath own_avatar = paths::resolve_for_channel(0, "/avatar");
    // The file goes first: once the flag below is set, others may ask for the picture.
    CO_TRY(co_await upload_bytes(ctx.app, tab, own_avatar, prepared));
    const std::string hash = md5_hex(prepared);
    CO_TRY(co_await ctx.ask({"clientupdate", {{"client_flag_avatar", hash}}}));
    ctx.tab->log(ctx.app->t("event.avatarUploaded"));
    const Row& own = ctx.tab->clients[ctx.tab->own_client_id];
    // The cache file is named by the unique id, so without one nothing is kept. Otherwise the next
    // resolve_avatar finds the picture without a download.
    if (const std::string unique_id = arg(own, "client_unique_identifier"); !unique_id.empty())
        co_await keep_on_disk(ctx.app, avatar_cache_path(*ctx.app, unique_id, hash), prepared);
    co_return json{{"avatarHash", hash}, {"avatarUrl", pictures::data_url(seen)}};
}

Task<Reply> delete_avatar(Ctx ctx, json)
{
    const TabRef tab = CO_TRY(ctx.connected_tab());
    // If this fails, the flag stays set and the log says nothing of a removal.
    CO_TRY(co_await ft_delete(tab, paths::resolve_for_channel(0, "/avatar_"), 0, ""));
    co_return co_await exec(ctx, {"clientupdate", {{"client_flag_avatar", ""}}}, ctx.app->t("event.avatarRemoved"));
}

Task<Reply> resolve_avatar(Ctx ctx, json payload)
{
    const std::string unique_id = text(payload, "uniqueId"), hash = text(payload, "avatarHash");
    if (trim(unique_id).empty() || trim(hash).empty() || pictures::are_withheld(*ctx.app))
        co_return empty_answer();
    const fs::path kept = avatar_cache_path(*ctx.app, unique_id, hash);
    const auto stored = co_await on(ctx.app->pool, [kept] { return store::read_file(kept); });
    // A failed read, a missing file, an empty one and a picture that can't be prepared all lead on
    // to the server.
    if (stored && *stored && !(*stored)->empty())
        if (const auto picture = co_await pictures::prepare(ctx.app, pictures::avatar, **stored))
            co_return loaded_answer(*picture);
    // Looked up only now, so that a cached picture is shown without a connection too.
    const Result<TabRef> tab = ctx.connected_tab();
    const std::optional<std::string> file_id = paths::avatar_file_id(unique_id);
    if (!tab || !file_id)
        co_return empty_answer();
    // The hash is part of the key, so a call for a changed picture isn't taken for one for the
    // old.
    const std::string key = fmt::format("avatar|{}|{}|{}", (*tab)->id, unique_id, hash);
    const Reply answer = co_await coalesced(ctx.app, key, fetch_avatar(ctx.app, *tab, *file_id, hash, kept));
    // A failure becomes an ordinary answer with the status "error", so the page tells "empty",
    // "loaded" and "error" apart by one member.
    co_return answer ? *answer : json{{"errorMessage", i18n::plain(answer.error(), "de")}, {"status", "error"}};
}

} // namespace

const Commands avatar_commands = {
    {"connection:upload-avatar", upload_avatar},
    {"connection:delete-avatar", delete_avatar},
    {"connection:resolve-avatar", resolve_avatar},
};

} // namespace orvane_yorn::features::files
