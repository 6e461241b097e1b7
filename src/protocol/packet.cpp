/*
 * Converts between datagrams and headers with payloads, and restores the full count of a packet
 * from its 16-bit id.
 */
#include "protocol/packet.hpp"

#include "protocol/bytes.hpp"

namespace orvane_yorn::protocol {

std::optional<Packet> read_packet(Direction direction, std::string_view datagram)
{
    // With the whole header known to be there, the reads below can't overrun.
    if (datagram.size() < header_size(direction) || datagram.size() > largest_packet)
        return {};
    Reader reader(datagram);
    Packet packet{.header = {direction}, .mac = reader.take(mac_size)};
    // Has to be taken before the reads that follow move the reader past these bytes.
    packet.meta = reader.rest().substr(0, header_size(direction) - mac_size);
    packet.header.id = reader.number<std::uint16_t>();
    if (direction == Direction::ToServer)
        packet.header.client_id = reader.number<std::uint16_t>();
    // The low four bits are the type, the high four the flags: 0x22 is a Command with
    // new_protocol.
    const auto type_and_flags = reader.number<std::uint8_t>();
    if ((type_and_flags & 0x0fu) >= packet_types)
        return {};
    packet.header.type = static_cast<PacketType>(type_and_flags & 0x0f);
    packet.header.flags = type_and_flags & 0xf0;
    packet.payload = reader.rest();
    return packet;
}

void write_packet(const Header& header, std::string_view mac, std::string_view payload, std::string& datagram)
{
    datagram = mac;
    append(datagram, header.id);
    if (header.direction == Direction::ToServer)
        append(datagram, header.client_id);
    append<std::uint8_t>(datagram, static_cast<std::uint8_t>(header.type) | header.flags);
    datagram += payload;
}

Serial nearest_serial(std::uint16_t id, Serial expected)
{
    const auto step = static_cast<std::int16_t>(id - expected);
    // A step back below zero would wrap. With 1 expected, id 65535 gives step -2, so the id itself
    // is the serial.
    const bool before_the_first = step < 0 && expected < static_cast<Serial>(-step);
    return before_the_first ? id : expected + step;
}

} // namespace orvane_yorn::protocol
