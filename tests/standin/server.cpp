/*
 * Runs a server's end of the protocol on a loopback port and lets a test disturb it. Ordinary
 * datagrams of both directions go through `travel`, which may lose, double or delay them, and then
 * `arrive`, which sends them out or feeds them to the handshake or to a guest's endpoint. A guest
 * is made at the last handshake step and counts as a peer once its endpoint has agreed on keys.
 * `tick` delivers what was delayed, lets the endpoints work, removes guests and sets the next
 * wake-up.
 */
#include "standin/server.hpp"

#include "base/system.hpp"
#include "codec/codec.hpp"
#include "protocol/bytes.hpp"
#include "protocol/endpoint.hpp"
#include "protocol/init.hpp"
#include "standin/port.hpp"
#include "standin/secrets.hpp"

#include <random>

namespace orvane_yorn::standin {
namespace {

using namespace protocol;
using namespace std::chrono_literals;

struct Guest {
    PeerId id;
    std::uint16_t port;
    Offer offer;
    std::unique_ptr<Endpoint> endpoint;
    Peer peer;
    std::optional<Moment> dropped_at;
    bool said_goodbye = false;
};

// voice id u16, codec u8, for a whisper the targets, data
std::optional<Spoken> read_spoken(const Header& header, std::string_view payload)
{
    Reader reader(payload);
    // Braces evaluate from left to right, so the numbers are read in the order of the packet.
    Spoken spoken{reader.number<std::uint16_t>(), reader.number<std::uint8_t>(), (header.flags & flag::reset_hint) != 0,
                  !(header.flags & flag::unencrypted)};
    if (header.type == PacketType::Whisper) {
        WhisperTargets& targets = spoken.whisper.emplace();
        // Both counts come before the ids. Counts of 1 and 2 mean 8 bytes for the channel and 4
        // for the clients; the rest is sound.
        targets.channels.resize(reader.number<std::uint8_t>());
        targets.clients.resize(reader.number<std::uint8_t>());
        std::ranges::generate(targets.channels, [&] { return reader.number<std::uint64_t>(); });
        std::ranges::generate(targets.clients, [&] { return reader.number<std::uint16_t>(); });
    }
    spoken.opus.assign(reader.rest().begin(), reader.rest().end());
    // The reads above are not checked one by one; a payload that was too short shows here.
    return reader.ok() ? std::optional(spoken) : std::nullopt;
}

} // namespace

class Server::Inside {
public:
    // `port` is declared first and so built first: `options.port` is the parameter's, as the
    // member does not exist yet. It also goes last, after the endpoints that send through it.
    Inside(Server& server, Options options)
        : port(options.port,
               {[this](std::uint16_t from, std::string_view bytes) {
                    travel({Direction::ToServer, from, std::string(bytes)});
                },
                [this] { tick(); }})
        , server(server)
        , options(options)
    {
    }

    // Handlers may stop the server, so whoever calls one holds its guest.
    std::shared_ptr<Guest> find(PeerId id) const
    {
        // Guests in the handshake and dropped ones are still in `guests`, but count as absent
        // here.
        const auto found = guests.find(id);
        const bool is_there =
            found != guests.end() && found->second->endpoint->has_agreed() && !found->second->dropped_at;
        return is_there ? found->second : nullptr;
    }

    Port port;
    std::map<PeerId, std::shared_ptr<Guest>> guests;
    std::function<bool(std::string_view)> holds;
    std::vector<std::pair<PeerId, std::string>> held;
    bool stopped = false;

private:
    struct Datagram {
        Direction direction;
        std::uint16_t client_port;
        std::string bytes;
    };

    // A share of 0 draws no number, so weather that is switched off does not shift the draws for
    // the rest.
    bool happens(double share) { return share > 0 && std::uniform_real_distribution()(dice) < share; }

    void travel(Datagram datagram)
    {
        const std::optional<Packet> packet = read_packet(datagram.direction, datagram.bytes);
        // Whatever is no packet ends here too, so `arrive` can parse the same bytes again without
        // a check.
        if (!packet || (server.lose && server.lose(packet->header)) || happens(server.weather.lost))
            return;
        for (int copies = happens(server.weather.doubled) ? 2 : 1; copies > 0; --copies) {
            if (!happens(server.weather.reordered)) {
                arrive(datagram);
                continue;
            }
            // Between 1 and 5 ms: a draw of 7 leaves 2 and waits 3 ms. The timer may be set for
            // later than that, so `tick` is asked to set it anew.
            late.emplace(Clock::now() + 1ms * (1 + dice() % 5), datagram);
            port.wake_at(0);
        }
    }

    void arrive(const Datagram& datagram)
    {
        // Tested on arrival, so that datagrams which were delayed before a stop are lost while it
        // lasts.
        if (server.silent || stopped)
            return;
        if (datagram.direction == Direction::FromServer)
            return port.send(datagram.client_port, datagram.bytes);
        const Packet packet = *read_packet(Direction::ToServer, datagram.bytes);
        if (is_init(packet))
            on_init(datagram.client_port, packet.payload);
        else if (const std::shared_ptr<Guest> guest = guest_at(datagram.client_port))
            on_packet(*guest, packet);
    }

