/*
 * Answers the page's question for an icon with JSON that holds a sprite name, a data URL, nothing
 * or an error. `resolve` tries the built-in sprites and the icons in memory, and hands the rest to
 * `load`, which tries the data folder and then a connected tab's server. Bytes from the folder,
 * the server and `keep` pass through `take`, which prepares the picture and remembers it. Loaded
 * icons are shared by the whole app, while refusals are kept per tab, since they hold for that
 * tab's server. `on_row` lifts these refusals when the server announces something new.
 */
#include "features/files/icons.hpp"

#include "features/coalesced.hpp"
#include "features/disk_cache.hpp"
#include "features/files/remote.hpp"
#include "features/pictures.hpp"
#include "link/refusals.hpp"

namespace orvane_yorn::features::files::icons {
namespace {

constexpr Loop::Time before_second_try = 200ms;
constexpr Loop::Time rest_after_failure = 8s;
constexpr Loop::Time rest_after_news = 2s;
// 64 MiB, counted by the length of the data URLs; keys and the map itself aren't counted.
constexpr std::size_t most_kept_bytes = 64 << 20;

struct IconResult {
    static IconResult error(std::string text) { return {.status = "error", .error_message = std::move(text)}; }

    json to_json() const
    {
        json answer = {{"status", status}};
        add_known(answer, {{"url", url}, {"spriteId", sprite_id}, {"errorMessage", error_message}});
        if (passing)
            answer["passing"] = true;
        return answer;
    }

