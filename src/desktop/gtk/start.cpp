#include "desktop/gtk/start.hpp"

#include "desktop/gtk/file_dialog.hpp"
#include "desktop/gtk/page_files.hpp"
#include "desktop/gtk/signals.hpp"
#include "desktop/gtk/window.hpp"

#include <clocale>

namespace orvane_yorn::desktop {
namespace {

// Made on the core; gives the value there from whichever thread calls it.
template <typename T> std::function<void(T)> giver_from_afar(const Later<T>& later)
{
    return [core = Loop::here().address(), give = later.giver()](T value) {
        core.post([give, value = std::move(value)] { give(value); });
    };
}

WebKitWebContext* new_context(const StartOptions& options)
{
    const std::filesystem::path storage = options.folder / "webview";
    Ref<WebKitWebsiteDataManager> data(webkit_website_data_manager_new(
        "base-data-directory", storage.c_str(), "base-cache-directory", (storage / "cache").c_str(), nullptr));
    WebKitWebContext* context = webkit_web_context_new_with_website_data_manager(data);
    // With "C" as its language the page's Intl throws.
    if (const std::string_view language = g_get_language_names()[0];
        language == "C" || language.starts_with("C.") || language == "POSIX") {
        const char* languages[] = {"de-DE", nullptr};
        webkit_web_context_set_preferred_languages(context, languages);
    }
    serve_page_files(context);
    return context;
}

// Carries the core's wishes to the main thread.
class GtkDesktop final : public Desktop {
public:
    explicit GtkDesktop(const StartOptions& options)
        : context(new_context(options))
        , automation(options.automation)
    {
        if (automation)
            allow_automation();
    }

    void listen(Listener listener) override
    {
        loop.post([this, listener] { core = listener; });
    }

    void open(WindowOptions options) override
    {
        loop.post([this, options] {
            if (!windows.contains(options.label))
                windows.emplace(options.label,
                                std::make_unique<Window>(options, ViewSource{context, main_view(), automation}, core));
        });
    }

    void act(std::string label, WindowAction action) override
    {
        if (action == WindowAction::Close)
            loop.post([this, label] { windows.extract(label); });
        else
            with_window(label, [action](Window& window) { window.act(action); });
    }

    void set_route(std::string label, std::string route) override
    {
        with_window(label, [route](Window& window) { window.set_route(route); });
    }

    void set_title(std::string label, std::string title) override
    {
        with_window(label, [title](Window& window) { window.set_title(title); });
    }

    void resize(std::string label, Size size) override
    {
        with_window(label, [size](Window& window) { window.resize(size); });
    }

    Later<bool> deliver(std::vector<PageMessage> messages) override
    {
        Later<bool> taken;
        loop.post([this, messages = std::move(messages), give = giver_from_afar(taken)] {
            std::shared_ptr<void> held(this, [give](void*) { give(true); });
            for (const auto& [label, window] : windows)
                window->bridge.deliver(messages, held);
        });
        return taken;
    }

    Later<std::vector<std::string>> choose_files(FileDialog dialog) override
    {
        Later<std::vector<std::string>> paths;
        loop.post([this, dialog, give = giver_from_afar(paths)] {
            Window* parent = find(dialog.parent);
            show_file_dialog(dialog, parent ? parent->frame() : nullptr, give);
        });
        return paths;
    }

    void open_external(std::string address) override
    {
        loop.post([address] {
            g_app_info_launch_default_for_uri_async(address.c_str(), nullptr, nullptr, nullptr, nullptr);
        });
    }

    void exit() override
    {
        // A pool thread that hangs in a file call must not hold up the user.
        loop.post([] {
            std::fflush(nullptr);
            std::_Exit(0);
        });
    }

private:
    Window* find(const std::string& label) const
    {
        auto found = windows.find(label);
        return found == windows.end() ? nullptr : found->second.get();
    }

    WebKitWebView* main_view() const
    {
        Window* main = find("main");
        return main ? main->web_view() : nullptr;
    }

    void with_window(std::string label, std::function<void(Window&)> work)
    {
        loop.post([this, label = std::move(label), work = std::move(work)] {
            if (Window* window = find(label))
                work(*window);
        });
    }

    void allow_automation()
    {
        connect(context, "automation-started", [this](WebKitWebContext*, WebKitAutomationSession* session) {
            connect(session, "create-web-view", [this](WebKitAutomationSession*) { return main_view(); });
        });
        webkit_web_context_set_automation_allowed(context, true);
    }

    Loop loop{g_main_context_default()};
    WebKitWebContext* context;
    const bool automation;
    Listener core;
    std::map<std::string, std::unique_ptr<Window>> windows;
};

} // namespace

Result<Desktop*> start(const StartOptions& options)
{
    // GTK would take the user's number format too, and 1.5 would be written "1,5".
    gtk_disable_setlocale();
    std::setlocale(LC_ALL, "");
    std::setlocale(LC_NUMERIC, "C");
    g_set_prgname("orvane-yorn");
    g_set_application_name("Orvane Yorn");
    if (!gtk_init_check(nullptr, nullptr))
        return fail("Orvane Yorn needs a graphical desktop: no display could be opened.");
    return new GtkDesktop(options);
}

void run()
{
    for (;;)
        gtk_main();
}

} // namespace orvane_yorn::desktop
