#pragma once
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace orvane_yorn::tests {

// Stands in for a web service, on a free port of a loopback address and a thread of its own.
class WebServer {
public:
    struct Request {
        std::string method;
        std::string target; // path and query
        std::vector<std::string> headers; // "Name: value", as they came
        std::string body;
    };

    explicit WebServer(const char* ip = "127.0.0.1");
    ~WebServer();

    // "http://127.0.0.1:PORT"
    const std::string& address() const { return base; }

    // `what` is a target, perhaps without its query, perhaps with "POST " before it or the request's body behind it.
    // All else is not found.
    void serve(const std::string& what, std::string_view body, int status = 200, std::string_view header_lines = "");
    // Sends these bytes as they are. With `then_stall` the connection stays open, and silent.
    void serve_raw(const std::string& what, std::string bytes, bool then_stall = false);

    std::vector<Request> requests() const;

private:
    void answer(int connection);

    int listener;
    std::string base;
    mutable std::mutex lock;
    std::map<std::string, std::pair<std::string, bool>> answers;
    std::vector<Request> seen;
    std::vector<int> connections;
    std::thread thread;
};

} // namespace orvane_yorn::tests
