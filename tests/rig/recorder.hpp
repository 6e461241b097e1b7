#pragma once
#include "desktop/desktop.hpp"

#include <deque>

namespace orvane_yorn::tests {

// A desktop without a screen: it behaves as one would, and writes down what happens. Lives on the core.
class Recorder : public desktop::Desktop {
public:
    // Gets each line as one JSON object.
    explicit Recorder(std::function<void(std::string)> write);

    // What a person or a page does: {"id", "window", "channel", "payload"} or {"desktop": "close", "window"}.
    // A person: "close", "focus", "blur", "resize", "maximize", "minimize", "restore", "choose" (paths), "lose-tray",
    // "tray" and "menu" (item), "answer" (closes the oldest message box, by that button), "opener" (error: "" for one
    // that works). A page: "popout", "document-title" (title), "link" and "new-window" (url), "load", "crash", and
    // "fetch" (url, method, headers, body), whose response is written as {"desktop": "fetched", "url", "status",
    // "type", "headers", "base64"}.
    void take(const json& line);
    void fetch(desktop::SchemeRequest request, std::function<void(desktop::SchemeResponse)> answer);
    // Gets each script that a window is to run: here a test plays its page.
    std::function<void(const std::string& window, const std::string& script)> on_script;
    std::function<void()> on_exit = [] {};
    // A tray's lines come when a timer says so, so only who wants them gets one.
    bool has_tray = false;
    bool page_listens = true, page_hangs = false;

    void listen(desktop::Listener listener) override { core = std::move(listener); }
    void open(desktop::WindowOptions options) override;
    void act(std::string label, desktop::WindowAction action) override;
    void set_route(std::string label, std::string route) override;
    void set_title(std::string label, std::string title) override;
    void close(std::string label) override;
    void resize(std::string label, desktop::Size size, desktop::Anchor anchor) override;
    void set_least_size(std::string label, desktop::Size size) override;
    void navigate(std::string label, std::string address) override;
    void set_colours(bool light, std::string background) override;
    void set_background(std::string label, std::string colour) override;
    void show_videos(bool) override {}
    Later<bool> run_script(std::string label, std::string script, std::string origin) override;
    Later<bool> listens(std::string, std::string) override
    {
        return page_hangs ? Later<bool>() : Later<bool>(page_listens);
    }
    Later<bool> show_tray(desktop::Tray tray) override;
    Later<std::string> show_menu(std::string label, std::vector<desktop::MenuItem> items, int x, int y) override;
    Later<int> show_message(desktop::MessageBox message) override;
    std::string web_view_version() const override { return ""; }
    Later<bool> deliver(std::vector<PageMessage> messages) override;
    Later<std::vector<std::string>> choose_files(desktop::FileDialog dialog) override;
    void end_file_dialogs(std::uint64_t visit) override;
    Later<Result<>> open_external(std::string address) override;
    void exit() override { on_exit(); }

private:
    using Kind = desktop::WindowEvent::Kind;

    void person_does(const std::string& deed, const std::string& label, const json& line);
    void change(const std::string& label, Kind kind, const std::function<void(desktop::WindowState&)>& how = {},
                std::string detail = "");
    void page_does(const std::string& deed, const std::string& label, const json& line);
    void note(std::string_view what, const std::string& label, json more = json::object());
    void answer_dialogs();

    std::function<void(std::string)> write;
    desktop::Listener core;
    std::map<std::string, std::pair<desktop::WindowState, int>> windows; // with their serial numbers
    int popouts = 0;
    std::optional<desktop::Tray> shown_tray;
    std::deque<Later<std::string>::Giver> menus;
    std::deque<std::vector<std::string>> choices;
    std::deque<std::pair<std::uint64_t, Later<std::vector<std::string>>::Giver>> dialogs; // with their visits
    std::deque<Later<int>::Giver> messages;
    std::string opener_error;
};

} // namespace orvane_yorn::tests
