/*
 * Does the P-256 work for identities with Botan: makes keys, writes and reads their texts, signs,
 * verifies and agrees on shared secrets. KeyNumbers stands between text and curve, with key_text
 * writing it and read_key reading it back. Public keys given to verify and agree both pass through
 * public_point, which turns bad input into nothing instead of an exception.
 */
#include "identity/identity.hpp"

#include "base/text.hpp"
#include "protocol/bytes.hpp"
#include "protocol/hash.hpp"

#include <botan/ber_dec.h>
#include <botan/der_enc.h>
#include <botan/ecdsa.h>
#include <botan/pubkey.h>
#include <botan/system_rng.h>

namespace orvane_yorn::identity {
namespace {

using Botan::BigInt;
using protocol::as_text;
using protocol::octets;

constexpr std::size_t key_bytes = 32;
constexpr std::uint64_t offsets_for_a_new_key = 5'000'000;
constexpr const char* signature_scheme = "EMSA1(SHA-256)";

Botan::EC_Group curve()
{
    return Botan::EC_Group("secp256r1");
}

BigInt number_of(const SigningKey& key)
{
    return BigInt(octets(key.secret), key.secret.size());
}

std::string bytes_of(const BigInt& number)
{
    // Small numbers are padded with zeros in front, so the result has 32 bytes whatever the value.
    // The copy into a string is needed because the encoded vector ends with this statement.
    return std::string(as_text(BigInt::encode_1363(number, key_bytes)));
}

struct KeyNumbers {
    BigInt x, y;
    std::optional<BigInt> secret;
};

// SEQUENCE { BIT STRING of one bit (set: private), INTEGER 32, INTEGER x, INTEGER y [, INTEGER secret] }
std::string key_text(const KeyNumbers& key)
{
    const std::uint8_t flag[] = {7, static_cast<std::uint8_t>(key.secret ? 0x80 : 0)}; // seven bits are unused
    std::vector<std::uint8_t> bytes;
    Botan::DER_Encoder encoder(bytes);
    // The flag goes in as raw contents, because it brings its own count of unused bits.
    encoder.start_cons(Botan::SEQUENCE).add_object(Botan::BIT_STRING, Botan::UNIVERSAL, flag, sizeof flag);
    encoder.encode(key_bytes).encode(key.x).encode(key.y);
    if (key.secret)
        encoder.encode(*key.secret);
    encoder.end_cons();
    return to_base64(as_text(bytes));
}

std::optional<KeyNumbers> read_key(std::string_view bytes)
try {
    Botan::BER_Decoder whole(octets(bytes), bytes.size());
    Botan::BER_Decoder members = whole.start_cons(Botan::SEQUENCE);
    const Botan::BER_Object flag = members.get_next_object();
    std::size_t size = 0;
    KeyNumbers key;
    members.decode(size).decode(key.x).decode(key.y);
    // The length has to be checked before the second byte is looked at below.
    if (!flag.is_a(Botan::BIT_STRING, Botan::UNIVERSAL) || flag.length() != 2 || size != key_bytes)
        return {};
    // The flag decides whether a secret is read. A secret behind a public flag is left over and
    // makes verify_end throw, as does anything after the sequence.
    if (flag.bits()[1] & 0x80)
        members.decode(key.secret.emplace());
    members.verify_end();
    whole.verify_end();
    return key;
} catch (const std::exception&) {
    return {};
}

std::optional<Botan::PointGFp> public_point(std::string_view text)
try {
    constexpr std::size_t longest_text = 200; // nesting costs the decoder stack
    const auto key = text.size() <= longest_text ? read_key(from_base64(text).value_or("")) : std::nullopt;
    // The text of a private key is refused here, although its x and y would do.
    if (!key || key->secret)
        return {};
    Botan::PointGFp point = curve().point(key->x, key->y);
    // Multiplying the own secret with a point that lies off the curve could give parts of the
    // secret away.
    return point.on_the_curve() ? std::optional(point) : std::nullopt;
} catch (const std::exception&) {
    return {};
}

} // namespace

SigningKey SigningKey::random()
{
    return {bytes_of(curve().random_scalar(Botan::system_rng()))};
}

Identity Identity::from_signing(const SigningKey& key, std::uint8_t minimum_level)
{
    std::vector<BigInt> scratch;
    const Botan::PointGFp point = curve().blinded_base_point_multiply(number_of(key), Botan::system_rng(), scratch);
    const BigInt x = point.get_affine_x(), y = point.get_affine_y();
    Identity made{key, key_text({x, y, number_of(key)}), key_text({x, y})};
    made.unique_id = identity::unique_id(made.public_key);
    // The last offset is included, so 4,999,999 makes five million tries from 0. A minimum level
    // of 0 is met by offset 0 at once, which is what parse relies on.
    if (auto found = search_offset(made.public_key, {minimum_level, offsets_for_a_new_key - 1}))
        made.key_offset = found->key_offset;
    // Worked out for the offset that was really taken: after a search without success this is the
    // level of offset 0, which is below the minimum.
    made.security_level = security_bits(made.public_key, made.key_offset);
    return made;
}

Result<Identity> Identity::parse(std::string_view text)
{
    constexpr std::size_t longest_text = 1000;
    const std::string bytes = trim(text).size() <= longest_text ? from_base64(trim(text)).value_or("") : "";
    std::optional<KeyNumbers> key = read_key(bytes);
    // If the text was in base64 twice, the decoded bytes are themselves the base64 text of the
    // key.
    if (!key)
        key = read_key(from_base64(trim(valid_utf8(bytes))).value_or(""));
    // The secret is checked before it is multiplied: 0 and anything from the group's order up are
    // no valid keys.
    if (!key || !key->secret || *key->secret < 1 || *key->secret >= curve().get_order())
        return fail("error.identityNoKey");
    // This works out x and y from the secret alone. Both sides of the comparison below are written
    // by key_text, so only the numbers count, not how the given text was encoded.
    Identity read = from_signing({bytes_of(*key->secret)}, 0);
    // A damaged secret would otherwise pass for somebody else's identity.
    if (read.private_key != key_text(*key))
        return fail("error.identityKeyDamaged");
    return read;
}

std::string Identity::sign(std::string_view bytes) const
{
    const Botan::ECDSA_PrivateKey own(Botan::system_rng(), curve(), number_of(key));
    Botan::PK_Signer signer(own, Botan::system_rng(), signature_scheme, Botan::DER_SEQUENCE);
    return std::string(as_text(signer.sign_message(octets(bytes), bytes.size(), Botan::system_rng())));
}

std::optional<std::string> Identity::agree(std::string_view other_public_key) const
{
    const auto other = public_point(other_public_key);
    if (!other)
        return {};
    std::vector<BigInt> scratch;
    // Both sides must get the same bytes, so an x with zeros in front keeps its full 32.
    return bytes_of(
        curve().blinded_var_point_multiply(*other, number_of(key), Botan::system_rng(), scratch).get_affine_x());
}

bool verify(std::string_view public_key, std::string_view bytes, std::string_view signature)
try {
    // Two integers of at most 33 bytes, each with 2 bytes in front, and 2 for the sequence: 2 * 35
    // + 2 = 72.
    constexpr std::size_t longest_signature = 72;
    const auto point = public_point(public_key);
    if (!point || signature.size() > longest_signature)
        return false;
    const Botan::ECDSA_PublicKey signer(curve(), *point);
    return Botan::PK_Verifier(signer, signature_scheme, Botan::DER_SEQUENCE)
        .verify_message(octets(bytes), bytes.size(), octets(signature), signature.size());
} catch (const std::exception&) {
    return false;
}

std::string unique_id(std::string_view public_key)
{
    // The hash is taken over the base64 text, not over the bytes it stands for.
    return to_base64(protocol::sha1(public_key));
}

} // namespace orvane_yorn::identity
