#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

// What a plugin's server on this machine understands of HTTP: one request for each connection, with a known length.
namespace orvane_yorn::features::plugins {

using HttpFields = std::map<std::string, std::string>; // names in lower case

struct HttpHead {
    std::string method; // in upper case
    std::string target; // as it was sent
    HttpFields fields;
};

class RequestReader {
public:
    enum class State { Head, Body, Whole, Refused };

    // Takes what has come. More than the request's bytes is left aside.
    State take(std::string_view bytes);

    State state = State::Head;
    int refusal = 0; // the status to answer
    HttpHead head;
    std::string body;

private:
    State refuse(int status);
    State read_head(std::string_view text);
    State read_body();

    std::string buffer;
    std::size_t body_size = 0;
};

// Whether the request is for a server on this machine. A web site whose name leads here must not get an answer.
bool is_for_this_machine(const HttpHead& head);

// As they go out.
std::string response_head(int status, const HttpFields& fields, std::size_t body_size);
std::string response_bytes(int status, const HttpFields& fields, std::string_view body);

} // namespace orvane_yorn::features::plugins
