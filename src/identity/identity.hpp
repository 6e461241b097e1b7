#pragma once
#include "base/result.hpp"

#include <chrono>
#include <cstdint>
#include <limits>
#include <optional>
#include <stop_token>
#include <string_view>

namespace orvane_yorn::identity {

// The secret of a key on P-256: 32 bytes, big-endian, from 1 up to the group's order.
struct SigningKey {
    std::string secret;

    static SigningKey random();
};

// Who the user is to a server. Key texts are base64 of a DER sequence: a flag, 32, x, y and, if private, the secret.
struct Identity {
    SigningKey key;
    std::string private_key;
    std::string public_key;
    std::string unique_id;
    std::uint64_t key_offset = 0;
    std::uint8_t security_level = 0;

    // With the first offset that reaches the level, or with offset 0 when none of the first five million does.
    static Identity from_signing(const SigningKey& key, std::uint8_t minimum_level);
    // A private-key text, also one that is in base64 once more. The offset is 0.
    static Result<Identity> parse(std::string_view text);

    // ECDSA with SHA-256, DER-encoded.
    std::string sign(std::string_view bytes) const;
    // The x of the Diffie-Hellman point, 32 bytes. Nothing when the text is no public key.
    std::optional<std::string> agree(std::string_view other_public_key) const;
};

bool verify(std::string_view public_key, std::string_view bytes, std::string_view signature);
std::string unique_id(std::string_view public_key);

std::uint8_t security_bits(std::string_view public_key, std::uint64_t key_offset);

struct OffsetSearch {
    std::uint8_t target_level = 0;
    std::uint64_t last_offset = std::numeric_limits<std::uint64_t>::max();
    // Looked at after every 200,000 offsets.
    std::optional<std::chrono::milliseconds> time_limit;
    std::stop_token given_up;
};

struct FoundOffset {
    std::uint64_t key_offset;
    std::uint8_t security_level;

    bool operator==(const FoundOffset&) const = default;
};

// The first offset from 0 whose level reaches the target. Each level doubles the work: this belongs on the pool.
std::optional<FoundOffset> search_offset(std::string_view public_key, const OffsetSearch& search);

// A server's or a channel's password as it is sent. Blank ones and the dialogs' placeholders give "".
std::string hash_password(std::string_view text);

} // namespace orvane_yorn::identity
