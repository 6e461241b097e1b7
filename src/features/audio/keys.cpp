/*
 * Turns key and whisper commands from the page into the engine's talk state and into wishes in the
 * session's directory. A wish is known by its asker, and the same name begins and ends it. Window
 * events come in through keep_keys as a second source: they announce a whisper before the page
 * does, and let go of keys when the page stays silent or is gone. Both sides meet in Keys, where a
 * command about a held key raises a count that the waiting release_unless_told compares.
 */
#include "features/audio/commands.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "features/app.hpp"
#include "session/audio.hpp"
#include "voice/engine.hpp"

#include <ranges>

namespace orvane_yorn::features::audio {
namespace {

using session::Listener;
using session::Wish;

// Askers. A list's key adds its id, so list "5" asks as "list 5", and several lists can be held
// and ended independently of each other.
constexpr char menu[] = "menu", all_speech[] = "all speech", list[] = "list ";

// The count is a number and not a flag, because several releases may be waiting at once, each
// comparing with the value at its own start.
struct Keys {
    std::string ptt_window; // that asked for it last; a page that is gone can't let go
    int words = 0; // how often a page has said something of what is held
};

session::Directory& directory(const Ctx& ctx)
{
    return ctx.app->directory;
}

void lose_whisper_keys(App& app, const std::string& window = "")
{
    // An empty window name means the keys of all windows. Wishes that carry no window aren't tied
    // to a page's key, and stay.
    session::lose_whispers(app.directory, [&](const Wish& wish) {
        return !wish.window.empty() && (window.empty() || wish.window == window);
    });
}

// A page that works says what the release meant: that of the talk key, or of another one while that is still down. Of
// one that stands still the core hears nothing, and the microphone would stay open.
Task<> release_unless_told(App* app)
{
    constexpr Loop::Time patience = 1s;
    // A reference, so that the comparison after the sleep sees the count of that moment. If it was
    // 7 and the page speaks, it reads 8 and nothing more is let go; if it is still 7, the talk key
    // and the whisper keys are released.
    const int& words = app->part<Keys>().words;
    const int before = words;
    // After this wait the awaited whisper is ended whether or not the page has spoken. Its name is
    // handed over as a copy, since ending it may change the place where it stands.
    co_await sleep(patience);
    // What the key was for was something else.
    session::end_whisper(app->directory, std::string(app->directory.whispers.awaited));
    if (words != before)
        co_return;
    engine(*app).set_ptt_held(false);
    lose_whisper_keys(*app);
}

Reply configure_ptt(const Ctx& ctx, const json& payload)
{
    const bool enabled = boolean(payload, "enabled");
    auto& hotkeys = engine(ctx).hotkeys;
    hotkeys.ptt = voice::hotkeys::Binding::parse(text(payload, "binding"));
    // A binding that can't be parsed leaves the key off, even when the page asks for it.
    hotkeys.ptt_enabled = enabled && hotkeys.ptt;
    // Otherwise a key held at the moment of switching off would stay held.
    if (!enabled)
        engine(ctx).set_ptt_held(false);
    return json{{"backgroundCapable", false}};
}

void set_ptt_held(const Ctx& ctx, const json& payload)
{
    ++ctx.app->part<Keys>().words;
    // Lets keep_keys release the talk key when this very window goes, and not when another does.
    ctx.app->part<Keys>().ptt_window = ctx.window;
    engine(ctx).set_ptt_held(boolean(payload, bare));
}

Reply configure_actions(const Ctx& ctx, const json& payload)
{
    engine(ctx).hotkeys.actions = voice::hotkeys::named_bindings(member(payload, "actions"));
    return json{{"globalCapable", false}};
}

void add_listeners(Wish& wish, const json& payload, std::uint64_t least_client)
{
    for (const std::uint64_t id : id_list(payload, "clientIds", least_client, UINT16_MAX))
        session::add_client(wish, std::int64_t(id));
    // The user counts only if "clientIds" gave nobody: "u-12" then adds client 12, and an id that
    // doesn't parse adds none. This has to come before the channels, as one channel would already
    // make the listeners non-empty.
    if (const std::string user = text(payload, "userId"); wish.listeners.empty() && user.starts_with("u-"))
        if (const auto id = parse_integer<std::uint16_t>(user.substr(2)))
            session::add_client(wish, *id);
    for (const std::uint64_t id : id_list(payload, "channelIds", 1, INT64_MAX))
        session::add_channel(wish, std::int64_t(id));
}

// Only chooses the target; the whisper begins with set_whisper_held. If one of the people can't be
// resolved to a client, TRY returns that failure before the choice is stored, and the earlier one
// stays.
Reply start_whisper(const Ctx& ctx, const json& payload)
{
    Wish wish{.asker = menu, .tab = ctx.tab, .record = payload, .list_id = text(payload, "listId")};
    if (ctx.tab && member(payload, "people").is_array())
        for (const session::Person& person : session::people_in(*ctx.tab, payload))
            session::add_client(wish, TRY(session::client_now(*ctx.tab, person)));
    else
        add_listeners(wish, payload, 1);
    directory(ctx).whispers.chosen = std::move(wish);
    session::audio_changed(directory(ctx));
    return Reply(std::in_place, payload);
}

void stop_whisper(const Ctx& ctx)
{
    // The key of a list ends its whisper by itself.
    for (const Wish& wish : directory(ctx).whispers.wishes | std::views::reverse) {
        // Looks from the newest wish back and ends just one: a menu whisper, or one without a
        // window. Others with a window belong to a held key.
        if (wish.is_shown() && (wish.asker == menu || wish.window.empty())) {
            // The name is copied because ending the wish may destroy the one it is read from. For
            // the same reason the loop must not go on afterwards.
            session::end_whisper(directory(ctx), std::string(wish.asker));
            break;
        }
    }
}

void set_whisper_held(const Ctx& ctx, const json& payload)
{
    ++ctx.app->part<Keys>().words;
    if (!boolean(payload, bare))
        return stop_whisper(ctx);
    // A copy, so that the choice is still there for the next press.
    Wish wish = directory(ctx).whispers.chosen;
    if (!wish.is_shown())
        return log::warn("[whisper] hold ignored — no whisper target set");
    // With a window set, a whisper to a list ends when that window loses its keys.
    if (!wish.list_id.empty())
        wish.window = ctx.window;
    session::begin_whisper(directory(ctx), std::move(wish));
}

// A list's key goes down or up. Who is on the list stands in the server's tree.
void set_whisper_key(const Ctx& ctx, const json& payload)
{
    ++ctx.app->part<Keys>().words;
    const std::string id = text(payload, "listId"), asker = list + id;
    // The release needs only the asker, so it works even if the lists were configured anew while
    // the key was down.
    if (!boolean(payload, "down"))
        return session::end_whisper(directory(ctx), asker);
    // A list that isn't known still begins its whisper, with an empty label.
    const auto known = directory(ctx).whispers.lists.find(id);
    const std::string label = known == directory(ctx).whispers.lists.end() ? "" : known->second.label;
    session::begin_whisper(directory(ctx),
                           {.asker = asker,
                            .tab = ctx.tab,
                            .record = {{"listId", id}, {"label", label}},
                            .list_id = id,
                            .window = ctx.window});
}

void lose_whisper_key(const Ctx& ctx)
{
    ++ctx.app->part<Keys>().words;
    // Only the calling window's keys; those held in another one go on.
    lose_whisper_keys(*ctx.app, ctx.window);
}

Reply configure_whisper_holds(const Ctx& ctx, const json& payload)
{
    session::WhisperLists lists;
    for (const json& hold : member(payload, "holds")) {
        const std::string id = trimmed(text(hold, "id"));
        // A hold without an id or without a key could never be pressed and matched, so it is left
        // out.
        if (id.empty() || trim(text(hold, "binding")).empty())
            continue;
        // The assignment replaces the whole entry, so of two holds with the same id the later one
        // counts.
        session::WhisperList& list = lists[id] = {.label = text(hold, "label"), .server_key = text(hold, "serverKey")};
        for (const json& unique_id : member(hold, "targetUids"))
            if (unique_id.is_string())
                list.people.insert(trimmed(unique_id.get_ref<const std::string&>()));
        for (const std::uint64_t channel : id_list(hold, "targetChannelIds", 1, INT64_MAX))
            list.channels.push_back(std::int64_t(channel));
    }
    // The new lists take the place of all earlier ones, so a list missing from the payload is
    // gone.
    session::set_whisper_lists(directory(ctx), std::move(lists));
    engine(ctx).hotkeys.holds = voice::hotkeys::named_bindings(member(payload, "holds"));
    return json{{"backgroundCapable", false}};
}

// While it isn't empty, all that the user says is whispered to it.
void set_whisper_list(const Ctx& ctx, const json& payload)
{
    Wish wish{.asker = all_speech, .tab = ctx.tab, .is_users_own = false};
    add_listeners(wish, payload, 0);
    // An empty list is the way to switch this whisper off.
    if (wish.listeners.empty())
        session::end_whisper(directory(ctx), all_speech);
    else
        session::begin_whisper(directory(ctx), std::move(wish));
}

// The page may be busy, and hear of the key only in a second. Nobody hears what is said until then.
void expect_whisper(App& app, std::string_view key)
{
    const auto pressed = voice::hotkeys::Binding::parse(key);
    // Keys that write something are passed over, since pressing them may be ordinary typing.
    if (!pressed || !pressed->writes_nothing())
        return;
    // Several lists may share a key, and each of them is awaited. The name is built as in
    // set_whisper_key, so that the page's later command means the same whisper.
    for (const auto& [id, binding] : engine(app).hotkeys.holds)
        if (binding.keys == pressed->keys)
            session::await_whisper(app.directory, list + id);
}

} // namespace

// Runs for each window event once there is an engine. Three cases matter: a press, a release or
// loss of focus, and a page that is gone.
void keep_keys(App& app, const desktop::WindowEvent& event)
{
    using enum desktop::WindowEvent::Kind;
    if (event.kind == Pressed)
        return expect_whisper(app, event.detail);
    if (event.kind == Released || event.kind == Blurred) {
        // The event isn't compared with the binding, so the release of any key starts the wait;
        // the page's word settles what it meant. With nothing held there is nothing to wait for.
        if (engine(app).is_ptt_held() || session::is_whisper_key_down(app.directory))
            app.tasks.spawn(release_unless_told(&app));
    } else if (event.kind == LoadStarted || event.kind == PageCrashed || event.kind == Destroyed) {
        // A page that is gone won't say anything more, so its keys are let go at once, without the
        // second of patience.
        if (event.label == app.part<Keys>().ptt_window)
            engine(app).set_ptt_held(false);
        lose_whisper_keys(app, event.label);
    }
}

// "voice:hold-goes-on" only raises the count. That is the page's word that the key is still down,
// and it keeps release_unless_told from letting go.
const Commands key_commands = {
    {"voice:configure-ptt", configure_ptt},
    {"voice:set-ptt-held", set_ptt_held},
    {"voice:hold-goes-on", [](const Ctx& ctx) { ++ctx.app->part<Keys>().words; }},
    {"voice:configure-hotkey-actions", configure_actions},
    {"voice:configure-whisper-holds", configure_whisper_holds},
    {"voice:start-whisper", start_whisper},
    {"voice:stop-whisper", stop_whisper},
    {"voice:set-whisper-held", set_whisper_held},
    {"voice:set-whisper-key", set_whisper_key},
    {"voice:lose-whisper-key", lose_whisper_key},
    {"voice:set-whisper-list", set_whisper_list},
};

} // namespace orvane_yorn::features::audio
