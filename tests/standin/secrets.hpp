#pragma once
#include "base/row.hpp"
#include "identity/identity.hpp"

// The server's side of both key agreements.
namespace orvane_yorn::standin {

struct Offer {
    std::string line; // the answer to "clientinitiv"
    std::string alpha, beta;
    std::string client_key;
    std::string secret; // of the licence's last key
    std::optional<std::string> shared_iv; // the newer way needs "clientek" first
};

// From the row of "clientinitiv"; nothing when it is malformed.
std::optional<Offer> offer_older(const Row& opening);
std::optional<Offer> offer_newer(const Row& opening);
// The shared IV from the row of "clientek"; nothing when its proof is wrong.
std::optional<std::string> finish_newer(const Offer& offer, const Row& reply);

} // namespace orvane_yorn::standin
