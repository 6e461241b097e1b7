// An ALSA device that is made of files and keeps real time; 16 bits at 48 kHz.
//
//   pcm.NAME { type file_card  playback "FILE"  capture "FILE"  fault "FILE"  air "FILE" }
//
// Playback appends raw stereo frames to its file. Capture plays its file, a mono WAV with the plain 44-byte header,
// over and over, so that a slow machine misses nothing; the file may be replaced meanwhile, and without it there is
// silence. A device lacks the direction that it names no file for. "EPIPE" or "ESTRPIPE" in the fault file breaks the
// running stream once. Until the file is removed, "ENODEV" unplugs the device, and "STUCK" breaks the stream at every
// step while letting it be recovered, as a sound server does that has gone. Where the air file stands when the devices
// start, the microphone hears the program's own speakers too, at half the strength and so many ms later as the file
// says.
#include <alsa/asoundlib.h>
#include <alsa/pcm_external.h>
#include <array>
#include <chrono>
#include <fstream>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <sys/timerfd.h>

namespace {

using Clock = std::chrono::steady_clock;

constexpr unsigned rate = 48000;
constexpr std::streamoff wav_header = 44;

// What sounds in front of the speakers, by the clock's time in frames. All devices of a program are in one room.
class Room {
public:
    void put(std::int64_t time, std::int16_t sample)
    {
        for (end = std::max(end, time - std::int64_t(sound.size())); end <= time; ++end)
            at(end) = 0;
        at(time) = sample;
    }

    std::int16_t hear(std::int64_t time)
    {
        return time < end && time >= end - std::int64_t(sound.size()) ? at(time) : std::int16_t(0);
    }

    std::mutex lock;

private:
    std::int16_t& at(std::int64_t time) { return sound[std::size_t(time) % sound.size()]; }

    std::array<std::int16_t, 1 << 17> sound{};
    std::int64_t end = 0;
};

Room room;

struct Card {
    ~Card() { close(io.poll_fd); }

    snd_pcm_ioplug_t io{.poll_fd = timerfd_create(CLOCK_MONOTONIC, TFD_NONBLOCK | TFD_CLOEXEC)};
    std::string file, fault_file, air_file;
    bool plays;
    std::streamoff read_position = wav_header;
    snd_pcm_uframes_t done = 0, aired = 0; // frames since it was prepared
    Clock::time_point started, looked_for_fault;
    std::string fault;
    std::optional<int> air_ms;

