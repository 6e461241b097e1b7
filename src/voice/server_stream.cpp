#include "voice/server_stream.hpp"

#include "base/log.hpp"
#include "base/pulse.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "voice/priority.hpp"

namespace orvane_yorn::voice {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr pa_sample_spec sample_spec = {PA_SAMPLE_FLOAT32LE, 48000, 2};
constexpr std::uint32_t frame_bytes = 2 * sizeof(float);
constexpr auto time_before_rest = 5s;
// Whether sound flows is looked at so often, and it may stand still for so many looks. Looks are counted rather than
// time, since this program may have stood still itself.
constexpr std::uint64_t microseconds_between_looks = 250'000;
constexpr int most_looks_in_vain = 4;
// Longer than listeners would wait. What has piled up while this program stood still comes within a moment, and was for
// those who heard the user then, not now.
constexpr auto longest_gap = 500ms, time_for_the_rest = 100ms;
// The buffer grows by so many frames with each gap, and shrinks again after a minute without one.
constexpr int buffer_step = 480, looks_before_less = 240;

// It has a connection and a thread of its own: where both directions share a connection, PipeWire holds back what is
// recorded, for seconds or for good.
class ServerStream final : public DeviceStream {
public:
    ServerStream(Direction direction, std::string device, const ServerTiming& timing)
        : plays(direction == Direction::Output)
        , device(std::move(device))
        , timing(timing)
    {
    }

    ~ServerStream() override
    {
        pa_threaded_mainloop_stop(server.loop); // from here on nobody is called
        if (!stream)
            return;
        pa_stream_set_state_callback(stream, nullptr, nullptr);
        pa_stream_disconnect(stream);
        pa_stream_unref(stream);
    }

    StreamFormat format() const override { return {SampleFormat::F32, sample_spec.channels, sample_spec.rate}; }
    Result<> prepare() override { return {}; }

    // Waits until sound flows.
    Result<> start(Callbacks given) override
    {
        callbacks = std::move(given);
        pa_mainloop_api* api = pa_threaded_mainloop_get_api(server.loop);
        auto begin = [](pa_mainloop_api*, void* self) { static_cast<ServerStream*>(self)->connect(); };
        pa_mainloop_api_once(api, begin, this);
        pa_threaded_mainloop_start(server.loop);

        pa_threaded_mainloop_lock(server.loop);
        while (state == State::Starting)
            pa_threaded_mainloop_wait(server.loop);
        const bool flows = state == State::Flowing;
        pa_threaded_mainloop_unlock(server.loop);
        return flows ? Result<>() : fail(verbatim(failure));
    }

private:
    enum class State { Starting, Flowing, Lost };

    // All that follows is on the loop's thread.
    void connect()
    {
        name_this_thread(plays ? "yorn-audio-out" : "yorn-audio-in");
        ask_for_priority();
        server.connect([](pa_context*, void* self) { static_cast<ServerStream*>(self)->follow_context(); }, this);
        auto on_time = [](pa_mainloop_api*, pa_time_event* timer, const timeval*, void* self) {
            static_cast<ServerStream*>(self)->look();
            pa_context_rttime_restart(static_cast<ServerStream*>(self)->server.context, timer,
                                      pa_rtclock_now() + microseconds_between_looks);
        };
        pa_context_rttime_new(server.context, pa_rtclock_now() + microseconds_between_looks, on_time, this);
    }

    void follow_context()
    {
        if (!server.is_good())
            lose(pa_context_errno(server.context));
        else if (pa_context_get_state(server.context) == PA_CONTEXT_READY)
            open();
    }

    void open()
    {
        stream = pa_stream_new(server.context, "Voice chat", &sample_spec, nullptr);
        auto on_state = [](pa_stream* stream, void* self) {
            if (!PA_STREAM_IS_GOOD(pa_stream_get_state(stream)))
                static_cast<ServerStream*>(self)->lose(pa_context_errno(pa_stream_get_context(stream)));
        };
        auto on_timing = [](pa_stream*, void* self) { static_cast<ServerStream*>(self)->note_delay(); };
        pa_stream_set_state_callback(stream, on_state, this);
        pa_stream_set_latency_update_callback(stream, on_timing, this);

        const pa_buffer_attr buffer = buffer_of(timing.buffer);
        const auto flags = pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_AUTO_TIMING_UPDATE
                                             | (device.empty() ? PA_STREAM_NOFLAGS : PA_STREAM_DONT_MOVE));
        const char* name = device.empty() ? nullptr : device.c_str();
        if (plays) {
            auto on_request = [](pa_stream*, std::size_t, void* self) { static_cast<ServerStream*>(self)->play(); };
            // The first request only fills the buffer.
            auto on_start = [](pa_stream*, void* self) { static_cast<ServerStream*>(self)->flow(); };
            pa_stream_set_write_callback(stream, on_request, this);
            pa_stream_set_started_callback(stream, on_start, this);
            auto on_gap = [](pa_stream*, void* self) { static_cast<ServerStream*>(self)->change_buffer(buffer_step); };
            pa_stream_set_underflow_callback(stream, on_gap, this);
            pa_stream_connect_playback(stream, name, &buffer, flags, nullptr, nullptr);
        } else {
            auto on_sound = [](pa_stream*, std::size_t, void* self) { static_cast<ServerStream*>(self)->record(); };
            pa_stream_set_read_callback(stream, on_sound, this);
            pa_stream_connect_record(stream, name, &buffer, flags);
        }
    }

