#include "link/dial.hpp"

#include "base/log.hpp"
#include "link/refusals.hpp"
#include "link/transport.hpp"
#include "platform/network.hpp"

namespace orvane_yorn::link {
namespace {

// The core's side of a connection. What the transport has posted may run after the connection is let go, and a
// listener may let it go in the middle of a call.
struct Home {
    void on_rows(std::vector<codec::ParsedCommand> rows)
    {
        if (!closed && listener.on_rows)
            listener.on_rows(std::move(rows));
    }

    void on_over(Result<> outcome)
    {
        over = true;
        for (const Later<bool>::Giver& give : std::exchange(waiting, {}))
            give(outcome.has_value());
        if (std::exchange(closed, true) || outcome)
            return;
        if (listener.on_end)
            listener.on_end(outcome.error());
    }

    Listener listener;
    bool closed = false, over = false;
    std::vector<Later<bool>::Giver> waiting;
};

template <typename Value> auto while_it_lives(const std::shared_ptr<Home>& home, void (Home::*method)(Value))
{
    return [weak = std::weak_ptr(home), method](Value value) {
        if (const std::shared_ptr<Home> alive = weak.lock())
            (*alive.*method)(std::move(value));
    };
}

class UdpConnection final : public Connection {
public:
    UdpConnection(ConnectParams params, Listener listener, resolve::Lookups lookups, Limits limits)
        : home(std::make_shared<Home>(Home{{std::move(listener.on_rows), std::move(listener.on_end)}}))
        , transport(limits,
                    {while_it_lives(home, &Home::on_rows), while_it_lives(home, &Home::on_over),
                     std::move(listener.on_voice)})
    {
        looking_up.spawn(look_up(std::move(params), std::move(lookups)));
    }

    std::optional<resolve::Address> server() const override { return found; }
    Ping ping() const override { return transport.ping(); }
    std::chrono::milliseconds steady_for() const override { return transport.steady_for(); }
    void send(std::string line) override { transport.send(std::move(line)); }
    void send_voice(protocol::Uplink frame) override { transport.send_voice(std::move(frame)); }
    void set_voice_encrypted(bool encrypted) override { transport.set_voice_encrypted(encrypted); }

    Later<bool> close(std::string quit_message) override
    {
        Later<bool> done;
        home->closed = true;
        looking_up.end();
        transport.leave(std::move(quit_message));
        if (transport.has_started() && !home->over)
            home->waiting.push_back(done.giver());
        else
            done.giver()(true);
        return done;
    }

private:
    Task<> look_up(ConnectParams params, resolve::Lookups lookups)
    {
        const Result<resolve::Address> server = co_await resolve::resolve(params.address, std::move(lookups));
        if (!server) {
            Error why = server.error();
            if (!platform::has_way_out())
                why.id = no_network;
            // Not from inside the call that makes the connection: its caller doesn't have it yet.
            Loop::here().post([tell = while_it_lives(home, &Home::on_over), why] { tell(fail(why)); });
            co_return;
        }
        log::info("[link] connecting to {}", server->text());
        found = *server;
        transport.start(*server, std::move(params));
    }

    const std::shared_ptr<Home> home;
    std::optional<resolve::Address> found;
    Transport transport;
    Tasks looking_up;
};

} // namespace

Dial over_udp(resolve::Lookups lookups, Limits limits)
{
    return [lookups = std::move(lookups), limits](ConnectParams params, Listener listener) {
        return std::make_shared<UdpConnection>(std::move(params), std::move(listener), lookups, limits);
    };
}

} // namespace orvane_yorn::link
