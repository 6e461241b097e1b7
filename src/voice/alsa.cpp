#include "base/descriptor.hpp"
#include "base/log.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "voice/dsp.hpp"
#include "voice/priority.hpp"
#include "voice/sound_system.hpp"

#include <alsa/asoundlib.h>
#include <sys/eventfd.h>
#include <thread>

namespace orvane_yorn::voice {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

template <typename T, auto release> using Owned = std::unique_ptr<T, decltype([](T* it) { release(it); })>;
using Pcm = Owned<snd_pcm_t, snd_pcm_close>;
using Parameters = Owned<snd_pcm_hw_params_t, snd_pcm_hw_params_free>;

// In the order of SampleFormat.
constexpr snd_pcm_format_t alsa_formats[] = {SND_PCM_FORMAT_FLOAT, SND_PCM_FORMAT_S32,    SND_PCM_FORMAT_S16,
                                             SND_PCM_FORMAT_U16,   SND_PCM_FORMAT_S8,     SND_PCM_FORMAT_U8,
                                             SND_PCM_FORMAT_U32,   SND_PCM_FORMAT_FLOAT64};

std::unexpected<Error> alsa_error(int code)
{
    return fail(verbatim(valid_utf8(snd_strerror(code))));
}

// Runs the steps until one answers an error code.
template <typename... Steps> Result<> all_of(Steps... steps)
{
    int code = 0;
    if ((((code = steps()) >= 0) && ...))
        return {};
    return alsa_error(code);
}

// Some devices take or give sound as fast as they are asked, such as "null" behind another name.
class RealTime {
public:
    void wait_for(Clock::duration sound)
    {
        constexpr auto longest_burst = 1s;
        due = std::max(due, Clock::now() - longest_burst) + sound * 99 / 100; // a device's clock may be a little fast
        std::this_thread::sleep_until(due);
    }

private:
    Clock::time_point due;
};

constexpr std::chrono::milliseconds longest_recovery = 1s, longest_silence = 5s, longest_stall = 1500ms;

// How much sound is handed over at once, and for how much there is room on the way.
struct Timing {
    unsigned periods_a_second;
    unsigned buffered_periods;
};

// What is buffered for playback is heard late. Room for capture costs nothing, and speech leaves in whole frames, so
// smaller pieces would only wake more threads.
constexpr Timing playback = {100, 4}, capture = {dsp::sample_rate / dsp::frame_size, 25};

class AlsaStream final : public DeviceStream {
public:
    AlsaStream(Pcm pcm, Direction direction)
        : pcm(std::move(pcm))
        , plays(direction == Direction::Output)
    {
    }

    ~AlsaStream() override
    {
        eventfd_write(stop_signal, 1);
        if (thread.joinable())
            thread.join();
    }

    // Converters offer nearly everything, so the format is chosen here.
    Result<> choose_format()
    {
        snd_pcm_hw_params_t* made = nullptr;
        snd_pcm_hw_params_malloc(&made);
        parameters.reset(made);
        auto sample_format = [&] {
            for (std::size_t at = 0; at < std::size(alsa_formats); ++at)
                if (snd_pcm_hw_params_test_format(pcm.get(), made, alsa_formats[at]) == 0) {
                    chosen.sample = SampleFormat(at);
                    return snd_pcm_hw_params_set_format(pcm.get(), made, alsa_formats[at]);
                }
            return -ENOTSUP;
        };
        return all_of([&] { return made ? snd_pcm_hw_params_any(pcm.get(), made) : -ENOMEM; },
                      [&] { return snd_pcm_hw_params_set_access(pcm.get(), made, SND_PCM_ACCESS_RW_INTERLEAVED); },
                      sample_format,
                      [&] { return snd_pcm_hw_params_set_channels_near(pcm.get(), made, &chosen.channels); },
                      [&] { return snd_pcm_hw_params_set_rate_near(pcm.get(), made, &chosen.rate, nullptr); });
    }

    StreamFormat format() const override { return chosen; }

