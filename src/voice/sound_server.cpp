#include "base/pulse.hpp"
#include "base/text.hpp"
#include "voice/server_stream.hpp"

#include <condition_variable>
#include <mutex>

namespace orvane_yorn::voice {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds longest_wait = 1s, shortest_pause = 500ms;

constexpr ServerTiming pulseaudio = {2880, 480, 480, 7200};
// PipeWire gives all programs the shortest period that any of them asks for: half of what the buffer holds beyond two
// requests, or a recorded piece. This asks for the 1024 frames that it uses by itself; with less, a busy machine breaks
// up what others play, too.
constexpr ServerTiming pipewire = {2 * 1024 + 2 * 480, 480, 1024, 0};

// Behind this name a stream moves to whatever speakers the user chooses, on the desktop or in its mixer.
const std::string chosen_on_desktop = "default";

std::string utf8(const char* words)
{
    return words ? valid_utf8(words) : "";
}

template <typename Info> Device device_of(const Info& info)
{
    const std::string name = utf8(info.name), label = utf8(info.description);
    return {name, label.empty() ? name : label};
}

bool has(const std::vector<Device>& devices, const std::string& name)
{
    return std::ranges::count(devices, name, &Device::name) > 0;
}

void mark_usual(std::vector<Device>& devices, const std::string& name)
{
    for (Device& device : devices)
        device.is_usual = device.name == name;
}

struct View {
    std::vector<Device> inputs, outputs; // what hears the speakers comes after the microphones
    std::string usual_input, usual_output;
    bool is_pipewire = false;

    bool operator==(const View&) const = default;
};

struct Answers {
    View view; // its inputs are the microphones at first
    std::vector<Device> monitors;
    int missing = 3;
};

class SoundServer final : public SoundSystem {
public:
    SoundServer() { pa_threaded_mainloop_start(server.loop); }

    // One that is away for a moment has its cards back then, unless somebody took them.
    bool is_there() override
    {
        if (view())
            has_been_there = true;
        return has_been_there;
    }

    std::vector<Device> devices(Direction direction) override
    {
        const View now = view().value_or(View());
        return direction == Direction::Input ? now.inputs : now.outputs;
    }

    // A microphone always by its name: the stream of one that is unplugged is never moved then, least of all to what
    // the speakers play.
    std::string default_device(Direction direction) override
    {
        const View now = view().value_or(View());
        return direction == Direction::Input ? now.usual_input : now.usual_output.empty() ? "" : chosen_on_desktop;
    }

    Result<std::unique_ptr<DeviceStream>> open(Direction direction, const std::string& name) override
    {
        const bool is_pipewire = view().value_or(View()).is_pipewire;
        return server_stream(direction, name == chosen_on_desktop ? "" : name, is_pipewire ? pipewire : pulseaudio);
    }

    void on_change(std::function<void()> tell) override { tell_change = std::move(tell); }

private:
    // Nothing while no server answers. Waits a moment for its first answer.
    std::optional<View> view()
    {
        pa_threaded_mainloop_lock(server.loop);
        if (!server.is_good() && Clock::now() > last_try + shortest_pause)
            connect();
        pa_threaded_mainloop_unlock(server.loop);

        std::unique_lock held(lock);
        news.wait_for(held, longest_wait, [this] { return !is_undecided; });
        is_undecided = false; // a server that hangs is waited for once
        return known;
    }

    // With the loop's lock.
    void connect()
    {
        last_try = Clock::now();
        answers = {};
        {
            const std::lock_guard held(lock);
            is_undecided = true;
        }
        server.connect([](pa_context*, void* self) { static_cast<SoundServer*>(self)->follow_state(); }, this);
    }

    // From here on the server's thread.
    void follow_state()
    {
        if (!server.is_good())
            return know({});
        if (pa_context_get_state(server.context) != PA_CONTEXT_READY)
            return;
        auto on_event = [](pa_context*, pa_subscription_event_type_t, std::uint32_t, void* self) {
            static_cast<SoundServer*>(self)->ask();
        };
        pa_context_set_subscribe_callback(server.context, on_event, this);
        const auto subjects = PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE | PA_SUBSCRIPTION_MASK_SERVER;
        forget(pa_context_subscribe(server.context, pa_subscription_mask_t(subjects), nullptr, nullptr));
        ask();
    }

    // However much changes meanwhile, one more question covers it all.
    void ask()
    {
        is_outdated = answers.has_value();
        if (is_outdated)
            return;
        answers.emplace();
        auto on_server = [](pa_context*, const pa_server_info* info, void* self) {
            SoundServer& it = *static_cast<SoundServer*>(self);
            if (info) {
                it.answers->view.usual_input = utf8(info->default_source_name);
                it.answers->view.usual_output = utf8(info->default_sink_name);
                it.answers->view.is_pipewire = utf8(info->server_name).contains("PipeWire");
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
        };
        forget(pa_context_get_server_info(server.context, on_server, this));
        forget(pa_context_get_sink_info_list(server.context, on_sink, this));
        forget(pa_context_get_source_info_list(server.context, on_source, this));
    }

    void answered()
    {
        if (--answers->missing > 0)
            return;
        Answers all = std::move(*std::exchange(answers, {}));
        View& view = all.view;
        if (!has(view.outputs, view.usual_output))
            view.usual_output.clear();
        // Whoever records the desktop makes the speakers' monitor the default, but goes on speaking into a microphone.
        if (!has(view.inputs, view.usual_input))
            view.usual_input = has(view.inputs, last_microphone) ? last_microphone
                : view.inputs.empty()                            ? ""
                                                                 : view.inputs.front().name;
        last_microphone = view.usual_input;
        mark_usual(view.outputs, view.usual_output);
        mark_usual(view.inputs, view.usual_input);
        std::ranges::move(all.monitors, std::back_inserter(view.inputs));
        know(std::move(view));
        if (is_outdated)
            ask();
    }

    void know(std::optional<View> now)
    {
        std::unique_lock held(lock);
        const bool is_news = known != now;
        known = std::move(now);
        is_undecided = false;
        held.unlock();
        news.notify_all();
        if (is_news)
            tell_change();
    }

    std::atomic<bool> has_been_there = false;
    std::function<void()> tell_change = [] {};
    Clock::time_point last_try;
    std::optional<Answers> answers; // while a question is under way
    bool is_outdated = false;
    std::string last_microphone;

    std::mutex lock;
    std::condition_variable news;
    std::optional<View> known;
    bool is_undecided = false;
    PulseConnection server; // the last one, so that it goes first
};

} // namespace

std::unique_ptr<SoundSystem> sound_server()
{
    return std::make_unique<SoundServer>();
}

} // namespace orvane_yorn::voice
