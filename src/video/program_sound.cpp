/*
 * Records what other programs play, each sound as a stream of its own, and adds them up into one
 * 20 ms piece after another. A sound found by look passes through take_in, meet and record as the
 * server's answers come in; from then on read fills its queue and a timer has mix_piece drain it.
 * These steps run on the server loop's thread, and events leave through home. This program's own
 * sounds stay in the map without a stream, so that they aren't asked about again.
 */
#include "video/program_sound.hpp"

#include "base/number.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <array>
#include <fstream>
#include <unistd.h>

namespace orvane_yorn::video {
namespace {

constexpr unsigned rate = 48000;
// Counted in floats of both channels: 2 * 48000 / 50 = 1920, which is 960 per channel or 20 ms.
constexpr std::size_t piece_size = 2 * rate / 50;
constexpr std::uint64_t piece_time = 20'000, pause_before_look = 300'000;
constexpr pa_sample_spec format = {PA_SAMPLE_FLOAT32LE, rate, 2};
// Smaller ones would wake the server, and on a busy machine break up what others play.
constexpr std::size_t portion = 2 * 2048;
// 4096 + 1920 = 6016 floats, about 63 ms: after one piece is taken, a whole portion is still there
// to bridge the wait for the next delivery. The limit is twice that, 12032 floats or about 125 ms.
constexpr std::size_t cushion = portion + piece_size, most_waiting = 2 * cushion;
constexpr double longest_lag_ms = 500;

std::string text_of(pa_proplist* properties, const char* name)
{
    const char* value = pa_proplist_gets(properties, name);
    return value ? value : "";
}

// Whether this program started that one to show its pages.
bool is_own_page(int process)
{
    std::ifstream file(fmt::format("/proc/{}/stat", process));
    std::string line;
    std::getline(file, line);
    // 123 (WebKitWebProces) S 45 …
    const std::size_t end = line.rfind(") ");
    // The name may itself hold parentheses, so fields are counted from the last one: in the
    // example the state S is field 0 and the parent process, 45, is field 1.
    return line.contains("(WebKitWeb") && end != line.npos
        && parse_integer<int>(split(std::string_view(line).substr(end + 2), ' ').at(1)) == getpid();
}

// What a server's own module plays has passed through it, such as an equaliser: the voices are in it.
bool is_by_server(const pa_sink_input_info& info)
{
    return info.client == PA_INVALID_INDEX || !text_of(info.proplist, "node.link-group").empty();
}

} // namespace

struct ProgramSound::Program {
    ~Program()
    {
        // Unanswered questions carry a pointer to this Program; once cancelled, they no longer
        // call back with it.
        for (pa_operation* question : questions) {
            pa_operation_cancel(question);
            pa_operation_unref(question);
        }
        if (!stream)
            return;
        pa_stream_set_read_callback(stream, nullptr, nullptr);
        pa_stream_disconnect(stream);
        pa_stream_unref(stream);
    }

    // An unsettled one is replaced by take_in: its process was unknown, or its recording has
    // failed or ended. A known one without a stream counts as settled, so a program still being
    // asked about isn't started twice.
    bool is_settled() const { return !is_unknown && (!stream || PA_STREAM_IS_GOOD(pa_stream_get_state(stream))); }

    void ask(pa_operation* question)
    {
        if (question)
            questions.push_back(question);
    }

    void read()
    {
        const void* data;
        std::size_t size;
        while (pa_stream_readable_size(stream) > 0 && pa_stream_peek(stream, &data, &size) == 0 && size > 0) {
            const auto* samples = static_cast<const float*>(data);
            // A null pointer with a size is a hole in the recording. Silence of the same length
            // takes its place, or what follows would sound too early.
            if (samples)
                waiting.insert(waiting.end(), samples, samples + size / sizeof(float));
            else
                waiting.resize(waiting.size() + size / sizeof(float));
            pa_stream_drop(stream);
        }
        if (waiting.size() > most_waiting)
            waiting.erase(waiting.begin(), waiting.end() - cushion);
        newest = pa_rtclock_now();
        if (const pa_timing_info* timing = pa_stream_get_timing_info(stream))
            newest += timing->sink_usec - timing->source_usec; // the server has it before the speakers play it
    }

