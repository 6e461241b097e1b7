#include "desktop/gtk/window.hpp"

#include "base/payload.hpp"
#include "base/url.hpp"
#include "desktop/gtk/signals.hpp"
#include "desktop/page_view.hpp"

namespace orvane_yorn::desktop {
namespace {

using enum WindowEvent::Kind;

WebKitWebView* new_page_view(const ViewSource& source, WebKitUserContentManager* content)
{
    Ref<WebKitSettings> settings(webkit_settings_new());
    webkit_settings_set_javascript_can_access_clipboard(settings, true);
    webkit_settings_set_enable_page_cache(settings, false);
    Ref<WebKitWebsitePolicies> policies(
        webkit_website_policies_new_with_policies("autoplay", WEBKIT_AUTOPLAY_ALLOW, nullptr));
    auto make = [&](auto... more) {
        return WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "user-content-manager", content, "settings",
                                            settings.get(), "website-policies", policies.get(), more..., nullptr));
    };
    if (source.related)
        return make("related-view", source.related);
    return make("web-context", source.context, "is-controlled-by-automation", gboolean(source.automation));
}

GdkPoint pointer_position()
{
    GdkPoint point{};
    GdkSeat* seat = gdk_display_get_default_seat(gdk_display_get_default());
    gdk_device_get_position(gdk_seat_get_pointer(seat), nullptr, &point.x, &point.y);
    return point;
}

} // namespace

Window::Window(const WindowOptions& options, const ViewSource& source, const Listener& core)
    : bridge({options.label, core.on_call, std::bind_front(&Window::operate, this)})
    , label(options.label)
    , core(core)
    , window(GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL)))
    , view(new_page_view(source, bridge.content()))
    , state{options.route, options.title, options.size}
{
    bridge.attach(view);
    gtk_window_set_title(window, options.title.c_str());
    gtk_window_set_decorated(window, false);
    gtk_window_set_default_size(window, options.size.width, options.size.height);
    gtk_widget_set_size_request(GTK_WIDGET(window), options.least_size.width, options.least_size.height);
    if (GdkRGBA colour; gdk_rgba_parse(&colour, options.background.c_str()))
        webkit_web_view_set_background_color(view, &colour);
    gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(view));
    gtk_widget_show(GTK_WIDGET(view));
    watch_frame();
    watch_view();

    const std::string address =
        fmt::format("{}/index.html{}{}", page_origin, options.route.empty() ? "" : "#", options.route);
    webkit_web_view_load_uri(view, address.c_str());
    if (options.visible)
        act(WindowAction::Show);
}

Window::~Window()
{
    ending = true;
    gtk_widget_destroy(GTK_WIDGET(window));
    core.on_window({label, Destroyed, state});
}

void Window::watch_frame()
{
    connect(window, "delete-event", [this](GtkWidget*, GdkEvent*) -> gboolean {
        report(CloseRequested);
        return true;
    });
    connect(window, "configure-event", [this](GtkWidget*, GdkEventConfigure*) -> gboolean {
        Size size;
        gtk_window_get_size(window, &size.width, &size.height);
        if (std::exchange(state.size, size) != size)
            report(Resized);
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
        report(state.focused ? Focused : Blurred);
    });
}

void Window::watch_view()
{
    connect(view, "load-changed", [this](WebKitWebView*, WebKitLoadEvent step) {
        if (step == WEBKIT_LOAD_STARTED || step == WEBKIT_LOAD_FINISHED)
            report(step == WEBKIT_LOAD_STARTED ? LoadStarted : LoadFinished);
    });
    connect(view, "notify::uri", [this](GObject*, GParamSpec*) {
        const char* address = webkit_web_view_get_uri(view);
        state.route = Url::parse(address ? address : "").value_or(Url{}).fragment.value_or("");
        report(Changed);
    });
    connect(view, "web-process-terminated", [this](WebKitWebView*, WebKitWebProcessTerminationReason) {
        report(PageCrashed);
        webkit_web_view_reload(view);
    });
}

void Window::report(WindowEvent::Kind kind)
{
    if (!ending)
        core.on_window({label, kind, state});
}

void Window::act(WindowAction action)
{
    switch (action) {
    case WindowAction::Show:
    case WindowAction::Hide:
        state.visible = action == WindowAction::Show;
        gtk_widget_set_visible(GTK_WIDGET(window), state.visible);
        return report(Changed);
    case WindowAction::Focus:
        gtk_widget_grab_focus(GTK_WIDGET(view));
        return state.visible ? gtk_window_present(window) : void();
    case WindowAction::Minimize:
        return gtk_window_iconify(window);
    case WindowAction::Unminimize:
        return gtk_window_deiconify(window);
    case WindowAction::Maximize:
        return gtk_window_maximize(window);
    case WindowAction::Unmaximize:
        return gtk_window_unmaximize(window);
    case WindowAction::Close: // its owner lets it go
        return;
    }
}

void Window::set_route(const std::string& route)
{
    const std::string script = "window.location.hash = " + to_text("#" + route) + ";";
    webkit_web_view_evaluate_javascript(view, script.c_str(), -1, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void Window::set_title(const std::string& title)
{
    state.title = title;
    gtk_window_set_title(window, title.c_str());
    report(Changed);
}

void Window::resize(Size size)
{
    gtk_window_resize(window, size.width, size.height);
}

Result<json> Window::operate(std::string_view operation, const json& argument)
{
    if (operation == "is-maximized")
        return state.maximized;
    if (operation == "title")
        return state.title;
    if (operation == "close" || operation == "destroy")
        report(CloseRequested);
    else if (operation == "minimize")
        act(WindowAction::Minimize);
    else if (operation == "toggle-maximize")
        act(state.maximized ? WindowAction::Unmaximize : WindowAction::Maximize);
    else if (operation == "start-dragging")
        start_dragging();
    else if (operation == "start-resizing")
        start_resizing(text(argument, bare));
    else if (operation == "set-title")
        set_title(text(argument, bare));
    else
        return fail("Nicht erlaubt");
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
