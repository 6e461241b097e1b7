/*
 * Derives a server's key from its licence and supplies the curve arithmetic of the key agreement.
 * read_licence cuts the bytes into blocks and hashes each into a scalar; walk_licence then starts
 * at the root key and adds each block's key times that scalar. random_scalar and point_of make a
 * private and a public value, multiply combines one side's scalar with a point, and shared_iv
 * mixes a hash with both sides' random parts.
 */
#include "protocol/licence.hpp"

#include "base/system.hpp"
#include "protocol/bytes.hpp"
#include "protocol/hash.hpp"

#include <algorithm>
#include <sodium.h>

namespace orvane_yorn::protocol {
namespace {

constexpr std::uint8_t licence_version = 1;
// Each block costs a multiplication on the curve; servers have three or four.
constexpr std::size_t most_blocks = 16;

// The offset and the lengths ahead of the texts have not been checked against a real server, so the times decide
// nothing.
constexpr std::int64_t time_offset = 0x50e22700;
// numbers is how many bytes to skip after the times; has_text means that a text ending in a zero
// byte follows them.
struct Layout {
    std::uint8_t type;
    std::size_t numbers;
    bool has_text;
};
constexpr Layout layouts[] = {{0, 4, true}, {2, 5, true}, {32, 0, false}}; // issuer, server, session

std::string reduced(std::string wide)
{
    // libsodium reduces 64 bytes. The zeros added to a shorter input are its highest bytes, as
    // scalars are little-endian, and leave its value unchanged.
    wide.resize(crypto_core_ed25519_NONREDUCEDSCALARBYTES);
    std::string scalar(point_size, 0);
    crypto_core_ed25519_scalar_reduce(writable(scalar), octets(wide));
    return scalar;
}

std::string scalar_of(std::string_view block)
{
    // The hash leaves out the block's first byte, the key type.
    std::string clamped = sha512(block.substr(1)).substr(0, point_size);
    // Clears the lowest three bits; the next line clears the top two and sets the second highest,
    // so a last byte of 0xff becomes 0x7f. This has to happen before the reduction, which changes
    // the bits again.
    clamped.front() &= ~7;
    clamped.back() = static_cast<char>((clamped.back() & 0x3f) | 0x40);
    return reduced(clamped);
}

// key type u8 (0), key 32, block type u8, not before u32, not after u32, what the type brings
std::optional<LicenceBlock> read_block(Reader& reader)
{
    const std::string_view start = reader.rest();
    const auto key_type = reader.number<std::uint8_t>();
    LicenceBlock block{std::string(reader.take(point_size))};
    const Layout* layout = std::ranges::find(layouts, reader.number<std::uint8_t>(), &Layout::type);
    block.not_before = reader.number<std::uint32_t>() + time_offset;
    block.not_after = reader.number<std::uint32_t>() + time_offset;
    // An unknown type has no layout to follow, so this check must come before layout is used.
    if (key_type != 0 || layout == std::end(layouts))
        return {};
    reader.take(layout->numbers);
    // Takes the text with its zero byte. Without one, the count is one more than what is left, so
    // the reader overruns and the block is refused below.
    if (layout->has_text)
        reader.take(std::min(reader.rest().find('\0'), reader.rest().size()) + 1);
    if (!reader.ok())
        return {};
    // The scalar depends on exactly the bytes this block used up, which is why start was kept.
    block.scalar = scalar_of(start.substr(0, start.size() - reader.rest().size()));
    return block;
}

} // namespace

Result<std::vector<LicenceBlock>> read_licence(std::string_view bytes)
{
    Reader reader(bytes);
    if (reader.number<std::uint8_t>() != licence_version)
        return fail("error.licenceVersion");
    std::vector<LicenceBlock> blocks;
    // The body runs at least once, so a licence without blocks is refused.
    do {
        std::optional<LicenceBlock> block = read_block(reader);
        if (!block || blocks.size() == most_blocks)
            return fail("error.licenceUnreadable");
        blocks.push_back(std::move(*block));
    } while (!reader.rest().empty());
    return blocks;
}

Result<std::string> walk_licence(const std::vector<LicenceBlock>& blocks, std::string_view root_key)
{
    // The root key is expected as 32 raw bytes, not as hexadecimal text.
    if (root_key.size() != point_size || !crypto_core_ed25519_is_valid_point(octets(root_key)))
        return fail("error.rootKeyInvalid");
    std::string key(root_key);
    for (const LicenceBlock& block : blocks) {
        const std::optional<std::string> step = multiply(block.scalar, block.key);
        if (!step || crypto_core_ed25519_add(writable(key), octets(key), octets(*step)) != 0)
            return fail("error.licenceKeyInvalid");
    }
    return key;
}

std::string random_scalar()
{
    // Reducing 64 random bytes instead of 32 keeps the result practically even over all scalars.
    return reduced(random_bytes(crypto_core_ed25519_NONREDUCEDSCALARBYTES));
}

std::string point_of(std::string_view scalar)
{
    std::string point(point_size, 0);
    // The scalar must have 32 bytes. It is used unclamped, since clamping would change a reduced
    // scalar.
    crypto_scalarmult_ed25519_base_noclamp(writable(point), octets(scalar));
    return point;
}

std::optional<std::string> multiply(std::string_view scalar, std::string_view point)
{
    std::string product(point_size, 0);
    if (point.size() != point_size
        || crypto_scalarmult_ed25519_noclamp(writable(product), octets(scalar), octets(point)) != 0)
        return {};
    return product;
}

std::string shared_iv(std::string hash, std::string_view alpha, std::string_view beta)
{
    const std::string mask = std::string(alpha).append(beta);
    // With an alpha of 10 bytes, beta begins at hash[10]. Bytes beyond the shorter of hash and
    // mask stay as they are.
    for (std::size_t at = 0; at < std::min(hash.size(), mask.size()); ++at)
        hash[at] ^= mask[at];
    return hash;
}

} // namespace orvane_yorn::protocol
