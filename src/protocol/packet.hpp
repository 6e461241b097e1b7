#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// to the server:    MAC 8, packet id u16, client id u16, type and flags u8, payload
// from the server:  MAC 8, packet id u16, type and flags u8, payload
namespace orvane_yorn::protocol {

// The values begin the seed of a packet's key.
enum class Direction : std::uint8_t { FromServer = 0x30, ToServer = 0x31 };

enum class PacketType : std::uint8_t { Voice, Whisper, Command, CommandLow, Ping, Pong, Ack, AckLow, Init };
inline constexpr std::size_t packet_types = 9;

namespace flag {
inline constexpr std::uint8_t unencrypted = 0x80;
inline constexpr std::uint8_t compressed = 0x40;
inline constexpr std::uint8_t reset_hint = 0x40; // what that bit means on voice packets
inline constexpr std::uint8_t new_protocol = 0x20;
inline constexpr std::uint8_t fragmented = 0x10;
} // namespace flag

inline constexpr std::size_t largest_packet = 500;
inline constexpr std::size_t mac_size = 8;

constexpr std::size_t header_size(Direction direction)
{
    return mac_size + (direction == Direction::ToServer ? 5 : 3);
}

constexpr std::size_t largest_payload(Direction direction)
{
    return largest_packet - header_size(direction);
}

struct Header {
    Direction direction;
    PacketType type;
    std::uint8_t flags = 0;
    std::uint16_t id = 0;
    std::uint16_t client_id = 0; // only travels to the server

    bool operator==(const Header&) const = default;
};

// Points into the datagram.
struct Packet {
    Header header;
    std::string_view mac;
    std::string_view meta; // the header without its MAC
    std::string_view payload;
};

// Nothing when it is too short, too long or of no known type.
std::optional<Packet> read_packet(Direction direction, std::string_view datagram);
// Replaces what `datagram` held.
void write_packet(const Header& header, std::string_view mac, std::string_view payload, std::string& datagram);

// A packet's id with its generation above it: the count of its type's packets, which never wraps.
using Serial = std::uint64_t;

// Only the id travels. Of all serials that end in it, this is the one closest to what was expected.
Serial nearest_serial(std::uint16_t id, Serial expected);

} // namespace orvane_yorn::protocol
