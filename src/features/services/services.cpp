/*
 * Answers the page's request for the public server list and registers the commands of this feature
 * and of the updater. The list is fetched over HTTP, then checked and reduced in the pool to the
 * fields that are known here. Bad entries are dropped one by one, while a failed request fails the
 * whole command.
 */
#include "features/services/services.hpp"

#include "base/payload.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "features/services/updater.hpp"
#include "platform/build.hpp"
#include "platform/http.hpp"

namespace orvane_yorn::features::services {
namespace {

constexpr std::size_t longest_name = 100, longest_address = 255;

// Anybody may announce a server: what can't be shown or reached is left out.
json readable_servers(const json& listed)
{
    json servers = json::array();
    // A missing or malformed list counts as an empty one, not as an error.
    if (!listed.is_array())
        return servers;
    for (const json& server : listed) {
        const std::string ip = trimmed(text(server, "ip"));
        // Zero stands for a missing port and is refused below together with other ports out of
        // range.
        const std::int64_t port = integer(server, "port").value_or(0);
        if (ip.empty() || ip.size() > longest_address || port < 1 || port > 65535)
            continue;
        json entry = {{"name", cut_chars(text(server, "name"), longest_name)}, {"ip", ip}, {"port", port}};
        // Missing or negative counts become 0.
        for (const char* count : {"clients_online", "max_clients"})
            entry[count] = std::max<std::int64_t>(integer(server, count).value_or(0), 0);
        // Flags may come as booleans or as numbers: true and 1 both give true, and a missing one
        // gives false.
        for (const char* flag : {"has_password", "can_create_channels"})
            entry[flag] = boolean(server, flag) || integer(server, flag).value_or(0) != 0;
        servers.push_back(std::move(entry));
    }
    return servers;
}

Task<Reply> list_servers(Ctx ctx)
{
    const std::string url = CO_TRY(platform::service_url(ctx.app->setup.services, "serverList", "/api/servers"));
    json answer = CO_TRY(co_await platform::http_json(&ctx.app->pool, {.url = url}));
    // The lambda owns the answer and is mutable because it moves the answer out, so it can run
    // only once.
    auto read = [answer = std::move(answer)]() mutable {
        const json document = std::move(answer); // which may be long, so it is freed here
        json list = {{"servers", readable_servers(member(document, "servers"))}};
        // The time is passed on only when it is a number; otherwise the key is left out.
        if (const json& time = member(document, "generated_at"); time.is_number())
            list["generated_at"] = time;
        return list;
    };
    co_return co_await on(ctx.app->pool, std::move(read));
}

} // namespace

const Commands commands = {{"weblist:list-servers", list_servers}};

const Feature feature = {
    .name = "services",
    .commands = {&commands, &update_commands},
    .start = clear_unfinished_updates,
};

} // namespace orvane_yorn::features::services
