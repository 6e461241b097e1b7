#include "desktop/gtk/window.hpp"

#include "base/log.hpp"
#include "base/payload.hpp"
#include "base/signals.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "desktop/gtk/text_size.hpp"
#include "desktop/page_view.hpp"

namespace orvane_yorn::desktop {
namespace {

using enum WindowEvent::Kind;

constexpr std::size_t longest_title = 300; // sites and plugins choose them
constexpr Loop::Time longest_wait = 2s; // for a page that may never come

GdkPoint pointer_position()
{
    GdkPoint point{};
    GdkSeat* seat = gdk_display_get_default_seat(gdk_display_get_default());
    gdk_device_get_position(gdk_seat_get_pointer(seat), nullptr, &point.x, &point.y);
    return point;
}

std::string page_address(const std::string& route)
{
    return fmt::format("{}/index.html{}{}", page_origin, route.empty() ? "" : "#", route);
}

} // namespace

Window::Window(const WindowOptions& options, Ref<WebKitWebView> blank, const Surroundings& surroundings)
    : label(options.label)
    , sort(view_of(label))
    , serial(options.serial)
    , fixed(options.fixed)
    , surroundings(surroundings)
    , window(g_object_ref(gtk_window_new(GTK_WINDOW_TOPLEVEL)))
    , view(std::move(blank))
    , state{options.route, options.title, options.size}
    , least_size(options.resizable ? options.least_size : options.size)
    , own_background(sort == View::PluginHost || sort == View::PluginWindow)
{
    if (sort == View::Page) {
        bridge.emplace(Bridge::Owner{label, surroundings.core.on_call, std::bind_front(&Window::operate, this),
                                     surroundings.turns},
                       view);
        pass_on_dragged_files();
    }
    // A pop-out shares the scripts of the main window.
    if (sort != View::PopOut && sort != View::PluginHost)
        Bridge::watch_keys(view, [this](const json& key) {
            if (const Window* main = this->surroundings.main())
                main->evaluate(
                    fmt::format("dispatchEvent(new CustomEvent('yorn:key', {{ detail: {} }}));", to_text(key)));
        });
    auto on_input = [this](const GdkEvent& event) { tell_of_keys(event); };
    if (bridge || sort == View::PopOut) {
        input.emplace(GTK_WIDGET(view.get()), on_input);
        pass_on_side_buttons();
    } else {
        connect(view, "event", [on_input](GtkWidget*, GdkEvent* event) -> gboolean { return on_input(*event), false; });
    }
    gtk_window_set_title(window, options.title.c_str());
    gtk_window_set_decorated(window, !bridge);
    const Size first = fitted(on_screen(options.size, zoom_for(least_size)));
    zoom_to_fit(first);
    state.size = in_page(first, zoom());
    gtk_window_set_default_size(window, first.width, first.height);
    if (options.resizable)
        set_least_size(options.least_size);
    else
        hold_size(options.size);
    if (sort == View::PluginHost)
        gtk_window_set_skip_taskbar_hint(window, true);
    g_object_set_data_full(G_OBJECT(view.get()), label_key, g_strdup(label.c_str()), g_free);
    if (!options.body_key.empty())
        g_object_set_data_full(G_OBJECT(view.get()), body_key_key, g_strdup(options.body_key.c_str()), g_free);
    gtk_style_context_add_provider(gtk_widget_get_style_context(GTK_WIDGET(window.get())),
                                   GTK_STYLE_PROVIDER(style.get()), GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    set_background(options.background);
    gtk_container_add(GTK_CONTAINER(window.get()), GTK_WIDGET(view.get()));
    gtk_widget_show(GTK_WIDGET(view.get()));
    watch_end();
    watch_frame();
    watch_loading();
    guard_navigation();
    guard_permissions();
}

Window::~Window()
{
    if (!std::exchange(ending, true))
        gtk_widget_destroy(GTK_WIDGET(window.get()));
}

void Window::begin(const WindowOptions& options)
{
    const Window* main = surroundings.main();
    if (options.centred)
        centre(main);
    if (options.child_of_main && main)
        gtk_window_set_transient_for(window, main->window);
    if (fixed) {
        gtk_widget_realize(GTK_WIDGET(window.get()));
        gdk_window_set_functions(gtk_widget_get_window(GTK_WIDGET(window.get())),
                                 GdkWMFunction(GDK_FUNC_MOVE | GDK_FUNC_RESIZE | GDK_FUNC_CLOSE));
    }
    navigate(bridge ? page_address(options.route) : options.address);
    if (bridge) // not before: the first look at fonts takes a while, in which the page's process starts
        bridge->tell_fonts();
    // GTK paints a window as soon as it shows, and then waits up to half a second for a picture from a page that gets
    // its files from this very thread. The main window's page starts with a process of its own, and nobody waits for
    // it.
    if (bridge && main != this) {
        gtk_widget_realize(GTK_WIDGET(window.get())); // the page needs to know how large it is
        shows_with_page = false;
        patience = Loop::here().after(longest_wait, [this] { show_with_page(); });
    }
    if (options.visible)
        act(WindowAction::Show);
}

void Window::show_with_page()
{
    patience = nullptr;
    if (std::exchange(shows_with_page, {}) == true)
        set_visible(true);
}

void Window::begin_as_popout()
{
    centre(surroundings.main());
    report(PoppedOut);
    connect(view, "ready-to-show", [this](WebKitWebView*) { act(WindowAction::Show); });
    connect(view, "close", [this](WebKitWebView*) { report(CloseRequested); });
}

// Not only the core ends windows: under X11 any program can destroy those of others.
void Window::watch_end()
{
    connect(window, "destroy", [this](GtkWidget*) {
        if (!ending) {
            report(Destroyed);
            surroundings.forget(label);
        }
        ending = true;
        // A script that never ends would outlive its window, and what a site says of its full screen after the window's
        // end would crash the program.
        if (sort != View::Page && sort != View::PopOut)
            webkit_web_view_terminate_web_process(view);
    });
}

void Window::watch_frame()
{
    connect(window, "delete-event", [this](GtkWidget*, GdkEvent*) -> gboolean {
        if (is_held) {
            gtk_window_present(window); // the page may ask something
            evaluate("dispatchEvent(new Event('yorn:close'));");
        } else {
            report(CloseRequested);
        }
        return true;
    });
    connect(window, "configure-event", [this](GtkWidget*, GdkEventConfigure*) -> gboolean {
        if (state.visible)
            place.reset();
        note_size();
        return false;
    });
    connect(window, "window-state-event", [this](GtkWidget*, GdkEventWindowState* event) -> gboolean {
        state.minimized = event->new_window_state & GDK_WINDOW_STATE_ICONIFIED;
        state.maximized = event->new_window_state & GDK_WINDOW_STATE_MAXIMIZED;
        state.fullscreen = event->new_window_state & GDK_WINDOW_STATE_FULLSCREEN;
        report(Changed);
        return false;
    });
    connect(window, "notify::is-active", [this](GObject*, GParamSpec*) {
        state.focused = gtk_window_is_active(window);
        if (state.focused)
            act(WindowAction::CancelAttention);
        report(state.focused ? Focused : Blurred);
    });
}

void Window::watch_loading()
{
    connect(view, "load-changed", [this](WebKitWebView*, WebKitLoadEvent step) {
        if (step == WEBKIT_LOAD_COMMITTED) {
            has_document = true;
            is_held = false;
            if (late_route)
                set_route(*std::exchange(late_route, {}));
            if (label == preview_label)
                set_background("white");
        }
        if (step == WEBKIT_LOAD_STARTED || step == WEBKIT_LOAD_FINISHED)
            report(step == WEBKIT_LOAD_STARTED ? LoadStarted : LoadFinished);
    });
    connect(view, "notify::uri", [this](GObject*, GParamSpec*) {
        const char* address = webkit_web_view_get_uri(view);
        state.address = address ? address : "";
        state.route = Url::parse(state.address).value_or(Url{}).fragment.value_or("");
        report(Changed);
    });
    connect(view, "notify::title", [this](GObject*, GParamSpec*) {
        const char* title = webkit_web_view_get_title(view);
        report(DocumentTitle, cut_chars(title ? title : "", longest_title));
    });
    connect(view, "show-notification", [this](WebKitWebView*, WebKitNotification* notification) -> gboolean {
        surroundings.notifications.show(notification);
        return true;
    });
    connect(view, "web-process-terminated", [this](WebKitWebView*, WebKitWebProcessTerminationReason why) {
        if (!ending)
            log::error("[windows] the page of \"{}\" has ended ({})", label, int(why));
        report(PageCrashed, why == WEBKIT_WEB_PROCESS_EXCEEDED_MEMORY_LIMIT ? too_much_memory : "");
        has_document = is_held = false;
        if (sort == View::PopOut) // what it showed was drawn by its opener
            report(CloseRequested);
        if (bridge) // not at once: a page that always crashes would take a whole processor
            revival = Loop::here().after(500ms, [this] {
                const bool has_page =
                    webkit_back_forward_list_get_current_item(webkit_web_view_get_back_forward_list(view));
                has_page ? webkit_web_view_reload(view) : navigate(wished);
            });
    });
}

// The web view doesn't tell a page the paths of files that are dragged onto it. It asks for them while they are still
// over the window, so the page has them before they are dropped. A path that isn't UTF-8 comes as its address. What a
// site in the preview window calls a dragged file was never chosen by the user.
void Window::pass_on_dragged_files()
{
    connect(
        view, "drag-data-received",
        [this](GtkWidget*, GdkDragContext* drag, gint, gint, GtkSelectionData* data, guint, guint) {
            if (gtk_selection_data_get_target(data) != gdk_atom_intern_static_string("text/uri-list"))
                return;
            const bool is_from_elsewhere = !gtk_drag_get_source_widget(drag);
            g_auto(GStrv) addresses = is_from_elsewhere ? gtk_selection_data_get_uris(data) : nullptr;
            json paths = json::array();
            for (char** address = addresses; address && *address; ++address)
                if (const std::string path = take_text(g_filename_from_uri(*address, nullptr, nullptr)); !path.empty())
                    paths.push_back(
                        path == valid_utf8(path) ? path : take_text(g_filename_to_uri(path.c_str(), nullptr, nullptr)));
            evaluate(
                fmt::format("dispatchEvent(new CustomEvent('yorn:dragged-files', {{ detail: {} }}));", to_text(paths)));
        });
}

// A page hears of them too, but later when it is busy, and not while it stands still.
void Window::tell_of_keys(const GdkEvent& event)
{
    if (event.type == GDK_KEY_RELEASE || event.type == GDK_BUTTON_RELEASE)
        return report(Released);
    if (event.type != GDK_KEY_PRESS)
        return;
    constexpr std::pair<guint, const char*> modifiers[] = {
        {GDK_CONTROL_MASK, "ctrl+"}, {GDK_MOD1_MASK, "alt+"}, {GDK_SHIFT_MASK, "shift+"}};
    std::string name;
    for (const auto& [mask, modifier] : modifiers)
        name += event.key.state & mask ? modifier : "";
    const char* key = gdk_keyval_name(event.key.keyval);
    report(Pressed, name + ascii_lower(key ? key : ""));
}

// The web view reports the back and forward buttons to the page as the left one.
void Window::pass_on_side_buttons()
{
    auto pass_on = [this](GtkWidget*, GdkEventButton* event) -> gboolean {
        if (event->button != 8 && event->button != 9)
            return false;
        if (event->type != GDK_BUTTON_PRESS && event->type != GDK_BUTTON_RELEASE)
            return true;
        const double x = event->x / zoom(), y = event->y / zoom();
        const json details = {{"bubbles", true},
                              {"cancelable", true},
                              {"button", event->button - 5},
                              {"clientX", x},
                              {"clientY", y},
                              {"ctrlKey", bool(event->state & GDK_CONTROL_MASK)},
                              {"altKey", bool(event->state & GDK_MOD1_MASK)},
                              {"shiftKey", bool(event->state & GDK_SHIFT_MASK)},
                              {"metaKey", bool(event->state & GDK_MOD4_MASK)}};
        evaluate(fmt::format("(document.elementFromPoint({}, {}) ?? document).dispatchEvent(new MouseEvent('{}', {}));",
                             x, y, event->type == GDK_BUTTON_PRESS ? "mousedown" : "mouseup", to_text(details)));
        return true;
    };
    connect(view, "button-press-event", pass_on);
    connect(view, "button-release-event", pass_on);
}

void Window::report(WindowEvent::Kind kind, std::string detail)
{
    if (!ending)
        surroundings.core.on_window({label, kind, state, std::move(detail), serial});
}

void Window::evaluate(const std::string& script) const
{
    webkit_web_view_evaluate_javascript(view, script.c_str(), -1, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void Window::act(WindowAction action)
{
    using enum WindowAction;
    switch (action) {
    case Show:
    case Hide:
        if (shows_with_page)
            return void(shows_with_page = action == Show);
        return set_visible(action == Show);
    case Focus:
        gtk_widget_grab_focus(GTK_WIDGET(view.get()));
        return state.visible ? gtk_window_present(window) : void();
    case Minimize:
        return gtk_window_iconify(window);
    case Unminimize:
        return gtk_window_deiconify(window);
    case Maximize:
        return gtk_window_maximize(window);
    case Unmaximize:
        return gtk_window_unmaximize(window);
    case EnterFullscreen:
        return gtk_window_fullscreen(window);
    case LeaveFullscreen:
        return gtk_window_unfullscreen(window);
    case KeepAbove:
    case StopKeepingAbove:
        return gtk_window_set_keep_above(window, action == KeepAbove);
    case AskForAttention: // the request of a window that has the focus would never end
    case CancelAttention:
        return gtk_window_set_urgency_hint(window, action == AskForAttention && !state.focused);
    case Centre:
        return centre(this);
    case Reload:
        return webkit_web_view_reload(view);
    }
}

void Window::set_visible(bool visible)
{
    if (const bool was_visible = std::exchange(state.visible, visible); visible && !was_visible)
        take_place();
    else if (was_visible && !visible)
        place = position();
    // Such a window comes unasked, so the keyboard stays where it is. Said anew each time: a click in it ends that.
    if (fixed && visible) {
        gtk_window_set_focus_on_map(window, true);
        gtk_window_set_focus_on_map(window, false);
    }
    gtk_widget_set_visible(GTK_WIDGET(window.get()), visible);
    report(Changed);
}

void Window::set_route(const std::string& route)
{
    // An equal hash is no change for the page, yet the user has opened the window again.
    constexpr const char* script = "{{ const before = location.hash; location.hash = {}; "
                                   "if (location.hash === before) dispatchEvent(new HashChangeEvent('hashchange')); }}";
    // A script that is sent before the page has come would run in the blank document.
    if (has_document)
        evaluate(fmt::format(script, to_text("#" + route)));
    else
        late_route = route;
}

void Window::set_title(const std::string& title)
{
    state.title = cut_chars(title, longest_title);
    gtk_window_set_title(window, state.title.c_str());
    report(Changed);
}

void Window::navigate(const std::string& address)
{
    is_wished = true;
    wished = address;
    webkit_web_view_load_uri(view, address.c_str());
}

void Window::set_background(const std::string& name)
{
    GdkRGBA colour;
    // Sites that name no colours have black text, and count on a white ground.
    if (!gdk_rgba_parse(&colour, label == preview_label && has_document ? "white" : name.c_str()))
        return;
    webkit_web_view_set_background_color(view, &colour);
    const std::string css = fmt::format("window {{ background: {}; }}", take_text(gdk_rgba_to_string(&colour)));
    gtk_css_provider_load_from_data(style, css.c_str(), -1, nullptr);
}

void Window::set_common_background(const std::string& name)
{
    if (!own_background)
        set_background(name);
}

bool Window::run_script(std::string script, const std::string& origin)
{
    if (!origin.empty()) {
        // The document may change before the script arrives, so the script itself looks where it is. Only a text that
        // is whole by itself can't get out of the braces.
        Ref<JSCContext> parser(jsc_context_new());
        g_autoptr(JSCException) problem = nullptr;
        if (jsc_context_check_syntax(parser, script.c_str(), gssize(script.size()), JSC_CHECK_SYNTAX_MODE_SCRIPT, "", 1,
                                     &problem)
            != JSC_CHECK_SYNTAX_RESULT_SUCCESS)
            return false;
        script = fmt::format("if (location.origin === {}) {{ {}\n}}", to_text(origin), script);
    }
    evaluate(script);
    return true;
}

Result<json> Window::operate(std::string_view operation, const json& argument)
{
    if (operation == "is-maximized")
        return state.maximized;
    if (operation == "title")
        return state.title;
    if (fixed && (operation == "minimize" || operation == "toggle-maximize"))
        return nullptr;
    if (operation == "close" || operation == "destroy")
        report(CloseRequested);
    else if (operation == "stands")
        show_with_page();
    else if (operation == "hold")
        is_held = argument == true;
    else if (operation == "minimize")
        act(WindowAction::Minimize);
    else if (operation == "toggle-maximize")
        act(state.maximized ? WindowAction::Unmaximize : WindowAction::Maximize);
    else if (operation == "start-dragging")
        start_dragging();
    else if (operation == "start-resizing")
        start_resizing(text(argument, bare));
    else if (operation == "note-storage")
        report(argument == "refused" ? StorageRefused : StorageWritten);
    else if (operation == "set-title")
        set_title(text(argument, bare));
    else if (operation == "point-again")
        input->point_again();
    else
        return fail(verbatim("Nicht erlaubt"));
    return nullptr;
}

void Window::start_dragging()
{
    const GdkPoint at = pointer_position();
    gtk_window_begin_move_drag(window, GDK_BUTTON_PRIMARY, at.x, at.y, GDK_CURRENT_TIME);
}

// A window without decorations has no border to pull; the page has handles for that.
void Window::start_resizing(const std::string& edge)
{
    static constexpr std::array<std::string_view, 8> edges = {"nw", "n",  "ne", "w",
                                                              "e",  "sw", "s",  "se"}; // as GdkWindowEdge
    const GdkPoint at = pointer_position();
    if (auto found = std::ranges::find(edges, edge); found != edges.end())
        gtk_window_begin_resize_drag(window, GdkWindowEdge(found - edges.begin()), GDK_BUTTON_PRIMARY, at.x, at.y,
                                     GDK_CURRENT_TIME);
}

} // namespace orvane_yorn::desktop
