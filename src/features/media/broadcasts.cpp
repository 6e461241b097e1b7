/*
 * Starts, changes and stops the own camera and screen broadcasts on a server, and joins or leaves
 * those of others. A start claims the tab for its window, takes a new generation for the mode,
 * announces the stream and stores it as active once the server has accepted it. Since other
 * commands can run during each wait, the code checks generation, channel and connection again
 * afterwards before it touches shared state. The same announcement serves `broadcast_again`, which
 * repeats active broadcasts after a channel move.
 */
#include "features/media/commands.hpp"

#include "features/app.hpp"
#include "features/media/media.hpp"
#include "features/media/ownership.hpp"
#include "features/media/state.hpp"
#include "link/refusals.hpp"

// The own broadcasts, and watching those of others.
namespace orvane_yorn::features::media {
namespace {

constexpr std::int64_t usual_bitrate = 4'000'000, usual_keyframe_interval = 5000;

// Empty for an unknown name. Callers differ in what that means: `stop_stream` then stops every
// mode, `configure_broadcast` refuses.
std::optional<Mode> mode_named(std::string_view name)
{
    for (Mode mode : all_modes)
        if (name == name_of(mode))
            return mode;
    return {};
}

struct BroadcastRef {
    std::int64_t id = 0, kind = 0;

