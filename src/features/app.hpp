#pragma once
#include "features/feature.hpp"
#include "resolve/nicknames.hpp"
#include "runtime/wait.hpp"
#include "session/directory.hpp"

namespace orvane_yorn {

// What a program is put together from. Tests hand in their own.
struct Setup {
    fs::path folder;
    std::vector<std::string> arguments;
    // Base addresses in place of the build's own, by service: "updates", "news", …
    std::map<std::string, std::string> services;
    // The forum's two public keys as PEM texts, one after the other, in place of the build's.
    std::string forum_keys;
    desktop::Desktop* desktop;
    std::vector<const Feature*> features;
    Task<Reply> (*route)(App*, std::string window, std::string channel, json payload);
    std::function<link::Dial(App&)> dial;
    std::function<std::shared_ptr<voice::Voice>(App&)> voice;
};

// The program. Made, used and ended on the core thread.
class App : public Parts<App> {
public:
    explicit App(Setup setup);
    ~App();

    void start();
    void launched_again(const std::vector<std::string>& arguments);

    // A page call, as if from that window.
    Task<Reply> call(std::string window, std::string channel, json payload = {});
    void emit(std::string channel, const json& argument) { outbox.emit(std::move(channel), argument); }
    std::string t(std::string_view key, const Values& values = {}) const { return texts.t(key, values); }
    void set_language(std::string_view locale);

    void open_window(desktop::WindowOptions options);
    // It counts as destroyed at once, so its label is free again.
    void close_window(std::string label);
    void set_visible(const std::string& label, bool visible);
    // As the desktop last reported it; null when it isn't open.
    const desktop::WindowState* window(std::string_view label) const;

    const Setup setup;
    desktop::Desktop& desktop;
    store::Store store;
    resolve::Nicknames nicknames;
    i18n::Texts texts;
    Outbox outbox;
    Pool pool{"yorn-pool", 16};
    session::Directory directory;
    Tasks tasks;

private:
    Task<> answer(desktop::PageCall call);
    Task<> serve(desktop::SchemeRequest request, std::function<void(desktop::SchemeResponse)> answer);
    void on_window(const desktop::WindowEvent& event);
    template <typename Hook, typename... Arguments> void tell_features(Hook Feature::* hook, Arguments&&... arguments);

    struct OpenWindow {
        desktop::WindowState state;
        int serial = 0;
    };
    std::map<std::string, OpenWindow, std::less<>> windows;
    int windows_opened = 0;
    const Home home;
};

} // namespace orvane_yorn
