#pragma once
#include "platform/http.hpp"
#include "resolve/resolve.hpp"
#include "store/store.hpp"

namespace orvane_yorn::resolve {

inline constexpr std::string_view nicknames_path = "/api/server-nickname.php";

// The directory of all server nicknames, as their service publishes it. A copy in the data folder answers from the
// first moment after a start. The service never learns which name is looked for.
class Nicknames {
public:
    // An empty address switches the service off.
    Nicknames(store::Store& store, std::string service_address);

    // {"host", "port", "targetType"}, or null. Waits for the service only when the name is unknown.
    Task<json> entry(std::string nickname);
    Task<std::optional<Target>> find(std::string nickname);

    // One that the service has just taken in; its own directory follows in the background.
    void remember(std::string_view nickname, const json& entry);
    void refresh_in_background(bool force);

private:
    const json& look_up(std::string_view nickname);
    json& directory();
    Task<Result<>> fetch(bool force);
    Task<> refresh(bool force);

    const std::string url; // "" when the service is switched off
    store::Store& store;
    json document; // null until it is first needed
    Tasks tasks;
};

// "domain" or "ip".
std::string target_type(const json& item);
// The service's answer, an empty one as an empty object.
Result<json> read_envelope(const platform::HttpResponse& response);
// Why it says no, in its own words or else in these.
Error refusal_in(const json& envelope, Error otherwise);
Error service_failed(const platform::HttpResponse& response);
Error explained(const Error& transport_error);

} // namespace orvane_yorn::resolve
