/*
 * Sets up GTK and carries out what the core asks of the desktop: windows, messages, dialogs, the
 * tray icon. Calls from the core are posted as jobs to the main thread, where the windows are kept
 * by label and looked up when the job runs. Calls with an answer return a `Later` at once, and the
 * answer is posted back to the core's loop. `start` must succeed before `run`, and `listen` must
 * hand over the core's callbacks before windows or the tray icon use them.
 */
#include "desktop/gtk/start.hpp"

#include "base/signals.hpp"
#include "desktop/gtk/context_menu.hpp"
#include "desktop/gtk/file_dialog.hpp"
#include "desktop/gtk/message_box.hpp"
#include "desktop/gtk/page_files.hpp"
#include "desktop/gtk/page_watch.hpp"
#include "desktop/gtk/tray_icon.hpp"
#include "desktop/gtk/views.hpp"
#include "desktop/gtk/window.hpp"
#include "desktop/gtk/x_errors.hpp"
#include "desktop/page_view.hpp"
#include "desktop/painting.hpp"
#include "desktop/policy.hpp"
#include "platform/process.hpp"

#include <clocale>

namespace orvane_yorn::desktop {
namespace {

void set_window_icon()
{
    // When the image can't be loaded, GTK's default stays.
    Ref<GdkPixbuf> icon(gdk_pixbuf_new_from_resource_at_scale("/resources/icons/icon.png", 128, 128, true, nullptr));
    if (icon)
        gtk_window_set_default_icon(icon);
}

// Carries the core's wishes to the main thread.
class GtkDesktop final : public Desktop {
public:
    // The windows get references to members of this object through `surroundings`. Its `forget`
    // takes a window out of the map at once but destroys it with the posted job, so a window that
    // asks for its own end isn't destroyed in the middle of that call.
    explicit GtkDesktop(const StartOptions& options)
        : views(options)
        , surroundings{.player_origin = options.player_origin,
                       .main = [this] { return find("main"); },
                       .pop_out = std::bind_front(&GtkDesktop::pop_out, this),
                       .forget = [this](const std::string& label) { loop.post([gone = windows.extract(label)] {}); },
                       .turns = turns,
                       .notifications = notifications}
    {
        if (options.automation)
            allow_automation();
        tasks.spawn(watch_page([this] { return main_view(); }));
        // The resolution of the screen includes the user's text scaling, so it can change while
        // windows are open.
        connect(gdk_screen_get_default(), "notify::resolution", [this](GObject*, GParamSpec*) {
            for (const auto& [label, window] : windows)
                window->follow_text_size();
        });
    }

    void listen(Listener listener) override
    {
        loop.post([this, listener] {
            // The schemes are registered with a reference to this member, not to the parameter,
            // which ends with the job. They can't be registered sooner, as the core brings the
            // list.
            surroundings.core = listener;
            serve_schemes(views.page_context(), View::Page, surroundings.core);
        });
    }

    void open(WindowOptions options) override
    {
        loop.post([this, options] {
            // The label tells whose content it is: the program's own page, or something foreign
            // that gets a view set up from its options. The main view is null while the first
            // window is being opened.
            const bool is_ours = view_of(options.label) == View::Page;
            add(options, is_ours ? views.for_page(main_view()) : views.for_others(options, surroundings.core))
                .begin(options);
        });
    }

    void close(std::string label) override
    {
        // The window leaves the map first and is destroyed after, so whatever runs during its end
        // no longer finds it by its label.
        loop.post([this, label] { windows.extract(label); });
    }

