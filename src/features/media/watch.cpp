/*
 * Messages go through one checker in both directions: send_watch_message runs it on what the page
 * wants to say, and watch_event on what other clients have sent. The checker builds a new object
 * out of the members it knows, so that nothing else reaches the server or the page. The search
 * posts a query over HTTP and leaves the answer to the pool, where it is parsed and walked for
 * videos. Events name a person by clientId, clientName and clientUniqueId, and watch_goodbye
 * relies on that to turn an earlier event into a last one.
 */
#include "features/media/commands.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/media/state.hpp"
#include "platform/build.hpp"
#include "platform/http.hpp"

#include <cmath>

// Watching together: what clients tell each other by plugin commands, and the search for videos.
namespace orvane_yorn::features::media {
namespace {

// Sent as the command's name and compared in watch_event, so both ends must use the same one to
// hear each other.
constexpr char plugin_name[] = "dozevaza-w2g";
// Peers send it for the own channel. Whether a server takes it so, or for all its clients, is untried.
constexpr char to_own_channel[] = "1";

// A member's checked value; nothing when it breaks its rule.
using Check = std::optional<json> (*)(const json&);

// The limit is inclusive. A longer text is refused, not cut, and checked_message then refuses the
// whole message.
template <std::size_t most> std::optional<json> short_text(const json& value)
{
    const bool fits = value.is_string() && count_chars(value.get_ref<const std::string&>()) <= most;
    return fits ? std::optional(value) : std::nullopt;
}

// Accepts 5 and 5.0, but neither 5.5 nor -1.
std::optional<json> whole_number(const json& value)
{
    // Brought into the signed range: 2^64-1 becomes 2^63-1.
    if (value.is_number_unsigned())
        return json(std::min<std::uint64_t>(value.get<std::uint64_t>(), INT64_MAX));
    // Negative integers end here, being neither unsigned nor floating point.
    if (!value.is_number_float())
        return {};
    const double number = value;
    // NaN fails the first comparison.
    return number >= 0 && std::trunc(number) == number ? std::optional(json(saturate(number))) : std::nullopt;
}

std::optional<json> flag(const json& value)
{
    return value.is_boolean() ? std::optional(value) : std::nullopt;
}

std::optional<json> player_status(const json& value)
{
    const std::string status = text(value, "status");
    if (status != "playing" && status != "paused")
        return {};
    json checked = {{"status", status}};
    // The time may be missing, but a wrong one refuses the whole status instead of being left out.
    if (value.contains("time")) {
        const json& time = value["time"];
        if (!time.is_number() || !std::isfinite(time.get<double>()) || time.get<double>() < 0)
            return {};
        checked["time"] = time.get<double>();
    }
    return checked;
}

// A member without a row here is dropped by checked_message, both when sending and when receiving.
const std::pair<const char*, Check> payload_members[] = {
    {"videoUrl", short_text<2048>}, {"followingId", whole_number}, {"followingUniqueId", short_text<128>},
    {"status", player_status},      {"guestControl", flag},
};

// Made anew from what is known of it. Nothing when a known member is wrong.
std::optional<json> checked_message(const json& message)
{
    const std::string type = text(message, "type");
    const json& payload = member(message, "payload");
    // A null payload passes and comes out as an empty object.
    if ((type != "control" && type != "update-status" && type != "player-closed")
        || (!payload.is_null() && !payload.is_object()))
        return {};
    json checked = json::object();
    // An unknown member is skipped, while a wrong known one refuses everything: {"volume": 5}
    // gives an empty payload, {"videoUrl": 5} gives nothing.
    for (const auto& [name, check] : payload_members) {
        if (!payload.is_object() || !payload.contains(name))
            continue;
        std::optional<json> value = check(payload[name]);
        if (!value)
            return {};
        checked[name] = std::move(*value);
    }
    return json{{"payload", std::move(checked)}, {"type", type}};
}

// "de_DE" gives "de"; "C" is too short and gives "en".
std::string search_language(std::string_view locale)
{
    auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    const std::string two = ascii_lower(locale.substr(0, 2));
    return two.size() == 2 && std::ranges::all_of(two, is_letter) ? two : "en";
}

// {"simpleText": …} or {"runs": [{"text": …}, …]}
std::string shown_text(const json& value)
{
    // A simpleText wins over runs. The runs are joined without anything between them, and a value
    // with neither gives an empty text.
    if (const auto simple = opt_text(value, "simpleText"))
        return *simple;
    std::string whole;
    if (const json& runs = member(value, "runs"); runs.is_array())
        for (const json& run : runs)
            whole += text(run, "text");
    return whole;
}

// Gathers videos in the order in which the walk meets them. `seen` keeps out a video that the
// answer shows in several places.
struct Results {
    json list = json::array();
    std::set<std::string> seen;

