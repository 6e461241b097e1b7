#pragma once
#include "i18n/i18n.hpp"
#include "identity/identity.hpp"
#include "link/dial.hpp"
#include "standin/server.hpp"
#include "support/loop.hpp"

namespace orvane_yorn::tests {

// Resends quickly, and has all the patience that a loaded machine needs.
inline link::Limits test_limits()
{
    // Ten minutes is more than the 240 seconds that a waiting test allows, so none of these limits
    // ends a connection on a slow machine before the test itself gives up.
    return {.pace = {.shortest_resend = 5ms, .longest_resend = 40ms, .silence = 10min},
            .handshake = 10min,
            .entering = 10min,
            .goodbye = 10min,
            .burst_of_work = 10min};
}

// A real connection to a stand-in that lets everybody in as client 7, and what both sides get.
struct Caller {
    explicit Caller(standin::Agreement agreement = standin::Agreement::Newer, std::uint32_t puzzle_level = 100)
        : server({0, agreement, puzzle_level, limits.pace.shortest_resend, limits.pace.longest_resend})
    {
        server.on_line = [this](standin::PeerId from, const std::string& line) {
            peer = from;
            server_got.push_back(line);
            // An empty welcome leaves the client waiting after its clientinit, which is how a test
            // reaches the limit for entering.
            if (line.starts_with("clientinit ") && !welcome.empty())
                server.send(peer, welcome);
        };
    }

    // May be called again: the new connection takes the place of the old one, which lives on if a
    // test kept a pointer to it. Rows and end are not reset here.
    void dial()
    {
        auto take = [this](std::vector<codec::ParsedCommand> line) {
            std::ranges::move(line, std::back_inserter(rows));
        };
        connection = link::over_udp(lookups, limits)(params, {take, [this](Error why) { end = why; }, on_voice});
    }

    // Until the server has let the client in; what was said so far is forgotten.
    void enter()
    {
        dial();
        wait_for([&] { return !rows.empty(); });
        rows.clear();
        server_got.clear();
    }

    void wait_for(const std::function<bool()>& condition)
    {
        // The end also stops the waiting, so a lost connection is reported at once with its reason
        // and not as a timeout.
        loop.until([&] { return end || condition(); }, 240s);
        if (end)
            throw std::runtime_error("the connection ended: " + i18n::plain(*end));
    }

    std::string why_it_ends()
    {
        loop.until([&] { return end.has_value(); }, 240s);
        return i18n::plain(*end, "de");
    }

    TestLoop loop;
    resolve::Lookups lookups;
    // Has to stay above server, whose constructor arguments are read from it; members are
    // initialised in the order they are declared.
    link::Limits limits = test_limits();
    standin::Server server;
    const identity::Identity own = identity::Identity::from_signing(identity::SigningKey::random(), 0);
    link::ConnectParams params{.address = server.address(),
                               .nickname = "mika",
                               .private_key = own.private_key,
                               .license_root_key = standin::root_key()};
    std::string welcome = "initserver aclid=7";
    std::function<void(const protocol::VoiceFrame&)> on_voice;

    standin::PeerId peer = 0;
    std::vector<std::string> server_got;
    std::vector<codec::ParsedCommand> rows;
    std::optional<Error> end;
    // Declared last and so released first, while the rows and the end that its listeners write to
    // still exist.
    std::shared_ptr<link::Connection> connection;
};

} // namespace orvane_yorn::tests