    std::string status = "empty"; // "loaded", "empty" or "error"
    std::string url; // a data URL
    std::string sprite_id; // in the page's icon sheet
    std::string error_message;
    bool passing = false; // another try may succeed at once
};

IconResult local_sprite(std::uint32_t id)
{
    // 100, 200, 300, 500 and 600 have a sprite. 0, 250, 400 and 700 don't, and come out as "empty"
    // rather than as an error.
    if (id % 100 != 0 || id == 0 || id == 400 || id > 600)
        return {};
    return {.status = "loaded", .sprite_id = fmt::format("client-group_{}", id)};
}

// By server and number. What doesn't fit is still in the data folder.
struct LoadedIcons {
    std::map<std::string, IconResult> by_key;
    std::size_t bytes = 0;
};

struct Failed {
    IconResult result;
    std::optional<Loop::Time> until; // none: for as long as the server says nothing new
};

// What one tab's server has refused.
struct TabIcons {
    std::map<std::uint32_t, Failed> failures;
};

std::string cache_key(const std::string& server_uid, std::uint32_t id)
{
    // The same key names the entry in memory and, through `disk_path`, the file in the data
    // folder. With another form of key the files already written would no longer be found.
    return fmt::format("v2-{}-{}", server_uid, id);
}

fs::path disk_path(const App& app, const std::string& key)
{
    return app.store.folder() / "icons" / (sanitize(key) + ".bin");
}

void remember(App& app, const std::string& key, const IconResult& result)
{
    auto& loaded = app.part<LoadedIcons>();
    // The new URL is counted before it is stored. With 60 MiB counted, one of 5 MiB makes 65, so
    // the whole map is dropped and the count starts again at 5. Replaced and forgotten entries
    // aren't taken off, so the count may be above what is held but never below it.
    if ((loaded.bytes += result.url.size()) > most_kept_bytes)
        loaded = {.bytes = result.url.size()};
    loaded.by_key[key] = result;
}

// Remembers what can be shown, and keeps it in the data folder when it is new there.
Task<IconResult> take(App* app, std::string key, std::string bytes, bool is_new)
{
    if (bytes.empty())
        co_return IconResult::error("Icon-Download leer");
    const Result<pictures::Picture> picture = co_await pictures::prepare(app, pictures::icon, std::move(bytes));
    if (!picture)
        co_return IconResult::error("Unbekanntes Icon-Format");
    const IconResult result{.status = "loaded", .url = pictures::data_url(*picture)};
    // Before the writing to disk, so that whoever asks meanwhile finds the icon in memory. What is
    // written is the prepared picture, not the bytes as they came.
    remember(*app, key, result);
    if (is_new)
        co_await keep_on_disk(app, disk_path(*app, key), picture->bytes);
    co_return result;
}

// The call's own tab first.
TabRef tab_on(const Ctx& ctx, const std::string& server_uid)
{
    // The first test is needed because a call may come without a tab. A tab that has lost its
    // connection doesn't count, even if it belongs to that server.
    auto fits = [&](const TabRef& tab) { return tab && tab->connected() && tab->server_uid == server_uid; };
    if (fits(ctx.tab))
        return ctx.tab;
    const auto found = std::ranges::find_if(ctx.app->directory.tabs, fits);
    return found == ctx.app->directory.tabs.end() ? nullptr : *found;
}

const Failed* standing_failure(Tab& tab, std::uint32_t id)
{
    const auto& failures = tab.part<TabIcons>().failures;
    const auto found = failures.find(id);
    // A failure without an end always stands; one with an end stands only until then. The pointer
    // leads into the tab's map, so it must be used before anything can change that map, as `load`
    // does by answering at once.
    const bool stands = found != failures.end() && (!found->second.until || *found->second.until > Loop::here().now());
    return stands ? &found->second : nullptr;
}

// A server that is just busy gets a second chance.
Task<Result<std::string>> download(App* app, TabRef tab, std::string path)
{
    constexpr bool can_wait = true;
    const Attempts attempts = download_attempts(0, paths::resolve_args(path), "");
    Result<std::string> bytes = co_await download_bytes(app, tab, attempts, most_bytes_in_memory, can_wait);
    // At most two downloads for each path. Both use the same `attempts`, which are copied into
    // each call. A refusal that isn't retryable goes straight back to the caller.
    if (!bytes && is_retryable(bytes.error())) {
        co_await sleep(before_second_try);
        bytes = co_await download_bytes(app, tab, attempts, most_bytes_in_memory, can_wait);
    }
    co_return bytes;
}

IconResult note_failure(Tab& tab, std::uint32_t id, const std::string& path, const Error& why)
{
    log::warn("[icons] download failed for icon_{} path={}: {}", id, path, i18n::plain(why));
    auto result = IconResult::error(fmt::format("Icon {} ({}): {}", id, path, i18n::plain(why, "de")));
    result.passing = is_retryable(why);
    if (!tab.connected()) // which tells nothing about the icon
        return result;
    // The caller gets the full reason with `passing` set, but what is stored for the next 8
    // seconds is a plain backoff answer without it. Other refusals are stored as they are and
    // without an end, so only news from the server lifts them.
    if (result.passing)
        tab.part<TabIcons>().failures[id] = {IconResult::error("Icon download backoff (antiflood)"),
                                             Loop::here().now() + rest_after_failure};
    else
        tab.part<TabIcons>().failures[id] = {result, {}};
    return result;
}

Task<IconResult> load_remote_icon(Ctx ctx, TabRef tab, std::uint32_t id)
{
    Error problem;
    std::string path;
    for (const std::string& name : remote_paths(id)) {
        path = name;
        Result<std::string> bytes = co_await download(ctx.app, tab, path);
        if (bytes) {
            // Stored under the number, not under the path that worked, so both spellings lead to
            // one entry. A file that arrived but can't be shown counts as a failure without an
            // end, or it would be downloaded again at each request.
            const IconResult result = co_await take(ctx.app, cache_key(tab->server_uid, id), std::move(*bytes), true);
            if (result.status != "loaded")
                tab->part<TabIcons>().failures[id] = {result, {}};
            co_return result;
        }
        problem = bytes.error();
        // Only an unknown file leads on to the other spelling. After any other refusal a second
        // request would just add to the load.
        if (!link::is_unknown_file(problem))
            break;
    }
    co_return note_failure(*tab, id, path, problem);
}

Task<Reply> load(Ctx ctx, std::string server_uid, std::uint32_t id)
{
    const std::string key = cache_key(server_uid, id);
    auto read = [path = disk_path(*ctx.app, key)] { return store::read_file(path); };
    const auto stored = co_await on(ctx.app->pool, read);
    // Both tests are needed: the reading may have failed, or there may be no such file. Stored
    // bytes that can't be shown don't end the search either; the server is asked next.
    if (stored && *stored)
        if (const IconResult result = co_await take(ctx.app, key, **stored, false); result.status == "loaded")
            co_return result.to_json();
    // Only after the data folder, so stored icons appear without a connection too. With no tab to
    // ask, the answer is "empty" and no failure is noted.
    const TabRef tab = tab_on(ctx, server_uid);
    if (!tab)
        co_return IconResult().to_json();
    if (const Failed* failure = standing_failure(*tab, id))
        co_return failure->result.to_json();
    co_return (co_await load_remote_icon(ctx, tab, id)).to_json();
}

// The property that names an icon in these notifications.
std::string_view icon_property(std::string_view notification)
{
    if (notification == "notifyserveredited")
        return "virtualserver_icon_id";
    if (notification == "notifyclientupdated")
        return "client_icon_id";
    if (notification == "notifychanneledited" || notification == "notifychannelcreated")
        return "channel_icon_id";
    return "";
}

// Not at once: what has just failed would fail again.
void forgive_failures(TabIcons& icons)
{
    const Loop::Time soon = Loop::here().now() + rest_after_news;
    // Sets an end for failures that had none, and never shortens a wait. At second 100, no end
    // becomes 102, 101 becomes 102, and 107 stays 107.
    for (auto& [id, failure] : icons.failures)
        failure.until = std::max(failure.until.value_or(soon), soon);
}

} // namespace

std::vector<std::string> remote_paths(std::uint32_t id)
{
    std::vector<std::string> paths = {fmt::format("/icon_{}", id)};
    // True from 2147483648 up, where the highest bit is set. 5000 has only one spelling.
    if (std::int32_t(id) < 0)
        paths.push_back(fmt::format("/icon_{}", std::int32_t(id)));
    return paths;
}

std::string sanitize(std::string_view text)
{
    std::string safe;
    bool in_run = false;
    for (char c : text) {
        const bool stays = g_ascii_isalnum(c) || c == '-' || c == '.' || c == '_';
        // "a/+b" becomes "a_b": the slash opens a run and gives the "_", the plus sign is dropped.
        // The bytes of a letter outside ASCII count as others too.
        if (stays || !in_run)
            safe += stays ? c : '_';
        in_run = !stays;
    }
    return safe;
}

Task<json> resolve(Ctx ctx, std::string server_uid, std::uint32_t id)
{
    if (id <= last_local_icon)
        co_return local_sprite(id).to_json();
    if (pictures::are_withheld(*ctx.app))
        co_return IconResult().to_json();
    const std::string key = cache_key(server_uid, id);
    const auto& loaded = ctx.app->part<LoadedIcons>().by_key;
    // Found and turned into JSON without waiting in between, since another call could empty the
    // map during a wait.
    if (const auto found = loaded.find(key); found != loaded.end())
        co_return found->second.to_json();
    const Reply answer = co_await coalesced(ctx.app, "icon|" + key, load(ctx, server_uid, id));
    // `load` puts its own failures into answers, so an error here comes from around it. The page
    // still gets an icon answer of the usual shape.
    co_return answer ? *answer : IconResult::error(i18n::plain(answer.error(), "de")).to_json();
}

Task<> keep(App* app, std::string server_uid, std::uint32_t id, std::string bytes)
{
    // The outcome is dropped: bytes that can't be shown are neither remembered nor written.
    co_await take(app, cache_key(server_uid, id), std::move(bytes), true);
}

Task<> forget(App* app, std::string server_uid, std::uint32_t id)
{
    const std::string key = cache_key(server_uid, id);
    app->part<LoadedIcons>().by_key.erase(key);
    auto remove = [path = disk_path(*app, key)] {
        // With an error code `fs::remove` doesn't throw, and a file that was never there is no
        // trouble.
        std::error_code ignored;
        return fs::remove(path, ignored);
    };
    co_await on(app->pool, remove);
}

void on_row(Tab& tab, const codec::ParsedCommand& item, bool is_new_port)
{
    TabIcons& icons = tab.part<TabIcons>();
    if (is_new_port || item.name == "initserver")
        forgive_failures(icons);
    // The icon just announced may be asked for at once, without the wait that the others get.
    // `icon_id` brings -1294967296 and 3000000000 to the same number, so either spelling finds the
    // entry.
    if (const std::string_view property = icon_property(item.name); item.row.contains(property))
        icons.failures.erase(icon_id(num(item.row, property)));
}

} // namespace orvane_yorn::features::files::icons
