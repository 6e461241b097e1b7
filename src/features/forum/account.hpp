#pragma once
#include "base/glib.hpp"
#include "features/app.hpp"
#include "features/forum/login.hpp"
#include "link/connection.hpp"

namespace orvane_yorn::features::forum {

inline constexpr char login_document[] = "forum.json";

// A part of the program: who is logged in, and which badges others see.
class Account {
public:
    explicit Account(App& app)
        : app(app)
    {
    }

    std::optional<Login> login() const { return read_login(app.store.read(login_document)); }
    // Null when nobody is logged in.
    json identity();
    json badge_state();
    // After every write of the login.
    void login_changed();
    // Notices when somebody else writes it.
    void watch_login();

    // Asks the badge service, one request after the other. The answer is for the page. `equipped` are the badges to
    // show, when that is the request.
    Task<Reply> act(json request, bool tell_servers, std::optional<std::vector<std::int64_t>> equipped = {});

    // What the forum has signed, renewed where it is old. Nothing when the normal identity has to do.
    Task<std::optional<link::ForumIdentity>> fresh_identity();
    // The same for a connection, which doesn't wait: what is old is renewed for the next one. The program renews it,
    // not the tab: with a tab that is closed meanwhile, the forum's new key would be lost, and the login with it.
    std::optional<link::ForumIdentity> identity_for_connection();
    bool has_signed(std::string_view text, std::string_view signature) const;

    // A new session on a server knows nothing of them.
    void show_badges_on(Tab& tab);

private:
    Badges badges_of(const Login& login);
    void save(const Badges& badges);
    void announce();
    void show_badges(Tab& tab, const std::string& text, bool tell_server);
    void show_badges_everywhere(bool tell_servers);
    std::string shown_badges();

    // The service's reply, while the user is still the one who asked.
    Task<Result<json>> ask_service(json request, Login asker);

    struct Signed {
        std::optional<link::ForumIdentity> usable;
        bool is_old = false;
    };
    Signed stored_identity();
    Task<std::optional<link::ForumIdentity>> renew(std::optional<link::ForumIdentity> still_valid);
    std::vector<std::string> keys() const;

    App& app;
    std::string seen_login; // the document, as it was last told of
    Ref<GFileMonitor> login_file;
    Loop::Timer next_look;
    std::optional<Badges> known; // of the user who was last seen
    Gate badge_actions, renewals;
    Loop::Time next_renewal{}; // a forum that doesn't answer would hold up one connection after the other
    bool told_of_missing_keys = false;
};

} // namespace orvane_yorn::features::forum
