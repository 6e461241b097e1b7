/*
 * A small HTTP server that gives prepared answers. Its one thread accepts connections and answers
 * them one after another, while the test's thread adds answers and reads the requests seen; `lock`
 * guards what both touch. Connections stay open after their answer and are closed by the
 * destructor, once the thread has ended.
 */
#include "support/web_server.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <unistd.h>

namespace orvane_yorn::tests {
namespace {

// Empty when the connection ends before the blank line that closes the head.
std::optional<WebServer::Request> read_request(int connection)
{
    std::string bytes;
    // False at the end of the connection and on an error; the -1 of an error adds 0 bytes.
    auto more = [&] {
        char piece[16384];
        const ssize_t size = recv(connection, piece, sizeof piece, 0);
        bytes.append(piece, std::max<ssize_t>(size, 0));
        return size > 0;
    };
    while (!bytes.contains("\r\n\r\n"))
        if (!more())
            return {};
    const std::string head = bytes.substr(0, bytes.find("\r\n\r\n"));
    const auto lines = split(head, '\n');
    const auto words = split(lines[0], ' ');
    WebServer::Request request{std::string(words.at(0)), std::string(words.at(1))};
    std::size_t length = 0;
    for (std::string_view line : std::span(lines).subspan(1)) {
        request.headers.push_back(trimmed(line));
        if (line.starts_with("Content-Length:"))
            length = parse_integer<std::size_t>(trim(line.substr(15))).value();
    }
    // 4 is the blank line. With a head of 100 bytes and a length of 20 it reads up to 124, less if
    // the other side ends early. Part of the body may have come with the head.
    while (bytes.size() < head.size() + 4 + length && more()) {}
    request.body = bytes.substr(head.size() + 4);
    return request;
}

} // namespace

WebServer::WebServer(const char* ip)
    : listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    // The port is left at 0, so the system picks a free one, and getsockname() writes it back into
    // `place`.
    sockaddr_in place{.sin_family = AF_INET, .sin_addr = {inet_addr(ip)}};
    socklen_t size = sizeof place;
    auto* address = reinterpret_cast<sockaddr*>(&place);
    if (bind(listener, address, size) != 0 || listen(listener, 64) != 0 || getsockname(listener, address, &size) != 0)
        throw std::runtime_error("no port for a web server");
    base = fmt::format("http://{}:{}", ip, ntohs(place.sin_port));
    // Started last, when the listener and the address are ready. The loop ends when accept4()
    // fails, which the destructor brings about.
    thread = std::thread([this] {
        for (int connection; (connection = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;)
            answer(connection);
    });
}

WebServer::~WebServer()
{
    shutdown(listener, SHUT_RDWR);
    {
        // Wakes the thread if it is waiting for a request. The lock must be free again before
        // join(), since answer() takes it.
        std::lock_guard held(lock);
        for (int connection : connections)
            shutdown(connection, SHUT_RDWR);
        // Has two uses: the listener is closed with the rest, and its presence tells answer() that
        // the server is ending.
        connections.push_back(listener);
    }
    // Closing before this could hand a number still used by the thread to another file.
    thread.join();
    for (int connection : connections)
        close(connection);
}

void WebServer::serve(const std::string& what, std::string_view body, int status, std::string_view header_lines)
{
    // Extra header lines come without their last line break, which is added here; without any, the
    // blank line follows at once.
    serve_raw(what,
              fmt::format("HTTP/1.1 {} X\r\nConnection: close\r\nContent-Length: {}\r\n{}{}\r\n{}", status, body.size(),
                          header_lines, header_lines.empty() ? "" : "\r\n", body));
}

void WebServer::serve_raw(const std::string& what, std::string bytes, bool then_stall)
{
    std::lock_guard held(lock);
    answers[what] = {std::move(bytes), then_stall};
}

std::vector<WebServer::Request> WebServer::requests() const
{
    std::lock_guard held(lock);
    return seen;
}

void WebServer::answer(int connection)
{
    std::unique_lock held(lock);
    // A connection accepted just as the server ends came too late for the shutdown above, and
    // reading from it could wait for ever.
    const bool ending = std::ranges::count(connections, listener) > 0;
    connections.push_back(connection);
    held.unlock();
    std::optional<Request> request = ending ? std::nullopt : read_request(connection);
    if (!request)
        return;

    std::pair<std::string, bool> reply{"HTTP/1.1 404 X\r\nConnection: close\r\nContent-Length: 0\r\n\r\n", false};
    const std::string path = request->target.substr(0, request->target.find('?'));
    held.lock();
    // The last match wins. For "POST /a?b=1" with body "x" these are "/a", "/a?b=1", "POST /a" and
    // "/ax" with a space before the x.
    for (const std::string& key : {path, request->target, request->method + " " + path, path + " " + request->body})
        if (answers.contains(key))
            reply = answers[key];
    seen.push_back(*request);
    held.unlock();
    // Unless it is to stall, the sending side is then shut, so the client sees the end of the
    // answer.
    send(connection, reply.first.data(), reply.first.size(), MSG_NOSIGNAL);
    if (!reply.second)
        shutdown(connection, SHUT_WR);
}

} // namespace orvane_yorn::tests