    Result<> prepare() override
    {
        const Timing& timing = plays ? playback : capture;
        period = chosen.rate / timing.periods_a_second;
        auto buffer_size = [&] {
            buffer = period * timing.buffered_periods;
            return snd_pcm_hw_params_set_buffer_size_near(pcm.get(), parameters.get(), &buffer);
        };
        return all_of(
            [&] { return snd_pcm_hw_params_set_period_size_near(pcm.get(), parameters.get(), &period, nullptr); },
            buffer_size, [&] { return snd_pcm_hw_params(pcm.get(), parameters.get()); });
    }

    Result<> start(Callbacks given) override
    {
        callbacks = std::move(given);
        Result<> started = all_of([&] { return stop_signal < 0 ? -EMFILE : 0; }, [&] { return set_going(); });
        if (started)
            thread = std::thread(&AlsaStream::run, this);
        return started;
    }

private:
    // Playback begins by itself with the first frames.
    int set_going()
    {
        return !plays && snd_pcm_state(pcm.get()) == SND_PCM_STATE_PREPARED ? snd_pcm_start(pcm.get()) : 0;
    }

    int recover()
    {
        const int code = snd_pcm_prepare(pcm.get());
        return code < 0 ? code : set_going();
    }

    void run()
    {
        name_this_thread(plays ? "yorn-audio-out" : "yorn-audio-in");
        ask_for_priority();
        std::vector<std::byte> frames;
        int outcome = 0;
        Clock::time_point last_moved = last_captured = Clock::now();
        snd_pcm_uframes_t moved = 0;
        for (RealTime clock; outcome >= 0; clock.wait_for(Clock::duration(1s) * period / chosen.rate)) {
            frames.resize(snd_pcm_frames_to_bytes(pcm.get(), long(period)));
            if (plays) {
                rest();
                callbacks.on_data(frames, delay_ms());
            }
            outcome = transfer(frames);
            if (outcome == 0 && !plays)
                callbacks.on_data(frames, delay_ms());
            if (outcome == -ECANCELED)
                return;
            // Running over or dry, and waking from sleep, only cost a period. But a sound server that has gone answers
            // the same for ever, and lets itself be recovered each time. What only fills the buffer is no sign of life.
            if (outcome == 0 && (moved += period) > (plays ? buffer : 0))
                last_moved = Clock::now();
            if ((outcome == -EPIPE || outcome == -ESTRPIPE) && Clock::now() < last_moved + longest_recovery)
                moved = 0, outcome = recover();
        }
        callbacks.on_error(alsa_error(outcome).error().words);
    }

    // Speakers with nothing to play for a while stop, so that the system can let its hardware sleep.
    void rest()
    {
        if (!callbacks.is_quiet())
            last_needed = Clock::now();
        if (Clock::now() < last_needed + longest_silence)
            return;
        snd_pcm_drop(pcm.get());
        pollfd stop{.fd = stop_signal, .events = POLLIN};
        while (callbacks.is_quiet() && poll(&stop, 1, 0) <= 0)
            callbacks.news->wait(Clock::time_point::max(), stop_signal);
        snd_pcm_prepare(pcm.get());
        last_needed = Clock::now();
    }

    // 0, or an error code: ECANCELED when the stream is being closed.
    int transfer(std::span<std::byte> rest)
    {
        for (int patience_ms = 0; !rest.empty();) {
            if (const int outcome = wait(patience_ms); outcome < 0)
                return outcome;
            const auto count = snd_pcm_uframes_t(snd_pcm_bytes_to_frames(pcm.get(), long(rest.size())));
            const long moved =
                plays ? snd_pcm_writei(pcm.get(), rest.data(), count) : snd_pcm_readi(pcm.get(), rest.data(), count);
            if (moved < 0 && moved != -EAGAIN && moved != -EINTR)
                return int(moved);
            rest = rest.subspan(snd_pcm_frames_to_bytes(pcm.get(), std::max(moved, 0L)));
            if (!plays)
                watch_for_stall(moved > 0);
            patience_ms = 100;
        }
        return 0;
    }

    void watch_for_stall(bool moved)
    {
        if (moved)
            last_captured = Clock::now();
        const bool stands_still = !moved && Clock::now() > last_captured + longest_stall;
        if ((moved || stands_still) && std::exchange(is_stalled, stands_still) != stands_still)
            callbacks.on_stall(stands_still);
    }

