/*
 * Lets one window at a time negotiate the media session of a connection, and cleans up when that
 * window goes. An offer claims a free session; an answer, a candidate or a reset requires only
 * that no other window owns it. Without a connection a description fails, while candidates and
 * resets end quietly as done. leave_all takes back a window's joins and sessions across all
 * connections.
 */
#include "features/media/commands.hpp"

#include "base/text.hpp"
#include "features/app.hpp"
#include "features/media/ownership.hpp"
#include "features/media/state.hpp"

// Carries session descriptions and candidates between a window and the server. Each command is queued when its call
// comes in, so none overtakes another.
namespace orvane_yorn::features::media {
namespace {

Task<Reply> send_description(Ctx ctx, json payload)
{
    const std::string mode = text(payload, "mode"), sdp = text(payload, "sdp");
    if ((mode != "offer" && mode != "answer") || sdp.empty())
        co_return fail("error.invalid", {{"detail", "Ungültige Sitzungsbeschreibung"}});
    if (!ctx.connected_tab())
        co_return fail("error.notConnected");
    Ownership& ownership = ctx.app->part<Ownership>();
    const std::string operation = "rtcsessiondescribe " + mode;
    // Checked before anything is sent, so a refused window doesn't disturb the owner's session. A
    // claim made here stays when the server rejects the offer.
    CO_TRY(mode == "offer" ? ownership.claim(ctx.tab->id, ctx.window, operation)
                           : ownership.assert_owner(ctx.tab->id, ctx.window, operation));
    log::info("[rtc] → {} SDP ({} bytes)", mode, sdp.size());
    const Result<Rows> answer = co_await ctx.tab->ask({"rtcsessiondescribe", {{"mode", mode}, {"sdp", sdp}}});
    if (answer)
        co_return nullptr;
    log::warn("[rtc] {} SDP rejected: {}", mode, i18n::plain(answer.error()));
    co_return fail(answer.error());
}

Task<Reply> send_candidate(Ctx ctx, json payload)
{
    if (!ctx.connected_tab())
        co_return nullptr;
    CO_TRY(ctx.app->part<Ownership>().assert_owner(ctx.tab->id, ctx.window, "rtcicecandidate"));
    link::Command command{"rtcicecandidate"};
    // A blank candidate goes out as the bare command without parameters. trim serves the test
    // only; the text itself is sent as it came.
    if (const std::string candidate = text(payload, "candidate"); !trim(candidate).empty()) {
        const std::int64_t line = std::max<std::int64_t>(0, integer(payload, "mediaLine").value_or(0));
        command.parameters = {{"media_line", line}, {"candidate", candidate}};
    }
    // One candidate fewer needn't end a session, so a refusal is logged and the page still gets a
    // success.
    if (const Result<Rows> answer = co_await ctx.tab->ask(command); !answer)
        log::warn("[rtc] ICE candidate ignored: {}", i18n::plain(answer.error()));
    co_return nullptr;
}

Task<Reply> reset_session(Ctx ctx)
{
    if (!ctx.connected_tab())
        co_return nullptr;
    Ownership& ownership = ctx.app->part<Ownership>();
    CO_TRY(ownership.assert_owner(ctx.tab->id, ctx.window, "rtcsessionreset"));
    log::info("[rtc] → reset session");
    // Local state goes before the server is asked, so videos, owner and joins are gone even if the
    // reset is then refused. forget drops the joins of every window on this connection, not just
    // the caller's.
    ctx.tab->part<TabMedia>().end_videos();
    ownership.forget(ctx.tab->id);
    CO_TRY(co_await ctx.tab->ask({"rtcsessionreset"}));
    co_return nullptr;
}

} // namespace

void leave_all(App& app, const std::string& window)
{
    Ownership& ownership = app.part<Ownership>();
    // Taking the joins out and releasing the sessions below makes a repeated call harmless: when a
    // page crashes and its window is then destroyed, the second event finds nothing left.
    const std::set<Join> joins = ownership.take_joins(window);
    // A list of its own, because release changes the map of owners during the loop.
    const std::vector<std::string> owned = ownership.owned_by(window);
    if (joins.empty() && owned.empty())
        return;
    log::info("[rtc] window {} gone — leaving {} broadcast(s), releasing {} RTC session(s)", window, joins.size(),
              owned.size());
    // Nobody waits for the answers.
    for (const Join& join : joins)
        if (const TabRef tab = app.directory.find(join.connection_id))
            (void)tab->ask({"broadcastvideoleave", {{"bt", join.kind}, {"bid", join.broadcast_id}}});
    for (const std::string& connection_id : owned) {
        if (const TabRef tab = app.directory.find(connection_id)) {
            // Asked before end_videos changes the state it looks at.
            if (tab->part<TabMedia>().is_sharing())
                tab->log(tab->t("log.sharingLost"), session::Level::Warn);
            tab->part<TabMedia>().end_videos();
            (void)tab->ask({"rtcsessionreset"});
        }
        // Done also when the directory no longer has the tab; otherwise the connection would stay
        // owned by a window that is gone.
        ownership.release(connection_id, window);
    }
}

const Commands signalling_commands = {
    {"media:rtc-description", send_description},
    {"media:rtc-ice-candidate", send_candidate},
    {"media:rtc-session-reset", reset_session},
};

} // namespace orvane_yorn::features::media
