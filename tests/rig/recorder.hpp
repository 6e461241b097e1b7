#pragma once
#include "desktop/desktop.hpp"

#include <deque>

namespace orvane_yorn::tests {

// A desktop without a screen: it behaves as one would, and writes down what happens. Lives on the core.
class Recorder final : public desktop::Desktop {
public:
    // Gets each line as one JSON object.
    explicit Recorder(std::function<void(std::string)> write);

    // What a person or a page does: {"id", "window", "channel", "payload"} or {"desktop": "close", "window"}.
    void take(const json& line);
    std::function<void()> on_exit = [] {};

    void listen(desktop::Listener listener) override { core = std::move(listener); }
    void open(desktop::WindowOptions options) override;
    void act(std::string label, desktop::WindowAction action) override;
    void set_route(std::string label, std::string route) override;
    void set_title(std::string label, std::string title) override;
    void resize(std::string label, desktop::Size size) override;
    Later<bool> deliver(std::vector<PageMessage> messages) override;
    Later<std::vector<std::string>> choose_files(desktop::FileDialog dialog) override;
    void open_external(std::string address) override;
    void exit() override { on_exit(); }

private:
    using Kind = desktop::WindowEvent::Kind;

    void person_does(const std::string& deed, const std::string& label, const json& line);
    void change(const std::string& label, Kind kind, const std::function<void(desktop::WindowState&)>& how);
    void note(std::string_view what, const std::string& label, json more = json::object());
    void answer_dialogs();

    std::function<void(std::string)> write;
    desktop::Listener core;
    std::map<std::string, desktop::WindowState> windows;
    std::deque<std::vector<std::string>> choices;
    std::deque<Later<std::vector<std::string>>::Giver> dialogs;
};

} // namespace orvane_yorn::tests
