#pragma once
#include "desktop/gtk/bridge.hpp"
#include "desktop/gtk/input_order.hpp"
#include "desktop/gtk/notifications.hpp"

namespace orvane_yorn::desktop {

class Window;

// Where a web view keeps its window's label, and its key for bodies if it has one.
inline constexpr char label_key[] = "yorn-label", body_key_key[] = "yorn-body-key";

// What all windows share.
struct Surroundings {
    Listener core;
    std::string player_origin;
    std::function<const Window*()> main; // null when it isn't open
    std::function<WebKitWebView*()> pop_out;
    // A window that has been destroyed. What still calls it meanwhile finds it alive.
    std::function<void(const std::string& label)> forget;
    Gate& turns;
    Notifications& notifications;
};

// One window with its web view.
class Window {
public:
    Window(const WindowOptions& options, Ref<WebKitWebView> blank, const Surroundings& surroundings);
    Window(const Window&) = delete;
    ~Window();

    // Places it, loads its page and shows it with that.
    void begin(const WindowOptions& options);
    // Its opener fills it.
    void begin_as_popout();

    void act(WindowAction action);
    void set_route(const std::string& route);
    void set_title(const std::string& title);
    void navigate(const std::string& address);
    void resize(Size size, Anchor anchor);
    void set_least_size(Size size);
    void follow_text_size();
    void set_background(const std::string& name);
    // The program's, which doesn't reach windows with one of their own.
    void set_common_background(const std::string& name);
    // See Desktop::run_script.
    bool run_script(std::string script, const std::string& origin);

    // How many of the screen's pixels one of the page's takes.
    double zoom() const { return pixel; }
    GtkWindow* frame() const { return window; }
    WebKitWebView* web_view() const { return view; }

    std::optional<Bridge> bridge;

private:
    void watch_end();
    void watch_frame();
    void watch_loading();
    void tell_of_keys(const GdkEvent& event);
    void pass_on_side_buttons();
    void pass_on_dragged_files();
    void report(WindowEvent::Kind kind, std::string detail = "");
    void evaluate(const std::string& script) const;
    Result<json> operate(std::string_view operation, const json& argument);
    void set_visible(bool visible);
    // Its page stands, or never will.
    void show_with_page();
    void start_dragging();
    void start_resizing(const std::string& edge);

    // window_size.cpp
    // On the monitor of that window, if there is one.
    void centre(const Window* beside);
    void note_size();
    void take_place();
    void move_to(GdkPoint to);
    GdkPoint position() const;
    void zoom_to_fit(Size room);
    void hold_size(Size size);

    // window_guards.cpp
    void guard_navigation();
    void refuse_dialogs();
    void guard_permissions();
    bool allows(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type);
    bool allows_document(WebKitResponsePolicyDecision* decision);
    bool allows_new_window(WebKitNavigationAction* action);
    void report_refused(WindowEvent::Kind kind, WebKitNavigationAction* action);
    bool is_for_frames(const std::string& address) const;

    const std::string label;
    const View sort;
    const int serial;
    const bool fixed;
    const Surroundings& surroundings;
    const Ref<GtkWindow> window;
    const Ref<WebKitWebView> view;
    Ref<GtkCssProvider> style{gtk_css_provider_new()};
    WindowState state;
    Size least_size;
    std::optional<GdkPoint> place; // where it belongs, until the desktop has put it there
    double pixel = 1;
    bool own_background;
    bool has_document = false;
    bool is_held = false; // its page decides when it closes
    bool has_mailed_unasked = false;
    std::string wished; // address
    bool is_wished = false; // what is loading: by the program or a click, not by the document before
    std::optional<std::string> late_route;
    std::optional<InputOrder> input;
    std::optional<bool> shows_with_page; // nothing once that has come
    Loop::Timer patience, revival;
    bool ending = false;
};

} // namespace orvane_yorn::desktop
