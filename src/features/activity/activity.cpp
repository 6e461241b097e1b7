/*
 * Finds out what the user plays or hears, tells it to the connected servers as client_meta_data,
 * and fetches the same field of other clients. While a tab is connected, a loop looks again every
 * ten seconds and sends the record only where the server has another; changed settings take the
 * same path at once. Each connection gets a task that asks about one client after another. State
 * holds what concerns the whole app, TabActivity what was sent and asked in one tab. Tasks
 * overlap, so they check this state again after a wait.
 */
#include "features/activity/activity.hpp"

#include "base/system.hpp"
#include "features/activity/detect.hpp"
#include "features/app.hpp"
#include "platform/build.hpp"
#include "platform/http.hpp"
#include "session/own_state.hpp"

namespace orvane_yorn::features::activity {
namespace {

constexpr Loop::Time between_detections = 10s;
// Whoever enters a server wants other things of it first.
constexpr Loop::Time before_questions = 10s;
constexpr Loop::Time between_looks = 2s;
constexpr Loop::Time patience = 5s;
constexpr std::int64_t catalog_lasts_ms = 7 * 24 * 3600 * 1000;
constexpr std::size_t fewest_games = 100; // a shorter list is a broken one
const std::string catalog_document = "game-catalog.json";

struct ActivityPrefs {
    json to_json() const { return {{"share", share}, {"games", games}, {"music", music}}; }
    bool operator==(const ActivityPrefs&) const = default;