    // The latest one: the system gives a client's port to others after it.
    std::shared_ptr<Guest> guest_at(std::uint16_t from) const
    {
        const auto found =
            std::find_if(guests.rbegin(), guests.rend(), [&](const auto& one) { return one.second->port == from; });
        return found == guests.rend() ? nullptr : found->second;
    }

    std::string puzzle_step() const
    {
        std::string step = puzzle.x + puzzle.n;
        append(step, puzzle.level);
        return step + std::string(100, 'p');
    }

    // Cookie and puzzle are the same for all clients, so nothing is kept about one before step 4.
    // Step 0 is answered by 1, and step 2 by 3 if the cookie comes back. Step 4 must repeat the
    // puzzle with its solution, and the client's command follows in the same packet. What does not
    // fit gets no answer.
    void on_init(std::uint16_t from, std::string_view payload)
    {
        auto answer = [&](const std::string& step) {
            travel({Direction::FromServer, from, init_packet(Direction::FromServer, step)});
        };
        Reader reader(payload);
        reader.take(4); // the version
        const auto step = reader.number<std::uint8_t>();
        if (step == 0) {
            reader.take(4); // the time
            const std::string_view a0 = reader.take(4);
            answer('\1' + cookie + std::string(a0.rbegin(), a0.rend()));
        } else if (step == 2 && reader.take(cookie.size()) == cookie) {
            answer('\3' + puzzle_step());
        } else if (step == 4 && server.restarts > 0) {
            --server.restarts;
            answer({static_cast<char>(start_again)});
        } else if (step == 4 && reader.take(puzzle_step().size()) == puzzle_step()
                   && reader.take(puzzle_number_size) == solve(puzzle)) {
            admit(from, codec::parse(reader.rest()));
        }
    }

    void admit(std::uint16_t from, const std::vector<codec::ParsedCommand>& opening)
    {
        if (opening.empty() || opening.front().name != "clientinitiv")
            return;
        const Row& row = opening.front().row;
        // Entered before the offer is made, so an opening that turns out malformed is not tried
        // again with the same alpha.
        if (!openings.insert(arg(row, "alpha")).second)
            return;
        std::optional<Offer> offer = options.agreement == Agreement::Older ? offer_older(row) : offer_newer(row);
        if (!offer)
            return;
        if (server.tamper)
            server.tamper(offer->line);
        auto endpoint = std::make_unique<Endpoint>(
            Direction::FromServer,
            [this, from](std::string_view bytes) {
                travel({Direction::FromServer, from, std::string(bytes)});
            },
            Pace{options.shortest_resend, options.longest_resend});
        // Goes out before `agree`, as the client needs this line to work out the shared IV.
        endpoint->send_command(offer->line);
        if (offer->shared_iv)
            endpoint->agree(*offer->shared_iv, Clock::now());
        // Taken from `offer` before that is moved away below.
        const Peer peer{offer->client_key, identity::unique_id(offer->client_key)};
        ++last_id;
        guests[last_id] = std::make_shared<Guest>(Guest{last_id, from, std::move(*offer), std::move(endpoint), peer});
    }

    void on_packet(Guest& guest, const Packet& packet)
    {
        guest.peer.client_id = packet.header.client_id;
        const std::optional<std::string_view> voice = guest.endpoint->receive(packet, Clock::now());
        if (const auto spoken = voice ? read_spoken(packet.header, *voice) : std::nullopt)
            if (server.on_voice && find(guest.id))
                server.on_voice(guest.id, *spoken);
        // A handler may have stopped the server or dropped the guest in between. `on_command` asks
        // `find` again for each line, and the caller's pointer keeps `guest` alive.
        while (const auto line = guest.endpoint->next_command())
            on_command(guest, line->value_or(""));
    }

    void on_command(Guest& guest, const std::string& line)
    {
        // Until the keys are agreed only "clientek" is listened to. With a wrong proof nothing is
        // agreed, and the guest does not become a peer.
        if (guest.endpoint->has_agreed()) {
            guest.said_goodbye |= line.starts_with("clientdisconnect");
            if (server.on_line && find(guest.id))
                server.on_line(guest.id, line);
        } else if (line.starts_with("clientek ")) {
            if (const auto shared_iv = finish_newer(guest.offer, codec::parse(line).front().row))
                guest.endpoint->agree(*shared_iv, Clock::now());
        }
    }

    // Tells when to look at this guest again.
    Moment tick(Guest& guest, Moment now)
    {
        // A dropped guest stays for more than 2 seconds and until its commands are acknowledged,
        // unless the endpoint is lost before.
        const bool has_left = guest.dropped_at && now > *guest.dropped_at + 2s && guest.endpoint->unacknowledged() == 0;
        if (!has_left && !guest.endpoint->is_lost(now))
            return guest.endpoint->tick(now);
        // Asked before the guest is erased. Dropped guests and those that did not finish the
        // handshake go without `on_gone`.
        const bool was_there = find(guest.id) != nullptr;
        guests.erase(guest.id);
        if (was_there && server.on_gone)
            server.on_gone(guest.id);
        return now;
    }