    link::Command command(std::string name) const { return {std::move(name), {{"bt", kind}, {"bid", id}}}; }
};

Result<BroadcastRef> read_broadcast(const json& payload)
{
    const auto id = integer(payload, "broadcastId"), kind = integer(payload, "type");
    // A missing id counts as -1 and is refused; 0 is a valid id.
    if (id.value_or(-1) < 0)
        return fail("error.invalid", {{"detail", "Ungültige Übertragung"}});
    // A missing type is an empty optional, which differs from both kinds and is refused too.
    if (kind != Camera && kind != Screen)
        return fail("error.invalid", {{"detail", "Ungültiger Übertragungstyp"}});
    return BroadcastRef{*id, *kind};
}

Result<ActiveVideo> read_start(const json& payload, Mode mode)
{
    // 0 passes on purpose: it is the form in which a broadcast is ended. Only a missing or
    // negative value is refused.
    const std::int64_t ssrc = integer(payload, "ssrc").value_or(-1);
    if (ssrc < 0)
        return fail("error.invalid", {{"detail", "Ungültige SSRC"}});
    // A missing number takes the default, a negative one becomes 0. So no "maxBitrate" gives
    // 4,000,000, and -5 gives 0 and not the default.
    auto positive = [&](std::string_view name, std::int64_t otherwise) {
        return std::max<std::int64_t>(0, integer(payload, name).value_or(otherwise));
    };
    ActiveVideo video{.ssrc = ssrc,
                      .max_bitrate = positive("maxBitrate", usual_bitrate),
                      .keyframe_interval = positive("keyframeInterval", usual_keyframe_interval),
                      .audio_ssrc = positive("audioSsrc", 0)};
    // Sound goes only with a running screen broadcast and needs an ssrc of its own. Screen with
    // ssrc 7 and audioSsrc 8 keeps the 8; with audioSsrc 7, or for a camera, it becomes 0 and is
    // left out of the announcement.
    if (mode != Screen || ssrc == 0 || video.audio_ssrc == ssrc)
        video.audio_ssrc = 0;
    return video;
}

// Sends `bitrate`, not `max_bitrate`, so the caller has to work that out first, as `announce`
// does.
link::Command announcement(Mode mode, const ActiveVideo& video)
{
    link::Command command{"broadcastvideo", {{"type", std::int64_t(mode)}, {"ssrc", video.ssrc}}};
    if (video.audio_ssrc > 0)
        command.parameters.emplace_back("audio_ssrc", video.audio_ssrc);
    command.parameters.emplace_back("broadcast_bitrate_max", video.bitrate);
    command.parameters.emplace_back("broadcast_keyframe_interval", video.keyframe_interval);
    return command;
}

// Once the mode was started or stopped anew, a slower call has nothing to say any more.
bool is_current(Tab& tab, Mode mode, std::uint64_t generation)
{
    return tab.connected() && tab.part<TabMedia>().own(mode).generation == generation;
}

// The bitrate that the server accepted. A refused one is tried once more, lower. Nothing is sent from another channel
// than that one; 0 stands for any.
Task<Result<std::int64_t>> announce(TabRef tab, Mode mode, ActiveVideo video, std::uint64_t generation,
                                    std::int64_t channel = 0)
{
    auto limit = [&] { return limit_on(*tab); };
    // Reads `video` by reference, so the second call carries the lowered bitrate.
    auto ask = [&] {
        link::Command command = announcement(mode, video);
        // Asked of the command itself, because the own client may change channel between this call
        // and the sending.
        command.is_wanted = [it = tab.get(), channel] { return channel == 0 || it->own_channel_id == channel; };
        return tab->ask(std::move(command));
    };
    video.bitrate = effective_bitrate(video.max_bitrate, limit());
    Result<Rows> answer = co_await ask();
    // Only a missing permission is worth a second try, since a lower bitrate may be allowed. An
    // ending (ssrc 0) has no bitrate to lower, and an outdated call must not announce over a newer
    // one.
    if (!answer && video.ssrc > 0 && link::lacks_permission(answer.error()) && is_current(*tab, mode, generation)) {
        // The limit is read again, as it may have become known or changed during the wait. Without
        // a lower value to try, the first refusal stands.
        if (const auto lower = retry_bitrate(video.bitrate, video.max_bitrate, limit())) {
            log::warn("[rtc] broadcastvideo type={} bitrate={} rejected (2568) — retrying with {}", std::int64_t(mode),
                      video.bitrate, *lower);
            video.bitrate = *lower;
            answer = co_await ask();
        }
    }
    CO_TRY(answer);
    co_return video.bitrate;
}

link::Command ending(Mode mode)
{
    return {"broadcastvideo", {{"type", std::int64_t(mode)}, {"ssrc", 0}}};
}

Task<Reply> start(Ctx ctx, json payload, Mode mode)
{
    const ActiveVideo wanted = CO_TRY(read_start(payload, mode));
    if (!ctx.connected_tab())
        co_return fail("error.notConnected");
    const TabRef tab = ctx.tab;
    // Claimed before anything is changed: when another window holds the tab, its running broadcast
    // and generation stay as they are.
    CO_TRY(ctx.app->part<Ownership>().claim(tab->id, ctx.window, fmt::format("broadcastvideo {}", name_of(mode))));
    OwnVideo& own = tab->part<TabMedia>().own(mode);
    // From here on, earlier calls for this mode that are still waiting find themselves outdated.
    const std::uint64_t generation = ++own.generation;
    // A start with ssrc 0 is a stop, so the mode counts as inactive at once and not only after the
    // answer.
    if (wanted.ssrc == 0)
        own.active.reset();
    // The bitrate limit used below depends on these rights, so they are looked up first.
    co_await look_up_rights(tab);
    const std::int64_t meant = std::max<std::int64_t>(0, integer(payload, "channel").value_or(0));
    // The page may name the channel it meant to share in. Without one, or with 0, no move counts
    // as being elsewhere.
    auto is_elsewhere = [&] { return meant > 0 && tab->own_channel_id != meant; };
    if (is_elsewhere())
        co_return fail("screenShare.ended.moved");

    ActiveVideo video = wanted;
    // A stop that came meanwhile has told the server already.
    Result<std::int64_t> accepted = effective_bitrate(video.max_bitrate, limit_on(*tab));
    // An outdated call on a live connection skips the announcement and keeps the computed bitrate
    // as its result. With the connection gone it still goes through `announce`, so that the
    // outcome comes from there and isn't assumed.
    if (is_current(*tab, mode, generation) || !tab->connected())
        accepted = co_await announce(tab, mode, video, generation, meant);
    // A missing permission gets a message of its own, made from mode and limit; other errors are
    // passed on as they are by the next line.
    if (!accepted && link::lacks_permission(accepted.error()))
        co_return fail(refused(mode, limit_on(*tab)));
    CO_TRY(accepted);
    // The server has accepted, but the client now sits in another channel than the one meant. The
    // broadcast is ended again and never becomes active, so `broadcast_again` won't repeat it
    // there.
    if (is_elsewhere() && is_current(*tab, mode, generation)) { // moved before the server had heard of it
        (void)tab->ask(ending(mode));
        co_return fail("screenShare.ended.moved");
    }
    video.bitrate = *accepted;
    // Stored only while this call is the latest, otherwise it would bring back a broadcast that
    // was stopped or replaced during the wait.
    if (video.ssrc > 0 && is_current(*tab, mode, generation))
        tab->part<TabMedia>().own(mode).active = video;
    log::info("[rtc] ✓ broadcastvideo {} ssrc={} bitrate={} audio_ssrc={}", name_of(mode), video.ssrc, video.bitrate,
              video.audio_ssrc);
    co_return json{{"bitrate", video.bitrate}, {"ok", true}, {"ssrc", video.ssrc}};
}

Task<Reply> stop_stream(Ctx ctx, json payload)
{
    if (!ctx.tab)
        co_return nullptr;
    // A missing or unknown mode leaves this empty, and the loop then ends all modes.
    const std::optional<Mode> only = mode_named(text(payload, "mode"));
    // All endings are sent before the first is waited for, so the second mode doesn't stay on air
    // until the server has answered about the first.
    std::vector<Later<Result<Rows>>> answers;
    for (Mode mode : all_modes) {
        if (only && mode != only)
            continue;
        // The local state ends first and whether or not there is a connection; the server's
        // answers are ignored below.
        ctx.tab->part<TabMedia>().own(mode).end();
        if (ctx.tab->connected())
            answers.push_back(ctx.tab->ask(ending(mode)));
    }
    for (auto& answer : answers)
        (void)co_await answer;
    co_return nullptr;
}

// Apart from an unknown mode, failures come back as a normal answer with "ok" false and a
// "reason", so the page also learns which bitrate would have applied.
Task<Reply> configure_broadcast(Ctx ctx, json payload)
{
    const std::optional<Mode> mode = mode_named(text(payload, "mode"));
    if (!mode)
        co_return fail("error.invalid", {{"detail", "Ungültiger Modus"}});
    const std::int64_t wanted = std::max<std::int64_t>(0, integer(payload, "bitrate").value_or(0));
    json answer = {{"mode", name_of(*mode)}, {"ok", false}};
    if (!ctx.connected_tab()) {
        // Without a connection there is no limit to apply, so an empty one is passed.
        answer["bitrate"] = effective_bitrate(wanted, {});
        answer["reason"] = "not-connected";
        co_return answer;
    }
    const TabRef tab = ctx.tab;
    const std::int64_t bitrate = effective_bitrate(wanted, limit_on(*tab));
    answer["bitrate"] = bitrate;
    const Result<Rows> set = co_await tab->ask(
        {"broadcastvideoconfigure", {{"bt", std::int64_t(*mode)}, {"broadcast_bitrate_max", bitrate}}});
    if (!set) {
        log::warn("[rtc] broadcastvideoconfigure bt={} bitrate={} failed: {}", std::int64_t(*mode), bitrate,
                  i18n::plain(set.error()));
        answer["message"] = ctx.app->texts.t(set.error());
        answer["reason"] = link::lacks_permission(set.error()) ? "permission" : "failed";
        co_return answer;
    }
    // Looked up after the wait, since the broadcast may have ended by then. The wish is kept
    // beside the bitrate in use: the next announcement starts from `max_bitrate` and can go higher
    // again if the limit then allows it.
    if (auto& active = tab->part<TabMedia>().own(*mode).active) {
        active->bitrate = bitrate;
        active->max_bitrate = wanted;
    }
    answer["ok"] = true;
    co_return answer;
}

Task<Reply> join_broadcast(Ctx ctx, json payload)
{
    const BroadcastRef broadcast = CO_TRY(read_broadcast(payload));
    if (!ctx.connected_tab())
        co_return fail("error.notConnected");
    const TabRef tab = ctx.tab;
    Ownership& ownership = ctx.app->part<Ownership>();
    CO_TRY(ownership.claim(tab->id, ctx.window, "broadcastvideojoin"));
    log::info("[rtc] → join broadcast id={} type={}", broadcast.id, broadcast.kind);
    const Result<Rows> answer = co_await tab->ask(broadcast.command("broadcastvideojoin"));
    if (answer) {
        // Recorded only after the server has agreed, so a refused join leaves no entry for the
        // window.
        ownership.add_join(ctx.window, {tab->id, broadcast.kind, broadcast.id});
        co_return nullptr;
    }
    log::warn("[rtc] join broadcast rejected: {}", i18n::plain(answer.error()));
    if (!link::is_unknown_broadcast(answer.error()))
        co_return fail(answer.error());
    // The server no longer knows this broadcast, so it is taken off the tab's list as well. Id and
    // kind both have to match; an entry with the same id and the other kind stays.
    drop_broadcasts(*tab, [&](const Broadcast& known) {
        return known.broadcast_id == broadcast.id && known.kind == broadcast.kind;
    });
    co_return fail(verbatim("video-broadcast-gone"));
}

Task<Reply> leave_broadcast(Ctx ctx, json payload)
{
    const BroadcastRef broadcast = CO_TRY(read_broadcast(payload));
    if (!ctx.connected_tab())
        co_return nullptr;
    Ownership& ownership = ctx.app->part<Ownership>();
    CO_TRY(ownership.assert_owner(ctx.tab->id, ctx.window, "broadcastvideoleave"));
    // Removed before the server is asked, and its answer is ignored: the window stops counting as
    // a viewer even if the command fails.
    ownership.remove_join(ctx.window, {ctx.tab->id, broadcast.kind, broadcast.id});
    log::info("[rtc] → leave broadcast id={} type={}", broadcast.id, broadcast.kind);
    (void)co_await ctx.tab->ask(broadcast.command("broadcastvideoleave"));
    co_return nullptr;
}

Task<Reply> request_broadcasts(Ctx ctx)
{
    // The answer is dropped; the page reads the broadcasts known to the tab through
    // `list_broadcasts`.
    if (ctx.connected_tab())
        (void)co_await ctx.tab->ask({.name = "requeststreaminfo", .is_by_itself = true});
    co_return nullptr;
}

Reply list_broadcasts(const Ctx& ctx)
{
    return ctx.tab ? broadcasts_json(*ctx.tab) : json::array();
}

} // namespace

bool is_sharing(App& app)
{
    return std::ranges::any_of(app.directory.tabs,
                               [](const TabRef& tab) { return tab->part<TabMedia>().is_sharing(); });
}

// Ends each active broadcast on every tab without waiting for the servers. Unlike `stop_stream`,
// it skips idle modes and tells the page, which didn't ask for this itself through a command.
void stop_sharing(App& app)
{
    for (const TabRef& tab : app.directory.tabs)
        for (Mode mode : all_modes) {
            OwnVideo& own = tab->part<TabMedia>().own(mode);
            if (!own.active)
                continue;
            own.end();
            (void)tab->ask(ending(mode));
            tab->emit_own("media:on-local-broadcast-ended",
                          {{"message", ""}, {"mode", name_of(mode)}, {"reason", "stopped"}});
        }
}

Task<> broadcast_again(TabRef tab)
{
    // Remembered before the first wait. If a second move follows 100 ms after the first, the first
    // run wakes at 200 ms, finds another epoch and gives up; the second run wakes 200 ms after its
    // own move and announces.
    const std::uint64_t epoch = tab->part<TabMedia>().channel_epoch;
    // After another move, its own run decides.
    auto is_over = [&] { return !tab->connected() || tab->part<TabMedia>().channel_epoch != epoch; };
    co_await sleep(200ms);
    if (is_over())
        co_return;
    co_await look_up_rights(tab);
    co_await ensure_bitrate_limit(tab);
    std::vector<json> ended;
    for (Mode mode : all_modes) {
        if (is_over())
            break;
        // A copy, because the state can change while `announce` waits. It is compared with the
        // live one afterwards.
        const OwnVideo own = tab->part<TabMedia>().own(mode);
        if (!own.active)
            continue;
        log::info("[rtc] → re-broadcast {} ssrc={} after own channel move", name_of(mode), own.active->ssrc);
        const Result<std::int64_t> accepted = co_await announce(tab, mode, *own.active, own.generation);
        OwnVideo& now = tab->part<TabMedia>().own(mode);
        // A start or stop during the wait has taken over this mode, so neither the accepted
        // bitrate nor the refusal may touch it.
        if (is_over() || now.generation != own.generation || !now.active)
            continue;
        if (accepted) {
            now.active->bitrate = *accepted;
            continue;
        }
        // A refused broadcast ends here for good, so a later move won't try it again.
        now.end();
        const Error& why = accepted.error();
        const std::string reason = link::lacks_permission(why) ? "permission" : "failed";
        log::warn("[rtc] re-broadcast {} failed ({}): {}", name_of(mode), reason, i18n::plain(why));
        ended.push_back({{"message", tab->directory.texts.t(why)}, {"mode", name_of(mode)}, {"reason", reason}});
    }
    // Sent only after the loop, and also when it broke off early, so that modes already ended are
    // still reported.
    for (json& event : ended)
        tab->emit_own("media:on-local-broadcast-ended", std::move(event));
}

const Commands broadcast_commands = {
    {"media:start-screen-share",
     [](Ctx ctx, json payload) { return start(std::move(ctx), std::move(payload), Screen); }},
    {"media:start-camera", [](Ctx ctx, json payload) { return start(std::move(ctx), std::move(payload), Camera); }},
    {"media:stop-stream", stop_stream},
    {"media:configure-broadcast", configure_broadcast},
    {"media:join-broadcast", join_broadcast},
    {"media:leave-broadcast", leave_broadcast},
    {"media:request-broadcasts", request_broadcasts},
    {"media:list-broadcasts", list_broadcasts},
};

} // namespace orvane_yorn::features::media
