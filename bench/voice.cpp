// What the voice engine costs beside its libraries, and how long it holds sound back.
#include "base/system.hpp"
#include "link/caller.hpp"
#include "voice/capture.hpp"
#include "voice/device_samples.hpp"
#include "voice/playback.hpp"
#include "voice/signals.hpp"
#include "voice/wav.hpp"

#include <sys/resource.h>

using namespace orvane_yorn;
using namespace voice;
using namespace tests;

namespace {
// Times the voice engine's paths one after another: receiving, playing, sending, and the delay
// each way. Where a library does the real work, the same sound also goes through the bare library,
// and the ratio shows what the engine adds. Crowd stands for a full channel and is shared by the
// receiving tests. The replaced malloc and calloc below count here, for each thread apart, so the
// playback test sees its own allocations and not those of the thread that brings the packets.
thread_local long allocations = 0;
}

extern "C" void* __libc_malloc(std::size_t);
extern "C" void* __libc_calloc(std::size_t, std::size_t);

// Takes the place of the C library's own for the whole program, operator new included, which gets
// its memory here. It has to go on to __libc_malloc, since calling malloc would end up here again.
extern "C" void* malloc(std::size_t size)
{
    ++allocations;
    return __libc_malloc(size);
}

extern "C" void* calloc(std::size_t count, std::size_t size)
{
    ++allocations;
    return __libc_calloc(count, size);
}

namespace {

// The printed lines say 100 in their own words and have to change along with this.
constexpr int talkers = 100;
// Period has room for one block of two float channels, so this format must not need more.
constexpr StreamFormat usual_format;
using Period = std::array<float, 2 * block_size>;
using Times = std::vector<double>;

// Microseconds of this thread's processor time.
double cost_of(auto work)
{
    auto now = [] {
        timespec time;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) * 1e6 + double(time.tv_nsec) / 1e3;
    };
    const double start = now();
    work();
    return now() - start;
}

// Sorts its own copy and rounds the place down: of 800 times, 0.99 gives number 791 counted from
// 0, and 1 the longest. There has to be at least one time.
double quantile(Times times, double share)
{
    std::ranges::sort(times);
    return times[std::size_t(share * double(times.size() - 1))];
}

long times_asleep()
{
    rusage usage;
    getrusage(RUSAGE_THREAD, &usage);
    // Counts how often the thread gave up the processor by itself, as it does when it has to wait
    // for a lock. Being pushed aside by other threads isn't in it.
    return usage.ru_nvcsw;
}

Samples spoken_text()
{
    FILE* speaker = popen("espeak-ng --stdout 'Everybody talks at once in this channel, and nobody listens to what the "
                          "others have to say. We meet at the bridge in ten minutes, so bring water, a map and a good "
                          "pair of shoes, and tell the second group to wait for us behind the old mill.'",
                          "r");
    std::string file(1 << 22, '\0');
    // Reads until the program is done or the buffer is full, then cuts the string to what came.
    file.resize(std::fread(file.data(), 1, file.size(), speaker));
    pclose(speaker);
    return dsp::decode_wav(file).value();
}

// A full channel: everybody says the same, each at another place in the text.
struct Crowd {
    // Neighbours are five packets apart, and the text starts over at its end: in frame 0, talker 3
    // says packet 15.
    const Packet& packet(int talker, int frame) const { return packets[(frame + 5 * talker) % packets.size()]; }

    void talk(int frame)
    {
        for (int talker = 0; talker < talkers; ++talker)
            mixer.push({std::uint16_t(talker + 1), connection},
                       {.voice_id = std::uint16_t(frame), .codec = 4, .payload = packet(talker, frame)});
    }

    void play() { playback.fill(std::as_writable_bytes(std::span(period)), 0); }

    // Stays the first member, because the tests make a Crowd from its packets alone. The mixer has
    // to stay before the playback that refers to it.
    const std::vector<Packet> packets;
    const std::string connection = "0b0f4b9e-5d0c-4a53-9d57-1f0e6f6f2c11";
    Mixer mixer;
    Playback playback{mixer, usual_format};
    Period period;
};