    void act(std::string label, WindowAction action) override
    {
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

    void resize(std::string label, Size size, Anchor anchor) override
    {
        with_window(label, [size, anchor](Window& window) { window.resize(size, anchor); });
    }

    void set_least_size(std::string label, Size size) override
    {
        with_window(label, [size](Window& window) { window.set_least_size(size); });
    }

    void navigate(std::string label, std::string address) override
    {
        with_window(label, [address](Window& window) { window.navigate(address); });
    }

    void set_colours(bool light, std::string background) override
    {
        loop.post([this, light, background] {
            // Every page says it as it begins, and GTK reads its whole theme anew whenever it is set.
            constexpr const char* prefers_dark = "gtk-application-prefer-dark-theme";
            GtkSettings* settings = gtk_settings_get_default();
            gboolean is_dark = false;
            g_object_get(settings, prefers_dark, &is_dark, nullptr);
            // Equal values mean that the setting is wrong: dark while light is wanted, or light
            // while dark is wanted. Otherwise GTK's theme is left alone.
            if (is_dark == gboolean(light))
                g_object_set(settings, prefers_dark, gboolean(!light), nullptr);
            for (const auto& [label, window] : windows)
                window->set_common_background(background);
        });
    }

    void set_background(std::string label, std::string colour) override
    {
        with_window(label, [colour](Window& window) { window.set_background(colour); });
    }

    void show_videos(bool shown) override
    {
        loop.post([this, shown] {
            // Remembered for views made later; the loop adapts those already open. Views of other
            // kinds are left as they are.
            views.shows_videos = shown;
            for (const auto& [label, window] : windows)
                if (const View kind = view_of(label); kind == View::Page || kind == View::PopOut)
                    views.adapt_to_videos(window->web_view());
        });
    }

    Later<bool> run_script(std::string label, std::string script, std::string origin) override
    {
        return ask<bool>([this, label, script = std::move(script), origin](const auto& give) {
            // A window that is gone gives false, the same as one that doesn't run the script.
            Window* window = find(label);
            give(window && window->run_script(script, origin));
        });
    }

    Later<bool> deliver(std::vector<PageMessage> messages) override
    {
        return ask<bool>([this, messages = std::move(messages)](const auto& give) mutable {
            // Frees nothing; it points to this object just to hold something. Its deleter gives
            // the answer once the last bridge has let go of it, or at the end of this job when no
            // window has a bridge.
            std::shared_ptr<void> held(this, [give](void*) { give(true); });
            // Each message is wrapped once, and the windows share it.
            Letters letters;
            for (PageMessage& message : messages)
                letters.push_back(std::make_shared<Letter>(std::move(message)));
            // Two passes over the windows: the main one gets the messages first, then the others.
            for (const bool main : {true, false})
                for (const auto& [label, window] : windows)
                    if (window->bridge && (label == "main") == main)
                        window->bridge->deliver(letters, held);
        });
    }

    Later<bool> listens(std::string label, std::string channel) override
    {
        return ask<bool>([this, label, channel](const auto& give) {
            Window* window = find(label);
            // No is answered at once. A yes waits until the page has worked through what it was
            // told before, so the caller can rely on that being done.
            if (!window || !window->bridge || !window->bridge->listens(channel))
                return give(false);
            when_it_answers(window->web_view(), [give] { give(true); });
        });
    }

    Later<bool> show_tray(Tray wanted) override
    {
        return ask<bool>([this, wanted](const auto& give) {
            // Made with the first request to show it, since the core's callback is needed for it.
            if (!tray)
                tray.emplace(surroundings.core.on_tray);
            tray->show(wanted, give);
        });
    }

    Later<std::string> show_menu(std::string label, std::vector<MenuItem> items, int x, int y) override
    {
        return ask<std::string>([this, label, items, x, y](const auto& give) {
            Window* window = find(label);
            if (!window)
                return give("");
            // The page counts in its own zoomed pixels, the widget in GTK's: 100 at a zoom of 1.25
            // becomes 125.
            const GdkPoint place{int(x * window->zoom()), int(y * window->zoom())};
            show_context_menu(GTK_WIDGET(window->web_view()), items, place, give);
        });
    }

    Later<int> show_message(MessageBox message) override
    {
        return ask<int>([this, message](const auto& give) {
            Window* parent = find(message.parent);
            // When the parent is gone the box is still shown, without a window to belong to.
            show_message_box(message, parent ? parent->frame() : nullptr, give);
        });
    }

    Later<std::vector<std::string>> choose_files(FileDialog dialog) override
    {
        return ask<std::vector<std::string>>([this, dialog](const auto& give) {
            Window* parent = find(dialog.parent);
            file_dialogs.show(dialog, parent ? parent->frame() : nullptr, give);
        });
    }

    void end_file_dialogs(std::uint64_t visit) override
    {
        loop.post([this, visit] { file_dialogs.end(visit); });
    }

    Later<Result<>> open_external(std::string address) override
    {
        return ask<Result<>>([address](const std::function<void(Result<>)>& give) {
            using Give = std::function<void(Result<>)>;
            // Runs after this job has ended, so it gets a copy of `give` on the heap and frees it
            // after the call.
            auto finish = [](GObject*, GAsyncResult* result, gpointer data) {
                Failure problem;
                const bool done = g_app_info_launch_default_for_uri_finish(result, problem.slot());
                (*std::unique_ptr<Give>(static_cast<Give*>(data)))(done ? Result<>() : fail(verbatim(problem.text())));
            };
            Ref<GAppLaunchContext> context(gdk_display_get_app_launch_context(gdk_display_get_default()));
            // Taken out of the launch context, these stay set in this process but are not handed
            // on to the program that opens the address.
            for (const char* variable : platform::own_variables)
                g_app_launch_context_unsetenv(context, variable);
            g_app_info_launch_default_for_uri_async(address.c_str(), context, nullptr, finish, new Give(give));
        });
    }

    std::string web_view_version() const override
    {
        return fmt::format("{}.{}.{}", webkit_get_major_version(), webkit_get_minor_version(),
                           webkit_get_micro_version());
    }

    void exit() override
    {
        // The tray icon goes with the process's connection to the bus. A pool thread that hangs in a file call must not
        // hold up the user.
        loop.post([] {
            // `_Exit` writes out no buffers and runs no destructors, so what is still buffered,
            // such as the log's last lines, is flushed first.
            std::fflush(nullptr);
            std::_Exit(0);
        });
    }

private:
    // Called on the core. `work` runs on this thread, and gives the answer from whichever it likes.
    template <typename T, typename Work> Later<T> ask(Work work)
    {
        Later<T> answer;
        // `Loop::here()` is read while still on the calling thread; inside the job it would name
        // the main thread's loop. The answer thus arrives on the core whichever thread gives it.
        std::function<void(T)> give = [core = Loop::here().address(), at_home = answer.giver()](T value) {
            core.post([at_home, value = std::move(value)] { at_home(value); });
        };
        // `work` may keep a copy of `give` and answer long after the job has ended, as the dialogs
        // do.
        loop.post([work = std::move(work), give]() mutable { work(give); });
        return answer;
    }

    Window& add(const WindowOptions& options, Ref<WebKitWebView> view)
    {
        // A window already kept under this label is replaced, and destroyed by that.
        return *(windows[options.label] = std::make_unique<Window>(options, std::move(view), surroundings));
    }

    WebKitWebView* pop_out()
    {
        // The count goes up first, so the first pop-out is number 1. It is not lowered when one
        // closes, so numbers aren't used twice.
        Window& window = add(popout_options(++popouts), views.for_popout(main_view()));
        window.begin_as_popout();
        return window.web_view();
    }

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
        // The window is looked up when the job runs, not when the core calls. If it has closed by
        // then, the work is dropped without a word.
        loop.post([this, label = std::move(label), work = std::move(work)] {
            if (Window* window = find(label))
                work(*window);
        });
    }

