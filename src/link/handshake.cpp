#include "link/handshake.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "link/command.hpp"
#include "link/refusals.hpp"
#include "platform/build.hpp"
#include "protocol/bytes.hpp"
#include "protocol/hash.hpp"
#include "protocol/licence.hpp"

namespace orvane_yorn::link {
namespace {

using namespace protocol;

constexpr std::size_t a0_size = 4, a1_size = 16, a2_size = 100;
constexpr std::size_t alpha_size = 10, older_beta_size = 10, newer_beta_size = 54;

std::string begin_step(std::uint32_t version, std::uint8_t step)
{
    std::string payload;
    append(payload, version);
    append(payload, step);
    return payload;
}

std::string bytes_in(const Row& row, std::string_view property)
{
    return from_base64(arg(row, property)).value_or("");
}

auto malformed_answer()
{
    return fail("error.keyExchangeInvalid");
}

// initivexpand alpha=… beta=… omega=…
Result<AgreedKeys> agree_the_older_way(const Row& answer, const Chance& chance, const identity::Identity& identity)
{
    const std::string beta = bytes_in(answer, "beta");
    const std::optional<std::string> x = identity.agree(arg(answer, "omega"));
    if (!x || bytes_in(answer, "alpha") != chance.alpha || beta.size() != older_beta_size)
        return malformed_answer();
    return AgreedKeys{shared_iv(sha1(*x), chance.alpha, beta)};
}

// initivexpand2 l=… beta=… omega=… ot=1 proof=… tvd
// clientek ek=… proof=…
Result<AgreedKeys> agree_the_newer_way(const Row& answer, const Chance& chance, const identity::Identity& identity,
                                       std::string_view root_key)
{
    const std::string licence = bytes_in(answer, "l"), beta = bytes_in(answer, "beta");
    if (!identity::verify(arg(answer, "omega"), licence, bytes_in(answer, "proof")))
        return fail("error.signatureInvalid");
    const std::vector<LicenceBlock> blocks = TRY(read_licence(licence));
    const std::string server_key = TRY(walk_licence(blocks, from_hex(root_key).value_or("")));
    const std::optional<std::string> product = multiply(chance.secret, server_key);
    if (!product || beta.size() != newer_beta_size)
        return malformed_answer();
    const std::string own = point_of(chance.secret);
    return AgreedKeys{
        shared_iv(sha512(*product), chance.alpha, beta),
        build_command({"clientek", {{"ek", to_base64(own)}, {"proof", to_base64(identity.sign(own + beta))}}})};
}

// The page calls a channel "ch-N", the server "/N".
std::string channel_on_the_wire(const std::string& channel)
{
    const bool is_id =
        channel.starts_with("ch-") && channel.size() > 3 && channel.find_first_not_of("0123456789", 3) == channel.npos;
    return is_id ? "/" + channel.substr(3) : channel;
}

} // namespace

Chance Chance::fresh()
{
    return {static_cast<std::uint32_t>(now_ms() / 1000), random_bytes(a0_size), random_bytes(alpha_size),
            random_scalar()};
}

// version u32, 0, time u32, A0, 8 zero bytes
std::string init_step_0(std::uint32_t version, const Chance& chance)
{
    std::string payload = begin_step(version, 0);
    append(payload, chance.time);
    return payload + chance.a0 + std::string(8, 0);
}

// server: 1, A1, A0 reversed
// client: version u32, 2, the same
std::optional<std::string> init_step_2(std::uint32_t version, std::string_view step_1)
{
    if (step_1.size() != a1_size + a0_size)
        return {};
    return begin_step(version, 2).append(step_1);
}

// 3, x, n, level u32, A2
std::optional<Puzzle> read_puzzle(std::string_view step_3)
{
    Reader reader(step_3);
    Puzzle puzzle{std::string(reader.take(puzzle_number_size)), std::string(reader.take(puzzle_number_size)),
                  reader.number<std::uint32_t>()};
    return reader.rest().size() == a2_size ? std::optional(puzzle) : std::nullopt;
}

// version u32, 4, x, n, level u32, A2, y, clientinitiv alpha=… omega=… ot=1 ip
std::string init_step_4(std::uint32_t version, std::string_view step_3, std::string_view solution, const Chance& chance,
                        const identity::Identity& identity)
{
    const Command opening{
        "clientinitiv", {{"alpha", to_base64(chance.alpha)}, {"omega", identity.public_key}, {"ot", "1"}, {"ip", ""}}};
    return begin_step(version, 4).append(step_3).append(solution).append(build_command(opening));
}

Result<AgreedKeys> agree_on_keys(const codec::ParsedCommand& answer, const Chance& chance,
                                 const identity::Identity& identity, std::string_view root_key)
{
    if (answer.name == "initivexpand")
        return agree_the_older_way(answer.row, chance, identity);
    if (answer.name == "initivexpand2")
        return agree_the_newer_way(answer.row, chance, identity, root_key.empty() ? usual_root_key : root_key);
    return answer.name == "error" ? fail(server_error(answer.row)) : malformed_answer();
}

std::string client_init(const ConnectParams& params)
{
    // The page shows a client's first word as its version.
    const ClientVersion own{platform::app_version().text() + " Orvane Yorn", "Linux"};
    const ClientVersion version = params.client_version.value_or(own);
    return build_command({"clientinit",
                          {{"client_nickname", params.nickname},
                           {"client_version", version.version},
                           {"client_platform", version.platform},
                           {"client_input_hardware", "1"},
                           {"client_output_hardware", "1"},
                           {"client_default_channel", channel_on_the_wire(params.default_channel)},
                           {"client_default_channel_password", identity::hash_password(params.channel_password)},
                           {"client_server_password", identity::hash_password(params.password)},
                           {"client_meta_data", ""},
                           {"client_version_sign", version.sign},
                           {"client_key_offset", params.key_offset},
                           {"client_nickname_phonetic", ""},
                           {"client_default_token", params.privilege_key},
                           {"hwid", params.hardware_id}}});
}

} // namespace orvane_yorn::link
