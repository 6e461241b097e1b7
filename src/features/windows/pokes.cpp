/*
 * Keeps the received pokes in Pokes and mirrors them to the poke window. open_poke adds a poke,
 * sends the list and then opens or calls up the window, though while it is visible no more than
 * once in 500 ms. dismiss_poke empties the list and sends that too, so the hidden window is told
 * to drop its old pokes.
 */
#include "features/windows/commands.hpp"

#include "base/system.hpp"
#include "base/text.hpp"
#include "features/windows/open.hpp"

// Received pokes, and the window that shows them above all others.
namespace orvane_yorn::features::windows {
namespace {

constexpr std::size_t most_pokes = 50;

struct Pokes {
    std::vector<json> list; // the newest first
    Loop::Time calls_until = Loop::Time::min(); // the last one's call for attention
};

json poke_from(const Ctx& ctx, const json& payload)
{
    // The tab may be null; the poke then has no connection or visit, and repeats() counts its
    // visit as 0.
    const TabRef& tab = ctx.tab;
    json poke = {
        {"invokerId", integer(payload, "invokerId").value_or(0)},
        {"invokerName", first_inked({text(payload, "invokerName"), ctx.app->t("common.unknown")})},
        {"message", trimmed(text(payload, "message"))},
        {"serverName",
         first_inked({text(payload, "serverName"), tab ? tab->server_name : "", tab ? tab->address : "", "Server"})},
        {"timestamp", integer(payload, "timestamp").value_or(now_ms())},
    };
    if (!trim(text(payload, "invokerUid")).empty())
        poke["invokerUid"] = text(payload, "invokerUid");
    if (tab)
        poke.update({{"connectionId", tab->id}, {"visit", tab->visit}});
    return poke;
}

// Every window that runs the page's store reports the same poke.
bool repeats(const json& poke, const json& newest)
{
    // The times come from payloads and could be far enough apart to overflow 64 bits. For the same
    // poke, stamps of 1000 and 2500 make a repeat, 1000 and 3000 don't; one older than the newest
    // counts as a repeat too.
    const __int128 later_by = __int128(poke["timestamp"].get<std::int64_t>()) - newest["timestamp"].get<std::int64_t>();
    return poke["invokerId"] == newest["invokerId"] && poke["message"] == newest["message"]
        && poke.value("visit", 0) == newest.value("visit", 0) && later_by < 2000;
}

void send_list(App& app)
{
    auto write = [&app] { return to_text(json(app.part<Pokes>().list)); };
    if (app.window(poke_label))
        app.outbox.emit_latest("pokes", "app:on-poke-received-updated", write, Outbox::usual_rest, poke_label);
}

void ask_for_attention(App& app)
{
    app.desktop.act(poke_label, WindowAction::KeepAbove);
    app.desktop.act(poke_label, WindowAction::AskForAttention);
}

Reply open_poke(const Ctx& ctx, const json& payload)
{
    App& app = *ctx.app;
    std::vector<json>& pokes = app.part<Pokes>().list;
    if (json poke = poke_from(ctx, payload); pokes.empty() || !repeats(poke, pokes.front()))
        pokes.insert(pokes.begin(), std::move(poke));
    // Drops the oldest from the end; min keeps a short list from being filled up with nulls.
    pokes.resize(std::min(pokes.size(), most_pokes));

    // Sent before the check below, so a poke that comes too soon for another call still shows up
    // in the list.
    send_list(app);
    // A server may send hundreds a second.
    const Loop::Time now = Loop::here().now();
    const desktop::WindowState* shown = app.window(poke_label);
    if (shown && shown->visible && now < app.part<Pokes>().calls_until)
        return ok();
    app.part<Pokes>().calls_until = now + 500ms;
    // Matters only if the window is made here: open() doesn't change the parent of one that
    // exists, such as a prewarmed one.
    const desktop::WindowState* main = app.window("main");
    open(app,
         {.label = poke_label,
          .retitle = true,
          .child_of_main = main && main->visible && !main->minimized,
          .fixed = true,
          .takes_focus = false});
    ask_for_attention(app);
    return ok();
}

void prewarm_poke(App& app)
{
    // open() shows a window that exists even when hidden is asked for, so an existing one is left
    // alone.
    if (!app.window(poke_label))
        open(app, {.label = poke_label, .hidden = true, .fixed = true});
}

// The poke window spends most of its life hidden, where nobody would see it flash.
void flash_frame(const Ctx& ctx)
{
    if (const desktop::WindowState* poke = ctx.app->window(poke_label); poke && poke->visible)
        ask_for_attention(*ctx.app);
    else
        ctx.app->desktop.act("main", WindowAction::AskForAttention);
}

} // namespace

void dismiss_poke(App& app)
{
    app.part<Pokes>().list.clear();
    send_list(app);
    app.desktop.act(poke_label, WindowAction::StopKeepingAbove);
    app.set_visible(poke_label, false);
}

const Commands poke_commands = {
    {"app:open-poke-received-window", open_poke},
    {"app:prewarm-poke-window", done(prewarm_poke)},
    {"app:get-poke-received-list", [](const Ctx& ctx) { return json(ctx.app->part<Pokes>().list); }},
    {"app:clear-poke-received-window", done(dismiss_poke)},
    {"app:flash-frame", flash_frame},
};

} // namespace orvane_yorn::features::windows