    void allow_automation()
    {
        WebKitWebContext* context = views.page_context();
        // A session that asks for a new view gets the main window's existing one, or null while
        // there is none.
        connect(context, "automation-started", [this](WebKitWebContext*, WebKitAutomationSession* session) {
            connect(session, "create-web-view", [this](WebKitAutomationSession*) { return main_view(); });
        });
        webkit_web_context_set_automation_allowed(context, true);
    }

    // Members end in reverse order: the tasks first, as the page watch looks into the windows,
    // then the windows, which use what `surroundings` refers to. Keep that order when adding one.
    Loop loop{g_main_context_default()};
    Views views;
    FileDialogs file_dialogs;
    Gate turns;
    // A click on a notification reaches the core as if the tray icon had been activated.
    Notifications notifications{[this] { surroundings.core.on_tray({TrayEvent::Kind::Activated}); }};
    Surroundings surroundings;
    std::optional<TrayIcon> tray;
    int popouts = 0;
    std::map<std::string, std::unique_ptr<Window>> windows;
    Tasks tasks;
};

} // namespace

Result<Desktop*> start(const StartOptions& options)
{
    // GTK would take the user's number format too, and 1.5 would be written "1,5".
    gtk_disable_setlocale();
    // The order matters: setting all categories after the number format would bring the user's
    // format back.
    std::setlocale(LC_ALL, "");
    std::setlocale(LC_NUMERIC, "C");
    g_set_prgname("orvane-yorn");
    // Message boxes without a title of their own show this name.
    g_set_application_name("Orvane Yorn");
    // Unlike `gtk_init`, this returns when no display can be opened instead of ending the process,
    // so the caller can report it.
    if (!gtk_init_check(nullptr, nullptr))
        return fail(verbatim("Orvane Yorn needs a graphical desktop: no display could be opened."));
    outlast_x_errors();
    set_window_icon();
    // Each blink would have all that lies between the caret and a scrolling list painted along with them.
    if (paints_directly())
        g_object_set(gtk_settings_get_default(), "gtk-cursor-blink", FALSE, nullptr);
    // Else the core's first download would set it up while this thread makes the first web view, and GLib can lock up
    // both for good.
    g_type_class_ref(SOUP_TYPE_SESSION);
    // Kept until the process ends, which `exit` brings about without destroying it.
    return new GtkDesktop(options);
}

void run()
{
    // `gtk_main` returns when something quits the main loop. It is then started again, so that
    // this doesn't end the program; `exit` does.
    for (;;)
        gtk_main();
}

} // namespace orvane_yorn::desktop
