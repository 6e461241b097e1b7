#include "features/app.hpp"

namespace orvane_yorn {

template <typename Hook, typename... Arguments> void App::tell_features(Hook Feature::* hook, Arguments&&... arguments)
{
    for (const Feature* feature : setup.features)
        if (feature->*hook)
            (feature->*hook)(arguments...);
}

App::App(Setup given)
    : setup(std::move(given))
    , desktop(*setup.desktop)
    , store(setup.folder)
    , outbox([this](std::vector<PageMessage> messages) { return desktop.deliver(std::move(messages)); })
    , directory{.outbox = outbox, .store = store, .texts = texts}
{
    directory.hooks.on_row = [this](Tab& tab, const auto& item) { tell_features(&Feature::on_row, tab, item); };
    directory.hooks.on_closed = [this](Tab& tab) { tell_features(&Feature::on_closed, *this, tab); };
    directory.dial = setup.dial(*this);
    directory.voice = setup.voice(*this);

    auto on_core = [core = Loop::here().address(), alive = std::weak_ptr(alive)](auto work) {
        core.post([alive, work = std::move(work)]() mutable {
            if (auto app = alive.lock())
                work(**app);
        });
    };
    desktop.listen({
        .on_call =
            [on_core](desktop::PageCall call) {
                on_core([call = std::move(call)](App& app) mutable { app.tasks.spawn(app.answer(std::move(call))); });
            },
        .on_window = [on_core](desktop::WindowEvent event) { on_core([event](App& app) { app.on_window(event); }); },
    });
}

App::~App()
{
    tasks.end_now();
    while (!directory.tabs.empty()) {
        TabRef tab = directory.tabs.back();
        directory.close_link(tab->id);
        tab->tasks.end_now();
    }
    directory.voice = nullptr;
    drop_parts();
}

void App::start()
{
    store.ensure_settings();
    directory.start();
    tell_features(&Feature::start, *this);
    tell_features(&Feature::on_launch, *this, setup.arguments, false);
}

void App::launched_again(const std::vector<std::string>& arguments)
{
    tell_features(&Feature::on_launch, *this, arguments, true);
}

Task<Reply> App::call(std::string window, std::string channel, json payload)
{
    return setup.route(this, std::move(window), std::move(channel), std::move(payload));
}

Task<> App::answer(desktop::PageCall call)
{
    Reply reply = invalid_value("payload");
    if (std::optional<json> payload = parse_json(call.payload))
        reply = co_await this->call(call.window, call.channel, std::move(*payload));
    outbox.answer(call.window, call.id, reply);
}

void App::set_language(std::string_view locale)
{
    texts.set_locale(locale);
    emit("app:on-application-language-changed", {{"language", texts.locale()}});
    tell_features(&Feature::on_language, *this);
}

void App::open_window(desktop::WindowOptions options)
{
    windows[options.label] = {options.route, options.title, options.size, options.visible};
    desktop.open(std::move(options));
}

const desktop::WindowState* App::window(std::string_view label) const
{
    auto found = windows.find(label);
    return found == windows.end() ? nullptr : &found->second;
}

void App::on_window(const desktop::WindowEvent& event)
{
    if (event.kind == desktop::WindowEvent::Kind::Destroyed)
        windows.erase(event.label);
    else
        windows[event.label] = event.state;
    tell_features(&Feature::on_window, *this, event);
}

} // namespace orvane_yorn
