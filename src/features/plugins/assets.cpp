/*
 * Answers what a plugin's page asks under its host's token. Program files, shims and the plugin's
 * own files go to whichever window knows the token; the key, server bodies and calls are for the
 * host's own window. A short call comes whole as "rpc". A long one gathers under its name in
 * host.begun, through "piece/" and "data/", until "rpc/CALL" takes it out and runs it through
 * operate or operate_all. Long texts are handled on the pool, and the host may change while a
 * request waits for it.
 */
#include "features/plugins/assets.hpp"

#include "base/assets.hpp"
#include "base/number.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "features/plugins/bridge.hpp"
#include "features/plugins/paths.hpp"

namespace orvane_yorn::features::plugins {
namespace {

using desktop::SchemeRequest;
using desktop::SchemeResponse;

// The rest of a "shim/" route must equal one of these names: "shim/fs.js" is served, "shim/fs" is
// not found.
constexpr std::string_view modules[] = {"electron.js", "fs.js",     "fs-promises.js", "path.js", "http.js",
                                        "crypto.js",   "module.js", "url.js",         "os.js",   "events.js",
                                        "util.js",     "buffer.js", "process.js"};
// What is longer is read and written on the pool.
constexpr std::size_t most_on_core = 64 << 10;
// Of answers that go out as one.
constexpr std::size_t most_together = 1 << 20;
// Of one plugin's long calls, until they have come as a whole.
constexpr std::size_t most_held = 512 << 20, most_begun = 1000;
constexpr char html[] = "text/html; charset=utf-8", as_json[] = "application/json; charset=utf-8";

SchemeResponse respond(int status, std::string type, std::string body)
{
    // The key and server bodies are given out once, and a call's answer holds for that call, so
    // nothing may come from the web view's cache. With nosniff the web view goes by the type alone
    // and refuses a script whose type isn't JavaScript.
    return {status,
            std::move(type),
            std::move(body),
            {{"cache-control", "no-store"}, {"X-Content-Type-Options", "nosniff"}}};
}

SchemeResponse not_found()
{
    return respond(404, "text/plain; charset=utf-8", "Not found");
}

std::string media_type(std::string_view path)
{
    static const std::map<std::string_view, std::string_view> types = {
        {"js", "text/javascript; charset=utf-8"},
        {"mjs", "text/javascript; charset=utf-8"},
        {"cjs", "text/javascript; charset=utf-8"},
        {"json", as_json},
        {"map", as_json},
        {"html", html},
        {"htm", html},
        {"css", "text/css; charset=utf-8"},
        {"txt", "text/plain; charset=utf-8"},
        {"wasm", "application/wasm"},
        {"png", "image/png"},
        {"jpg", "image/jpeg"},
        {"jpeg", "image/jpeg"},
        {"gif", "image/gif"},
        {"webp", "image/webp"},
        {"svg", "image/svg+xml"},
        {"ico", "image/x-icon"},
        {"wav", "audio/wav"},
        {"mp3", "audio/mpeg"},
        {"ogg", "audio/ogg"},
        {"ttf", "font/ttf"},
        {"woff", "font/woff"},
        {"woff2", "font/woff2"},
    };
    // Goes by what follows the last dot, in lower case: "Logo.PNG" is image/png. Without a dot, or
    // with the last one in a folder's name as in "a.b/readme", nothing in the table fits and the
    // file goes out as plain bytes.
    const std::size_t dot = path.rfind('.');
    const auto found = types.find(dot == path.npos ? "" : ascii_lower(path.substr(dot + 1)));
    return std::string(found == types.end() ? "application/octet-stream" : found->second);
}

// Every "%" must begin an escape, and the result must be UTF-8.
std::optional<std::string> strictly_decoded(std::string_view text)
{
    // In "a%20" the "%" is at 1, and 1 + 2 is still below the size of 4. "a%2" ends too early and
    // is refused.
    for (std::size_t at = text.find('%'); at != text.npos; at = text.find('%', at + 1))
        if (at + 2 >= text.size() || !g_ascii_isxdigit(text[at + 1]) || !g_ascii_isxdigit(text[at + 2]))
            return {};
    std::string decoded = url_decode(text);
    // Where valid_utf8 has to change something, the bytes weren't UTF-8, as with "%FF".
    return valid_utf8(decoded) == decoded ? std::optional(std::move(decoded)) : std::nullopt;
}

SchemeResponse program_file(const std::string& name)
{
    std::optional<std::string> file = asset("/resources/plugin-host/" + name);
    return file ? respond(200, media_type(name), std::move(*file)) : not_found();
}

SchemeResponse page(const Host& host)
{
    SchemeResponse response = program_file("index.html");
    std::string title = host.manifest.name;
    // The name comes from the plugin's manifest and lands in HTML. "&" must go first, or the
    // escapes written here would be escaped again: "<" would end as "&amp;lt;".
    for (const auto& [character, escape] : {std::pair{"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}})
        title = replace_all(title, character, escape);
    response.body = replace_all(response.body, "{{TITLE}}", title);
    return response;
}

// A name that doesn't decode, one that inside() gives no path for, a folder and a failed read all
// end in the same 404.
Task<SchemeResponse> plugin_file(App* app, HostRef host, std::string_view escaped)
{
    const std::optional<std::string> name = strictly_decoded(escaped);
    const std::optional<fs::path> path = name ? inside(host->folder, *name) : std::nullopt;
    if (!path)
        co_return not_found();
    // Held until the answer is ready, so that reading a file takes turns with the plugin's file
    // calls, which enter the same gate in work_on_files.
    const Gate::Pass turn = co_await host->file_work.enter();
    std::optional<std::string> file = co_await on(app->pool, [path = *path]() -> std::optional<std::string> {
        return store::is_file(path) ? store::read_file(path, 256 << 20).value_or(std::nullopt) : std::nullopt;
    });
    co_return file ? respond(200, media_type(*name), std::move(*file)) : not_found();
}

// The key is there for the first who asks, which is the program's own script: it runs before any of the plugin's.
SchemeResponse key(Host& host)
{
    return std::exchange(host.key_taken, true) ? not_found() : respond(200, "text/plain; charset=utf-8", host.body_key);
}

// The body of a request to one of the plugin's servers, too long for a call.
SchemeResponse server_body(Host& host, std::string_view number)
{
    // Taken out of the map, so a body can be fetched once and goes into the answer without a copy.
    auto body = host.bodies.extract(parse_integer<std::uint64_t>(number).value_or(0));
    return body ? respond(200, "application/octet-stream", std::move(body.mapped())) : not_found();
}

json read_request(const std::string& body)
{
    json request = parse_json(valid_utf8(body)).value_or(json());
    // Broken JSON, a number or a plain text becomes an empty object, because call looks up "args"
    // by key, which throws on such values.
    if (!request.is_object() && !request.is_array())
        request = json::object();
    return request; // which may be long, so it isn't copied
}

bool is_bytes(const Outcome& outcome)
{
    // An outcome can hold two kinds of binary. With a subtype it is bytes for the page, which go
    // out alone; without one it is JSON text written earlier, which write_reply still has to put
    // into its frame.
    return outcome && outcome->is_binary() && outcome->get_binary().has_subtype();
}

std::string write_reply(const Outcome& outcome)
{
    if (outcome && outcome->is_binary()) { // written already, and maybe long
        const auto& value = outcome->get_binary();
        if (is_bytes(outcome))
            return {value.begin(), value.end()};
        std::string reply = R"({"ok":true,"value":)";
        // One more for the closing brace, so that a long value is copied once and the text doesn't
        // have to grow again.
        reply.reserve(reply.size() + value.size() + 1);
        return reply.append(reinterpret_cast<const char*>(value.data()), value.size()) + "}";
    }
    if (outcome)
        return R"({"ok":true,"value":)" + to_text(*outcome) + "}";
    const auto& [error, code] = outcome.error();
    // An error without a code still has the field, as null.
    return to_text({{"ok", false}, {"error", error}, {"code", code ? json(code) : json()}});
}

// A call that can't be kept ends: what has come of it would stand in the way of all later ones.
SchemeResponse give_up(Host& host, const std::string& call, int status, std::string why)
{
    host.begun.erase(call);
    return respond(status, as_json, write_reply(refuse(std::move(why))));
}

bool has_room(const Host& host)
{
    // Asked after something new has been added, so whatever goes over a limit ends the call it
    // belongs to. The limits themselves are still allowed: 1000 begun calls pass, 1001 don't.
    std::size_t held = 0;
    for (const auto& [name, begun] : host.begun)
        held += begun.size();
    return held <= most_held && host.begun.size() <= most_begun;
}

constexpr char too_long[] = "The call is too long: a plugin can send 512 MB at a time";

// A piece of a longer text, which its last piece completes.
SchemeResponse keep_piece(Host& host, const std::string& call, std::string piece)
{
    host.begun[call].add(std::move(piece));
    return has_room(host) ? respond(200, as_json, "{}") : give_up(host, call, 413, too_long);
}

using Bytes = std::vector<std::uint8_t>;

// Nothing when there are more than announced.
std::optional<Bytes> with_more(Bytes bytes, std::size_t most, const std::string& base64)
{
    // Needs bytes to be no longer than most, or the difference would wrap around. With 10
    // announced and 6 there, a piece of 4 fits and one of 5 gives nothing, just like broken
    // Base64.
    const std::optional<std::string> more = from_base64(base64);
    if (!more || more->size() > most - bytes.size())
        return {};
    // Room for the whole announced size at once, so later pieces are appended without moving the
    // earlier ones.
    bytes.reserve(most);
    const auto* first = reinterpret_cast<const std::uint8_t*>(more->data());
    bytes.insert(bytes.end(), first, first + more->size());
    return bytes;
}

// "CALL/SIZE": some of the bytes that go with a call, one piece after the other.
Task<SchemeResponse> keep_data(App* app, HostRef host, std::string route, std::string piece)
{
    // "7/300000" is call "7" with 300000 bytes. Without a slash the size is read from an empty
    // text and counts as 0, which leaves no room for bytes.
    const std::string call = route.substr(0, route.find('/'));
    const std::size_t size =
        parse_integer<std::size_t>(route.substr(std::min(call.size() + 1, route.size()))).value_or(0);
    LongCall& begun = host->begun[call];
    // A later piece can raise the announced size but not lower it, so the bytes already kept still
    // fit. A huge number is cut to one more than most_held.
    begun.data_size = std::max(begun.data_size, std::min(size, most_held + 1));
    if (!has_room(*host))
        co_return give_up(*host, call, 413, too_long);
    // The bytes leave the entry while the pool works on them. So the page must wait for this
    // answer before it sends the call's next piece: of two at once, the one stored last would
    // replace the other.
    auto add = [bytes = std::move(begun.data), most = begun.data_size, piece = std::move(piece)]() mutable {
        const std::string own = std::move(piece);
        return with_more(std::move(bytes), most, own);
    };
    std::optional<Bytes> bytes = co_await on(app->pool, std::move(add));
    // Meanwhile the call may have been given up, or taken by "rpc/CALL". Storing the bytes would
    // then begin it anew, with nobody to finish it. For the same reason the entry is looked up by
    // name again and the reference from before the wait isn't used.
    if (!bytes || !host->begun.contains(call))
        co_return give_up(*host, call, 400, "data is not valid Base64");
    host->begun[call].data = std::move(*bytes);
    co_return respond(200, as_json, "{}");
}

// Many calls in one request, and their answers in one: [{"op", "args"}, …] → [{"ok", "value"}, …]. Once the answer is
// long it ends, and the page asks for the rest again.
Task<SchemeResponse> call_all(App* app, HostRef host, json calls)
{
    // There may be fewer outcomes than calls. They are in the order of the calls, so their number
    // tells the page where to go on.
    std::vector<Outcome> outcomes = co_await operate_all({app, host}, std::move(calls), most_together);
    std::string replies = co_await on(app->pool, [outcomes = std::move(outcomes)]() mutable {
        const std::vector<Outcome> own = std::move(outcomes);
        std::vector<std::string> replies;
        std::ranges::transform(own, std::back_inserter(replies), write_reply);
        return "[" + join(replies, ",") + "]";
    });
    co_return respond(200, as_json, std::move(replies));
}

// {"op", "args"} → {"ok", "value"}, bytes alone, or {"ok", "error", "code"}. Long texts are read and written on the
// pool, and freed there.
Task<SchemeResponse> call(App* app, HostRef host, LongCall given)
{
    json request;
    if (given.length > most_on_core)
        request = co_await on(app->pool, [pieces = std::move(given.pieces)]() mutable {
            // Moved from the capture into a local, so that the pieces are freed here, on the pool.
            const std::vector<std::string> own = std::move(pieces);
            return read_request(join(own, ""));
        });
    else
        request = read_request(join(given.pieces, ""));
    // Must come before "args" is looked up, since an array can't be indexed by a key.
    if (request.is_array())
        co_return co_await call_all(app, host, std::move(request));
    json& arguments = request["args"];
    // Bytes gathered by keep_data take the place of "data" in the arguments. There bytes_in finds
    // them as binary and needn't decode them.
    if (!given.data.empty() && arguments.is_object())
        arguments["data"] = json::binary(std::move(given.data));
    Outcome outcome = co_await operate({app, host}, text(request, "op"), std::move(arguments));
    // Settled now, because the outcome may be moved to the pool below.
    const std::string type = is_bytes(outcome) ? "application/octet-stream" : as_json;
    std::string reply;
    if (length_of(outcome) > most_on_core)
        reply = co_await on(app->pool, [outcome = std::move(outcome)]() mutable {
            const Outcome own = std::move(outcome);
            return write_reply(own);
        });
    else
        reply = write_reply(outcome);
    co_return respond(200, type, std::move(reply));
}

} // namespace

Task<SchemeResponse> serve(App* app, SchemeRequest request)
{
    // "/host/TOKEN/ROUTE", as it was sent
    const std::string path = Url::parse(request.address).value_or(Url{}).path;
    const std::vector<std::string_view> parts = split(path, '/');
    const HostRef host = parts.size() > 3 && parts[1] == "host" ? app->part<Hosts>().by_token(parts[2]) : nullptr;
    if (!host)
        co_return not_found();
    // From the fourth part to the end, later slashes included: "/host/T/plugin/img/a.png" gives
    // "plugin/img/a.png". The parts and the route are views into path, which must outlive them.
    const std::string_view route = std::string_view(path).substr(parts[3].data() - path.data());
    const Counted counted(host->requests);
    // A few requests at once pass without delay; above Pace::some the host's pace sets the pause.
    if (const Loop::Time pause = host->requests > Pace::some ? host->pace.take() : 0ms; pause > 0ms)
        co_await sleep(pause);

    if (route == "index.html")
        co_return page(*host);
    if (route == "runtime.js" || route == "host.js")
        co_return program_file(std::string(route));
    if (route.starts_with("shim/"))
        co_return std::ranges::count(modules, route.substr(5)) > 0 ? program_file(std::string(route)) : not_found();
    if (route.starts_with("plugin/"))
        co_return co_await plugin_file(app, host, route.substr(7));
    // Routes above this line are answered for other windows too. A new one that acts for the
    // plugin or tells its secrets belongs below.
    if (request.window != host->label) // else one plugin could act as another
        co_return not_found();
    if (route == "key")
        co_return key(*host);
    if (route.starts_with("body/"))
        co_return server_body(*host, route.substr(5));
    if (route.starts_with("piece/"))
        co_return keep_piece(*host, std::string(route.substr(6)), std::move(request.body));
    if (route.starts_with("data/"))
        co_return co_await keep_data(app, host, std::string(route.substr(5)), std::move(request.body));
    LongCall given;
    if (route != "rpc") {
        // For "rpc/7" the entry "7" is taken out before the call runs. It no longer counts against
        // the limits, and a second "rpc/7" finds nothing.
        auto begun = host->begun.extract(std::string(route.starts_with("rpc/") ? route.substr(4) : ""));
        if (!begun)
            co_return not_found();
        given = std::move(begun.mapped());
    }
    // The body is the whole call after "rpc" and the last piece after "rpc/CALL", so it goes
    // behind what was kept.
    given.add(std::move(request.body));
    co_return co_await call(app, host, std::move(given));
}

} // namespace orvane_yorn::features::plugins
