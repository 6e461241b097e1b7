/*
 * Ties the desktop's windows, the server tabs and the features together. The constructor connects
 * them: events of tabs go to the features' hooks, while calls, window, tray and scheme events from
 * the desktop are posted to home's road and handled there. A page's call runs through answer, call
 * and setup.route, and its reply leaves through the outbox. Open windows are kept by label with a
 * serial number, which tells events of the present window from those of an earlier one.
 */
#include "features/app.hpp"

#include "base/payload.hpp"
#include "platform/build.hpp"
#include "store/page_storage.hpp"

namespace orvane_yorn {

template <typename Hook, typename... Arguments> void App::tell_features(Hook Feature::* hook, Arguments&&... arguments)
{
    // The arguments are passed on without forwarding, since the first feature could otherwise move
    // them away from the next. Features that leave this hook empty are skipped.
    for (const Feature* feature : setup.features)
        if (feature->*hook)
            (feature->*hook)(arguments...);
}

App::App(Setup given)
    : setup(std::move(given))
    , desktop(*setup.desktop)
    , store(setup.folder)
    , nicknames(store, platform::service_address(setup.services, "nicknames"))
    , outbox([this](std::vector<PageMessage> messages) { return desktop.deliver(std::move(messages)); })
    , directory{.outbox = outbox, .store = store, .texts = texts}
{
    directory.hooks.on_row = [this](Tab& tab, const auto& item) { tell_features(&Feature::on_row, tab, item); };
    directory.hooks.on_connected = [this](Tab& tab) { tell_features(&Feature::on_connected, *this, tab); };
    directory.hooks.on_lost = [this](Tab& tab) { tell_features(&Feature::on_lost, *this, tab); };
    directory.hooks.on_closed = [this](Tab& tab) { tell_features(&Feature::on_closed, *this, tab); };
    directory.dial = setup.dial(*this);
    directory.voice = setup.voice(*this);

    const Home::Road core = home.road();
    std::vector<desktop::Scheme> schemes;
    for (const Feature* feature : setup.features)
        for (const Scheme& scheme : feature->schemes)
            schemes.emplace_back(std::string(scheme.name), scheme.view, scheme.most_body);
    desktop.listen({
        .on_call =
            [this, core](desktop::PageCall call) {
                core.post([this, call = std::move(call)]() mutable { tasks.spawn(answer(std::move(call))); });
            },
        .on_window = [this, core](desktop::WindowEvent event) { core.post([this, event] { on_window(event); }); },
        .on_tray =
            [this, core](desktop::TrayEvent event) {
                core.post([this, event] { tell_features(&Feature::on_tray, *this, event); });
            },
        .schemes = schemes,
        .on_scheme =
            [this, core](desktop::SchemeRequest request, std::function<void(desktop::SchemeResponse)> answer) {
                core.post([this, request = std::move(request), answer]() mutable {
                    tasks.spawn(serve(std::move(request), answer));
                });
            },
    });
}

App::~App()
{
    // Tasks end before anything else is taken down, because they work on this App and its members.
    tasks.end_now();
    while (!directory.tabs.empty()) {
        // Held in a variable because the tab is still used after close_link. The loop relies on
        // close_link taking the tab off directory.tabs.
        TabRef tab = directory.tabs.back();
        directory.close_link(tab->id);
        tab->tasks.end_now();
    }
    directory.voice = nullptr;
    drop_parts();
}

void App::start()
{
    // Page storage and settings are prepared before the directory and the features start.
    // on_launch comes last, so every feature's start hook has run before a feature sees the
    // arguments; false marks the first launch.
    store::prepare_page_storage(store);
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
    constexpr std::size_t most_on_core = 1 << 20;
    // Stays the answer when the payload can't be parsed, so the page gets a reply then too.
    Reply reply = invalid_value("payload");
    std::optional<json> payload;
    // Above 1 MiB the parsing moves to the pool, so that it doesn't hold up other work here. Only
    // the payload is moved out of call; window, channel and id are needed below.
    if (call.payload.size() > most_on_core)
        payload = co_await on(pool, [text = std::move(call.payload)] { return parse_payload(text); });
    else
        payload = parse_payload(call.payload);
    if (payload)
        reply = co_await this->call(call.window, call.channel, std::move(*payload));
    // Pages get the finished text in the current language instead of a key; the error id stays.
    if (!reply)
        reply = fail(verbatim(texts.t(reply.error()), reply.error().id));
    outbox.answer(call.window, call.id, reply);
}

void App::set_language(std::string_view locale)
{
    texts.set_locale(locale);
    // Reports the locale that texts holds now, not the argument.
    emit("app:on-application-language-changed", {{"language", texts.locale()}});
    tell_features(&Feature::on_language, *this);
}

Task<> App::serve(desktop::SchemeRequest request, std::function<void(desktop::SchemeResponse)> answer)
{
    const std::string scheme = request.address.substr(0, request.address.find(':'));
    // Stays 500 when no feature serves the scheme or the handler throws a standard exception; the
    // request is answered all the same.
    desktop::SchemeResponse response{.status = 500};
    try {
        // The request is moved into the handler, so a scheme's name must belong to one feature
        // only.
        for (const Feature* feature : setup.features)
            for (const Scheme& served : feature->schemes)
                if (served.name == scheme)
                    response = co_await served.handler(this, std::move(request));
    } catch (const std::exception& problem) {
        log::error("[scheme] {} failed: {}", scheme, problem.what());
    }
    answer(std::move(response));
}

void App::open_window(desktop::WindowOptions options)
{
    // Counted up even if the label is taken. In that case the open window keeps its entry and
    // serial, and nothing new is opened.
    options.serial = ++windows_opened;
    const desktop::WindowState state{options.route, options.title, options.size, options.visible};
    if (windows.try_emplace(options.label, state, options.serial).second)
        desktop.open(std::move(options));
}

void App::close_window(std::string label)
{
    // The entry goes first, so a Destroyed event that arrives later finds nothing and the features
    // hear of the closing only once.
    auto closed = windows.extract(label);
    if (!closed)
        return;
    desktop.close(label);
    const desktop::WindowEvent event{label, desktop::WindowEvent::Kind::Destroyed, closed.mapped().state};
    tell_features(&Feature::on_window, *this, event);
}

void App::set_visible(const std::string& label, bool visible)
{
    if (auto found = windows.find(label); found != windows.end()) {
        found->second.state.visible = visible;
        desktop.act(label, visible ? desktop::WindowAction::Show : desktop::WindowAction::Hide);
    }
}

const desktop::WindowState* App::window(std::string_view label) const
{
    // The pointer leads into windows, so it is valid only while that window has its entry.
    auto found = windows.find(label);
    return found == windows.end() ? nullptr : &found->second.state;
}

void App::on_window(const desktop::WindowEvent& event)
{
    // A popped-out window may have no entry yet, so one is made from the event; without it the
    // check below would drop the event.
    if (event.kind == desktop::WindowEvent::Kind::PoppedOut)
        windows.try_emplace(event.label, event.state, event.serial);
    // Drops events of an earlier window with the same label: while serial 4 is open, a late
    // Destroyed of serial 3 must not close it.
    auto found = windows.find(event.label);
    if (found == windows.end() || found->second.serial != event.serial)
        return;
    if (event.kind == desktop::WindowEvent::Kind::Destroyed)
        return close_window(event.label);
    found->second.state = event.state;
    tell_features(&Feature::on_window, *this, event);
}

} // namespace orvane_yorn
