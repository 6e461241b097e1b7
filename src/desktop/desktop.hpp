#pragma once
#include "runtime/outbox.hpp"

namespace orvane_yorn::desktop {

struct Size {
    int width = 0;
    int height = 0;

    bool operator==(const Size&) const = default;
};

struct WindowOptions {
    std::string label;
    std::string route; // what follows "index.html#"
    std::string title;
    Size size;
    Size least_size;
    std::string background = "#1f2329";
    bool visible = true;
};

struct WindowState {
    std::string route;
    std::string title;
    Size size;
    bool visible = false;
    bool focused = false;
    bool minimized = false;
    bool maximized = false;
    bool fullscreen = false;
};

struct WindowEvent {
    enum class Kind {
        CloseRequested, // the window stays until the core closes it
        Destroyed,
        Focused,
        Blurred,
        Resized,
        Changed, // anything else in its state
        LoadStarted,
        LoadFinished,
        PageCrashed,
    };

    std::string label;
    Kind kind;
    WindowState state;
};

enum class WindowAction { Show, Hide, Focus, Close, Minimize, Unminimize, Maximize, Unmaximize };

struct FileDialog {
    enum class Kind { Open, OpenMany, Folder, Save };
    struct Filter {
        std::string name;
        std::vector<std::string> extensions; // "*" for any
    };

    Kind kind = Kind::Open;
    std::string parent; // a window's label
    std::string title;
    std::string default_path;
    std::vector<Filter> filters;
};

struct PageCall {
    std::string window;
    std::string id;
    std::string channel;
    std::string payload; // JSON text
};

// The core as the desktop sees it. Each function posts and returns.
struct Listener {
    std::function<void(PageCall)> on_call;
    std::function<void(WindowEvent)> on_window;
};

// The desktop as the core sees it. Nothing waits; operations take effect in order, and those on a window that isn't
// there do nothing.
class Desktop {
public:
    virtual ~Desktop() = default;

    virtual void listen(Listener listener) = 0;

    virtual void open(WindowOptions options) = 0;
    virtual void act(std::string label, WindowAction action) = 0;
    virtual void set_route(std::string label, std::string route) = 0;
    virtual void set_title(std::string label, std::string title) = 0;
    virtual void resize(std::string label, Size size) = 0;

    // The outbox's courier.
    virtual Later<bool> deliver(std::vector<PageMessage> messages) = 0;

    // No paths when the user cancels.
    virtual Later<std::vector<std::string>> choose_files(FileDialog dialog) = 0;
    // With the desktop's program for it. The caller has made sure that the address is harmless.
    virtual void open_external(std::string address) = 0;

    // Ends the process with status 0.
    virtual void exit() = 0;
};

} // namespace orvane_yorn::desktop
