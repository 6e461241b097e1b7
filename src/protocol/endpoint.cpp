/*
 * Runs one end of a connection, driven by its owner through receive, next_command and tick.
 * Commands are sealed at once but wait in the resender until tick transmits them; pings,
 * acknowledgements and other single packets leave immediately. Incoming packets are sorted by
 * type, and commands go through an assembler for each of the two command types before they are
 * handed out. The cipher named first serves until agree sets the second, and for a limited time
 * after that for late handshake packets. Sending and opening reuse the members datagram and
 * payload, so each overwrites what the one before left there.
 */
#include "protocol/endpoint.hpp"

#include "protocol/bytes.hpp"

#include <algorithm>

namespace orvane_yorn::protocol {
namespace {

constexpr std::size_t most_open_pings = 32;

// Serial 70000 travels as id 4464 in generation 1, since 70000 = 65536 + 4464.
std::uint32_t generation_of(Serial serial)
{
    return static_cast<std::uint32_t>(serial >> 16);
}

std::string id_payload(std::uint16_t id)
{
    std::string bytes;
    append(bytes, id);
    return bytes;
}

// Nothing when the payload has fewer than two bytes; further bytes are ignored.
std::optional<std::uint16_t> read_id(std::string_view payload)
{
    Reader reader(payload);
    const auto id = reader.number<std::uint16_t>();
    return reader.ok() ? std::optional(id) : std::nullopt;
}

// The shared MAC can be read off any ping, so it must never vouch for a command or an acknowledgement.
bool is_wrongly_unencrypted(const Header& header)
{
    using enum PacketType;
    return (header.flags & flag::unencrypted) && header.type != Voice && header.type != Whisper && header.type != Ping
        && header.type != Pong;
}

} // namespace

// The client's command 0 has travelled inside the first handshake. The server's first one should be 0 too, but that
// has not been checked against a real server, so any id will do.
Endpoint::Endpoint(Direction outgoing, Transmit transmit, Pace pace)
    : outgoing(outgoing)
    , transmit(std::move(transmit))
    , pace(pace)
    , resender(pace, outgoing == Direction::ToServer ? 1 : 0)
    , commands(outgoing == Direction::ToServer ? std::nullopt : std::optional<Serial>(1))
    , low_commands(1)
{
}

// Commands of the handshake have to be taken with next_command before this call, because those
// still waiting are dropped.
void Endpoint::agree(std::string shared_iv, Moment now)
{
    agreed.emplace(std::move(shared_iv));
    // The silence is counted from here, or the connection would seem lost before the first ping
    // could be answered.
    agreed_at = last_answer = now;
    next_ping = now + pace.ping;
    // Anybody could have written what came under the first key.
    commands.forget_waiting();
    // Commands with a lower serial were taken under the first key. on_command uses this limit to
    // recognise their repeats.
    end_of_handshake = commands.next_serial();
}

void Endpoint::entered_as(std::uint16_t id)
{
    // Packets sealed earlier keep the old id in their headers.
    client_id = id;
    resender.acknowledge_all();
}

void Endpoint::send_command(std::string line)
{
    for (const Fragment& fragment : fragments_of(std::move(line), outgoing))
        send_fragment(fragment);
}

void Endpoint::send_fragment(const Fragment& fragment)
{
    // The resender hands out the serials of commands; last_sent counts for the packets of
    // send_under.
    const Serial serial = resender.next_serial();
    const Header header{outgoing, PacketType::Command, fragment.flags, static_cast<std::uint16_t>(serial), client_id};
    (agreed ? *agreed : first).seal(header, generation_of(serial), fragment.payload, datagram);
    resender.add(datagram);
}

void Endpoint::send_once(PacketType type, std::uint8_t flags, std::string_view bytes)
{
    if (agreed)
        send_under(*agreed, type, flags, bytes);
}

void Endpoint::send_under(Cipher& cipher, PacketType type, std::uint8_t flags, std::string_view bytes)
{
    // The count is raised before use, so the first packet of a type has id 1.
    const Serial serial = ++last_sent[static_cast<std::size_t>(type)];
    cipher.seal({outgoing, type, flags, static_cast<std::uint16_t>(serial), client_id}, generation_of(serial), bytes,
                datagram);
    transmit(datagram);
}

bool Endpoint::open(Cipher& cipher, const Packet& packet)
{
    Serial& last = last_received[static_cast<std::size_t>(packet.header.type)];
    // The generation doesn't travel and has to be inferred: after 65535, id 2 is taken for serial
    // 65538 and opened with generation 1.
    const Serial serial = nearest_serial(packet.header.id, last);
    if (!cipher.open(packet, generation_of(serial), payload))
        return false;
    // Only packets that opened under the agreed keys move the count, and a late one never takes it
    // back.
    if (&cipher != &first)
        last = std::max(last, serial);
    return true;
}

std::optional<std::string_view> Endpoint::receive(const Packet& packet, Moment now)
{
    using enum PacketType;
    const PacketType type = packet.header.type;
    if (is_wrongly_unencrypted(packet.header))
        return {};
    // Commands and acknowledgements choose their cipher themselves, as they may still come under
    // the first key. The other types must pass the open call below, which leaves their bytes in
    // payload for the branches after it.
    if (type == Command || type == CommandLow)
        on_command(packet, now);
    else if (type == Ack)
        on_ack(packet, now);
    else if (!agreed || !open(*agreed, packet))
        return {};
    else if (type == Ping)
        send_once(Pong, flag::unencrypted, id_payload(packet.header.id));
    else if (type == Pong)
        on_pong(now);
    else if (type == Voice || type == Whisper)
        return payload;
    return {};
}

void Endpoint::on_command(const Packet& packet, Moment now)
{
    const bool is_low = packet.header.type == PacketType::CommandLow;
    if (is_low && !agreed)
        return;
    Assembler& assembler = is_low ? low_commands : commands;
    // The assembler's position serves as the expected serial here, not last_received.
    const Serial serial = nearest_serial(packet.header.id, assembler.next_serial());
    // Whoever misses the acknowledgement of its handshake command repeats it under the first key.
    const bool repeats_handshake = !is_low && serial < end_of_handshake && first_key_counts(now);
    Cipher& cipher = !agreed || repeats_handshake ? first : *agreed;
    // What add refuses gets no acknowledgement, so the sender has to repeat it. A repeat is
    // acknowledged again, under the cipher it came with, because the earlier acknowledgement may
    // have been lost.
    if (cipher.open(packet, generation_of(serial), payload) && assembler.add(serial, {packet.header.flags, payload}))
        send_under(cipher, is_low ? PacketType::AckLow : PacketType::Ack, 0, id_payload(packet.header.id));
}

void Endpoint::on_ack(const Packet& packet, Moment now)
{
    // The agreed keys are tried first. The first key is the fallback before the agreement and for
    // pace.silence after it.
    if (!(agreed && open(*agreed, packet)) && !(first_key_counts(now) && open(first, packet)))
        return;
    if (const auto id = read_id(payload); id && resender.acknowledge(*id, now))
        last_answer = now;
}

void Endpoint::on_pong(Moment now)
{
    const auto id = read_id(payload);
    // An unreadable id is an empty optional and equals no ping, so such a pong is ignored, as is a
    // second pong for the same ping.
    const auto asked = std::ranges::find_if(pings, [&](const Ping& one) { return one.id == id; });
    if (asked == pings.end())
        return;
    resender.round_trip.measured(now - asked->sent);
    last_answer = now;
    pings.erase(asked);
}

std::optional<Result<std::string>> Endpoint::next_command()
{
    // The low commands get their turn only when no whole normal command is ready.
    auto line = commands.next();
    return line ? std::move(line) : low_commands.next();
}

void Endpoint::ping(Moment now)
{
    send_once(PacketType::Ping, flag::unencrypted, {});
    // send_once has just raised this count, so it is the id of the ping that left. That holds only
    // after the agreement, which tick checks.
    pings.push_back({static_cast<std::uint16_t>(last_sent[static_cast<std::size_t>(PacketType::Ping)]), now});
    if (pings.size() > most_open_pings)
        pings.pop_front();
    next_ping = now + pace.ping;
}

Moment Endpoint::tick(Moment now)
{
    if (agreed && now >= next_ping)
        ping(now);
    // Before the agreement there are no pings, and the resender alone decides the time.
    return std::min(resender.transmit_due(now, transmit), agreed ? next_ping : Moment::max());
}

void Endpoint::moved(Moment now)
{
    // Leaves only silence_after_move until is_lost reports true, unless an answer comes. With a
    // silence of 30 s and 5 s after a move, last_answer goes back 25 s. An older last_answer is
    // kept.
    last_answer = std::min(last_answer, now - pace.silence + pace.silence_after_move);
}

// Also when pings are answered but one command never is: all later ones would wait behind it for ever.
bool Endpoint::is_lost(Moment now) const
{
    // With no command waiting, value_or(now) makes the second difference zero.
    return (agreed && now - last_answer > pace.silence) || now - resender.waiting_since().value_or(now) > pace.silence;
}

} // namespace orvane_yorn::protocol
