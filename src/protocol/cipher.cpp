/*
 * Encrypts and authenticates packets with AES in EAX mode. Sealing and opening mirror each other:
 * both take a key from key_of, feed the header without its MAC in as associated data, and run the
 * mode over one reused buffer. With a shared IV, key_of keeps a derived block per direction and
 * type and hashes again only when the generation changes. Since buffer and blocks are shared, one
 * Cipher can't serve two calls at once.
 */
#include "protocol/cipher.hpp"

#include "protocol/bytes.hpp"
#include "protocol/hash.hpp"

#include <botan/aead.h>
#include <cstring>

namespace orvane_yorn::protocol {
namespace {

// Fixed by the protocol and no secret: it only wraps the key agreement.
constexpr std::string_view first_key_and_nonce = R"(c:\windows\system\firewall32.cpl)";

// The block must have at least 32 bytes, 16 for the key and then 16 for the nonce; its length is
// not checked here.
PacketKey halves_of(std::string_view block)
{
    PacketKey halves;
    std::memcpy(halves.key.data(), block.data(), halves.key.size());
    std::memcpy(halves.nonce.data(), block.data() + halves.key.size(), halves.nonce.size());
    return halves;
}

} // namespace

struct Cipher::Modes {
    std::unique_ptr<Botan::AEAD_Mode> sealing = Botan::AEAD_Mode::create_or_throw(cipher_name, Botan::ENCRYPTION);
    std::unique_ptr<Botan::AEAD_Mode> opening = Botan::AEAD_Mode::create_or_throw(cipher_name, Botan::DECRYPTION);
    Botan::secure_vector<std::uint8_t> text;
};

// shared_mac is computed from the member, not from iv, which has been moved from by then. That
// relies on shared_iv being declared first.
Cipher::Cipher(std::string iv)
    : shared_iv(std::move(iv))
    , shared_mac(shared_iv.empty() ? "" : sha1(shared_iv).substr(0, mac_size))
    , modes(std::make_unique<Modes>())
{
}

// The unique_ptr can delete Modes only where that type is complete, so the destructor has to stand
// here.
Cipher::~Cipher() = default;

// SHA-256 of: direction u8, type u8, generation u32, shared IV. The packet's id goes into the key's first two bytes.
PacketKey Cipher::key_of(const Header& header, std::uint32_t generation)
{
    if (shared_iv.empty())
        return halves_of(first_key_and_nonce);
    Block& block = blocks[header.direction == Direction::ToServer][static_cast<std::size_t>(header.type)];
    // A fresh block has no generation, which differs from every number, so its first use always
    // derives it.
    if (block.generation != generation) {
        std::string seed{static_cast<char>(header.direction), static_cast<char>(header.type)};
        append(seed, generation);
        block = {generation, halves_of(sha256(seed + shared_iv))};
    }
    PacketKey own = block.base;
    // Id 0x1234 changes key[0] by 0x12 and key[1] by 0x34. The nonce stays the same for the whole
    // generation.
    own.key[0] ^= header.id >> 8;
    own.key[1] ^= header.id & 0xff;
    return own;
}

void Cipher::prepare(Botan::AEAD_Mode& mode, const Header& header, std::uint32_t generation, std::string_view meta)
{
    const PacketKey own = key_of(header, generation);
    // The key differs from packet to packet, so it is set anew each time, and before the
    // associated data and the nonce, as Botan wants it.
    mode.reset();
    mode.set_key(own.key.data(), own.key.size());
    mode.set_associated_data(octets(meta), meta.size());
    mode.start(own.nonce.data(), own.nonce.size());
}

void Cipher::seal(const Header& header, std::uint32_t generation, std::string_view payload, std::string& datagram)
{
    if (header.flags & flag::unencrypted)
        return write_packet(header, shared_mac, payload, datagram);
    // The header goes in first with zeros for its MAC, because its other bytes are authenticated
    // below. The payload must not point into the datagram, which is overwritten here.
    write_packet(header, std::string_view("\0\0\0\0\0\0\0\0", mac_size), {}, datagram);
    prepare(*modes->sealing, header, generation, std::string_view(datagram).substr(mac_size));
    modes->text.assign(octets(payload), octets(payload) + payload.size());
    modes->sealing->finish(modes->text);
    const std::string_view sealed = as_text(modes->text); // the tag comes last
    sealed.copy(datagram.data(), mac_size, payload.size());
    datagram += sealed.substr(0, payload.size());
}

bool Cipher::open(const Packet& packet, std::uint32_t generation, std::string& payload)
{
    if (packet.header.flags & flag::unencrypted) {
        payload = packet.payload;
        return packet.mac == shared_mac;
    }
    prepare(*modes->opening, packet.header, generation, packet.meta);
    modes->text.resize(packet.payload.size() + mac_size);
    char* const text = reinterpret_cast<char*>(modes->text.data());
    // The MAC travels in front, but Botan expects the tag after the ciphertext; the inner copy
    // returns the length at which it goes.
    packet.mac.copy(text + packet.payload.copy(text, packet.payload.size()), mac_size);
    try {
        modes->opening->finish(modes->text);
    } catch (const Botan::Invalid_Authentication_Tag&) {
        return false;
    }
    payload = as_text(modes->text);
    return true;
}

} // namespace orvane_yorn::protocol