void decoding_and_mixing(const Samples& speech)
{
    Crowd crowd{encoded(speech)};
    // Opus carries state from packet to packet, so every talker needs a decoder of their own, as
    // in a real channel.
    std::vector<OpusDecoder*> decoders(talkers);
    std::ranges::generate(decoders, [] { return opus_decoder_create(48000, 1, nullptr); });
    double ours = 0, bare = 0;
    constexpr int frames = 1000;
    for (int frame = 0; frame < frames; ++frame) {
        // A packet lasts 20 ms and a period 10 ms, so each round of packets is played in two
        // halves.
        ours += cost_of([&] { crowd.talk(frame), crowd.play(), crowd.play(); });
        bare += cost_of([&] {
            std::array<std::int16_t, frame_size> pcm;
            for (int talker = 0; talker < talkers; ++talker)
                if (const Packet& packet = crowd.packet(talker, frame);
                    opus_decode(decoders[talker], packet.data(), int(packet.size()), pcm.data(), pcm.size(), 0) < 0)
                    std::abort();
        });
    }
    std::ranges::for_each(decoders, opus_decoder_destroy);
    fmt::print("100 talkers decoded and mixed, us a frame: {:.0f} (floor: {:.0f}, limit: {:.0f}; {:.2f} times)\n",
               ours / frames, bare / frames, 1.2 * bare / frames, ours / bare);
}

// In real time, while packets come in on another thread; every second the network stalls for 200 ms.
void playback_callback(const Samples& speech)
{
    Crowd crowd{encoded(speech)};
    // Echo reference and recording are both switched on, so the callback has their work to do as
    // well.
    crowd.mixer.adjust(
        [](MixSettings& mix) { mix = {.feeds_echo_reference = true, .recording = std::make_shared<Recording>()}; });
    const auto start = std::chrono::steady_clock::now();
    // Declared after the crowd, so it is stopped and joined while the mixer still exists.
    const std::jthread transport([&](std::stop_token stop) {
        for (int frame = 0; !stop.stop_requested(); ++frame) {
            std::this_thread::sleep_until(start + 20ms * frame);
            // Frames 40 to 49 of every 50 are left out: ten times 20 ms in each second.
            if (frame % 50 < 40)
                crowd.talk(frame);
            // Changes the settings from this thread every 20 ms, stall or not, so a callback that
            // waited for them would show up in the waits.
            crowd.mixer.adjust([&](MixSettings& mix) { mix.volume = frame % 2 ? 1 : 0.9f; });
        }
    });
    Times times;
    long allocated = 0, waits = 0;
    for (int period = 0; period < 800; ++period) {
        std::this_thread::sleep_until(start + 10ms * period);
        // Both counters are read close around the callback. The push_back comes after them, or the
        // growing vector would count as the callback's allocations.
        const long allocations_before = allocations, asleep_before = times_asleep();
        const double time = cost_of([&] { crowd.play(); });
        allocated += allocations - allocations_before;
        waits += times_asleep() - asleep_before;
        times.push_back(time);
    }
    for (auto [name, share] : {std::pair("median", 0.5), {"99th percentile", 0.99}, {"longest", 1}})
        fmt::print("playback callback with 100 talkers, {} us: {:.0f} (limit: 1000)\n", name, quantile(times, share));
    fmt::print("playback callback, allocations: {} (limit: 0)\n", allocated);
    fmt::print("playback callback, waits: {} (limit: 0)\n", waits);
}