    void tick()
    {
        const Moment now = Clock::now();
        // Each one is taken out before it arrives, as its arrival may add others. Those are due at
        // least 1 ms after `now`, so the loop ends.
        while (!late.empty() && late.begin()->first <= now)
            arrive(late.extract(late.begin()).mapped());
        Moment due = now + 1s;
        // A copy, because guests are erased and handlers may clear the map during the loop. It
        // also keeps the guests alive until the end.
        for (const auto& [id, guest] : std::map(guests))
            due = std::min(due, tick(*guest, now));
        // Comes after the guests, whose sending can add late datagrams.
        if (!late.empty())
            due = std::min(due, late.begin()->first);
        // Only the distance is carried over to GLib's clock: 20 ms from now adds 20000
        // microseconds. This replaces whatever was asked for meanwhile.
        port.wake_at(g_get_monotonic_time() + (due - now) / 1us);
    }

    Server& server;
    const Options options;
    const std::string cookie = random_bytes(16);
    const Puzzle puzzle{random_bytes(puzzle_number_size), '\x80' + random_bytes(puzzle_number_size - 1),
                        options.puzzle_level};
    std::set<std::string> openings; // step 4 is repeated until its answer arrives
    PeerId last_id = 0;
    // A fixed seed, so the same traffic meets the same weather in each run.
    std::mt19937 dice{1};
    std::multimap<Moment, Datagram> late;
};

Server::Server(Options options)
    : inside(std::make_unique<Inside>(*this, options))
{
}

Server::~Server() = default;

std::uint16_t Server::port() const
{
    return inside->port.number();
}

std::string Server::address() const
{
    return "127.0.0.1:" + std::to_string(port());
}

std::vector<PeerId> Server::peers() const
{
    std::vector<PeerId> ids;
    for (const auto& [id, guest] : inside->guests)
        if (inside->find(id))
            ids.push_back(id);
    return ids;
}

std::optional<Peer> Server::peer(PeerId id) const
{
    const auto guest = inside->find(id);
    return guest ? std::optional(guest->peer) : std::nullopt;
}

void Server::send(PeerId id, std::string line)
{
    // Lines are held even if the guest is not there. `release` sends them through here again, and
    // one for a guest who has gone by then is lost. Lines that do not match overtake the held
    // ones.
    if (inside->holds && inside->holds(line))
        inside->held.emplace_back(id, std::move(line));
    else if (const auto guest = inside->find(id))
        guest->endpoint->send_command(std::move(line));
    inside->port.wake_at(0);
}

// voice id u16, talking client u16, codec u8, data
void Server::send_voice(PeerId id, const VoiceFrame& frame, bool encrypted)
{
    std::string payload;
    append(payload, frame.voice_id);
    append(payload, frame.client_id);
    append(payload, frame.codec);
    if (const auto guest = inside->find(id))
        guest->endpoint->send_once(frame.whisper ? PacketType::Whisper : PacketType::Voice,
                                   (encrypted ? 0 : flag::unencrypted) | (frame.reset_hint ? flag::reset_hint : 0),
                                   payload.append(as_text(frame.payload)));
}

void Server::drop(PeerId id)
{
    // Only marks the guest, so that lines sent before can still get through; later ones find
    // nobody.
    if (const auto guest = inside->find(id))
        guest->dropped_at = Clock::now();
}

bool Server::all_arrived() const
{
    // Those who said goodbye may not acknowledge any more, so they are not waited for. Lines held
    // back are not counted.
    return std::ranges::all_of(inside->guests, [](const auto& one) {
        return one.second->said_goodbye || one.second->endpoint->unacknowledged() == 0;
    });
}

void Server::hold_back(std::function<bool(std::string_view line)> matches)
{
    inside->holds = std::move(matches);
}

void Server::release()
{
    // Cleared first, or `send` would hold the lines again. Their order is kept.
    inside->holds = nullptr;
    for (auto& [id, line] : std::exchange(inside->held, {}))
        send(id, std::move(line));
}

std::size_t Server::held_back() const
{
    return inside->held.size();
}

void Server::stop()
{
    // The guests vanish without `on_gone`.
    inside->guests.clear();
    inside->held.clear();
    inside->stopped = true;
    inside->port.shut();
}

void Server::start()
{
    // On a server that runs this does nothing, as there is no shut port to open again.
    if (std::exchange(inside->stopped, false))
        inside->port.reopen();
}

void Server::send_packet(PeerId id, std::uint8_t flags, std::string_view payload)
{
    const auto guest = inside->find(id);
    if (guest && (flags & flag::unencrypted))
        guest->endpoint->send_once(PacketType::Command, flags, payload);
    else if (guest)
        guest->endpoint->send_fragment({flags, std::string(payload)});
    inside->port.wake_at(0);
}

void Server::send_datagram(PeerId id, std::string_view bytes)
{
    // Goes past `travel`, so neither weather nor `lose` touches it.
    if (const auto guest = inside->find(id))
        inside->port.send(guest->port, bytes);
}

} // namespace orvane_yorn::standin