    int wait(int patience_ms)
    {
        const auto count = unsigned(std::max(snd_pcm_poll_descriptors_count(pcm.get()), 0));
        watched.resize(count + 1);
        watched.back() = {.fd = stop_signal, .events = POLLIN};
        snd_pcm_poll_descriptors(pcm.get(), watched.data(), count);
        if (poll(watched.data(), watched.size(), patience_ms) <= 0)
            return 0;
        if (watched.back().revents)
            return -ECANCELED;
        // Plugins clear their descriptors in this call.
        unsigned short events = 0;
        snd_pcm_poll_descriptors_revents(pcm.get(), watched.data(), count, &events);
        return 0;
    }

    unsigned delay_ms() const
    {
        snd_pcm_sframes_t frames = 0;
        return snd_pcm_delay(pcm.get(), &frames) < 0 ? 0 : unsigned(std::max(frames, 0L) * 1000 / chosen.rate);
    }

    const Pcm pcm;
    const bool plays;
    const Descriptor stop_signal{eventfd(0, EFD_CLOEXEC)};
    Parameters parameters;
    StreamFormat chosen;
    snd_pcm_uframes_t period = 0, buffer = 0;
    std::vector<pollfd> watched;
    Callbacks callbacks;
    Clock::time_point last_needed = Clock::now(), last_captured;
    bool is_stalled = false;
    std::thread thread;
};

std::string hint_text(const void* hint, const char* id)
{
    const Owned<char, free> value(snd_device_name_get_hint(hint, id));
    return value ? valid_utf8(value.get()) : "";
}

// The library would print a dozen lines for each try at a missing device. Its error codes say enough.
void ignore_message(const char*, int, const char*, int, const char*, ...) {}

bool has_default()
{
    snd_config_t *all = nullptr, *definition = nullptr;
    if (snd_config_update_ref(&all) < 0 || !all)
        return false;
    const bool found = snd_config_search_definition(all, "pcm", "default", &definition) >= 0;
    if (found)
        snd_config_delete(definition);
    snd_config_unref(all);
    return found;
}

// Converters and doubles that the library lists among the devices.
bool is_no_device(const std::string& name)
{
    static const std::set<std::string_view> names = {"default", "null",  "lavrate", "samplerate", "speexrate",
                                                     "oss",     "speex", "upmix",   "vdownmix",   "a52"};
    return name.empty() || names.contains(name);
}

std::vector<Device> listed_devices(Direction direction)
{
    std::vector<Device> devices;
    void** hints = nullptr;
    if (snd_device_name_hint(-1, "pcm", &hints) < 0)
        return devices;
    for (void** hint = hints; *hint; ++hint) {
        const std::string name = hint_text(*hint, "NAME"), only = hint_text(*hint, "IOID");
        if (!is_no_device(name) && only != (direction == Direction::Input ? "Output" : "Input"))
            devices.push_back({name, name});
    }
    snd_device_name_free_hint(hints);
    return devices;
}

class Alsa final : public SoundSystem {
public:
    Alsa() { [[maybe_unused]] static const int quiet = snd_lib_error_set_handler(ignore_message); }

    std::vector<Device> devices(Direction direction) override { return listed_devices(direction); }
    std::string default_device(Direction) override { return has_default() ? "default" : ""; }

    Result<std::unique_ptr<DeviceStream>> open(Direction direction, const std::string& name) override
    {
        snd_pcm_t* pcm = nullptr;
        const auto kind = direction == Direction::Input ? SND_PCM_STREAM_CAPTURE : SND_PCM_STREAM_PLAYBACK;
        if (const int code = snd_pcm_open(&pcm, name.c_str(), kind, SND_PCM_NONBLOCK); code < 0)
            return alsa_error(code);
        auto stream = std::make_unique<AlsaStream>(Pcm(pcm), direction);
        TRY(stream->choose_format());
        return stream;
    }
};

} // namespace

std::unique_ptr<SoundSystem> alsa_sound_system()
{
    return std::make_unique<Alsa>();
}

} // namespace orvane_yorn::voice