// A connection stops listening to a server that costs it too much, and a full channel must stay clear of that.
void crowd_on_the_wire(const Samples& speech)
{
    constexpr int frames = 1500;
    Crowd crowd{encoded(speech)};
    Caller caller;
    caller.limits = {};
    std::atomic<int> heard = 0;
    std::atomic<double> seconds_of_work = 0;
    caller.on_voice = [&](const protocol::VoiceFrame& frame) {
        crowd.mixer.push({frame.client_id, crowd.connection}, frame);
        // The time is that of the thread this runs on, so it has to be read here and not by main.
        // Reading it once per 100 frames keeps the measuring cheap.
        if (++heard % talkers == 0)
            seconds_of_work = std::chrono::duration<double>(thread_time()).count();
    };
    caller.enter();
    const auto start = std::chrono::steady_clock::now();
    for (int sent = 0; sent < frames * talkers; ++sent) {
        const int frame = sent / talkers, talker = sent % talkers;
        // Spreads the talkers evenly over the 20 ms: packet 250 is frame 2 of talker 50 and goes
        // out at 50 ms. Counting from the start keeps late wakings from adding up.
        std::this_thread::sleep_until(start + 20'000us * sent / talkers);
        caller.server.send_voice(
            caller.peer,
            {std::uint16_t(frame), std::uint16_t(talker + 1), 4, false, false, crowd.packet(talker, frame)}, true);
        if (talker == 0)
            caller.loop.poll();
    }
    // Gives the last packets time to arrive before the missing ones are counted.
    std::this_thread::sleep_for(100ms);
    // The work is set against the length of the sound, 1,500 frames of 20 ms or 30 s, so 6 s of
    // work would be 0.2.
    fmt::print("100 talkers over the wire, share of a core: {:.2f} (limit: 0.33)\n", seconds_of_work / (frames * 0.02));
    fmt::print("100 talkers over the wire, frames not heard: {} (limit: 0)\n", frames * talkers - heard);
}

TransmitControls with_all_stages(Voice::Send send)
{
    return {.prefs = {.voice_activation = false,
                      .noise_suppression_strength = 100,
                      .auto_gain = true,
                      .echo_cancellation = true},
            .audience = Audience{"a"},
            .send = std::move(send)};
}

// Sends the same blocks through the Transmitter and through the bare canceller, denoiser and
// encoder. Each side has an echo reference of its own, filled with the same noise, so neither
// takes played sound away from the other.
void own_voice(const Samples& speech)
{
    EchoReference reference;
    Transmitter transmitter(reference, {[](TalkEvent) {}});
    transmitter.control(with_all_stages([](const std::string&, Uplink) {}));

    EchoReference bare_reference;
    EchoCanceller canceller(bare_reference);
    Denoiser denoiser;
    AutoGain gain;
    OpusEncoder* encoder = opus_encoder_create(48000, 1, OPUS_APPLICATION_VOIP, nullptr);
    opus_encoder_ctl(encoder, OPUS_SET_INBAND_FEC(1));
    opus_encoder_ctl(encoder, OPUS_SET_PACKET_LOSS_PERC(10));

    const Samples played = noise(speech.size(), 0.002f, 0.9f);
    double ours = 0, bare = 0;
    Samples frame, mono;
    std::size_t position = 0;
    for (int round = 0; round < 3; ++round)
        for (std::size_t at = 0; at + block_size <= speech.size(); at += block_size) {
            for (EchoReference* each : {&reference, &bare_reference})
                each->played.write(std::span(played).subspan(at, block_size));
            dsp::Block block;
            std::copy_n(&speech[at], block_size, block.begin());
            Period captured;
            // Turned into the device's format outside the measured part; reading it back to mono
            // belongs to the engine's work and is inside.
            write_frames(usual_format, block, block, reinterpret_cast<std::byte*>(captured.data()));
            ours += cost_of([&] {
                mono.clear();
                read_frames(usual_format, std::as_bytes(std::span(captured)), mono);
                transmitter.process({.samples = mono, .position = position += block_size});
            });

            // The gain isn't counted here, but the encoder has to get the same sound.
            bare += cost_of([&] { canceller.process(block, 0), denoiser.process(block, 100); });
            gain.process(block);
            frame.insert(frame.end(), block.begin(), block.end());
            // The encoder takes whole frames only, so blocks gather until one is full. One left
            // over at the end of a round goes into the next.
            if (frame.size() < frame_size)
                continue;
            const std::vector<std::int16_t> pcm = pcm_of(std::exchange(frame, {}));
            std::array<std::uint8_t, 1275> packet;
            bare += cost_of([&] { return opus_encode(encoder, pcm.data(), frame_size, packet.data(), packet.size()); });
        }
    opus_encoder_destroy(encoder);
    // position has grown by one block per call over all three rounds, so this is the sound's
    // length in frames.
    const double frames = double(position) / frame_size;
    fmt::print("own voice from block to packet, us a frame: {:.0f} (floor: {:.0f}, limit: {:.0f}; {:.2f} times)\n",
               ours / frames, bare / frames, 1.1 * bare / frames, ours / bare);
}

// From the beginning of a tone to the packet in which a listener finds it, on the real thread, in real time.
double ms_to_packet(std::size_t onset)
{
    using Clock = std::chrono::steady_clock;
    EchoReference reference;
    Transmitter transmitter(reference, {[](TalkEvent) {}});
    // The canceller holds nothing back until it has heard the speakers for a while.
    const Samples silence(block_size);
    // The two seconds of silence go by without a receiver. The one that notes the packets is set
    // only afterwards, so sent starts with what comes from the capture.
    transmitter.control(with_all_stages(nullptr));
    for (int block = 0; block < 200; ++block) {
        reference.played.write(silence);
        transmitter.process({silence});
    }
    std::vector<Uplink> sent;
    std::vector<Clock::time_point> sent_at;
    transmitter.control(with_all_stages([&](const std::string&, Uplink frame) {
        sent_at.push_back(Clock::now());
        sent.push_back(std::move(frame));
    }));

    Samples said = tone(8 * frame_size, 0.5f, 1000);
    // Zeros before the tone move its beginning, also within a packet.
    said.insert(said.begin(), onset, 0);
    const auto start = Clock::now();
    {
        // In a scope of its own, so that the capture is gone before sent and sent_at are read
        // below.
        Capture capture(transmitter);
        for (std::size_t at = 0; at + block_size <= said.size(); at += block_size) {
            // A device hands a block over when it is full, so the first one comes after 10 ms and
            // not at once.
            std::this_thread::sleep_until(start + 10ms * (at / block_size + 1));
            reference.played.write(silence);
            capture.take({SampleFormat::F32, 1}, std::as_bytes(std::span(said).subspan(at, block_size)), 0);
        }
    }
    const Samples heard = decoded(sent);
    const auto found = std::ranges::find_if(heard, [half = peak(heard) / 2](float sample) { return sample > half; });
    // Both vectors grow together, and each packet decodes to frame_size samples, so the sample's
    // place divided by that gives the packet and its time. With the onset at 100 ms and the packet
    // sent at 135 ms, 35 ms are returned.
    const std::chrono::duration<double, std::milli> left = sent_at.at((found - heard.begin()) / frame_size) - start;
    return left.count() - double(onset) / dsp::samples_per_ms;
}

void mouth_to_packet()
{
    constexpr double device_buffer_ms = 10;
    Times times;
    // Tries each millisecond within a packet, since a tone that begins just after a packet's start
    // waits longest for it to fill. The five frames before it let the real thread get going.
    for (std::size_t onset = 0; onset < frame_size; onset += dsp::samples_per_ms)
        times.push_back(ms_to_packet(5 * frame_size + onset) - device_buffer_ms);
    fmt::print("mouth to packet beyond the device's 10 ms, longest ms: {:.1f} (median: {:.1f}, limit: 40)\n",
               quantile(times, 1), quantile(times, 0.5));
}

// Packets come every 20 ms, each just too late for a period.
void packet_to_ear()
{
    Crowd crowd{encoded(tone(50 * frame_size))};
    int period = 0;
    // Playing comes before talking, so the first packet just misses period 0 and the number of the
    // first audible period, times 10 ms, is the delay: period 5 would mean 50 ms. Sound is the
    // only way out of the loop.
    for (;; ++period) {
        crowd.play();
        if (peak(crowd.period) > 0)
            break;
        if (period % 2 == 0)
            crowd.talk(period / 2);
    }
    fmt::print("packet to the device, ms: {} (limit: 100)\n", 10 * period);
}

} // namespace

int main()
{
    const Samples speech = spoken_text();
    decoding_and_mixing(speech);
    playback_callback(speech);
    crowd_on_the_wire(speech);
    own_voice(speech);
    mouth_to_packet();
    packet_to_ear();
}
