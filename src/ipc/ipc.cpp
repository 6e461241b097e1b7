#include "ipc/ipc.hpp"

#include "desktop/page_view.hpp"
#include "features/app.hpp"
#include "features/errand.hpp"
#include "features/windows/windows.hpp"

namespace orvane_yorn::ipc {
namespace {

struct Router {
    explicit Router(App& app)
    {
        for (const Feature* feature : app.setup.features)
            for (const Commands* commands : feature->commands)
                handlers.insert(commands->begin(), commands->end());
    }

    std::map<std::string_view, CommandHandler> handlers;
    std::set<std::string> unknown_voice_channels;
};

// An id that names no tab gives none: the command was not meant for the active one.
TabRef tab_of_call(App& app, const std::string& window, const json& payload)
{
    const std::string id = features::windows::named_connection(app, window, payload);
    return id.empty() ? app.directory.active_tab() : app.directory.find(id);
}

// What was begun on one server must not reach the next that its tab enters. Not every call names its visit, but a
// window that has outlived its server has to.
bool is_of_past_visit(App& app, const std::string& window, const TabRef& tab, const json& payload)
{
    if (const std::optional<std::int64_t> visit = integer(payload, "visit"))
        return !tab || std::int64_t(tab->visit) != *visit;
    return tab && features::windows::pinned_connection(app, window) == features::windows::ended;
}

Reply unhandled(Router& router, const std::string& channel)
{
    if (!channel.starts_with("voice:"))
        return channel.contains("list") ? json::array() : json();
    if (router.unknown_voice_channels.insert(channel).second)
        log::warn("ipc channel not implemented in Orvane Yorn: {}", channel);
    return nullptr;
}

} // namespace

Task<Reply> route(App* app, std::string window, std::string channel, json payload)
{
    if (desktop::is_plugin_window(window))
        co_return fail(verbatim("Plugin-Fenster haben keinen Zugriff auf die Client-IPC"));
    if (desktop::view_of(window) != desktop::View::Page)
        co_return fail("error.notAllowed");

    Router& router = app->part<Router>();
    auto found = router.handlers.find(channel);
    if (found == router.handlers.end())
        co_return unhandled(router, channel);
    const CommandHandler handler = found->second;
    const Ctx ctx{app, tab_of_call(*app, window, payload), window, errand_named(*app, text(payload, "errand"))};
    if (is_of_past_visit(*app, window, ctx.tab, payload))
        co_return fail("error.visitOver");
    if (payload.is_object()) // some handlers pass on all that they don't know
        for (const char* name : {"visit", "errand"})
            payload.erase(name);
    try {
        co_return co_await handler(ctx, std::move(payload));
    } catch (const std::exception& problem) {
        log::error("[ipc] {} failed: {}", channel, problem.what());
        co_return fail("error.internal", {{"detail", problem.what()}});
    }
}

} // namespace orvane_yorn::ipc
