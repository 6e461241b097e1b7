/*
 * Holds keys, security levels, signatures and key agreement against the known answers of the
 * handshake vectors, and checks what is refused. The fixture builds one client identity from a
 * known secret; most tests start from its texts, and the one for new identities uses random keys.
 */
#include "identity/identity.hpp"

#include "support/vectors.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace identity;
using namespace std::chrono_literals;

// The order of the members matters: client is built from known, so known has to be declared first.
struct Identities : testing::Test {
    const json known = known_answers("handshake");
    const Identity client = Identity::from_signing({unhex(known["identities"]["client"]["secret"])}, 0);
};

TEST_F(Identities, ASecretGivesItsKnownTexts)
{
    for (const json& one : known["identities"]) {
        const Identity made = Identity::from_signing({unhex(one["secret"])}, 0);
        EXPECT_EQ(json(made.private_key), one["privateKey"]);
        EXPECT_EQ(json(made.public_key), one["publicKey"]);
        EXPECT_EQ(json(made.unique_id), one["uniqueId"]);
        EXPECT_EQ(made.key_offset, 0u);
    }
}

TEST_F(Identities, APrivateKeyIsReadInBothFormsAndNothingElseIs)
{
    for (const std::string& text :
         {client.private_key, " \n" + client.private_key + "\t", to_base64(client.private_key)})
        EXPECT_EQ(Identity::parse(text).value().unique_id, client.unique_id);

    // The private key's text is itself Base64. Decoding it once gives the bytes that are then
    // damaged, cut short and lengthened.
    const std::string bytes = *from_base64(client.private_key);
    std::string damaged = bytes;
    // One flipped bit keeps the length, so only a check of the content can refuse this key.
    damaged.back() ^= 1;
    for (const std::string& text : {std::string(), std::string("no key"), client.public_key, to_base64(damaged),
                                    to_base64(bytes.substr(0, 90)), to_base64(bytes + "x")})
        EXPECT_FALSE(Identity::parse(text)) << text;
}

TEST_F(Identities, ANewOneReachesItsLevelAndCanBeReadBack)
{
    const Identity made = Identity::from_signing(SigningKey::random(), 8);
    // The offset that ends the search may give more than the 8 bits asked for, so equality would
    // fail now and then.
    EXPECT_GE(made.security_level, 8);
    EXPECT_EQ(security_bits(made.public_key, made.key_offset), made.security_level);
    EXPECT_EQ(Identity::parse(made.private_key).value().public_key, made.public_key);
    EXPECT_NE(made.key.secret, SigningKey::random().secret);
}

TEST_F(Identities, SecurityLevelsAreTheKnownOnes)
{
    // The vectors keep the offsets as text, and stoull reads them in full width.
    for (const json& one : known["securityLevels"]["levels"])
        EXPECT_EQ(security_bits(client.public_key, std::stoull(one["keyOffset"].get<std::string>())), one["level"]);
}

TEST_F(Identities, TheSearchTakesTheFirstOffsetWithinItsLimits)
{
    // The limit is inclusive: offset 358 is the first with level 12, and a search that ends at 357
    // finds nothing.
    EXPECT_EQ(search_offset(client.public_key, {12, 358}), (FoundOffset{358, 12}));
    EXPECT_FALSE(search_offset(client.public_key, {12, 357}));
    // Level 100 is out of practical reach, so this search and the next can end soon only by their
    // time limit or stop token.
    EXPECT_FALSE(search_offset(client.public_key, {.target_level = 100, .time_limit = 0ms}));
    std::stop_source search;
    search.request_stop();
    EXPECT_FALSE(search_offset(client.public_key, {.target_level = 100, .given_up = search.get_token()}));
}

TEST_F(Identities, SignaturesAndAgreementsHoldWithOtherImplementations)
{
    const json& newer = known["newer"];
    const std::string omega = newer["omega"];
    EXPECT_TRUE(verify(omega, unbase64(newer["l"]), unbase64(newer["proof"])));
    // The same text and proof must fail with another public key, and a malformed proof gives false
    // as well.
    EXPECT_FALSE(verify(client.public_key, unbase64(newer["l"]), unbase64(newer["proof"])));
    EXPECT_FALSE(verify(omega, unbase64(newer["l"]), "junk"));
    EXPECT_TRUE(verify(client.public_key, "text", client.sign("text")));

    EXPECT_EQ(client.agree(omega), unhex(known["older"]["ecdhX"]));
    // For these keys agree gives an empty result, not a secret that a handshake could go on with.
    for (const json& bad : known["omegasToRefuse"])
        EXPECT_FALSE(client.agree(bad["omega"].get<std::string>())) << bad["name"];
}

TEST(Passwords, AreHashedUnlessBlankOrAPlaceholder)
{
    EXPECT_EQ(hash_password(" abc\n"), "qZs+LnfWnPs2YfGwvWKTgQeC5O4=");
    // The placeholder is also recognised with spaces around it. An empty result means that there
    // is no password.
    for (const char* none : {"", "  ", "optional", " Serverpasswort "})
        EXPECT_EQ(hash_password(none), "");
}

} // namespace
} // namespace orvane_yorn::tests