    unsigned channels() const { return plays ? 2 : 1; }
    std::int64_t time_of(snd_pcm_uframes_t frame) const
    {
        return std::int64_t(std::chrono::duration<double>(started.time_since_epoch()).count() * rate + double(frame));
    }
};

Card& card_of(snd_pcm_ioplug_t* io)
{
    return *static_cast<Card*>(io->private_data);
}

// Not at each call: ALSA asks ten times in a period, and opening files would be what the program costs most.
const std::string& fault_of(Card& card)
{
    if (Clock::now() > card.looked_for_fault + std::chrono::milliseconds(5)) {
        card.looked_for_fault = Clock::now();
        card.fault.clear();
        std::ifstream(card.fault_file) >> card.fault;
    }
    return card.fault;
}

int take_fault(Card& card)
{
    const std::string word = fault_of(card);
    if (word == "STUCK")
        return -EPIPE;
    const int code = word == "ENODEV" ? -ENODEV : word == "ESTRPIPE" ? -ESTRPIPE : word == "EPIPE" ? -EPIPE : 0;
    if (code != 0 && code != -ENODEV) {
        unlink(card.fault_file.c_str());
        card.fault.clear();
    }
    return code;
}

void record(Card& card, char* bytes, std::streamsize size)
{
    std::fill_n(bytes, size, 0);
    std::ifstream file(card.file, std::ios::binary);
    while (size > 0) {
        file.clear();
        const std::streamsize got = file.seekg(card.read_position).read(bytes, size).gcount() & ~1;
        if (got == 0 && card.read_position == wav_header)
            return;
        card.read_position = got < size ? wav_header : card.read_position + got;
        bytes += got;
        size -= got;
    }
}

// The frame in ALSA's ring buffer.
std::int16_t* place_of(Card& card, snd_pcm_uframes_t frame)
{
    auto* samples = static_cast<std::int16_t*>(snd_pcm_ioplug_mmap_areas(&card.io)->addr);
    return samples + frame % card.io.buffer_size * card.channels();
}

// Ahead of the time at which it sounds, as far as the program has written it: the microphone's thread may be earlier.
void send_into_room(Card& card)
{
    const std::lock_guard held(room.lock);
    for (; card.aired < card.io.appl_ptr; ++card.aired)
        room.put(card.time_of(card.aired), *place_of(card, card.aired));
}

void add_room(const Card& card, snd_pcm_uframes_t first, std::int16_t* samples, snd_pcm_uframes_t count)
{
    const std::lock_guard held(room.lock);
    for (snd_pcm_uframes_t at = 0; at < count; ++at)
        samples[at] =
            std::int16_t(samples[at] / 2 + room.hear(card.time_of(first + at) - *card.air_ms * rate / 1000) / 2);
}

// Moves the frames up to `end` between ALSA's ring buffer and the file.
void convert(Card& card, snd_pcm_uframes_t end)
{
    const std::size_t frame_bytes = 2 * card.channels();
    while (card.done < end) {
        const auto count = std::min(end - card.done, card.io.buffer_size - card.done % card.io.buffer_size);
        std::int16_t* samples = place_of(card, card.done);
        char* bytes = reinterpret_cast<char*>(samples);
        const auto size = std::streamsize(count * frame_bytes);
        if (card.plays)
            std::ofstream(card.file, std::ios::binary | std::ios::app).write(bytes, size);
        else
            record(card, bytes, size);
        if (card.air_ms && !card.plays)
            add_room(card, card.done, samples, count);
        card.done += count;
    }
}

snd_pcm_sframes_t position(snd_pcm_ioplug_t* io)
{
    Card& card = card_of(io);
    if (io->state != SND_PCM_STATE_RUNNING)
        return long(card.done);
    if (card.air_ms && card.plays)
        send_into_room(card);
    if (const int fault = take_fault(card); fault == -EPIPE) {
        return fault;
    } else if (fault != 0) {
        snd_pcm_ioplug_set_state(io, fault == -ENODEV ? SND_PCM_STATE_DISCONNECTED : SND_PCM_STATE_SUSPENDED);
        return long(card.done);
    }
    auto due = snd_pcm_uframes_t(std::chrono::duration<double>(Clock::now() - card.started).count() * rate);
    due -= due % io->period_size;
    const snd_pcm_uframes_t possible = io->appl_ptr + (card.plays ? 0 : io->buffer_size);
    convert(card, std::min(due, possible));
    return due > possible ? -EPIPE : long(card.done);
}

// Wakes the program once in each period, as hardware does; more often would be felt in what the program costs.
void tick_every(const Card& card, std::chrono::nanoseconds period)
{
    const timespec time = {period.count() / 1'000'000'000, period.count() % 1'000'000'000};
    const itimerspec timer = {time, time};
    timerfd_settime(card.io.poll_fd, 0, &timer, nullptr);
}

const snd_pcm_ioplug_callback_t callbacks = {
    .start =
        [](snd_pcm_ioplug_t* io) {
            Card& card = card_of(io);
            card.started = Clock::now();
            card.air_ms.reset();
            if (int ms; std::ifstream(card.air_file) >> ms)
                card.air_ms = ms;
            tick_every(card, std::chrono::nanoseconds(1'000'000'000 * io->period_size / rate));
            return 0;
        },
    .stop = [](snd_pcm_ioplug_t* io) { return tick_every(card_of(io), {}), 0; },
    .pointer = position,
    .close = [](snd_pcm_ioplug_t* io) { return delete &card_of(io), 0; },
    .prepare = [](snd_pcm_ioplug_t* io) { return card_of(io).done = card_of(io).aired = 0, 0; },
    .poll_revents =
        [](snd_pcm_ioplug_t* io, pollfd*, unsigned, unsigned short* events) {
            std::uint64_t ticks;
            *events = read(io->poll_fd, &ticks, sizeof ticks) < 0 ? 0 : card_of(io).plays ? POLLOUT : POLLIN;
            return 0;
        },
};

std::map<std::string, std::string> text_fields(snd_config_t* definition)
{
    std::map<std::string, std::string> fields;
    snd_config_iterator_t at, next;
    snd_config_for_each(at, next, definition)
    {
        const char *name, *value;
        snd_config_t* field = snd_config_iterator_entry(at);
        if (snd_config_get_id(field, &name) == 0 && snd_config_get_string(field, &value) == 0)
            fields[name] = value;
    }
    return fields;
}

void offer_format(Card& card)
{
    const unsigned access[] = {SND_PCM_ACCESS_MMAP_INTERLEAVED, SND_PCM_ACCESS_RW_INTERLEAVED};
    const unsigned format = SND_PCM_FORMAT_S16_LE;
    snd_pcm_ioplug_set_param_list(&card.io, SND_PCM_IOPLUG_HW_ACCESS, 2, access);
    snd_pcm_ioplug_set_param_list(&card.io, SND_PCM_IOPLUG_HW_FORMAT, 1, &format);
    snd_pcm_ioplug_set_param_minmax(&card.io, SND_PCM_IOPLUG_HW_CHANNELS, card.channels(), card.channels());
    snd_pcm_ioplug_set_param_minmax(&card.io, SND_PCM_IOPLUG_HW_RATE, rate, rate);
    snd_pcm_ioplug_set_param_minmax(&card.io, SND_PCM_IOPLUG_HW_PERIOD_BYTES, 64, 1 << 18);
    snd_pcm_ioplug_set_param_minmax(&card.io, SND_PCM_IOPLUG_HW_BUFFER_BYTES, 128, 1 << 20);
    snd_pcm_ioplug_set_param_minmax(&card.io, SND_PCM_IOPLUG_HW_PERIODS, 2, 1024);
}

} // namespace

extern "C" {

int _snd_pcm_file_card_open(snd_pcm_t** pcm, const char* name, snd_config_t*, snd_config_t* definition,
                            snd_pcm_stream_t direction, int mode)
{
    auto fields = text_fields(definition);
    auto card = std::make_unique<Card>();
    card->plays = direction == SND_PCM_STREAM_PLAYBACK;
    card->file = fields[card->plays ? "playback" : "capture"];
    card->fault_file = fields["fault"];
    card->air_file = fields["air"];
    if (card->file.empty())
        return -ENOENT;
    if (take_fault(*card) == -ENODEV)
        return -ENODEV;

    card->io.version = SND_PCM_IOPLUG_VERSION;
    card->io.name = "file card";
    card->io.flags = SND_PCM_IOPLUG_FLAG_MONOTONIC | SND_PCM_IOPLUG_FLAG_BOUNDARY_WA;
    card->io.poll_events = POLLIN;
    card->io.mmap_rw = 1;
    card->io.callback = &callbacks;
    card->io.private_data = card.get();
    if (const int code = snd_pcm_ioplug_create(&card->io, name, direction, mode); code < 0)
        return code;
    offer_format(*card);
    *pcm = card.release()->io.pcm;
    return 0;
}

SND_PCM_PLUGIN_SYMBOL(file_card)
}
