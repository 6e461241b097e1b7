#pragma once
#include "protocol/packet.hpp"

#include <array>
#include <memory>

namespace Botan {
class AEAD_Mode;
}

namespace orvane_yorn::protocol {

inline constexpr const char* cipher_name = "AES-128/EAX(8)";

struct PacketKey {
    std::array<std::uint8_t, 16> key, nonce;
};

// Seals and opens the packets of one connection. Those with `flag::unencrypted` only carry the shared MAC.
class Cipher {
public:
    // Without a shared IV: the first key, which everybody knows and which has no shared MAC.
    explicit Cipher(std::string shared_iv = {});
    ~Cipher();

    // Both replace what their last argument held. `open` is false when the MAC is wrong.
    void seal(const Header& header, std::uint32_t generation, std::string_view payload, std::string& datagram);
    bool open(const Packet& packet, std::uint32_t generation, std::string& payload);

    PacketKey key_of(const Header& header, std::uint32_t generation);

private:
    struct Block {
        std::optional<std::uint32_t> generation;
        PacketKey base;
    };

    void prepare(Botan::AEAD_Mode& mode, const Header& header, std::uint32_t generation, std::string_view meta);

    const std::string shared_iv, shared_mac;
    std::array<std::array<Block, packet_types>, 2> blocks;
    struct Modes;
    const std::unique_ptr<Modes> modes;
};

} // namespace orvane_yorn::protocol
