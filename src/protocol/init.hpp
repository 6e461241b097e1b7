#pragma once
#include "protocol/packet.hpp"

#include <stop_token>

// The first handshake: unencrypted packets in which the client solves a puzzle before the server spends anything.
namespace orvane_yorn::protocol {

std::string init_packet(Direction direction, std::string_view payload);
bool is_init(const Packet& packet);

inline constexpr std::uint8_t start_again = 0x7f;
inline constexpr std::size_t puzzle_number_size = 64;
inline constexpr std::uint32_t highest_puzzle_level = 1'000'000;

struct Puzzle {
    std::string x, n;
    std::uint32_t level = 0;
};

// x^(2^level) mod n. Nothing for an n of 0, for a level above the highest, and when it is stopped.
std::optional<std::string> solve(const Puzzle& puzzle, std::stop_token stop = {});

} // namespace orvane_yorn::protocol
