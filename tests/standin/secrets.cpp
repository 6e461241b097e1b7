/*
 * Plays the server's part in the key agreement. Either offer function reads the client's opening
 * and makes the line that answers it. The older way has its shared IV at once; the newer one gets
 * it from `finish_newer`, which needs the same `Offer` again along with the client's reply. The
 * server's identity and the root are the same in each run, while the betas and the licence's keys
 * are random for each offer.
 */
#include "standin/secrets.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "link/command.hpp"
#include "protocol/bytes.hpp"
#include "protocol/hash.hpp"
#include "protocol/licence.hpp"
#include "standin/server.hpp"

#include <sodium.h>

namespace orvane_yorn::standin {
namespace {

using namespace protocol;

// Made-up keys that guard nothing. They are fixed, so that a stand-in that comes back is the same server.
std::string root_secret()
{
    // The last byte is the highest one of the scalar. A 1 there keeps the number below the group's
    // order, which is a little above 2 to the power of 252.
    return sha256("stand-in root").substr(0, point_size - 1) + '\1';
}

const identity::Identity& own_identity()
{
    static const identity::Identity own = identity::Identity::from_signing({sha256("stand-in server")}, 0);
    return own;
}

std::string block(std::string_view secret, std::uint8_t type, std::string_view content)
{
    std::string bytes = '\0' + point_of(secret);
    append(bytes, type);
    append<std::uint32_t>(bytes, 0);
    append<std::uint32_t>(bytes, 0xa3a43000);
    return bytes.append(content);
}

// As the client adds up points, the owner of the root adds up their secrets.
std::pair<std::string, std::string> licence_and_secret()
{
    const std::string secrets[] = {random_scalar(), random_scalar(), random_scalar()};
    // The long name makes the answer longer than a packet, as real ones often are.
    const std::string licence = '\1' + block(secrets[0], 0, std::string(4, 0) + to_hex(random_bytes(60)) + '\0')
        + block(secrets[1], 2, std::string(5, 0) + "Stand-in" + '\0') + block(secrets[2], 32, "");
    // Reading the licence back gives the scalar of each block, by which that block's secret is
    // multiplied.
    const std::vector<LicenceBlock> blocks = read_licence(licence).value();
    std::string sum = root_secret(), step(point_size, 0);
    for (std::size_t at = 0; at < blocks.size(); ++at) {
        // With h for the scalars and s for the secrets, the sum is root + h0*s0 + h1*s1 + h2*s2,
        // modulo the order. Its point is what the client gets from the public points, so blocks
        // and secrets have to be in the same order.
        crypto_core_ed25519_scalar_mul(writable(step), octets(blocks[at].scalar), octets(secrets[at]));
        crypto_core_ed25519_scalar_add(writable(sum), octets(sum), octets(step));
    }
    return {licence, sum};
}

std::optional<Offer> begin_offer(const Row& opening, std::size_t beta_size)
{
    // Broken base64 becomes an empty string and fails the test of the length.
    const std::string alpha = from_base64(arg(opening, "alpha")).value_or("");
    if (alpha.size() != 10)
        return {};
    return Offer{.alpha = alpha, .beta = random_bytes(beta_size), .client_key = arg(opening, "omega")};
}

} // namespace

std::string root_key()
{
    return to_hex(point_of(root_secret()));
}

std::optional<Offer> offer_older(const Row& opening)
{
    std::optional<Offer> offer = begin_offer(opening, 10);
    const std::optional<std::string> x = own_identity().agree(arg(opening, "omega"));
    // `begin_offer` tests alpha only; a malformed key shows here, in a failed `agree`.
    if (!offer || !x)
        return {};
    offer->shared_iv = shared_iv(sha1(*x), offer->alpha, offer->beta);
    offer->line = link::build_command(
        {"initivexpand",
         {{"alpha", to_base64(offer->alpha)}, {"beta", to_base64(offer->beta)}, {"omega", own_identity().public_key}}});
    return offer;
}

std::optional<Offer> offer_newer(const Row& opening)
{
    std::optional<Offer> offer = begin_offer(opening, 54);
    if (!offer)
        return {};
    const auto [licence, secret] = licence_and_secret();
    offer->secret = secret;
    offer->line = link::build_command({"initivexpand2",
                                       {{"l", to_base64(licence)},
                                        {"beta", to_base64(offer->beta)},
                                        {"omega", own_identity().public_key},
                                        {"ot", "1"},
                                        {"proof", to_base64(own_identity().sign(licence))},
                                        {"tvd", ""}}});
    return offer;
}

std::optional<std::string> finish_newer(const Offer& offer, const Row& reply)
{
    const std::string point = from_base64(arg(reply, "ek")).value_or("");
    const std::optional<std::string> product = multiply(offer.secret, point);
    // The signature covers the client's point and this offer's beta, so a reply made for another
    // offer does not pass. It is checked with the key from the opening.
    if (!product
        || !identity::verify(offer.client_key, point + offer.beta, from_base64(arg(reply, "proof")).value_or("")))
        return {};
    return shared_iv(sha512(*product), offer.alpha, offer.beta);
}

} // namespace orvane_yorn::standin
