/*
 * Builds and recognises the packets of the first handshake, which bear a fixed text as their MAC,
 * and solves the server's puzzle.
 */
#include "protocol/init.hpp"

#include "protocol/bytes.hpp"

#include <botan/reducer.h>

namespace orvane_yorn::protocol {

constexpr std::string_view init_mac = "TS3INIT1";
constexpr std::uint16_t init_id = 101;

std::string init_packet(Direction direction, std::string_view payload)
{
    std::string datagram;
    write_packet({direction, PacketType::Init, flag::unencrypted, init_id}, init_mac, payload, datagram);
    return datagram;
}

bool is_init(const Packet& packet)
{
    return packet.header.type == PacketType::Init && packet.mac == init_mac;
}

std::optional<std::string> solve(const Puzzle& puzzle, std::stop_token stop)
{
    const Botan::BigInt n(octets(puzzle.n), puzzle.n.size());
    // Zero must be refused before the division by n below.
    if (n.is_zero() || puzzle.level > highest_puzzle_level)
        return {};
    const Botan::Modular_Reducer modulo(n);
    Botan::BigInt y = Botan::BigInt(octets(puzzle.x), puzzle.x.size()) % n;
    // Each round doubles the exponent: x = 2, n = 7 and level 3 give 4, 2, 4, and 2^8 mod 7 is 4.
    for (std::uint32_t done = 0; done < puzzle.level; ++done) {
        if (stop.stop_requested())
            return {};
        y = modulo.square(y);
    }
    return std::string(as_text(Botan::BigInt::encode_1363(y, puzzle_number_size)));
}

} // namespace orvane_yorn::protocol
