#pragma once
#include "resolve/resolve.hpp"
#include "store/store.hpp"

namespace orvane_yorn::resolve {

// The directory of all server nicknames, as their service publishes it. A copy in the data folder answers from the
// first moment after a start. The service never learns which name is looked for.
class Nicknames {
public:
    // An empty address switches the service off.
    Nicknames(store::Store& store, std::string service_address);

    // Waits for the service only when the name is unknown.
    Task<std::optional<Target>> find(std::string nickname);

private:
    std::optional<Target> look_up(std::string_view nickname) const;
    Task<Result<>> fetch(bool force);
    Task<> refresh();

    store::Store& store;
    const std::string service_address;
    json directory; // as its document; null until it is first needed
    Tasks tasks;
};

} // namespace orvane_yorn::resolve
