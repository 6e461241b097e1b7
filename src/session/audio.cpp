#include "session/audio.hpp"

#include "base/payload.hpp"
#include "session/own_state.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

const std::string preferences_document = "audio-prefs.json";

void prefer(Directory& directory, PreferredAudio choice)
{
    if (std::exchange(directory.preferred, choice) != choice)
        directory.store.write_text(
            preferences_document,
            fmt::format("{{\n  \"inputMuted\": {},\n  \"outputMuted\": {},\n  \"micMutedBeforeDeafen\": {}\n}}",
                        choice.input_muted || choice.output_muted, choice.output_muted,
                        choice.input_muted && choice.output_muted));
    audio_changed(directory);
}

// While the switch is on.
bool can_hear(const TabRef& tab)
{
    return tab && tab->connected() && !tab->output_muted();
}

bool can_talk(const Tab& tab)
{
    const Row &own = tab.clients[tab.own_client_id], &channel = tab.channels[tab.own_channel_id];
    return flag(own, "client_is_talker") || num(own, "client_talk_power") >= num(channel, "channel_needed_talk_power");
}

// Of a tab, last.
struct Announced {
    MuteState to_server;
    std::string_view to_page;

    bool operator==(const Announced&) const = default;
};

Task<> report_failure(Later<Result<Rows>> answer)
{
    if (Result<Rows> rows = co_await answer; !rows)
        log::warn("mute sync failed: {}", i18n::plain(rows.error()));
}

void route_uplink(Directory& directory, const TabRef& sender)
{
    directory.transmit = sender ? sender->id : "";
    directory.uplink->lead_to(directory.transmit, sender ? sender->connection : nullptr);
}

} // namespace

void set_muted(Directory& directory, bool muted)
{
    if (!muted)
        end_unheard_whispers(directory);
    const TabRef shown = directory.active_tab();
    PreferredAudio choice = directory.preferred;
    // Who was silent for a cough goes on speaking to the same people. Who isn't silent means those whom they look at.
    const bool stays =
        can_hear(directory.find(directory.microphone)) && (choice.input_muted || !shown || !shown->connected());
    if (!muted && !stays && shown) {
        if (shown->away)
            return audio_changed(directory);
        choice.output_muted &= !std::exchange(shown->deafened, false);
        if (shown->busy())
            directory.microphone = shown->id;
    }
    choice.input_muted = muted;
    prefer(directory, choice);
}

void set_deafened(Directory& directory, bool deafened)
{
    const TabRef shown = directory.active_tab();
    if (!deafened && shown && shown->away)
        return audio_changed(directory);
    if (shown)
        shown->deafened = deafened;
    prefer(directory, {directory.preferred.input_muted, deafened});
}

void turn_to(Directory& directory, std::string id)
{
    const bool turns = std::exchange(directory.active, id) != id;
    // Nobody hears them now, and whoever switches the microphone on means the server that they look at.
    if (const TabRef shown = directory.active_tab(); turns && directory.preferred.input_muted && shown && shown->busy())
        directory.microphone = shown->id;
}

void enter_place(Tab& tab)
{
    Directory& directory = tab.directory;
    const TabRef before = directory.find(directory.microphone);
    const bool is_shown = directory.active == tab.id;
    // One that comes back, or for which the user has had to wait, takes nobody's place.
    const bool has_just_been_chosen = is_shown && tab.state == State::Connecting;
    const bool is_alone = !before && tab.connection_count == 0 && (is_shown || !directory.any_connected());
    if (has_just_been_chosen || is_alone)
        directory.microphone = tab.id;
    if (tab.input_muted() || (is_shown && (!before || before->id == tab.id)))
        return;
    const std::string title = directory.title_of(tab);
    notify(directory,
           before && before->id != tab.id
               ? tab.t("toolbar.heardNow", {{"server", title}, {"before", directory.title_of(*before)}})
               : tab.t("toolbar.heardElsewhere", {{"server", title}}));
}

void leave_place(Tab& tab)
{
    std::string& place = tab.directory.microphone;
    // What was whispered there isn't said aloud elsewhere.
    if (end_whispers_on(tab) || place == tab.id)
        place.clear();
}

