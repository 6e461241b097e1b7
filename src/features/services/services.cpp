#include "features/services/services.hpp"

#include "features/app.hpp"
#include "features/services/updater.hpp"
#include "platform/build.hpp"
#include "platform/http.hpp"

namespace orvane_yorn::features::services {
namespace {

Task<Reply> list_servers(Ctx ctx, json)
{
    const Result<std::string> url = platform::service_url(ctx.app->setup.services, "serverList", "/api/servers");
    if (!url)
        co_return fail(url.error());
    co_return co_await platform::http_json(&ctx.app->pool, {.url = *url});
}

} // namespace

const Feature feature = {
    .name = "services",
    .commands =
        {
            {"updater:get-channel", get_channel},
            {"updater:set-channel", set_channel},
            {"updater:refresh", refresh_status},
            {"updater:download", download_update},
            {"updater:install", download_update},
            {"weblist:list-servers", list_servers},
        },
};

} // namespace orvane_yorn::features::services
