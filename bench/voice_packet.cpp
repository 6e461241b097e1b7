// One encrypted voice packet out and one in, without the socket calls, beside the bare cipher with its key set for
// each.
#include "protocol/voice_packet.hpp"
#include "base/system.hpp"
#include "protocol/bytes.hpp"

#include <botan/aead.h>

using namespace orvane_yorn;
using namespace protocol;

namespace {

// The loop in arriving_packets counts in 16 bits, so `packets` must not exceed 65535, or the loop
// would never end.
constexpr std::size_t packets = 2000, rounds = 60, opus_size = 80;
// Both the sealing cipher and the receiving endpoint are set up from this value, so the endpoint
// can open what was prepared.
const std::string iv(64, 'v');

// The key is kept beside its datagram so that Bare can open the packet without deriving anything.
struct Arriving {
    std::string datagram;
    PacketKey key;
};

std::vector<Arriving> arriving_packets()
{
    Cipher cipher(iv);
    std::vector<Arriving> all(packets);
    for (std::uint16_t id = 0; id < packets; ++id) {
        const Header header{Direction::FromServer, PacketType::Voice, 0, id};
        cipher.seal(header, 0, random_bytes(5 + opus_size), all[id].datagram);
        all[id].key = cipher.key_of(header, 0);
    }
    return all;
}

// The endpoint's callback captures `this`, so an instance must stay where it was made.
struct Ours {
    Ours() { endpoint.agree(iv, now); }

    void out_and_in(const Arriving& arriving)
    {
        // The datagram goes to the callback below, which just adds up its size; the way in then
        // takes a prepared one, as the endpoint's own output faces the other direction.
        voice.send(endpoint, frame, true);
        const Packet packet = read_packet(Direction::FromServer, arriving.datagram).value();
        bytes += read_voice(packet.header, endpoint.receive(packet, now).value()).value().payload.size();
    }

    std::size_t bytes = 0;
    const Moment now = Clock::now();
    const Uplink frame{std::vector<std::uint8_t>(opus_size, 'o')};
    Endpoint endpoint{Direction::ToServer, [this](std::string_view datagram) { bytes += datagram.size(); }};
    VoiceWriter voice;
};

struct Bare {
    // Works on `text` in place: sealing appends the tag, opening checks and removes it and throws
    // if it doesn't fit. The key has to be set before the associated data and the nonce.
    void run(Botan::AEAD_Mode& mode, const PacketKey& key, std::string_view meta)
    {
        mode.reset();
        mode.set_key(key.key.data(), key.key.size());
        mode.set_associated_data(octets(meta), meta.size());
        mode.start(key.nonce.data(), key.nonce.size());
        mode.finish(text);
    }

    void out_and_in(const Arriving& arriving)
    {
        // The previous opening left its own length here, so the size is set anew: 83 bytes before
        // the tag.
        text.resize(3 + opus_size);
        run(*sealing, arriving.key, "meta!");
        const std::string_view datagram = arriving.datagram;
        const std::size_t header = header_size(Direction::FromServer);
        // The datagram starts with the tag, while Botan expects it behind the ciphertext. The
        // ciphertext is therefore copied first and the tag put after it; what stands between the
        // two in the datagram is the associated data.
        text.resize(datagram.size() - header + mac_size);
        std::memcpy(text.data(), datagram.data() + header, datagram.size() - header);
        std::memcpy(text.data() + datagram.size() - header, datagram.data(), mac_size);
        run(*opening, arriving.key, datagram.substr(mac_size, header - mac_size));
    }

    const std::unique_ptr<Botan::AEAD_Mode> sealing = Botan::AEAD_Mode::create(cipher_name, Botan::ENCRYPTION);
    const std::unique_ptr<Botan::AEAD_Mode> opening = Botan::AEAD_Mode::create(cipher_name, Botan::DECRYPTION);
    Botan::secure_vector<std::uint8_t> text;
};

// One measurement spans the whole pass, so reading the clock hardly weighs on a packet. The
// division is right only for a list of `packets` elements.
double nanoseconds_each(auto& way, const std::vector<Arriving>& all)
{
    const auto before = thread_time();
    for (const Arriving& arriving : all)
        way.out_and_in(arriving);
    return static_cast<double>((thread_time() - before).count()) / packets;
}

} // namespace

int main()
{
    const std::vector<Arriving> all = arriving_packets();
    Ours ours;
    Bare bare;
    // In turns, so that both meet the same load; the best round of each counts.
    double our_cost = INFINITY, bare_cost = INFINITY;
    for (std::size_t round = 0; round < rounds; ++round) {
        our_cost = std::min(our_cost, nanoseconds_each(ours, all));
        bare_cost = std::min(bare_cost, nanoseconds_each(bare, all));
    }
    // The limit is printed, not enforced. With 1000 ns for the bare cipher it is 1500 ns, and 1300
    // ns of ours gives a ratio of 1.30.
    fmt::print("voice packet out and in: {:.0f} ns (floor: {:.0f} ns, limit: {:.0f} ns)\n", our_cost, bare_cost,
               1.5 * bare_cost);
    fmt::print("times the bare cipher: {:.2f} (floor: 1, limit: 1.5)\n", our_cost / bare_cost);
}