void say_if_unheard(const Directory& directory)
{
    if (const TabRef shown = directory.active_tab(); shown && microphone_of(*shown) == "waits")
        notify(directory, directory.texts.t("log.microphoneWaits"));
}

std::string_view microphone_of(const Tab& tab)
{
    const Directory& directory = tab.directory;
    if (!tab.input_muted())
        return can_talk(tab) ? "on" : "powerless";
    const TabRef place = directory.find(directory.microphone);
    const bool is_on_elsewhere = place && !place->input_muted();
    const bool may_hear = tab.connected() && !tab.output_muted() && !directory.preferred.input_muted;
    return may_hear && !is_on_elsewhere ? "waits" : "off";
}

std::vector<std::int64_t> own_others(const Tab& tab)
{
    std::vector<std::int64_t> ids;
    auto unique_id = [](const Tab& whose, std::int64_t id) {
        return arg(whose.clients[id], "client_unique_identifier");
    };
    for (const TabRef& other : tab.directory.tabs)
        if (const std::int64_t id = other->own_client_id; id != tab.own_client_id && tab.clients.find(id))
            if (unique_id(tab, id) == unique_id(*other, id))
                ids.push_back(id);
    return ids;
}

void audio_changed(Directory& directory)
{
    forget_lost_listeners(directory);
    const bool is_off = directory.preferred.input_muted;
    const TabRef shown = directory.active_tab(), place = directory.find(directory.microphone);
    const Wish* whisper = newest_whisper(directory);
    const TabRef listening = whisper ? whisper->tab.lock() : place;
    const bool is_heard = !is_off && can_hear(listening) && directory.whispers.awaited.empty()
        && (!whisper || !whisper->listeners.empty());
    route_uplink(directory, is_heard ? listening : nullptr);

    const bool is_deafened = shown ? shown->output_muted() : directory.preferred.output_muted;
    voice::AudioView view{
        // Without a server in view it is the switch.
        .muted = shown && shown->connected() ? shown->input_muted() && !(whisper && is_heard) : is_off || is_deafened,
        .deafened = is_deafened,
        .mic_elsewhere = place && place != shown && !place->input_muted(),
        .whisper = view_of_whisper(directory),
        .any_connected = directory.any_connected(),
    };
    if (is_heard)
        view.audience = {listening->id, whisper ? std::optional(targets_of(*whisper)) : std::nullopt};
    bool has_news = false;
    for (const TabRef& tab : directory.tabs) {
        if (tab->output_muted())
            view.deafened_connections.push_back(tab->id);
        for (const std::int64_t id : own_others(*tab))
            view.own_clients.emplace(tab->id, id);
        const Announced now{tab->mute_state(), microphone_of(*tab)},
            before = std::exchange(tab->part<Announced>(), now);
        if (now.to_server != before.to_server)
            sync_audio_flags_to(*tab);
        has_news |= now != before;
    }
    directory.voice->set_audio_view(std::move(view));
    if (has_news)
        directory.emit_connection_list();
}

void sync_audio_flags_to(Tab& tab)
{
    const auto [input_muted, output_muted] = tab.mute_state();
    tab.snapshot();
    if (tab.connected())
        tab.tasks.spawn(report_failure(
            tell_server(tab, {{"client_input_muted", input_muted}, {"client_output_muted", output_muted}})));
}

void notify(const Directory& directory, const std::string& message)
{
    directory.outbox.emit("voice:on-notice", {{"level", "warn"}, {"message", message}});
}

PreferredAudio load_preferred_audio(store::Store& store)
{
    const json document = store.read(preferences_document);
    for (const char* name : {"inputMuted", "outputMuted", "micMutedBeforeDeafen"})
        if (document.contains(name) && !opt_boolean(document, name)) {
            store.keep_unless_understood(preferences_document, json::object());
            return {};
        }
    const bool deafened = boolean(document, "outputMuted");
    return {boolean(document, deafened ? "micMutedBeforeDeafen" : "inputMuted"), deafened};
}

void drop_voice(Tab& tab)
{
    if (tab.directory.transmit == tab.id)
        route_uplink(tab.directory, nullptr);
    tab.directory.voice->drop_connection(tab.id);
}

} // namespace orvane_yorn::session
