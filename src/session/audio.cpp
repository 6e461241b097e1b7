#include "session/audio.hpp"

#include "base/payload.hpp"
#include "session/own_state.hpp"

#include <algorithm>

namespace orvane_yorn::session {
namespace {

const std::string preferences_document = "audio-prefs.json";

void remember(Directory& directory, PreferredAudio choice)
{
    directory.preferred = choice;
    directory.store.write_text(
        preferences_document,
        fmt::format("{{\n  \"inputMuted\": {},\n  \"outputMuted\": {},\n  \"micMutedBeforeDeafen\": {}\n}}",
                    choice.input_muted, choice.output_muted, choice.mic_muted_before_deafen));
}

bool is_open(const Tab& tab)
{
    return !tab.input_muted && !tab.output_muted;
}

bool can_transmit(const TabRef& tab)
{
    return tab && tab->connected() && is_open(*tab);
}

bool is_open_beside(const Directory& directory, const Tab* tab)
{
    return std::ranges::any_of(directory.tabs,
                               [&](const TabRef& other) { return other.get() != tab && is_open(*other); });
}

void mute_siblings(Tab& keep)
{
    keep.muted_for.clear();
    for (const TabRef& tab : keep.directory.tabs) {
        if (tab.get() == &keep || std::exchange(tab->input_muted, true))
            continue;
        tab->muted_for = keep.id;
        sync_audio_flags_to(*tab);
    }
}

void open_again(Tab& tab)
{
    tab.muted_for.clear();
    (tab.away_saved_audio ? tab.away_saved_audio->input_muted : tab.input_muted) = false;
    sync_audio_flags_to(tab);
}

void set_input_muted(Tab& tab, PreferredAudio& choice, bool muted)
{
    tab.input_muted = choice.input_muted = muted;
    if (!muted)
        mute_siblings(tab);
}

void deafen(Tab& tab, PreferredAudio& choice)
{
    // What the user mutes while away must still be muted on coming back.
    const MuteState before = tab.away_saved_audio.value_or(MuteState{tab.input_muted, tab.output_muted});
    if (!before.output_muted)
        tab.mic_muted_before_deafen = choice.mic_muted_before_deafen = before.input_muted;
    if (tab.away_saved_audio)
        tab.away_saved_audio->output_muted = true;
    if (!tab.input_muted)
        set_input_muted(tab, choice, true);
    tab.output_muted = choice.output_muted = true;
}

void undeafen(Tab& tab, PreferredAudio& choice)
{
    choice.output_muted = false;
    if (!std::exchange(tab.output_muted, false))
        return;
    if (!tab.mic_muted_before_deafen)
        set_input_muted(tab, choice, false);
    tab.mic_muted_before_deafen = choice.mic_muted_before_deafen = false;
}

void mute(Tab& tab, PreferredAudio& choice)
{
    if (tab.output_muted)
        tab.mic_muted_before_deafen = choice.mic_muted_before_deafen = true;
    if (tab.away_saved_audio)
        tab.away_saved_audio->input_muted = true;
    set_input_muted(tab, choice, true);
}

void unmute(Tab& tab, PreferredAudio& choice)
{
    if (!tab.output_muted)
        return set_input_muted(tab, choice, false);
    tab.mic_muted_before_deafen = false;
    undeafen(tab, choice);
}

using Change = void (*)(Tab&, PreferredAudio&);

void switch_audio(Directory& directory, bool PreferredAudio::* flag, bool muted, Change change)
{
    PreferredAudio choice = directory.preferred;
    if (TabRef tab = directory.active_tab(); !tab) {
        choice.*flag = muted;
    } else if (muted || !tab->away) {
        tab->muted_for.clear(); // from here on it is as the user wants it
        change(*tab, choice);
        sync_audio_flags_to(*tab);
    }
    if (choice != directory.preferred)
        remember(directory, choice);
    audio_changed(directory);
}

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
    // Who wants silence means it wherever they are heard.
    for (const TabRef& tab : directory.tabs) {
        if (!muted || tab->id == directory.active || std::exchange(tab->input_muted, true))
            continue;
        tab->muted_for.clear();
        sync_audio_flags_to(*tab);
    }
    switch_audio(directory, &PreferredAudio::input_muted, muted, muted ? mute : unmute);
}

void set_deafened(Directory& directory, bool deafened)
{
    switch_audio(directory, &PreferredAudio::output_muted, deafened, deafened ? deafen : undeafen);
}

void apply_away_audio(Tab& tab)
{
    if (!tab.away_saved_audio)
        tab.away_saved_audio = {tab.input_muted, tab.output_muted};
    tab.input_muted = tab.output_muted = true;
    sync_audio_flags_to(tab);
    audio_changed(tab.directory);
}

void restore_away_audio(Tab& tab, bool force)
{
    if (!tab.away_saved_audio && !force)
        return;
    const MuteState saved = std::exchange(tab.away_saved_audio, std::nullopt).value_or(MuteState{});
    tab.output_muted = saved.output_muted;
    tab.input_muted = saved.input_muted || saved.output_muted || (!force && is_open_beside(tab.directory, &tab));
    if (force && !tab.input_muted)
        mute_siblings(tab);
    sync_audio_flags_to(tab);
    audio_changed(tab.directory);
}

void sync_audio_flags_to(Tab& tab)
{
    tab.snapshot();
    if (tab.connected())
        tab.tasks.spawn(report_failure(
            tell_server(tab, {{"client_input_muted", tab.input_muted}, {"client_output_muted", tab.output_muted}})));
}

void audio_changed(Directory& directory)
{
    const TabRef active = directory.active_tab();
    auto first = std::ranges::find_if(directory.tabs, can_transmit);
    const TabRef sender = can_transmit(active) ? active : first == directory.tabs.end() ? nullptr : *first;
    route_uplink(directory, sender);

    const PreferredAudio& preferred = directory.preferred;
    voice::AudioView view{
        .muted = active ? active->input_muted : preferred.input_muted || preferred.output_muted,
        .deafened = active ? active->output_muted : preferred.output_muted,
        .mic_elsewhere = active && is_open_beside(directory, active.get()),
        .transmitting = sender != nullptr,
        .transmitting_connection = directory.transmit,
        .any_connected = directory.any_connected(),
    };
    for (const TabRef& tab : directory.tabs)
        if (tab->output_muted)
            view.deafened_connections.push_back(tab->id);
    aim_voice(directory, sender, view);
    directory.voice->set_audio_view(std::move(view));
    tell_of_whisper(directory);
}

void return_microphone(Tab& tab, bool at_once)
{
    const std::string holder = std::exchange(tab.muted_for, "");
    // Who has closed it here wants silence.
    const bool was_open = holder.empty() && is_open(tab);
    for (const TabRef& other : tab.directory.tabs) {
        if (other->muted_for != tab.id)
            continue;
        if (!was_open) {
            other->muted_for = holder;
        } else if (at_once) {
            tab.input_muted = true;
            open_again(*other);
        }
    }
}

void turn_microphone_to(Tab& tab)
{
    const TabRef holder = tab.directory.find(tab.muted_for);
    if (holder && !holder->busy())
        return_microphone(*holder, true);
    else if (!holder && !tab.muted_for.empty() && !is_open_beside(tab.directory, &tab))
        open_again(tab);
}

void keep_microphone(Tab& tab)
{
    const TabRef holder = tab.directory.find(tab.muted_for);
    if (!holder || holder->connected())
        return;
    open_again(tab);
    mute_siblings(tab);
}

PreferredAudio load_preferred_audio(store::Store& store)
{
    const json document = store.read(preferences_document);
    for (const char* name : {"inputMuted", "outputMuted", "micMutedBeforeDeafen"})
        if (document.contains(name) && !opt_boolean(document, name)) {
            store.keep_unless_understood(preferences_document, json::object());
            return {};
        }
    return {boolean(document, "inputMuted"), boolean(document, "outputMuted"),
            boolean(document, "micMutedBeforeDeafen")};
}

void set_first_audio_flags(Tab& tab, bool beside_others)
{
    PreferredAudio flags = tab.directory.preferred;
    if (beside_others) {
        const TabRef active = tab.directory.active_tab();
        const bool deafened = active ? active->output_muted : flags.output_muted;
        // Whoever has muted the microphone is heard by no other server either.
        flags = {flags.input_muted || deafened, deafened, deafened};
    }
    tab.input_muted = flags.input_muted || flags.output_muted;
    tab.output_muted = flags.output_muted;
    tab.mic_muted_before_deafen = flags.mic_muted_before_deafen;
    if (!tab.input_muted)
        mute_siblings(tab);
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
