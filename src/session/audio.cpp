#include "session/audio.hpp"

#include "base/payload.hpp"
#include "session/own_state.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

const std::string preferences_document = "audio-prefs.json";

void remember(Directory& directory, PreferredAudio choice)
{
    if (std::exchange(directory.stored, choice) == choice)
        return;
    const auto& [input_muted, output_muted] = choice;
    directory.store.write_text(
        preferences_document,
        fmt::format("{{\n  \"inputMuted\": {},\n  \"outputMuted\": {},\n  \"micMutedBeforeDeafen\": {}\n}}",
                    input_muted || output_muted, output_muted, input_muted && output_muted));
}

// The one that is to hear the user; null when none is.
TabRef microphone_tab(const Directory& directory)
{
    return directory.microphone.empty() ? nullptr : directory.find(directory.microphone.back());
}

// Nobody hears a user who hasn't muted.
bool microphone_waits(const Directory& directory)
{
    const TabRef holder = microphone_tab(directory);
    return !directory.preferred.input_muted && !(holder && holder->busy() && !holder->output_muted());
}

// On this tab, since the microphone was open last or muted by hand.
struct WaitingIsSaid {
    bool value = false;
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
    const TabRef tab = directory.active_tab();
    PreferredAudio choice = directory.preferred;
    if (muted) {
        // Who wants silence means it wherever they are heard.
        directory.microphone.clear();
        choice.input_muted = true;
    } else if (!tab || !tab->away) {
        choice.input_muted = false;
        if (tab) {
            choice.output_muted &= !std::exchange(tab->deafened, false);
            directory.microphone = {tab->id};
            leave_whispers_elsewhere(*tab);
        }
    }
    remember(directory, directory.preferred = choice);
    audio_changed(directory);
}

void set_deafened(Directory& directory, bool deafened)
{
    if (const TabRef tab = directory.active_tab(); deafened || !tab || !tab->away) {
        if (tab)
            tab->deafened = deafened;
        directory.preferred.output_muted = deafened;
        remember(directory, {directory.stored.input_muted, deafened});
    }
    audio_changed(directory);
}

void sync_audio_flags_to(Tab& tab)
{
    tab.snapshot();
    if (tab.connected())
        tab.tasks.spawn(report_failure(tell_server(
            tab, {{"client_input_muted", tab.input_muted()}, {"client_output_muted", tab.output_muted()}})));
}

void audio_changed(Directory& directory)
{
    const TabRef active = directory.active_tab(), holder = microphone_tab(directory);
    const bool is_open = holder && !holder->input_muted();
    const TabRef sender = is_open && holder->connected() ? holder : nullptr;
    route_uplink(directory, sender);

    const PreferredAudio& preferred = directory.preferred;
    voice::AudioView view{
        .muted = active ? active->input_muted() : directory.stored.input_muted || preferred.output_muted,
        .deafened = active ? active->output_muted() : preferred.output_muted,
        .mic_elsewhere = active && is_open && holder != active && holder->busy(),
        .transmitting = sender != nullptr,
        .transmitting_connection = is_open && holder->busy() ? holder->id : "",
        .any_connected = directory.any_connected(),
    };
    const bool waits = microphone_waits(directory);
    // What the user was shown as closed doesn't open with the next first tab.
    if (active && !active->output_muted())
        remember(directory, {view.muted && !view.mic_elsewhere, preferred.output_muted});
    for (const TabRef& tab : directory.tabs) {
        tab->part<WaitingIsSaid>().value &= waits;
        if (tab->output_muted())
            view.deafened_connections.push_back(tab->id);
        // As it was told last.
        if (const MuteState now = tab->mute_state(); std::exchange(tab->part<MuteState>(), now) != now)
            sync_audio_flags_to(*tab);
    }
    aim_voice(directory, sender, view);
    directory.voice->set_audio_view(std::move(view));
    tell_of_whisper(directory);
}

void keep_microphone(Tab& tab)
{
    std::vector<std::string>& claims = tab.directory.microphone;
    if (const auto claim = std::ranges::find(claims, tab.id); claim != claims.end())
        claims.erase(claims.begin(), claim);
    if (const TabRef shown = tab.directory.active_tab(); shown && shown.get() != &tab && !tab.input_muted()) {
        const std::string message = tab.t("toolbar.heardElsewhere", {{"server", tab.directory.title_of(tab)}});
        tab.directory.outbox.emit("voice:on-notice", {{"level", "warn"}, {"message", message}});
        shown->queue_sound("microphone.activated");
    }
}

void return_microphone(Tab& tab)
{
    if (std::vector<std::string>& claims = tab.directory.microphone; tab.connection_count == 0 && claims.size() > 1)
        std::erase(claims, tab.id);
}

void say_if_microphone_waits(const Directory& directory)
{
    const TabRef shown = directory.active_tab();
    if (shown && shown->connected() && !shown->output_muted() && microphone_waits(directory)
        && !std::exchange(shown->part<WaitingIsSaid>().value, true))
        shown->log(shown->t("log.microphoneWaits"));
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

void set_first_audio_flags(Tab& tab, bool takes_microphone)
{
    Directory& directory = tab.directory;
    const PreferredAudio& preferred = directory.preferred;
    const TabRef active = directory.active_tab(), holder = microphone_tab(directory), before = directory.find(tab.id);
    tab.deafened = active && active != before ? active->deafened : preferred.output_muted;

    // It is on here if it was, as the user saw it.
    const bool was_on = active ? holder && !holder->output_muted() && (holder == active || holder->busy())
                               : !directory.stored.input_muted;
    const bool is_same = holder && holder == active && holder == before;
    std::erase(directory.microphone, tab.id);
    if (is_same ? was_on || tab.deafened : was_on && (takes_microphone || !holder) && !(active && tab.deafened))
        directory.microphone.push_back(tab.id);
}

void drop_voice(Tab& tab)
{
    Directory& directory = tab.directory;
    if (directory.transmit == tab.id)
        route_uplink(directory, nullptr);
    directory.voice->drop_connection(tab.id);
    forget_numbers(tab);
}

} // namespace orvane_yorn::session
