#include "link/handshake.hpp"

#include "support/vectors.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using namespace link;
using protocol::Direction;

struct Handshake : testing::Test {
    // The known answer of that way, with some properties replaced.
    Result<AgreedKeys> agree(const char* way, Row changes = {}) const
    {
        codec::ParsedCommand answer = codec::parse(known[way]["answer"].get<std::string>()).front();
        changes.merge(answer.row);
        return agree_on_keys({answer.name, changes}, chance, client, known["newer"]["rootKey"].get<std::string>());
    }

    const json known = known_answers("handshake");
    const identity::Identity client =
        identity::Identity::from_signing({unhex(known["identities"]["client"]["secret"])}, 0);
    const Chance chance{known["init"]["time"], unhex(known["init"]["A0"]), unbase64(known["older"]["alpha"]),
                        unhex(known["newer"]["clientSecret"])};
};

TEST_F(Handshake, TheInitPacketsAreTheKnownOnes)
{
    const json& packets = known["init"]["packets"];
    const std::uint32_t version = known["init"]["version"];
    auto sent = [](const std::string& payload) { return json(to_hex(init_packet(Direction::ToServer, payload))); };
    auto answer = [&](int step) {
        const std::string datagram = unhex(packets[step]);
        const protocol::Packet packet = read_packet(Direction::FromServer, datagram).value();
        EXPECT_TRUE(is_init(packet));
        return std::string(packet.payload.substr(1));
    };
    EXPECT_EQ(sent(init_step_0(version, chance)), packets[0]);
    EXPECT_EQ(sent(init_step_2(version, answer(1)).value()), packets[2]);
    EXPECT_EQ(sent(init_step_4(version, answer(3), solve(read_puzzle(answer(3)).value()).value(), chance, client)),
              packets[4]);
    EXPECT_FALSE(init_step_2(version, answer(3)));
    EXPECT_FALSE(read_puzzle(answer(1)));
}

TEST_F(Handshake, TheOlderAgreementGivesTheKnownKeys)
{
    const AgreedKeys keys = agree("older").value();
    EXPECT_EQ(keys.shared_iv, unhex(known["older"]["sharedIv"]));
    EXPECT_FALSE(keys.reply);

    EXPECT_FALSE(agree("older", {{"alpha", known["older"]["beta"]}}));
    EXPECT_FALSE(agree("older", {{"beta", "AAAA"}}));
    for (const json& bad : known["omegasToRefuse"])
        EXPECT_FALSE(agree("older", {{"omega", bad["omega"]}})) << bad["name"];
}

TEST_F(Handshake, TheNewerAgreementGivesTheKnownKeys)
{
    const json& newer = known["newer"];
    const AgreedKeys keys = agree("newer").value();
    EXPECT_EQ(keys.shared_iv, unhex(newer["sharedIv"]));
    codec::ParsedCommand reply = codec::parse(keys.reply.value()).front();
    EXPECT_EQ(reply.name, "clientek");
    EXPECT_EQ(json(reply.row["ek"]), newer["ek"]);
    // Signatures differ each time; ours and the known one must be over the same bytes.
    for (const json& proof : {json(reply.row["proof"]), newer["ekProof"]})
        EXPECT_TRUE(
            identity::verify(client.public_key, unbase64(newer["ek"]) + unbase64(newer["beta"]), unbase64(proof)));

    EXPECT_FALSE(agree("newer", {{"proof", newer["ekProof"]}}));
    EXPECT_FALSE(agree("newer", {{"beta", known["older"]["beta"]}}));
    for (const json& bad : known["omegasToRefuse"])
        EXPECT_FALSE(agree("newer", {{"omega", bad["omega"]}})) << bad["name"];
    const auto server = identity::Identity::from_signing({unhex(known["identities"]["server"]["secret"])}, 0);
    for (const json& bad : known["licencesToRefuse"])
        EXPECT_THAT(
            std::string(
                agree("newer", {{"l", bad["l"]}, {"proof", to_base64(server.sign(unbase64(bad["l"])))}}).error().key),
            testing::StartsWith("error.licence"));
}

TEST(ClientInit, NamesEverythingInOrderWithPasswordsHashed)
{
    ConnectParams params{.nickname = "mika b",
                         .key_offset = 344,
                         .password = "abc",
                         .default_channel = "ch-12",
                         .channel_password = "optional",
                         .privilege_key = "key",
                         .hardware_id = "1,2"};
    EXPECT_EQ(
        client_init(params),
        R"(clientinit client_nickname=mika\sb client_version=4.3.3\sOrvane\sYorn client_platform=Linux )"
        R"(client_input_hardware=1 client_output_hardware=1 client_default_channel=\/12 )"
        R"(client_default_channel_password client_server_password=qZk+NkcGgWq6PiVxeFDCbJzQ2J0= client_meta_data )"
        R"(client_version_sign client_key_offset=344 client_nickname_phonetic client_default_token=key hwid=1,2)");

    params.default_channel = "ch-at/Room";
    params.client_version = {"1.0", "Other", "signed"};
    EXPECT_THAT(codec::parse(client_init(params)).front().row,
                testing::IsSupersetOf(Row{{"client_default_channel", "ch-at/Room"},
                                          {"client_version", "1.0"},
                                          {"client_platform", "Other"},
                                          {"client_version_sign", "signed"}}));
}

} // namespace
} // namespace orvane_yorn::tests
