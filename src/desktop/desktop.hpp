#pragma once
#include "desktop/menu.hpp"
#include "runtime/outbox.hpp"

namespace orvane_yorn::desktop {

struct Size {
    int width = 0;
    int height = 0;

    bool operator==(const Size&) const = default;
};

// The sorts of web view. Each has schemes, storage and rules of its own, and only the page gets the bridge and events.
// A window's label tells its sort.
enum class View {
    Page, // the program's own
    PopOut, // opened and filled by the main window's page
    Outside, // any web site
    PluginHost, // where a plugin's scripts run, never shown
    PluginWindow, // what a plugin shows, from a server of its own on this machine
};

struct WindowOptions {
    std::string label;
    std::string route; // what follows "index.html#"
    std::string title;
    Size size;
    Size least_size;
    std::string background = "#1f2329"; // "" leaves the page's own
    bool visible = true;
    bool resizable = true;
    bool centred = false; // on the main window's monitor
    bool child_of_main = false; // stays above it
    bool fixed = false; // can be neither maximised nor minimised
    // A foreign page in place of ours. It gets the system's frame, and keeps its browsing data in that folder; without
    // one it has a storage of its own, which goes with the window.
    std::string address;
    std::string browsing_data;
    std::string body_key; // see Scheme::most_body
    int serial = 0; // comes back in its events, to tell it from an earlier window with its label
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
    std::string address;
};

struct WindowEvent {
    enum class Kind {
        CloseRequested, // the window stays until the core closes it
        Destroyed,
        PoppedOut, // the main window's page has opened this one
        Focused,
        Blurred,
        Pressed, // a key went down in it; the detail names it, such as "ctrl+f8"
        Released, // a key or a mouse button was let go in it
        Resized,
        Changed, // anything else in its state
        LoadStarted,
        LoadFinished,
        PageCrashed,
        DocumentTitle,
        LinkRefused, // the window has stayed where it was
        NewWindowRefused,
        FileOffered, // the user has followed a link to something that the window can't show
        StorageWritten, // the page has changed its local storage
        StorageRefused,
    };

    std::string label;
    Kind kind;
    WindowState state;
    std::string detail; // the document's title, or the address that was refused or leads to a file
    int serial = 0;
};

enum class WindowAction {
    Show,
    Hide,
    Focus,
    Minimize,
    Unminimize,
    Maximize,
    Unmaximize,
    EnterFullscreen,
    LeaveFullscreen,
    KeepAbove,
    StopKeepingAbove,
    AskForAttention,
    CancelAttention,
    Centre, // on its monitor
    Reload,
};

// What stays in place when a window is resized.
enum class Anchor { Corner, Centre };

struct FileDialog {
    enum class Kind { Open, OpenMany, Folder, Folders, Save };
    struct Filter {
        std::string name;
        std::vector<std::string> extensions; // in either letter case; "*" for any
    };

    Kind kind = Kind::Open;
    std::string parent; // a window's label
    std::string title;
    std::string default_path; // the folder to begin in, or a file to propose
    std::vector<Filter> filters;
    std::uint64_t visit = 0; // of the server that it is about, with which it ends
};

struct MessageBox {
    std::string text; // never read as mark-up
    std::string title; // "" for the program's name
    std::string parent = "main"; // a window's label; "" for none
    bool is_warning = true;
    std::vector<std::string> buttons; // "OK" without any
};

struct PageCall {
    std::string window;
    std::string id;
    std::string channel;
    std::string payload; // JSON text
};

using HeaderList = std::vector<std::pair<std::string, std::string>>;

// A URI scheme of a feature.
struct Scheme {
    std::string name;
    View view = View::Page; // no other sort of view can reach it
    // Longer bodies are refused with 413. The web view ends the program when a body that holds a Blob is asked for, and
    // anything in a page can send one. So at 0 none is read, and otherwise only those of requests with their window's
    // `body_key` in the header "X-Body-Key", which a script that sends nothing but texts keeps to itself.
    std::size_t most_body = 0;
};

struct SchemeRequest {
    std::string window; // the label of the view that asks; "" when it has gone
    std::string method;
    std::string address;
    HeaderList headers;
    std::string body;
};

struct SchemeResponse {
    int status = 200;
    std::string media_type = "application/octet-stream"; // sent as the header "Content-Type" too
    std::string body;
    HeaderList headers;
};

// The core as the desktop sees it. Each function posts and returns.
struct Listener {
    std::function<void(PageCall)> on_call;
    std::function<void(WindowEvent)> on_window;
    std::function<void(TrayEvent)> on_tray;
    std::vector<Scheme> schemes;
    // `answer` is called once, from any thread.
    std::function<void(SchemeRequest, std::function<void(SchemeResponse)> answer)> on_scheme;
};

// The desktop as the core sees it. Nothing waits; operations take effect in order, and those on a window that isn't
// there do nothing.
class Desktop {
public:
    virtual ~Desktop() = default;

    virtual void listen(Listener listener) = 0;

    virtual void open(WindowOptions options) = 0;
    virtual void close(std::string label) = 0;
    virtual void act(std::string label, WindowAction action) = 0;
    virtual void set_route(std::string label, std::string route) = 0;
    virtual void set_title(std::string label, std::string title) = 0;
    virtual void resize(std::string label, Size size, Anchor anchor = Anchor::Corner) = 0;
    virtual void set_least_size(std::string label, Size size) = 0;
    virtual void navigate(std::string label, std::string address) = 0;
    // For all windows.
    virtual void set_colours(bool light, std::string background) = 0;
    // For one; the other call leaves it alone from then on.
    virtual void set_background(std::string label, std::string colour) = 0;
    // While the page shows moving pictures, its timers stay quick also when it is hidden.
    virtual void show_videos(bool shown) = 0;
    // In the window's own document, and only while that comes from `origin`, when one is given. The value tells whether
    // the script was handed over. Its result isn't returned.
    virtual Later<bool> run_script(std::string label, std::string script, std::string origin = "") = 0;

    // The outbox's courier.
    virtual Later<bool> deliver(std::vector<PageMessage> messages) = 0;
    // Whether an event on that channel would reach anybody in the window.
    virtual Later<bool> listens(std::string label, std::string channel) = 0;

    // Only what differs from the last call changes. The value tells whether the desktop has a place for the icon.
    virtual Later<bool> show_tray(Tray tray) = 0;
    // The id of the chosen item; "" when the menu was dismissed.
    virtual Later<std::string> show_menu(std::string label, std::vector<MenuItem> items, int x, int y) = 0;
    // The number of the button that has closed it; -1 when none of `buttons` has.
    virtual Later<int> show_message(MessageBox message) = 0;

    // No paths when the user cancels, or when the window or the visit has ended.
    virtual Later<std::vector<std::string>> choose_files(FileDialog dialog) = 0;
    virtual void end_file_dialogs(std::uint64_t visit) = 0;
    // With the desktop's program for it. The caller has made sure that the address is harmless.
    virtual Later<Result<>> open_external(std::string address) = 0;

    virtual std::string web_view_version() const = 0;

    // Ends the process with status 0.
    virtual void exit() = 0;
};

} // namespace orvane_yorn::desktop
