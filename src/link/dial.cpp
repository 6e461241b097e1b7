#include "link/dial.hpp"

#include "base/log.hpp"
#include "link/refusals.hpp"
#include "link/transport.hpp"
#include "platform/network.hpp"

namespace orvane_yorn::link {
namespace {

// What its transport has posted may arrive after it was let go, and its listener may let it go in the middle of a call.
class UdpConnection final : public Connection, public std::enable_shared_from_this<UdpConnection> {
public:
    UdpConnection(ConnectParams params, Listener listener, Limits limits)
        : params(std::move(params))
        , limits(limits)
        , listener(std::move(listener))
        , transport(make_transport(limits))
    {
    }

    void begin(resolve::Lookups lookups) { looking_up.spawn(look_up(std::move(lookups))); }

    // Of several addresses the one that is being tried.
    std::optional<resolve::Address> server() const override { return current; }
    Ping ping() const override { return transport->ping(); }
    std::chrono::milliseconds steady_for() const override { return transport->steady_for(); }
    void send(std::string line) override { transport->send(std::move(line)); }
    void send_voice(protocol::Uplink frame) override { transport->send_voice(std::move(frame)); }
    void set_voice_encrypted(bool encrypted) override { transport->set_voice_encrypted(encrypted); }

    Later<bool> close(std::string quit_message) override
    {
        Later<bool> done;
        closed = true;
        looking_up.end();
        transport->leave(std::move(quit_message));
        if (transport->has_started() && !over)
            waiting.push_back(done.giver());
        else
            done.giver()(true);
        return done;
    }

private:
    Task<> look_up(resolve::Lookups lookups)
    {
        Result<std::vector<resolve::Address>> found = co_await resolve::resolve(params.address, std::move(lookups));
        if (found) {
            left = std::move(*found);
            dial_next();
            co_return;
        }
        Error why = found.error();
        if (!platform::has_way_out())
            why.id = no_network;
        // Not from inside the call that makes the connection: its caller doesn't have it yet.
        Loop::here().post([tell = while_it_lives(&UdpConnection::on_over), why] { tell(fail(why)); });
    }

    // False when there is no further address.
    bool dial_next()
    {
        if (left.empty())
            return false;
        current = left.front();
        left.erase(left.begin());
        log::info("[link] connecting to {}", current->text());
        Limits own = limits;
        if (!left.empty())
            own.handshake = std::min(own.handshake, limits.handshake_beside_others);
        transport = make_transport(own);
        transport->start(*current, params);
        return true;
    }

    std::unique_ptr<Transport> make_transport(const Limits& own)
    {
        return std::make_unique<Transport>(own,
                                           Transport::Events{while_it_lives(&UdpConnection::on_rows),
                                                             while_it_lives(&UdpConnection::on_over),
                                                             listener.on_voice});
    }

    template <typename Value> std::function<void(Value)> while_it_lives(void (UdpConnection::*method)(Value))
    {
        return [weak = weak_from_this(), method](Value value) {
            if (const auto alive = weak.lock())
                (*alive.*method)(std::move(value));
        };
    }

    void on_rows(codec::Line rows)
    {
        has_answered = true;
        if (!closed && listener.on_rows)
            listener.on_rows(std::move(rows));
    }

    void on_over(Result<> outcome)
    {
        if (!outcome && !has_answered && !closed) {
            // Of several addresses one may simply be of a kind that this machine can't reach.
            if (!failure || failure->id == no_network)
                failure = outcome.error();
            if (dial_next())
                return;
            outcome = fail(*failure);
        }
        over = true;
        for (const Later<bool>::Giver& give : std::exchange(waiting, {}))
            give(outcome.has_value());
        if (!std::exchange(closed, true) && !outcome && listener.on_end)
            listener.on_end(outcome.error());
    }

    const ConnectParams params;
    const Limits limits;
    const Listener listener;
    std::vector<resolve::Address> left; // to be tried when the current one doesn't answer
    std::optional<resolve::Address> current;
    std::optional<Error> failure;
    bool has_answered = false, closed = false, over = false;
    std::vector<Later<bool>::Giver> waiting;
    std::unique_ptr<Transport> transport;
    Tasks looking_up;
};

} // namespace

Dial over_udp(resolve::Lookups lookups, Limits limits)
{
    return [lookups = std::move(lookups), limits](ConnectParams params, Listener listener) {
        const auto connection = std::make_shared<UdpConnection>(std::move(params), std::move(listener), limits);
        connection->begin(lookups);
        return connection;
    };
}

} // namespace orvane_yorn::link