    void take(const json& video)
    {
        const std::string id = text(video, "videoId"), title = shown_text(member(video, "title"));
        auto is_id_letter = [](char c) { return g_ascii_isalnum(c) || c == '-' || c == '_'; };
        // The insert stands last, so that an entry without a title doesn't use up its id and a
        // later one with a title still gets in.
        if (id.size() != 11 || !std::ranges::all_of(id, is_id_letter) || title.empty() || !seen.insert(id).second)
            return;
        // The first member wins by being there, even if its text is empty.
        auto either = [&](const char* first, const char* second) {
            return shown_text(member(video, video.contains(first) ? first : second));
        };
        list.push_back({{"channel", either("ownerText", "longBylineText")},
                        {"duration", shown_text(member(video, "lengthText"))},
                        {"published", shown_text(member(video, "publishedTimeText"))},
                        {"title", title},
                        {"videoId", id},
                        {"views", either("shortViewCountText", "viewCountText")}});
    }

    // Searches for videos at whatever place they have in the answer, instead of relying on one
    // fixed path to them.
    void walk(const json& value, int depth = 0)
    {
        constexpr int deepest = 24;
        constexpr std::size_t most = 20;
        // The outermost value has depth 0, so values down to depth 24 are looked at. With 20
        // videos in the list, the remaining calls return at once.
        if (depth > deepest || list.size() >= most || !value.is_structured())
            return;
        // A video ends the descent, so nothing nested inside it is taken for a further result.
        if (const json& video = member(value, "videoRenderer"); video.is_object())
            return take(video);
        for (const json& inner : value)
            walk(inner, depth + 1);
    }
};

Task<Reply> send_watch_message(Ctx ctx, json payload)
{
    // Checked before the connection, so a malformed message is reported as such even without one.
    const std::optional<json> message = checked_message(payload);
    if (!message)
        co_return fail("error.invalid", {{"detail", "Ungültige Watch-Together-Nachricht"}});
    if (!ctx.connected_tab())
        co_return fail("error.notConnected");
    // Reports go out every few seconds. Nobody waits for one, nor wants to hear a sound each time a server refuses it.
    CO_TRY(co_await ctx.tab->ask(
        {.name = "plugincmd",
         .parameters = {{"name", plugin_name}, {"data", to_text(*message)}, {"targetmode", to_own_channel}},
         .is_by_itself = (*message)["type"] == "update-status"}));
    // As whom the others have heard it: the page knows only the people of the server that it shows.
    const Row& own = ctx.tab->clients[ctx.tab->own_client_id];
    // The same three members that watch_event gives for other people.
    co_return json{{"clientId", ctx.tab->own_client_id},
                   {"clientName", arg(own, "client_nickname")},
                   {"clientUniqueId", arg(own, "client_unique_identifier")}};
}

Task<Reply> search_videos(Ctx ctx, json payload)
{
    // The payload is either the query itself or an object that holds it. Spaces at the ends go
    // before the cut, so they don't count towards the 200.
    const std::string query = cut_chars(trim(payload.is_string() ? text(payload, bare) : text(payload, "query")), 200);
    if (query.empty())
        co_return json::array();
    const std::string url =
        CO_TRY(platform::service_url(ctx.app->setup.services, "videoSearch", "/youtubei/v1/search?prettyPrint=false"));
    const json client = {
        {"clientName", "WEB"}, {"clientVersion", "2.20250101.00.00"}, {"hl", search_language(i18n::system_locale())}};
    const Result<platform::HttpResponse> response =
        co_await platform::http({.url = url,
                                 .method = "POST",
                                 .headers = {{"Content-Type", "application/json"}},
                                 .body = to_text({{"context", {{"client", client}}}, {"query", query}}),
                                 .whole_limit = 10s});
    if (!response)
        co_return fail("error.videoSearch", {{"error", response.error()}});
    // An answer did come, but with a status that means failure; the page gets the number, such as
    // "HTTP 403".
    if (!response->succeeded())
        co_return fail("error.videoSearch", {{"error", fmt::format("HTTP {}", response->status)}});
    // The job has its own copy of the body and uses neither the tab nor the app, since it runs on
    // the pool. An answer that is valid JSON without videos gives an empty list, not an error.
    auto read = [body = response->body]() -> Reply {
        const std::optional<json> answer = parse_json(body);
        if (!answer)
            return fail("error.videoSearch", {{"error", why_not_json(body)}});
        Results results;
        results.walk(*answer);
        return std::move(results.list);
    };
    co_return co_await on(ctx.app->pool, std::move(read));
}

} // namespace

std::optional<json> watch_event(const Row& row, std::int64_t now_ms)
{
    const std::int64_t client = num(row, "invokerid");
    if (arg(row, "name") != plugin_name || client <= 0)
        return {};
    // Data that isn't JSON becomes null here, and checked_message refuses that for want of a type.
    std::optional<json> message = checked_message(parse_json(arg(row, "data")).value_or(json()));
    if (!message)
        return {};
    // The time is the caller's, not one that the sender claims.
    return json{{"clientId", client},
                {"clientName", arg(row, "invokername")},
                {"clientUniqueId", arg(row, "invokeruid")},
                {"message", std::move(*message)},
                {"timestamp", now_ms}};
}

json watch_goodbye(json person, std::int64_t now_ms)
{
    // Only the message and the time are replaced; who it was stays from the earlier event. The
    // empty payload has the form that checked_message gives.
    person["message"] = {{"payload", json::object()}, {"type", "player-closed"}};
    person["timestamp"] = now_ms;
    return person;
}

const Commands watch_commands = {
    {"media:watch-together-send", send_watch_message},
    {"media:watch-together-search", search_videos},
};

} // namespace orvane_yorn::features::media
