/*
 * Turns what the user typed into a short list of addresses to try in order. The text becomes a
 * host and perhaps a port, follow turns these into targets by nickname or service records, and
 * resolve looks up the addresses of each target. The look-ups come in from the caller, and
 * system_service and system_host do them with GLib's resolver. One that fails or takes too long
 * counts as having found nothing, so the next step still gets its turn.
 */
#include "resolve/resolve.hpp"

#include "base/sort.hpp"
#include "base/text.hpp"
#include "resolve/typed.hpp"
#include "runtime/wait.hpp"

#include <algorithm>

namespace orvane_yorn::resolve {
namespace {

// Holds for each look-up, not for the whole. Steps in a row add up: nickname, both services
// together, then up to three hosts can take about 25 seconds.
constexpr Loop::Time lookup_limit = 5s;
// Each of those that are dead keeps the user waiting.
constexpr std::size_t most_targets = 3, most_addresses = 6;

using FoundTargets = std::optional<std::vector<Target>>; // nothing when the look-up took too long

// A nickname or service records may name other hosts and ports than the typed ones.
Task<std::vector<Target>> follow(Typed typed, Lookups lookups)
{
    const std::vector plain{Target{typed.host, typed.port.value_or(default_port)}};
    // A typed port or address leaves nothing to look up, so the typed host is used as it stands.
    if (typed.port || is_ip(typed.host) || ascii_lower(typed.host) == "localhost")
        co_return plain;
    // A text with a dot is never a nickname, so nobody can take over a host's name.
    if (lookups.nickname && !typed.host.contains('.'))
        if (auto found = co_await within(lookup_limit, lookups.nickname(typed.host)); found && *found)
            co_return std::vector{**found};
    // Side by side: some routers never answer such questions.
    Tasks running;
    auto look_up = [&](const char* service) {
        return running.start(within(lookup_limit, lookups.service(service, typed.host)));
    };
    // Both are under way before the first is awaited, so together they take one limit at most. An
    // answer for ts3 wins even when dvk was faster.
    Later<FoundTargets> answers[] = {look_up("ts3"), look_up("dvk")};
    for (Later<FoundTargets>& answer : answers)
        if (const FoundTargets found = co_await answer; found && !found->empty())
            co_return *found;
    co_return plain;
}

} // namespace

std::string Address::text() const
{
    // An IPv6 address gets brackets, as in [::1]:9987, to set its own colons apart from the
    // port's.
    return ip.contains(':') ? fmt::format("[{}]:{}", ip, port) : fmt::format("{}:{}", ip, port);
}

// GLib gives null when the text is no IP address.
Ref<GSocketAddress> Address::socket_address() const
{
    return Ref<GSocketAddress>(g_inet_socket_address_new_from_string(ip.c_str(), port));
}

Task<std::vector<Target>> system_service(std::string service, std::string host)
{
    // GLib warns about a name that has no ASCII form.
    if (take_text(g_hostname_to_ascii(host.c_str())).empty())
        co_return std::vector<Target>();
    const Ref<GResolver> resolver(g_resolver_get_default());
    const Ref<GAsyncResult> result =
        co_await gio(g_resolver_lookup_service_async, resolver, service.c_str(), "udp", host.c_str());
    // The error isn't asked for: a failed look-up gives a null list, the loop doesn't run, and the
    // result is empty.
    GList* found = g_resolver_lookup_service_finish(resolver, result, nullptr);
    std::vector<Target> targets;
    for (GList* entry = found; entry; entry = entry->next) {
        auto* target = static_cast<GSrvTarget*>(entry->data);
        targets.push_back({g_srv_target_get_hostname(target), g_srv_target_get_port(target)});
    }
    // Frees the targets along with the list, so their host names must be read before.
    g_resolver_free_targets(found);
    co_return targets;
}

Task<std::vector<std::string>> system_host(std::string host)
{
    const Ref<GResolver> resolver(g_resolver_get_default());
    const Ref<GAsyncResult> result = co_await gio(g_resolver_lookup_by_name_async, resolver, host.c_str());
    GList* addresses = g_resolver_lookup_by_name_finish(resolver, result, nullptr);
    std::vector<std::string> ips;
    for (GList* entry = addresses; entry; entry = entry->next)
        ips.push_back(take_text(g_inet_address_to_string(static_cast<GInetAddress*>(entry->data))));
    g_resolver_free_addresses(addresses);
    co_return ips;
}

Task<Result<std::vector<Address>>> resolve(std::string text, Lookups lookups)
{
    const Typed typed = CO_TRY(read_typed(std::move(text)));
    std::vector<Target> targets = co_await follow(typed, lookups);
    // GLib has sorted service records by preference, so the cut drops the least preferred.
    targets.resize(std::min(targets.size(), most_targets));
    std::vector<Address> addresses;
    for (const Target& target : targets) {
        std::vector<std::string> ips{target.host};
        if (!is_ip(target.host))
            ips = (co_await within(lookup_limit, lookups.host(target.host))).value_or(std::vector<std::string>());
        sort_by(ips, [](const std::string& ip) { return ip.contains(':'); });
        // The limit counts across all targets: if they give 4, 2 and 3 different addresses, the
        // third gets no place.
        for (const std::string& ip : ips)
            if (const Address address{ip, target.port};
                addresses.size() < most_addresses && std::ranges::count(addresses, address) == 0)
                addresses.push_back(address);
    }
    // There is a first target to name, since follow returns at least one on every path.
    if (addresses.empty())
        co_return fail("error.hostNotFound", {{"host", targets.front().host}});
    co_return addresses;
}

} // namespace orvane_yorn::resolve
