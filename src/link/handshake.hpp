#pragma once
#include "identity/identity.hpp"
#include "link/connection.hpp"
#include "protocol/init.hpp"

// What the client says until it is on the server, step by step.
namespace orvane_yorn::link {

// What is new in each attempt.
struct Chance {
    std::uint32_t time; // seconds since 1970
    std::string a0; // 4 bytes
    std::string alpha; // 10 bytes
    std::string secret; // a scalar, for the newer key agreement

    static Chance fresh();
};

// The client's payloads of the first handshake. Each answer of the server is given without its step number;
// nothing comes of one that has the wrong size.
std::string init_step_0(std::uint32_t version, const Chance& chance);
std::optional<std::string> init_step_2(std::uint32_t version, std::string_view step_1);
std::optional<protocol::Puzzle> read_puzzle(std::string_view step_3);
std::string init_step_4(std::uint32_t version, std::string_view step_3, std::string_view solution, const Chance& chance,
                        const identity::Identity& identity);

struct AgreedKeys {
    std::string shared_iv;
    std::optional<std::string> reply; // goes out under the first key
};

// From the server's answer to "clientinitiv". The root key is hexadecimal; "" is the usual one.
Result<AgreedKeys> agree_on_keys(const codec::ParsedCommand& answer, const Chance& chance,
                                 const identity::Identity& identity, std::string_view root_key);

std::string client_init(const ConnectParams& params);

} // namespace orvane_yorn::link
