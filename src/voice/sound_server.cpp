#include "voice/sound_server.hpp"

#include "base/text.hpp"

#include <pulse/pulseaudio.h>

// ALSA's plugin for PulseAudio calls its streams "ALSA Playback" and "ALSA Capture", also in the user's mixer, and has
// no setting for that. It finds this function before the library's own.
extern "C" pa_stream* pa_stream_new(pa_context* context, const char* name, const pa_sample_spec* format,
                                    const pa_channel_map* channels)
{
    const bool is_by_alsa = name && std::string_view(name).starts_with("ALSA ");
    return pa_stream_new_with_proplist(context, is_by_alsa ? "Voice chat" : name, format, channels, nullptr);
}

namespace orvane_yorn::voice {
namespace {

using namespace std::chrono_literals;

constexpr auto longest_wait = 1s;

std::string utf8(const char* words)
{
    return words ? valid_utf8(words) : "";
}

template <typename Info> Device device_of(const Info& info)
{
    const std::string name = utf8(info.name), label = utf8(info.description);
    return {name, label.empty() ? name : label};
}

void forget(pa_operation* operation)
{
    if (operation)
        pa_operation_unref(operation);
}

bool mark_usual(std::vector<Device>& devices, const std::string& name)
{
    for (Device& device : devices)
        device.is_usual = device.name == name;
    return std::ranges::any_of(devices, &Device::is_usual);
}

} // namespace

struct SoundServer::Answers {
    View view; // its inputs are the microphones at first
    std::vector<Device> monitors;
    std::map<std::uint32_t, std::string> input_names;
    std::string usual_input, usual_output;
    int missing = 3;
};

SoundServer::SoundServer(std::function<void()> on_change)
    : on_change(std::move(on_change))
    , loop(pa_threaded_mainloop_new())
{
    pa_threaded_mainloop_start(loop);
}

SoundServer::~SoundServer()
{
    pa_threaded_mainloop_lock(loop);
    disconnect();
    pa_threaded_mainloop_unlock(loop);
    pa_threaded_mainloop_stop(loop);
    pa_threaded_mainloop_free(loop);
}

std::optional<SoundServer::View> SoundServer::view()
{
    pa_threaded_mainloop_lock(loop);
    if (!context || !PA_CONTEXT_IS_GOOD(pa_context_get_state(context)))
        connect();
    pa_threaded_mainloop_unlock(loop);

    std::unique_lock held(lock);
    news.wait_for(held, longest_wait, [this] { return !is_undecided; });
    is_undecided = false; // a server that hangs is waited for once
    return known;
}

void SoundServer::connect()
{
    disconnect();
    {
        const std::lock_guard held(lock);
        is_undecided = true;
    }
    context = pa_context_new(pa_threaded_mainloop_get_api(loop), "Orvane Yorn");
    auto on_state = [](pa_context*, void* self) { static_cast<SoundServer*>(self)->follow_state(); };
    pa_context_set_state_callback(context, on_state, this);
    if (pa_context_connect(context, nullptr, PA_CONTEXT_NOFLAGS, nullptr) < 0)
        know({});
}

void SoundServer::disconnect()
{
    if (!context)
        return;
    pa_context_set_state_callback(context, nullptr, nullptr);
    pa_context_set_subscribe_callback(context, nullptr, nullptr);
    pa_context_disconnect(context); // what it still owes is called off
    pa_context_unref(std::exchange(context, nullptr));
    answers = nullptr;
}

void SoundServer::follow_state()
{
    const pa_context_state_t state = pa_context_get_state(context);
    if (!PA_CONTEXT_IS_GOOD(state))
        return know({});
    if (state != PA_CONTEXT_READY)
        return;
    auto on_event = [](pa_context*, pa_subscription_event_type_t event, std::uint32_t index, void* self) {
        if (event == (PA_SUBSCRIPTION_EVENT_SOURCE | PA_SUBSCRIPTION_EVENT_REMOVE))
            static_cast<SoundServer*>(self)->on_input_removed(index);
        static_cast<SoundServer*>(self)->ask();
    };
    pa_context_set_subscribe_callback(context, on_event, this);
    const auto subjects = PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE | PA_SUBSCRIPTION_MASK_SERVER;
    forget(pa_context_subscribe(context, pa_subscription_mask_t(subjects), nullptr, nullptr));
    ask();
}

// However much changes meanwhile, one more question covers it all.
void SoundServer::ask()
{
    is_outdated = answers != nullptr;
    if (is_outdated)
        return;
    answers = std::make_shared<Answers>();
    auto on_server = [](pa_context*, const pa_server_info* info, void* self) {
        SoundServer& it = *static_cast<SoundServer*>(self);
        if (info) {
            it.answers->usual_input = utf8(info->default_source_name);
            it.answers->usual_output = utf8(info->default_sink_name);
        }
        it.answered();
    };
    auto on_sink = [](pa_context*, const pa_sink_info* info, int end, void* self) {
        SoundServer& it = *static_cast<SoundServer*>(self);
        if (end)
            return it.answered();
        it.answers->view.outputs.push_back(device_of(*info));
    };
    auto on_source = [](pa_context*, const pa_source_info* info, int end, void* self) {
        SoundServer& it = *static_cast<SoundServer*>(self);
        if (end)
            return it.answered();
        const bool is_monitor = info->monitor_of_sink != PA_INVALID_INDEX;
        (is_monitor ? it.answers->monitors : it.answers->view.inputs).push_back(device_of(*info));
        it.answers->input_names[info->index] = utf8(info->name);
    };
    forget(pa_context_get_server_info(context, on_server, this));
    forget(pa_context_get_sink_info_list(context, on_sink, this));
    forget(pa_context_get_source_info_list(context, on_source, this));
}

void SoundServer::answered()
{
    if (--answers->missing > 0)
        return;
    Answers all = std::move(*std::exchange(answers, nullptr));
    View& view = all.view;
    view.has_usual_output = mark_usual(view.outputs, all.usual_output);
    view.has_usual_input = mark_usual(view.inputs, all.usual_input);
    mark_usual(all.monitors, all.usual_input);
    std::ranges::move(all.monitors, std::back_inserter(view.inputs));
    {
        const std::lock_guard held(lock);
        input_names = std::move(all.input_names);
    }
    know(std::move(view));
    if (is_outdated)
        ask();
}

void SoundServer::know(std::optional<View> now)
{
    std::unique_lock held(lock);
    const bool is_news = known != now;
    known = std::move(now);
    is_undecided = false;
    held.unlock();
    news.notify_all();
    if (is_news)
        on_change();
}

void SoundServer::on_input_removed(std::uint32_t index)
{
    {
        const std::lock_guard held(lock);
        const auto name = input_names.find(index);
        if (!known || name == input_names.end())
            return;
        const auto gone = std::ranges::find(known->inputs, name->second, &Device::name);
        if (gone == known->inputs.end())
            return;
        known->has_usual_input = known->has_usual_input && !gone->is_usual;
        known->inputs.erase(gone);
    }
    on_change();
}

bool SoundServer::still_has_input(const std::string& name) const
{
    const std::lock_guard held(lock);
    if (!known)
        return true;
    return name == "default" ? known->has_usual_input : std::ranges::count(known->inputs, name, &Device::name) > 0;
}

} // namespace orvane_yorn::voice
