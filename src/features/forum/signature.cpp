#include "features/forum/signature.hpp"

#include "base/text.hpp"

#include <botan/data_src.h>
#include <botan/pubkey.h>
#include <botan/x509_key.h>

namespace orvane_yorn::features::forum {
namespace {

bool has_signed(const std::string& key, std::string_view text, std::string_view signature)
try {
    Botan::DataSource_Memory source(key);
    const std::unique_ptr<Botan::Public_Key> parsed(Botan::X509::load_key(source));
    if (parsed->algo_name() != "RSA")
        return false;
    Botan::PK_Verifier verifier(*parsed, "EMSA3(SHA-256)");
    auto bytes = [](std::string_view of) { return reinterpret_cast<const std::uint8_t*>(of.data()); };
    return verifier.verify_message(bytes(text), text.size(), bytes(signature), signature.size());
} catch (const std::exception&) {
    return false;
}

} // namespace

std::string from_loose_base64(std::string_view text)
{
    std::string digits = replace_all(replace_all(respaced(text, ""), "-", "+"), "_", "/");
    digits.erase(digits.find_last_not_of('=') + 1);
    digits.append((4 - digits.size() % 4) % 4, '=');
    return from_base64(digits).value_or("");
}

std::vector<std::string> public_keys(std::string_view pem)
{
    constexpr std::string_view begin = "-----BEGIN PUBLIC KEY-----", end = "-----END PUBLIC KEY-----";
    std::vector<std::string> keys;
    for (std::size_t start = 0; (start = pem.find(begin, start)) != pem.npos;) {
        const std::size_t stop = pem.find(end, start);
        if (stop == pem.npos)
            break;
        keys.emplace_back(pem.substr(start, stop + end.size() - start));
        start = stop;
    }
    return keys;
}

bool verify_signature(const std::vector<std::string>& keys, std::string_view text, std::string_view signature)
{
    const std::string bytes = from_loose_base64(signature);
    return !bytes.empty()
        && std::ranges::any_of(keys, [&](const std::string& key) { return has_signed(key, text, bytes); });
}

} // namespace orvane_yorn::features::forum