    pa_buffer_attr buffer_of(unsigned frames) const
    {
        return {.maxlength = UINT32_MAX,
                .tlength = frames * frame_bytes,
                .prebuf = UINT32_MAX,
                .minreq = timing.request * frame_bytes,
                .fragsize = timing.piece * frame_bytes};
    }

    // Without a gap.
    void change_buffer(int frames)
    {
        const unsigned wanted = buffered + frames;
        if (rests || state != State::Flowing || wanted < timing.buffer || wanted > timing.largest_buffer)
            return;
        buffered = wanted;
        looks_since_change = 0;
        const pa_buffer_attr buffer = buffer_of(buffered);
        forget(pa_stream_set_buffer_attr(stream, &buffer, nullptr, nullptr));
    }

    void play()
    {
        if (rests || state == State::Lost)
            return;
        if (!callbacks.is_quiet())
            last_needed = Clock::now();
        else if (Clock::now() > last_needed + time_before_rest && state == State::Flowing)
            return rest();
        void* room;
        for (std::size_t left = pa_stream_writable_size(stream); left > 0 && left != std::size_t(-1);) {
            std::size_t part = left; // may come back smaller
            if (pa_stream_begin_write(stream, &room, &part) < 0)
                return;
            callbacks.on_data({static_cast<std::byte*>(room), part}, delay_ms);
            pa_stream_write(stream, room, part, nullptr, 0, PA_SEEK_RELATIVE);
            left -= std::min(part, left);
        }
        if (state == State::Flowing)
            flow();
    }

    void record()
    {
        const auto now = Clock::now(), before = std::exchange(last_recorded, now);
        if (state == State::Flowing && now > before + longest_gap) {
            log::warn("[audio] input stood still, what was said meanwhile is not sent");
            fresh_from = now + time_for_the_rest;
        }
        const void* sound;
        std::size_t size;
        while (pa_stream_peek(stream, &sound, &size) == 0 && size > 0) {
            if (sound && now >= fresh_from) // else a hole of that size
                callbacks.on_data({static_cast<std::byte*>(const_cast<void*>(sound)), size}, delay_ms);
            pa_stream_drop(stream);
        }
        flow();
    }

    // Speakers with nothing to play for a while stop, so that the system can let its hardware sleep.
    void rest()
    {
        rests = true;
        forget(pa_stream_cork(stream, true, nullptr, nullptr));
        forget(pa_stream_flush(stream, nullptr, nullptr));
        auto on_ring = [](pa_mainloop_api* api, pa_io_event* ring, int, pa_io_event_flags_t, void* self) {
            if (static_cast<ServerStream*>(self)->wake())
                api->io_free(ring);
        };
        pa_mainloop_api* api = pa_threaded_mainloop_get_api(server.loop);
        api->io_new(api, callbacks.news->descriptor(), PA_IO_EVENT_INPUT, on_ring, this);
    }

    bool wake()
    {
        callbacks.news->wait(Clock::now(), -1);
        if (callbacks.is_quiet())
            return false;
        rests = false;
        looks_in_vain = 0;
        last_needed = Clock::now();
        forget(pa_stream_cork(stream, false, nullptr, nullptr));
        play();
        return true;
    }

    void flow()
    {
        looks_in_vain = 0;
        if (state == State::Starting)
            decide(State::Flowing);
        if (std::exchange(is_held, false))
            tell_stall(false);
    }

    // A server neither says when a stream has lost its way to the device, nor answers while there is nobody to make
    // one.
    void look()
    {
        if (++looks_since_change % looks_before_less == 0)
            change_buffer(-buffer_step);
        if (rests || state == State::Lost || ++looks_in_vain < most_looks_in_vain)
            return;
        const bool is_suspended = stream && pa_stream_is_suspended(stream) == 1;
        if (!is_suspended)
            return lose(PA_ERR_TIMEOUT);
        if (state == State::Starting)
            decide(State::Flowing); // it will, once the device is free
        if (!std::exchange(is_held, true))
            tell_stall(true);
    }

    void tell_stall(bool stands_still)
    {
        if (!plays)
            callbacks.on_stall(stands_still);
    }

    void lose(int code)
    {
        if (state == State::Lost)
            return;
        failure = valid_utf8(pa_strerror(code));
        if (state == State::Flowing)
            callbacks.on_error(failure);
        decide(State::Lost);
    }

    void decide(State now)
    {
        state = now;
        pa_threaded_mainloop_signal(server.loop, 0);
    }

    // What pa_stream_get_latency() makes of these figures can be wrong by seconds with PipeWire. They belong together
    // only in the moment in which they come.
    void note_delay()
    {
        const pa_timing_info* info = pa_stream_get_timing_info(stream);
        if (!info)
            return;
        const double device_ms = double(plays ? info->sink_usec : info->source_usec) / 1000;
        const double queued_ms = double(info->write_index - info->read_index) / frame_bytes * 1000 / sample_spec.rate;
        delay_ms = unsigned(std::max(device_ms + queued_ms, 0.));
    }

    const bool plays;
    const std::string device;
    const ServerTiming timing;
    Callbacks callbacks;
    PulseConnection server;
    pa_stream* stream = nullptr;
    State state = State::Starting;
    std::string failure;
    unsigned delay_ms = 0;
    unsigned buffered = timing.buffer; // frames
    int looks_since_change = 0, looks_in_vain = 0;
    bool is_held = false, rests = false; // by another program; for want of sound
    Clock::time_point last_needed = Clock::now(), last_recorded, fresh_from;
};

} // namespace

std::unique_ptr<DeviceStream> server_stream(Direction direction, std::string device, const ServerTiming& timing)
{
    return std::make_unique<ServerStream>(direction, std::move(device), timing);
}

} // namespace orvane_yorn::voice
