#include "features/windows/windows.hpp"

#include "base/url.hpp"
#include "features/app.hpp"

namespace orvane_yorn::features::windows {
namespace {

struct Registry {
    std::map<std::string, std::string, std::less<>> bindings;
};

void start(App& app)
{
    app.open_window({.label = "main", .title = "Orvane Yorn", .size = {1280, 720}, .least_size = {900, 540}});
}

void on_window(App& app, const desktop::WindowEvent& event)
{
    if (event.kind == desktop::WindowEvent::Kind::CloseRequested && event.label != "main")
        app.desktop.act(event.label, desktop::WindowAction::Close);
}

Reply open_external(const Ctx& ctx, const json& payload)
{
    if (Result<> opened = open_external_safe(*ctx.app, text(payload, bare)); !opened)
        return fail(opened.error());
    return nullptr;
}

} // namespace

std::string pinned_connection(App& app, std::string_view label)
{
    const auto& bindings = app.part<Registry>().bindings;
    auto found = bindings.find(label);
    return found == bindings.end() ? "" : found->second;
}

Result<> open_external_safe(App& app, std::string_view address)
{
    std::optional<Url> url = Url::parse(address);
    if (!url || (url->scheme != "http" && url->scheme != "https" && url->scheme != "mailto"))
        return fail("Nicht erlaubt");
    app.desktop.open_external(url->text());
    return {};
}

const Feature feature = {
    .name = "windows",
    .commands = {{"app:open-external", open_external}},
    .start = start,
    .on_window = on_window,
};

} // namespace orvane_yorn::features::windows