    // How long ago it sounded what comes next. What the speakers haven't played yet is no older than now.
    double age_ms(std::uint64_t now) const
    {
        // The age of the oldest sample waiting: 6016 floats are 62.7 ms, and if the newest is
        // heard 30 ms from now, the result is 32.7. The casts come before the subtraction because
        // newest may lie ahead of now, and unsigned numbers would wrap around.
        const double queued_ms = double(waiting.size()) * 1000 / (2 * rate);
        return std::clamp((double(now) - double(newest)) / 1000 + queued_ms, 0., longest_lag_ms);
    }

    void add_to(std::array<float, piece_size>& sum)
    {
        // Starting takes a full cushion, going on just one piece. A program that runs dry is
        // silent until 6016 floats have gathered again, instead of stuttering at each short delay.
        flows = waiting.size() >= (flows ? piece_size : cushion);
        if (!flows)
            return;
        for (std::size_t at = 0; at < sum.size(); ++at)
            sum[at] += waiting[at];
        waiting.erase(waiting.begin(), waiting.begin() + sum.size());
    }

    ProgramSound& owner;
    const std::uint32_t index, speakers;
    std::vector<pa_operation*> questions;
    bool is_unknown = false;
    pa_stream* stream = nullptr;
    std::vector<float> waiting;
    std::uint64_t newest = 0; // when the last of it sounded
    bool flows = false;
};

ProgramSound::ProgramSound(Events events)
    : events(std::move(events))
{
    server.connect([](pa_context*, void* self) { static_cast<ProgramSound*>(self)->follow_state(); }, this);
    pa_threaded_mainloop_start(server.loop);
}

ProgramSound::~ProgramSound()
{
    pa_threaded_mainloop_stop(server.loop); // from here on nobody is called
}

void ProgramSound::follow_state()
{
    if (!server.is_good())
        return home.post([this] { events.on_state(false); });
    if (pa_context_get_state(server.context) != PA_CONTEXT_READY)
        return;
    auto on_event = [](pa_context*, pa_subscription_event_type_t event, std::uint32_t index, void* self) {
        auto& it = *static_cast<ProgramSound*>(self);
        if ((event & PA_SUBSCRIPTION_EVENT_TYPE_MASK) == PA_SUBSCRIPTION_EVENT_REMOVE)
            it.programs.erase(index);
        else
            it.look();
    };
    pa_context_set_subscribe_callback(server.context, on_event, this);
    // Subscribed before the first look, so a sound that starts between the two isn't missed; one
    // seen twice is skipped by take_in.
    forget(pa_context_subscribe(server.context, PA_SUBSCRIPTION_MASK_SINK_INPUT, nullptr, nullptr));
    look();
    due = pa_rtclock_now() + piece_time;
    auto on_time = [](pa_mainloop_api*, pa_time_event* timer, const timeval*, void* self) {
        static_cast<ProgramSound*>(self)->mix(timer);
    };
    pa_context_rttime_new(server.context, due, on_time, this);
    home.post([this] { events.on_state(true); });
}

void ProgramSound::look()
{
    auto take = [](pa_context*, const pa_sink_input_info* info, int end, void* self) {
        if (!end && info)
            static_cast<ProgramSound*>(self)->take_in(*info);
    };
    forget(pa_context_get_sink_input_info_list(server.context, take, this));
}

void ProgramSound::take_in(const pa_sink_input_info& info)
{
    const auto known = programs.find(info.index);
    // The server ends the recording when the sound moves to other speakers.
    if ((known != programs.end() && known->second->is_settled()) || is_by_server(info))
        return;
    auto& program = programs[info.index] = std::make_unique<Program>(*this, info.index, info.sink);
    auto take = [](pa_context*, const pa_client_info* client, int end, void* program) {
        if (end <= 0)
            static_cast<Program*>(program)->owner.meet(*static_cast<Program*>(program), client);
    };
    program->ask(pa_context_get_client_info(server.context, info.client, take, program.get()));
}

// Every program has introduced itself, whatever protocol it speaks. The sound says whose it is only in PulseAudio's.
void ProgramSound::meet(Program& program, const pa_client_info* client)
{
    const int process =
        client ? parse_integer<int>(text_of(client->proplist, PA_PROP_APPLICATION_PROCESS_ID)).value_or(0) : 0;
    // PipeWire may know it a moment later. Until then it may be the channel's voices.
    program.is_unknown = process <= 0;
    // The timer looks again in 300 ms, and take_in then starts this one afresh, as often as it
    // takes.
    if (program.is_unknown)
        next_look = pa_rtclock_now() + pause_before_look;
    if (program.is_unknown || process == getpid() || is_own_page(process))
        return;
    auto take = [](pa_context*, const pa_sink_info* speakers, int end, void* program) {
        if (speakers && !end)
            static_cast<Program*>(program)->owner.record(*static_cast<Program*>(program),
                                                         speakers->monitor_source_name);
    };
    program.ask(pa_context_get_sink_info_by_index(server.context, program.speakers, take, &program));
}

void ProgramSound::record(Program& program, const char* monitor)
{
    program.stream = pa_stream_new(server.context, "Shared with the screen", &format, nullptr);
    pa_stream_set_monitor_stream(program.stream, program.index);
    auto read = [](pa_stream*, std::size_t, void* program) { static_cast<Program*>(program)->read(); };
    pa_stream_set_read_callback(program.stream, read, &program);
    const pa_buffer_attr buffer = {.maxlength = UINT32_MAX, .fragsize = portion * sizeof(float)};
    constexpr auto flags = PA_STREAM_ADJUST_LATENCY | PA_STREAM_AUTO_TIMING_UPDATE | PA_STREAM_DONT_MOVE
        | PA_STREAM_DONT_INHIBIT_AUTO_SUSPEND;
    pa_stream_connect_record(program.stream, monitor, &buffer, pa_stream_flags_t(flags));
}

void ProgramSound::mix(pa_time_event* timer)
{
    if (!server.is_good())
        return;
    const std::uint64_t now = pa_rtclock_now();
    // Up to 200 ms behind, the missing pieces are made up: with due at 100000 and now at 145000
    // three are mixed and due becomes 160000. After a longer gap it starts anew from now instead
    // of sending a burst.
    if (now > due + 10 * piece_time) // the machine has slept
        due = now;
    for (; due <= now; due += piece_time)
        mix_piece();
    if (now >= next_look) {
        next_look = UINT64_MAX;
        look();
    }
    pa_context_rttime_restart(server.context, timer, due);
}

void ProgramSound::mix_piece()
{
    std::array<float, piece_size> sum{};
    const std::uint64_t now = pa_rtclock_now();
    for (const auto& [index, program] : programs) {
        // Measured before add_to takes the samples away. A flowing program moves the lag by a
        // fiftieth of the difference: from 85 with an age of 135 it goes to 86.
        const double age_ms = program->age_ms(now);
        program->add_to(sum);
        if (program->flows)
            smooth_lag_ms = smooth_lag_ms + (age_ms - smooth_lag_ms) / 50;
    }
    Piece piece(piece_size);
    std::ranges::transform(sum, piece.begin(), [](float sample) {
        return std::int16_t(std::lrint(32767 * std::clamp(sample, -1.f, 1.f)));
    });
    home.post([this, piece = std::move(piece)] { events.on_piece(piece); });
}

} // namespace orvane_yorn::video
