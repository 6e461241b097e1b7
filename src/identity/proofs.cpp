/*
 * Measures the level of a key offset, searches for an offset that reaches a wanted level, and
 * hashes passwords for sending. The level comes from SHA-1 over the key's text followed by the
 * offset in decimal digits. Levels keeps the hash state behind the key's text, and the search
 * copies that state for each offset.
 */
#include "identity/identity.hpp"

#include "base/text.hpp"
#include "protocol/bytes.hpp"
#include "protocol/hash.hpp"

#include <bit>
#include <botan/hash.h>
#include <fmt/format.h>

namespace orvane_yorn::identity {
namespace {

// The levels of one key. Its text is hashed once.
class Levels {
public:
    explicit Levels(std::string_view public_key) { start->update(protocol::octets(public_key), public_key.size()); }

    std::uint8_t at(std::uint64_t key_offset) const
    {
        const fmt::format_int digits(key_offset);
        const auto hash = start->copy_state();
        hash->update(protocol::octets({digits.data(), digits.size()}), digits.size());
        std::uint8_t digest[20];
        hash->final(digest);
        std::uint8_t level = 0;
        for (std::uint8_t byte : digest) {
            // A zero byte counts 8 and the next one is looked at too; the first other byte adds
            // its lowest zero bits and ends the count. 00 00 04 gives 8 + 8 + 2 = 18.
            level += std::countr_zero(byte);
            if (byte != 0)
                break;
        }
        return level;
    }

private:
    const std::unique_ptr<Botan::HashFunction> start = Botan::HashFunction::create_or_throw("SHA-1");
};

} // namespace

std::uint8_t security_bits(std::string_view public_key, std::uint64_t key_offset)
{
    return Levels(public_key).at(key_offset);
}

std::optional<FoundOffset> search_offset(std::string_view public_key, const OffsetSearch& search)
{
    constexpr std::uint64_t block = 200'000;
    const auto begun = std::chrono::steady_clock::now();
    const Levels levels(public_key);
    for (std::uint64_t offset = 0;; ++offset) {
        if (const std::uint8_t level = levels.at(offset); level >= search.target_level)
            return FoundOffset{offset, level};
        // Tested before the counter moves on, so the last offset is tried too and the largest
        // possible one doesn't wrap round to 0.
        if (offset == search.last_offset)
            return {};
        // The clock and the stop request are first looked at after offset 199,999; a search that
        // ends earlier heeds neither.
        if (offset % block != block - 1)
            continue;
        const bool is_late = search.time_limit && std::chrono::steady_clock::now() - begun > *search.time_limit;
        if (is_late || search.given_up.stop_requested())
            return {};
    }
}

std::string hash_password(std::string_view text)
{
    const std::string_view password = trim(text);
    // The comparison is exact after trimming: " optional " gives "", but "Optional" is hashed.
    if (password.empty() || password == "optional" || password == "Serverpasswort")
        return "";
    return to_base64(protocol::sha1(password));
}

} // namespace orvane_yorn::identity
