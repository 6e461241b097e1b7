/*
 * Keeps the badges of the logged-in forum user in step between the store, the badge service, the
 * page and the connected servers. The login is read from the store each time, and `known` holds
 * the badges of one user in between. A change of the login goes through login_changed, whether
 * told directly or noticed by the file monitor. Requests go through act, which merges the reply
 * into the badges, saves them, and only then tells the page and the servers.
 */
#include "features/forum/account.hpp"

#include "base/log.hpp"
#include "base/text.hpp"
#include "platform/build.hpp"
#include "platform/http.hpp"
#include "session/own_state.hpp"

namespace orvane_yorn::features::forum {
namespace {

constexpr char badge_document[] = "forum-badges.json";

// What a tab's server has last got.
struct ToldBadges {
    // Empty optional and empty text differ: with nothing told yet, even "" is sent, which clears
    // badges on the server.
    std::optional<std::string> text;
};

constexpr TextKey login_needed = "error.badgesNeedLogin";

// What the service says against a request.
std::unexpected<Error> refusal(const json& reply, int status)
{
    const json& reason = member(reply, reply.contains("error") ? "error" : "message");
    // The service's own words are shown as they are; anything but a string there falls back to a
    // general text with the status.
    if (reason.is_string())
        return fail(verbatim(reason.get<std::string>()));
    return fail("error.serviceFailed", {{"service", Error{"error.serviceBadges"}}, {"status", status}});
}

Result<json> read_reply(const platform::HttpResponse& response)
{
    const std::string body = valid_utf8(response.body);
    // An empty body counts as {}, so the status alone then decides whether the request succeeded.
    const std::optional<json> reply = parse_json(trim(body).empty() ? "{}" : trim(body));
    if (!reply)
        return fail("error.serviceAnswerInvalid",
                    {{"service", Error{"error.serviceBadges"}}, {"status", response.status}});
    // Either sign is enough for a refusal: status 200 with {"ok": false, "error": "Expired"} fails
    // with "Expired".
    if (!response.succeeded() || !boolean(*reply, "ok", true))
        return refusal(reply->is_object() ? *reply : json::object(), response.status);
    return reply->is_object() ? *reply : json::object();
}

Task<> show_on_server(TabRef tab, std::string badges)
{
    const Result<Rows> told = co_await session::tell_unasked(*tab, {{"client_badges", badges}});
    if (!told)
        log::warn("[forum] client_badges sync failed: {}", i18n::plain(told.error()));
}

Task<> sync_after_login(App* app)
{
    const Reply synced = co_await app->part<Account>().act({{"action", "sync"}}, true);
    if (!synced)
        log::warn("[forum] badge sync after login failed: {}", i18n::plain(synced.error()));
}

Task<> remove_badges(App* app)
{
    co_await app->store.written();
    std::error_code ignored;
    // Read again after the wait, because somebody may have logged in meanwhile, and the document
    // would then be theirs.
    if (!app->part<Account>().login())
        fs::remove(app->store.folder() / badge_document, ignored);
}

} // namespace

Badges Account::badges_of(const Login& login)
{
    // Three sources in turn: the badges in memory, the stored document, and at last those in the
    // login's signed data. Comparing the user each time keeps a former user's badges from being
    // shown for the present one.
    if (!known || known->user_id != login.user_id)
        known = from_store(app.store.read(badge_document));
    if (!known || known->user_id != login.user_id)
        known = badges_of_login(login.user_id, login.data, platform::service_address(app.setup.services, "forum"));
    return *known;
}

void Account::save(const Badges& badges)
{
    known = badges;
    app.store.write(badge_document, to_store(badges));
}

json Account::identity()
{
    const std::optional<Login> user = login();
    return user ? identity_record(*user, badges_of(*user)) : json();
}

json Account::badge_state()
{
    const std::optional<Login> user = login();
    return user ? badges_of(*user).state() : json();
}

void Account::announce()
{
    app.emit("forum:on-identity-changed", identity());
}

void Account::watch_login()
{
    // Noted before the watch begins, so that the first event has something to be compared with.
    seen_login = to_text(app.store.read(login_document));
    // Not by way of the desktop's file service, which would have to start first.
    Ref<GFile> file(g_vfs_get_file_for_path(g_vfs_get_local(), (app.store.folder() / login_document).c_str()));
    login_file = Ref<GFileMonitor>(g_file_monitor_file(file, G_FILE_MONITOR_NONE, nullptr, nullptr));
    if (!login_file)
        return;
    g_file_monitor_set_rate_limit(login_file, 100);
    // Once whoever writes it has finished.
    auto look = [](GFileMonitor*, GFile*, GFile*, GFileMonitorEvent, gpointer data) {
        auto* account = static_cast<Account*>(data);
        // One write can raise several events, and this one timer is set anew for each.
        account->next_look = Loop::here().after(200ms, [account] {
            // Compares texts and not events: a write that login_changed has already handled left
            // its text in `seen_login` and isn't handled twice.
            if (to_text(account->app.store.read(login_document)) != account->seen_login)
                account->login_changed();
        });
    };
    // The plus turns the lambda, which captures nothing, into the plain function pointer that
    // G_CALLBACK can cast.
    g_signal_connect(login_file, "changed", G_CALLBACK(+look), this);
}

void Account::login_changed()
{
    seen_login = to_text(app.store.read(login_document));
    const std::optional<Login> user = login();
    // For a new user this fills `known` and writes the document at once, so that the page and the
    // servers have something to show before the sync answers.
    if (user)
        save(badges_of(*user));
    else
        known.reset();
    announce();
    show_badges_everywhere(true);
    app.tasks.spawn(user ? sync_after_login(&app) : remove_badges(&app));
}

std::string Account::shown_badges()
{
    const std::optional<Login> user = login();
    return user ? encode_client_badges(badges_of(*user).display()) : "";
}

void Account::show_badges(Tab& tab, const std::string& text, bool tell)
{
    // The own row is changed without waiting for the server, and a snapshot is made only if the
    // text differs.
    if (Row* own = tab.clients.find(tab.own_client_id); own && arg(*own, "client_badges") != text) {
        (*own)["client_badges"] = text;
        tab.snapshot();
    }
    std::optional<std::string>& told = tab.part<ToldBadges>().text;
    if (!tell || told == text)
        return;
    // Noted before the answer comes, so that a second call with the same text doesn't send it
    // again.
    told = text;
    tab.tasks.spawn(show_on_server(tab.shared_from_this(), text));
}

void Account::show_badges_everywhere(bool tell_servers)
{
    const std::string text = shown_badges();
    for (const TabRef& tab : app.directory.tabs)
        if (tab->connected())
            show_badges(*tab, text, tell_servers);
}

void Account::show_badges_on(Tab& tab)
{
    // Forgets what the former session was told; otherwise an unchanged text would not be sent to
    // the new one.
    tab.part<ToldBadges>() = {};
    show_badges(tab, shown_badges(), true);
}

Task<Result<json>> Account::ask_service(json request, Login asker)
{
    const std::string url = CO_TRY(platform::service_url(app.setup.services, "forum", "/api/badges.php"));
    request["auth_key"] = asker.auth_key;
    const Result<platform::HttpResponse> response =
        co_await platform::http({.url = url,
                                 .method = "POST",
                                 .headers = {{"Content-Type", "application/json"},
                                             {"Accept", "application/json"},
                                             {"X-Forum-Auth", asker.auth_key},
                                             {"Authorization", "Bearer " + asker.auth_key}},
                                 .body = to_text(request),
                                 .whole_limit = 10s,
                                 .redirects = platform::HttpRequest::Redirects::WithinOrigin});
    if (!response)
        co_return platform::timed_out(response.error()) ? fail("error.badgesSlow")
                                                        : fail(platform::without_id(response.error()));
    // The login may have changed during the request. A reply for another user is dropped; the same
    // user with a newer key still gets it.
    const std::optional<Login> now = login();
    if (!now || now->user_id != asker.user_id)
        co_return fail(login_needed);
    co_return read_reply(*response);
}

Task<Reply> Account::act(json request, bool tell_servers, std::optional<std::vector<std::int64_t>> wanted)
{
    // Held until the coroutine ends, so the next action starts from badges that this one has
    // saved. The login is read after it, since the wait may be long.
    const Gate::Pass pass = co_await badge_actions.enter();
    const std::optional<Login> user = login();
    if (!user || user->auth_key.empty())
        co_return fail(login_needed);
    std::vector<std::int64_t> sent;
    // `sent` keeps the filtered ids in their order, because apply_equip below derives the slots
    // from it.
    if (wanted)
        request["badge_ids"] = sent = badges_of(*user).equip_request(*wanted);
    const json reply = CO_TRY(co_await ask_service(std::move(request), *user));

    // Read anew after the await, as login_changed may have replaced `known` meanwhile.
    Badges badges = badges_of(*user);
    json view = badges.apply_response(reply, platform::service_address(app.setup.services, "forum"), user->is_staff);
    if (wanted)
        view = badges.apply_equip(sent, view);
    // Must come before the next two calls, which read the badges back through badges_of.
    save(badges);
    announce();
    show_badges_everywhere(tell_servers);
    co_return view;
}

} // namespace orvane_yorn::features::forum
