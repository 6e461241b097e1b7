#pragma once
#include "base/json.hpp"
#include "base/result.hpp"
#include "runtime/task.hpp"

// The program's one HTTP client. Calls share nothing: no connections, no cookies. They run on the caller's loop.
namespace orvane_yorn::platform {

using Headers = std::vector<std::pair<std::string, std::string>>;
// Gets a fraction from 0 to 1.
using Progress = std::function<void(double)>;

struct HttpRequest {
    enum class Body { Read, ReadOnSuccess, Skip };

    std::string url;
    std::string method = "GET";
    Headers headers = {{"Accept", "*/*"}}; // sent in this order
    std::string body;

    std::optional<Loop::Time> whole_limit = 12s; // from connecting to the body's last byte
    std::optional<Loop::Time> connect_limit;
    std::optional<Loop::Time> silence_limit; // while the server neither takes nor sends anything
    std::size_t most_bytes = 32 << 20;
    bool follow_redirects = true;
    bool https_only = false; // also after redirects
    Body wanted = Body::Read;
    Progress progress; // called only when the server announces a length
};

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

// The ids of `http`'s errors, beside 0 for all others.
inline constexpr int http_timed_out = -1; // before the head of the response came
inline constexpr int http_body_failed = -2;

// Any status is a response.
Task<Result<HttpResponse>> http(HttpRequest request);

// The body of a successful response, as JSON.
Result<json> json_of(const HttpResponse& response, std::string_view requested_url);
Task<Result<json>> http_json(std::string url);

struct Fetched {
    std::string bytes;
    std::string sha256_hex;
};

// Takes as long as it needs, while the server keeps sending.
Task<Result<Fetched>> fetch_file(std::string url, Progress progress, bool https_only = false);

} // namespace orvane_yorn::platform
