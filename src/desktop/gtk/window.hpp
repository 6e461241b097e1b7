#pragma once
#include "desktop/gtk/bridge.hpp"

namespace orvane_yorn::desktop {

// How a web view comes by its process: the first from the context, later ones share that of a view that exists.
struct ViewSource {
    WebKitWebContext* context;
    WebKitWebView* related;
    bool automation;
};

// One window with its web view.
class Window {
public:
    Window(const WindowOptions& options, const ViewSource& source, const Listener& core);
    Window(const Window&) = delete;
    ~Window();

    void act(WindowAction action);
    void set_route(const std::string& route);
    void set_title(const std::string& title);
    void resize(Size size);

    GtkWindow* frame() const { return window; }
    WebKitWebView* web_view() const { return view; }

    Bridge bridge;

private:
    void watch_frame();
    void watch_view();
    void report(WindowEvent::Kind kind);
    Result<json> operate(std::string_view operation, const json& argument);
    void start_dragging();
    void start_resizing(const std::string& edge);

    const std::string label;
    const Listener& core;
    GtkWindow* window;
    WebKitWebView* view;
    WindowState state;
    bool ending = false;
};

} // namespace orvane_yorn::desktop
