#pragma once
#include "base/json.hpp"
#include "base/result.hpp"
#include "runtime/pool.hpp"
#include "runtime/task.hpp"
#include "store/files.hpp"

// The program's one HTTP client. Calls share nothing: no connections, no cookies. They run on the caller's loop.
namespace orvane_yorn::platform {

using Headers = std::vector<std::pair<std::string, std::string>>;
// Gets how much of the body has come, after each piece, and how much was announced: 0 for an unknown length.
using Progress = std::function<void(std::uint64_t received, std::uint64_t announced)>;

struct HttpResponse {
    int status = 0;
    std::string url; // after redirects
    Headers headers; // names in lower case
    std::string body;

    bool succeeded() const { return status >= 200 && status <= 299; }
    // The first of that name; "" when there is none.
    std::string header(std::string_view name) const;
    // "404 Not Found"
    std::string status_text() const;
};

// Which bodies are read. Asked when the head has come.
using BodyChoice = bool (*)(const HttpResponse& head);
inline bool any_body(const HttpResponse&)
{
    return true;
}
inline bool body_of_success(const HttpResponse& head)
{
    return head.succeeded();
}
inline bool no_body(const HttpResponse&)
{
    return false;
}

struct HttpRequest {
    // Within the origin: a redirect that leaves it is the response, and whatever the request holds (keys in its
    // address, headers or body) reaches nobody else.
    enum class Redirects { Follow, WithinOrigin, None };

    std::string url;
    std::string method = "GET";
    Headers headers = {{"Accept", "*/*"}}; // sent in this order
    std::string body;

    std::optional<Loop::Time> whole_limit = 12s; // from connecting to the body's last byte
    std::optional<Loop::Time> connect_limit;
    std::optional<Loop::Time> silence_limit; // while the server neither takes nor sends anything
    std::size_t most_bytes = 32 << 20;
    bool keep_part = false; // a longer body is cut after the piece that passes the limit, a broken one where it broke
    Redirects redirects = Redirects::Follow;
    bool https_only = false; // also after redirects
    // Asked for every address that is connected to, redirects included, before anything is sent; the whole call fails
    // when one is refused. No proxy is used then. `public_only` makes one.
    std::function<bool(const std::string& ip)> may_connect;
    BodyChoice wants_body = any_body;
    Progress progress;
    // Gets the body's pieces in place of `HttpResponse::body`, and is waited for before more is read.
    std::function<Task<Result<>>(std::string piece)> sink;
};

// The ids of `http`'s errors, beside 0 for all others. The texts hold no query, no password and no fragment.
inline constexpr int http_timed_out = -1; // before the head of the response came
inline constexpr int http_body_failed = -2;
inline constexpr int http_body_timed_out = -3;
inline constexpr int http_not_stored = -4; // the file's fault, with the system's own text
inline bool timed_out(const Error& error)
{
    return error.id == http_timed_out || error.id == http_body_timed_out;
}

// For those whose callers would take an id for a voice server's.
inline Error without_id(Error error)
{
    error.id = 0;
    return error;
}

// Any status is a response.
Task<Result<HttpResponse>> http(HttpRequest request);

// The body of a successful response, as JSON. Reading a large one blocks.
Result<json> json_of(const HttpResponse& response, std::string_view requested_url);
// The same in one go, read on the pool.
Task<Result<json>> http_json(Pool* pool, HttpRequest request);

struct Download {
    HttpResponse response; // without a body
    std::uint64_t size = 0;
    std::string sha256_hex;
};

// Puts the body of a successful response into that file, which only the user can read, piece by piece and on the pool.
// Any other status makes no file and is no error. What was there is replaced; after a failure nothing is left.
Task<Result<Download>> download(Pool* pool, fs::path file, HttpRequest request);

} // namespace orvane_yorn::platform