    bool share = true;
    bool games = true;
    bool music = true;
};

// From the settings document as it was at the start; what can't be read shares nothing.
ActivityPrefs read_prefs(const store::Store& store)
{
    // The outer value is missing when reading failed, the inner one when there is no document. No
    // document counts as an empty one, so the defaults of true hold; a failed read or unparsable
    // text ends below with all three off.
    const auto text = store.read_text(store::settings_document);
    const bool is_missing = text && !*text;
    const std::optional<json> document = is_missing ? json() : text ? parse_json(**text) : std::nullopt;
    if (!document)
        return {.share = false, .games = false, .music = false};
    const json& stored = member(*document, "activity");
    return {boolean(stored, "share", true), boolean(stored, "games", true), boolean(stored, "music", true)};
}

struct State {
    ActivityPrefs prefs;
    std::string published_kind; // of the newest record; "" when that is empty
    std::shared_ptr<const Catalog> catalog = std::make_shared<Catalog>();
};

// The tree asks for every client, again and again.
struct Decoded {
    std::map<std::string, json, std::less<>> by_text;
    std::size_t bytes = 0;
};

json decode_once(App& app, std::string_view meta_data)
{
    constexpr std::size_t most_bytes = 4 << 20;
    if (meta_data.empty())
        return nullptr;
    auto& known = app.part<Decoded>();
    if (const auto found = known.by_text.find(meta_data); found != known.by_text.end())
        return found->second;
    // Only the length of the texts is counted. When it would pass 4 MiB (4,194,304 bytes), the
    // whole cache is dropped and fills again with what is still asked for.
    if (known.bytes + meta_data.size() > most_bytes)
        known = {};
    known.bytes += meta_data.size();
    return known.by_text[std::string(meta_data)] = decode(meta_data);
}

// What a tab has told its server, and whom it has asked about.
struct TabActivity {
    std::optional<std::string> under_way; // told, but not yet confirmed
    bool is_unsure = false; // nobody knows whether the last one arrived
    std::set<std::pair<std::int64_t, std::string>> asked; // client and unique id
};

Task<std::optional<Activity>> current(App* app)
{
    const State& state = app->part<State>();
    if (!state.prefs.share)
        co_return std::nullopt;
    std::optional<Activity> found;
    if (state.prefs.games) {
        // The lambda holds its own share of the catalog, since a download may replace the one in
        // State while the process table is read.
        auto look = [catalog = state.catalog] { return running_game(*catalog); };
        found = co_await on(app->pool, look);
    }
    if (!found && state.prefs.share && state.prefs.music)
        found = co_await playing_music();
    // The user may have decided otherwise meanwhile.
    const bool is_wanted =
        found && state.prefs.share && (found->kind == "game" ? state.prefs.games : state.prefs.music);
    co_return is_wanted ? found : std::nullopt;
}

// Sends one record and notes the outcome in TabActivity. The text in under_way also marks who is
// newest: when another tell has put a different record there during the wait, this one leaves
// without touching anything.
Task<> tell(TabRef tab, std::string record)
{
    TabActivity& own = tab->part<TabActivity>();
    own.under_way = record;
    const Result<Rows> answer = co_await session::tell_unasked(*tab, {{"client_meta_data", record}});
    if (own.under_way != record) // a newer one is
        co_return;
    own.under_way.reset();
    // An error with id 0 leaves open what the server has, so publish sends again even if our row
    // holds the same record. After another error the row keeps its old record, and the next round
    // sees the difference and tries again.
    own.is_unsure = !answer && answer.error().id == 0;
    if (!answer) {
        log::debug("[activity] clientupdate failed: {}", i18n::plain(answer.error()));
        co_return;
    }
    if (Row* row = tab->clients.find(tab->own_client_id)) {
        (*row)["client_meta_data"] = record;
        tab->snapshot();
    }
}

// Every tab whose server has another record is told at once; none waits for another. The value comes when all have
// answered.
Task<> publish(App* app, std::string record)
{
    std::vector<Later<bool>> answers;
    for (const TabRef& tab : std::vector(app->directory.tabs)) {
        const Row* row = tab->connected() ? tab->clients.find(tab->own_client_id) : nullptr;
        const TabActivity& own = tab->part<TabActivity>();
        // A record under way counts before the one in the row, so an overlapping round doesn't
        // send it twice. With "A" under way and "" wanted, "" is sent, though the row may still be
        // empty.
        const bool is_known = own.under_way || !own.is_unsure;
        if (!row || (is_known && own.under_way.value_or(arg(*row, "client_meta_data")) == record))
            continue;
        answers.push_back(app->tasks.start(tell(tab, record)));
    }
    for (Later<bool>& answer : answers)
        co_await answer;
}

// Nothing may come between the decision and its sending.
Task<> publish_current(App* app)
{
    const std::optional<Activity> activity = co_await current(app);
    // Set before the sending, so that set_settings knows what to withdraw while servers have yet
    // to answer.
    app->part<State>().published_kind = activity ? activity->kind : "";
    co_await publish(app, encode(activity));
}

Task<> keep_publishing(App* app)
{
    for (;;) {
        co_await sleep(between_detections);
        if (app->directory.any_connected())
            app->tasks.spawn(publish_current(app)); // a silent server must not hold up the next round
    }
}

// Somebody who hasn't been asked about; null when there is nobody left.
const Row* next_in(const Tab& tab, const std::set<std::pair<std::int64_t, std::string>>& asked)
{
    // The asked pairs hold the unique id as well, because a client id can be given to somebody
    // else, who is then asked about anew.
    const auto next = std::ranges::find_if(tab.clients, [&](const Row& row) {
        const std::int64_t id = tab.clients.id_of(row);
        return id != tab.own_client_id && arg(row, "client_type") != "1"
            && !asked.contains({id, arg(row, "client_unique_identifier")});
    });
    return next == tab.clients.end() ? nullptr : &*next;
}

Task<> ask_about(TabRef tab, std::int64_t client_id)
{
    constexpr bool can_wait = true;
    const session::Person person = session::person_with(*tab, client_id);
    const Result<Row> answer = co_await session::client_row(*tab, person, patience, can_wait);
    Row* row = tab->clients.find(session::client_now(*tab, person).value_or(0));
    if (row && answer && answer->contains("client_meta_data")
        && arg(*row, "client_meta_data") != arg(*answer, "client_meta_data")) {
        (*row)["client_meta_data"] = arg(*answer, "client_meta_data");
        tab->snapshot();
    }
}

Task<> keep_asking(TabRef tab)
{
    const std::uint64_t connection = tab->connection_count;
    auto& asked = tab->part<TabActivity>().asked;
    co_await sleep(before_questions);
    // A reconnect starts a task of its own, so this one ends once the count has moved on, even if
    // the tab is connected again.
    while (tab->connected() && tab->connection_count == connection) {
        const Row* next = next_in(*tab, asked);
        if (!next) {
            co_await sleep(between_looks);
            continue;
        }
        const std::int64_t client_id = tab->clients.id_of(*next);
        // Noted before the question, so a client whose answer fails isn't asked about over and
        // over. The pointer into the client list isn't used after the wait that follows.
        asked.emplace(client_id, arg(*next, "client_unique_identifier"));
        co_await ask_about(tab, client_id);
    }
}

Task<Result<std::size_t>> download_catalog(App* app)
{
    const std::string url =
        CO_TRY(platform::service_url(app->setup.services, "games", "/api/v9/applications/detectable"));
    json list = CO_TRY(co_await platform::http_json(
        &app->pool, {.url = url, .headers = {platform::user_agent()}, .whole_limit = {}, .silence_limit = 30s}));
    struct Made {
        std::string document;
        std::shared_ptr<const Catalog> catalog;
    };
    auto make = [list = std::move(list)]() mutable -> Result<Made> {
        const json games = compact(std::exchange(list, nullptr)); // which is long, so it is freed here
        // 99 games fail and 100 pass. Failing here leaves both the catalog in memory and the
        // stored document as they were.
        if (games.size() < fewest_games)
            return fail(verbatim("Liste zu kurz"));
        return Made{to_pretty_text({{"fetchedAt", now_ms()}, {"games", games}}),
                    std::make_shared<const Catalog>(games)};
    };
    Made made = CO_TRY(co_await on(app->pool, std::move(make)));
    app->part<State>().catalog = made.catalog;
    app->store.write_text(catalog_document, std::move(made.document));
    co_return made.catalog->size();
}

Task<> load_catalog(App* app)
{
    struct Stored {
        std::shared_ptr<const Catalog> catalog;
        std::int64_t fetched_at = 0;
    };
    auto read = [path = app->store.folder() / catalog_document]() -> std::optional<Stored> {
        const auto text = store::read_file(path);
        const json document = text && *text ? parse_json(**text).value_or(json()) : json();
        const json& fetched_at = member(document, "fetchedAt");
        if (!fetched_at.is_number_unsigned() || !member(document, "games").is_array())
            return {};
        return Stored{std::make_shared<const Catalog>(document["games"]), fetched_at.get<std::int64_t>()};
    };
    const std::optional<Stored> stored = co_await on(app->pool, read);
    // Even a stale catalog is used, until a download succeeds.
    if (stored)
        app->part<State>().catalog = stored->catalog;
    // The distance counts both ways: a time 30 days ahead is as stale as one 30 days back. A plain
    // difference would be negative and pass as fresh for weeks.
    if (stored && std::abs(now_ms() - stored->fetched_at) < catalog_lasts_ms) // the clock may have been wrong
        co_return;
    if (platform::service_address(app->setup.services, "games").empty())
        co_return;
    const Result<std::size_t> programs = co_await download_catalog(app);
    if (programs)
        log::info("[activity] game catalog: {} executables", *programs);
    else
        log::warn("[activity] game catalog download failed: {}", i18n::plain(programs.error()));
}

// What is switched off is withdrawn before anything else, and stays off in this run even when the disk is full.
Task<Reply> set_settings(Ctx ctx, json payload)
{
    ActivityPrefs& prefs = ctx.app->part<State>().prefs;
    const ActivityPrefs before = prefs;
    // Fields missing from the payload keep their value. This comes before any wait, so a detection
    // already running drops its find in current if that kind is now off.
    prefs = {boolean(payload, "share", prefs.share), boolean(payload, "games", prefs.games),
             boolean(payload, "music", prefs.music)};
    const ActivityPrefs wanted = prefs;
    auto change = [wanted](json& settings) {
        json& stored = settings["activity"];
        if (!stored.is_object())
            stored = json::object();
        stored.update(wanted.to_json());
    };
    Later<Result<>> written = ctx.app->store.update(store::settings_document, change);
    const std::string& shown = ctx.app->part<State>().published_kind;
    // Needed only if what is shown is now off: with a game shown, switching off music sends no
    // empty record. The write may still be going on; its outcome is awaited afterwards.
    if (!wanted.share || (shown == "game" && !wanted.games) || (shown == "music" && !wanted.music))
        co_await publish(ctx.app, "");
    const Result<> outcome = co_await written;
    // After a failed write a switch stays on only if it was on before and is wanted now: games on
    // and music off, changed to games off and music on, ends with both off. Values that a later
    // call has set meanwhile are left alone.
    if (!outcome && prefs == wanted)
        prefs = {before.share && wanted.share, before.games && wanted.games, before.music && wanted.music};
    co_await publish_current(ctx.app);
    co_return outcome ? Reply(nullptr) : fail(outcome.error());
}

void start(App& app)
{
    app.part<State>().prefs = read_prefs(app.store);
    app.directory.hooks.decode_activity = [&app](std::string_view text) { return decode_once(app, text); };
    app.tasks.spawn(load_catalog(&app));
    app.tasks.spawn(keep_publishing(&app));
}

void on_connected(App& app, Tab& tab)
{
    tab.part<TabActivity>() = {};
    // The task must hold the tab for itself, so the shared handle is fetched by id; a tab that
    // isn't in the directory gets no questions.
    if (const TabRef shared = app.directory.find(tab.id))
        tab.tasks.spawn(keep_asking(shared));
}

void on_row(Tab& tab, const codec::ParsedCommand& item)
{
    // Whoever comes back has a new row, without what was asked for.
    if (item.name == "notifyclientleftview")
        std::erase_if(tab.part<TabActivity>().asked,
                      [id = num(item.row, "clid")](const auto& client) { return client.first == id; });
}

} // namespace

// The user's own activity goes through encode and decode, so the page gets it in the form in which
// other clients' records are decoded. Asking for it publishes nothing.
const Commands commands = {
    {"activity:get-settings", [](const Ctx& ctx) { return ctx.app->part<State>().prefs.to_json(); }},
    {"activity:set-settings", set_settings},
    {"activity:get-current", [](Ctx ctx) -> Task<Reply> { co_return decode(encode(co_await current(ctx.app))); }},
};

const Feature feature = {
    .name = "activity",
    .commands = {&commands},
    .on_row = on_row,
    .start = start,
    .on_connected = on_connected,
};

} // namespace orvane_yorn::features::activity
