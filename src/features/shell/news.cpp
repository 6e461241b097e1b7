/*
 * Keeps the status bar's ticker: a refresh asks for a newer build, then for the news, and emits
 * the combined list to the page. Results and pauses live in the app's News part, and its gate lets
 * one refresh through at a time. A failed request leaves the earlier results in place, so the page
 * goes on showing them. Update checks keep a fixed distance, while the news waits longer after
 * each failure.
 */
#include "features/shell/commands.hpp"

#include "base/number.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/shell/shell.hpp"
#include "platform/http.hpp"
#include "platform/updates.hpp"

namespace orvane_yorn::features::shell {
namespace {

using Items = std::vector<json>;

constexpr std::size_t longest_news = 500; // it runs through one line

// The page asks every 30 seconds; the pauses kept here are what spares the services.
struct News {
    // Whoever waited here finds the pauses and results of the refresh before, and so mostly asks
    // nothing again.
    Gate gate;

    std::optional<platform::Version> newer_build;
    // The smallest time there is: the first check is due at once.
    Loop::Time next_update_check = Loop::Time::min();

    Items cache;
    int failures = 0;
    Loop::Time backoff_until = Loop::Time::min();
    Loop::Time next_warning = Loop::Time::min();
};

std::string base_url(const App& app)
{
    // An address from the environment goes through service_address like a configured one; when
    // that gives nothing, the configured one is used. With neither, there is no ticker.
    const std::string chosen = platform::service_address({{"news", environment("ORVANE_NEWS_TICKER_URL")}}, "news");
    return chosen.empty() ? platform::service_address(app.setup.services, "news") : chosen;
}

std::unexpected<Error> invalid_reply()
{
    return fail("error.newsInvalid");
}

Result<Items> map_items(const json& reply)
{
    // A reply without a boolean "ok" is malformed, whereas a proper "ok": false is the service's
    // own report of failure; the two give different errors.
    if (!opt_boolean(reply, "ok") || !member(reply, "items").is_array())
        return invalid_reply();
    if (!boolean(reply, "ok"))
        return fail("error.newsFailed");
    // Sorted by sort_order, then by id: order 1 with id 9 comes before order 2 with id 5. Being a
    // multimap, it keeps entries that agree in both.
    std::multimap<std::pair<double, std::int64_t>, json> sorted;
    for (const json& entry : reply["items"]) {
        // One malformed entry rejects the whole reply, so the cache never receives half a list.
        if (!member(entry, "id").is_number() || !member(entry, "sort_order").is_number() || !opt_text(entry, "text"))
            return invalid_reply();
        // A JSON number may lie far outside 64 bits, hence saturate and not a plain cast.
        const std::int64_t id = saturate(entry["id"].get<double>());
        json item = {{"id", fmt::format("dvk2-news:{}", id)},
                     {"text", cut_chars(trim(text(entry, "text")), longest_news)},
                     {"action", "none"}};
        if (const std::string url = trimmed(text(entry, "url")); !url.empty())
            item.update({{"action", "open-external"}, {"url", url}});
        if (item["text"] != "")
            sorted.emplace(std::pair(entry["sort_order"].get<double>(), id), item);
    }
    Items items;
    for (auto& [place, item] : sorted)
        items.push_back(std::move(item));
    return items;
}

Task<Result<Items>> fetch_ticker(std::string url)
{
    auto response =
        co_await platform::http({.url = url,
                                 .headers = {{"Accept", "application/json"}, {"User-Agent", "OrvaneYorn-Client"}},
                                 .most_bytes = 1 << 20});
    if (!response && response.error().id == platform::http_timed_out)
        co_return fail("error.newsTimeout", {{"url", url}});
    if (!response)
        co_return response.error().id != 0 ? invalid_reply() : fail(response.error());
    if (!response->succeeded())
        co_return fail("error.withDetail",
                       {{"error", fmt::format("News-Ticker HTTP {}", response->status)}, {"detail", url}});
    // A body that isn't JSON becomes null, which map_items rejects as invalid.
    co_return map_items(parse_json(response->body).value_or(json()));
}

void back_off(News& news, const std::string& why)
{
    const Loop::Time now = Loop::here().now();
    // Pauses of 30, 60, 120 and 240 seconds, then 300 from the fifth failure on, where 480 is cut
    // down. The inner limit of 4 keeps the shift small however long the service is away.
    const std::chrono::seconds pause = std::min(300s, 30s * (1 << std::min(news.failures++, 4)));
    news.backoff_until = now + pause;
    // The pause is already set by now; only the log line is held back, to one in five minutes.
    if (now < news.next_warning)
        return;
    news.next_warning = now + 300s;
    log::warn("[status-news] news ticker unavailable (backoff {}s){}: {}", pause.count(),
              news.cache.empty() ? "" : fmt::format(" — behalte {} Cache-Einträge", news.cache.size()), why);
}

Task<> check_ticker(App* app, std::string language)
{
    News& news = app->part<News>();
    const std::string base = base_url(*app);
    if (base.empty() || Loop::here().now() < news.backoff_until)
        co_return;
    Result<Items> items = co_await fetch_ticker(base + "/api/news-ticker?lang=" + language);
    if (!items)
        co_return back_off(news, i18n::plain(items.error()));
    // Replaced as a whole, and only after a reply that could be read; the count of failures then
    // starts anew.
    news.cache = std::move(*items);
    news.failures = 0;
}

Task<> check_update(App* app)
{
    News& news = app->part<News>();
    if (platform::service_address(app->setup.services, "updates").empty()
        || Loop::here().now() < news.next_update_check)
        co_return;
    // Set before the wait, so a failed check also holds off the next one for ten minutes.
    news.next_update_check = Loop::here().now() + 600s;
    auto offer =
        co_await platform::fetch_offer(app->setup.services, platform::update_channel(app->store.ensure_settings()));
    if (!offer)
        co_return log::warn("[status-news] update check failed: {}", i18n::plain(offer.error()));
    // Unlike the updater's window, this also tells of a later build of the same version.
    news.newer_build = *offer && **offer > platform::app_version() ? *offer : std::nullopt;
}

json shown_news(App& app)
{
    const News& news = app.part<News>();
    json shown = json::array();
    // The id contains version and timestamp, so a later build of the same version counts as
    // another item.
    if (const auto& build = news.newer_build)
        shown.push_back({{"id", fmt::format("dvk2-update:{}:{}", build->text(), build->timestamp.value_or(0))},
                         {"text", app.t("desktop.updateAvailableNews", {{"version", build->text()}})},
                         {"action", "open-updater"}});
    for (const json& item : news.cache)
        shown.push_back(item);
    return shown;
}

Task<> refresh(App* app, std::string language)
{
    // The pass is held until the coroutine ends, and so covers both checks and the event.
    const Gate::Pass pass = co_await app->part<News>().gate.enter();
    co_await check_update(app);
    co_await check_ticker(app, language);
    app->emit("app:on-status-news-changed", shown_news(*app));
}

Task<Reply> refresh_news(Ctx ctx, json payload)
{
    // The language goes into the address of the request, so it is narrowed to two fixed values;
    // anything but "en" becomes "de".
    co_await refresh(ctx.app, text(payload, "lang") == "en" ? "en" : "de");
    co_return shown_news(*ctx.app);
}

} // namespace

// Only forgets the offer and the pause, and sends nothing itself; the next refresh then asks
// again.
void ask_for_updates_anew(App& app)
{
    News& news = app.part<News>();
    news.newer_build.reset();
    news.next_update_check = Loop::Time::min();
}

void start_news(App& app)
{
    // Without a news address nothing is started here, not even the update check; that then waits
    // for the page's first refresh.
    if (!base_url(app).empty())
        app.tasks.spawn(refresh(&app, "de"));
}

const Commands news_commands = {
    {"app:get-status-news", [](const Ctx& ctx) { return shown_news(*ctx.app); }},
    {"app:refresh-status-news", refresh_news},
};

} // namespace orvane_yorn::features::shell
