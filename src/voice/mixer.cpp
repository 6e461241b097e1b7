/*
 * Mixes clients' streams, local sounds and feeds into stereo blocks. Sources and settings change
 * under one lock, and publish() turns them into a complete Scene, which render_block reads without
 * taking that lock. A packet enters through push(), which plays it through a stream, discards it
 * as an unwanted whisper, or keeps it until introduce() says who sent it. watch() has to be called
 * again and again, as it removes forgotten streams and finished sounds.
 */
#include "voice/mixer.hpp"

namespace orvane_yorn::voice {
namespace {

constexpr std::size_t most_sounds = 16;
// A server can name any client as a packet's sender, and a stream takes a quarter of a megabyte.
constexpr std::ptrdiff_t most_streams_of_a_connection = 1024;
// Counted over all connections together. With most_kept_frames it bounds the memory that
// unanswered whispers can take.
constexpr std::size_t most_strangers = 64;
// More than the two seconds for which a server is asked who that is.
constexpr std::size_t most_kept_frames = 110;
// When the network stalls, everybody runs dry in the same block, and making up a frame costs as much as decoding one.
constexpr int most_concealments_a_block = 6;

// A missing key gives a default value, which is a null pointer for streams. The result is a copy,
// so it may be used after the lock is released.
template <typename Value> Value setting_of(const std::map<StreamKey, Value>& settings, const StreamKey& key)
{
    auto found = settings.find(key);
    return found == settings.end() ? Value() : found->second;
}

// Scales 16-bit samples to the range of -1 to 1: 16384 at gain 1 adds 0.5. The sum may go beyond
// that range, since render_block clips it at the end.
void add(std::span<const std::int16_t> samples, float gain, dsp::Block& sum)
{
    gain /= 32768;
    for (std::size_t at = 0; at < samples.size(); ++at)
        sum[at] += float(samples[at]) * gain;
}

} // namespace

// Answers whether there is news: a stranger's first kept packet, a new stream, or whatever the
// stream itself reports.
bool Mixer::push(const StreamKey& key, const protocol::VoiceFrame& frame)
{
    std::unique_lock held(lock);
    const auto known = introduced.find(key);
    const bool is_unknown = known == introduced.end();
    // The number may have been somebody else's, with a volume of their own.
    const bool matters = settings.has_whisper_exceptions || settings.clients.contains(key);
    // Once somebody is a stranger, their ordinary packets are kept too, so that all of them stay
    // in order.
    if (strangers.contains(key) || (frame.whisper && is_unknown && matters))
        return keep(key, frame);
    // An exception gets the opposite of the general rule, so a whisper is dropped when both flags
    // are equal. With whispers off, an exception is heard; somebody unknown counts as no
    // exception.
    if (frame.whisper && settings.hears_whispers == (!is_unknown && known->second))
        return false;
    const bool is_new = !streams.contains(key);
    const std::shared_ptr<Stream> stream = open_stream(key);
    // The shared pointer keeps the stream alive even if drop() removes it meanwhile, so the lock
    // needn't be held while the frame is taken in.
    held.unlock();
    // The frame is pushed before is_new is looked at; the other way round, a new stream would lose
    // its first frame.
    return stream && (stream->push(frame) || is_new);
}

// The caller holds the lock. When the table is full, newcomers are refused, but those already in
// it go on collecting.
bool Mixer::keep(const StreamKey& key, const protocol::VoiceFrame& frame)
{
    const bool is_new = !strangers.contains(key);
    if (is_new && strangers.size() == most_strangers)
        return false;
    // At the limit the earliest frames stay and later ones are dropped. The bytes are copied
    // beside the frame, and introduce() joins the two again.
    if (auto& kept = strangers[key]; kept.size() < most_kept_frames)
        kept.push_back({frame, {frame.payload.begin(), frame.payload.end()}});
    return is_new;
}

// The caller holds the lock. Null when the connection has its full number of streams; existing
// ones are still found then.
std::shared_ptr<Stream> Mixer::open_stream(const StreamKey& key)
{
    if (const auto found = streams.find(key); found != streams.end())
        return found->second;
    auto is_sibling = [&](const auto& entry) { return entry.first.connection_id == key.connection_id; };
    if (std::ranges::count_if(streams, is_sibling) >= most_streams_of_a_connection)
        return nullptr;
    std::shared_ptr<Stream> stream = streams[key] = std::make_shared<Stream>();
    publish();
    return stream;
}

bool Mixer::introduce(const StreamKey& key, bool is_exception)
{
    const std::lock_guard held(lock); // to the end: their next packet must not overtake these
    introduced[key] = is_exception;
    const auto kept = strangers.extract(key);
    // The kept frames have left the table by now, so they are gone for good if this person's
    // whispers aren't to be heard.
    const auto stream = kept && settings.hears_whispers != is_exception ? open_stream(key) : nullptr;
    if (!stream)
        return false;
    // The kept frames all arrive at once, at 20 ms each: 50 of them make 1000.
    stream->allow_delay(unsigned(kept.mapped().size()) * 20);
    for (auto& [frame, payload] : kept.mapped()) {
        frame.payload = payload;
        stream->push(frame);
    }
    return true;
}

// A stream that is open stays open; only what was known about the client's whispers goes.
void Mixer::forget(const StreamKey& key)
{
    const std::lock_guard held(lock);
    introduced.erase(key);
}

void Mixer::forget_everybody()
{
    const std::lock_guard held(lock);
    introduced.clear();
}

bool Mixer::is_stranger(const StreamKey& key) const
{
    const std::lock_guard held(lock);
    return strangers.contains(key);
}

void Mixer::render_block(dsp::Block& left, dsp::Block& right)
{
    const Scene& now = scene.get();
    left.fill(0);
    for (const auto& sound : now.sounds)
        sound->add_to(left);
    // Sounds are the same on both sides, so they are summed once and copied before talkers and
    // feeds make the sides differ.
    right = left;

    Stream::Pcm room;
    int concealments = most_concealments_a_block;
    // Those who aren't heard are drained too, or undeafening would play what they said long ago.
    for (const auto& [stream, gain, latency_ms] : now.talkers) {
        const std::span samples = stream->pull(room, latency_ms, concealments);
        add(samples, gain.left, left);
        add(samples, gain.right, right);
    }
    for (const auto& [feed, gain] : now.feeds)
        feed->add_to(left, right, gain);
    dsp::soft_clip(left);
    dsp::soft_clip(right);

    // Taken after clipping, so that the echo reference and the recording get what is played, not
    // the raw sum.
    dsp::Block mono;
    std::ranges::transform(left, right, mono.begin(), [](float a, float b) { return (a + b) / 2; });
    if (now.feeds_echo_reference)
        echo_reference.played.write(mono);
    if (now.recording)
        now.recording->playback.feed(mono);
}

// Finished sounds stay in the scene until play_sound() or watch() clears them, so each is asked
// whether it is over.
bool Mixer::is_quiet()
{
    const Scene& now = scene.get();
    return !now.is_connected && !now.recording && now.talkers.empty() && now.feeds.empty()
        && std::ranges::all_of(now.sounds, std::mem_fn(&Sound::is_over));
}

float Mixer::gain_of(const StreamKey& key) const
{
    const ClientAudio client = setting_of(settings.clients, key);
    if (client.muted || std::ranges::count(settings.deafened_connections, key.connection_id) > 0
        || settings.own_clients.contains({key.connection_id, key.client_id}))
        return 0;
    float gain = settings.volume * client.volume;
    for (const auto& [plugin, clients] : settings.plugins)
        if (const auto set = clients.find(key); set != clients.end())
            gain *= set->second.muted ? 0 : set->second.volume;
    return gain;
}

// Once plugins place people, the user's spatial gains are ignored altogether, also for clients the
// plugins leave out; those get the default gain.
StereoGain Mixer::place_of(const StreamKey& key) const
{
    if (!settings.plugin_places)
        return setting_of(settings.spatial_gains, key);
    const auto place = settings.plugin_places->find(key);
    return place == settings.plugin_places->end() ? StereoGain() : StereoGain{place->second, place->second};
}

// Needs the lock. The scene is built anew each time and shares ownership of its sources, so one
// removed from the lists lives on while a scene still holds it.
void Mixer::publish()
{
    Scene next{.sounds = sounds,
               .is_connected = settings.is_connected,
               .feeds_echo_reference = settings.feeds_echo_reference,
               .recording = settings.recording};
    auto is_deafened = [this](const std::string& id) {
        return std::ranges::count(settings.deafened_connections, id) > 0;
    };
    // Deafened feeds stay in the scene at gain 0 instead of being left out, since render_block has
    // to go on draining them.
    for (const auto& feed : feeds)
        next.feeds.emplace_back(feed, is_deafened(feed->connection_id) ? 0 : settings.volume);
    for (const auto& [key, stream] : streams) {
        const StereoGain place = place_of(key);
        const float gain = gain_of(key);
        next.talkers.push_back(
            {stream, {gain * place.left, gain * place.right}, setting_of(settings.clients, key).latency_ms});
    }
    scene.publish(std::move(next));
    // Rung after publishing, so that whoever it wakes finds the new scene.
    news.ring();
}

// The change runs with the lock held, which makes incoming packets wait, so it should be brief.
void Mixer::adjust(const std::function<void(MixSettings&)>& change)
{
    const std::lock_guard held(lock);
    change(settings);
    publish();
}

void Mixer::play_sound(std::shared_ptr<Sound> sound)
{
    const std::lock_guard held(lock);
    // Finished sounds go first, so the oldest is cut off only when 16 are really still playing.
    std::erase_if(sounds, std::mem_fn(&Sound::is_over));
    if (sounds.size() == most_sounds)
        sounds.erase(sounds.begin());
    sounds.push_back(std::move(sound));
    publish();
}

void Mixer::add_feed(std::shared_ptr<Feed> feed)
{
    const std::lock_guard held(lock);
    feeds.push_back(std::move(feed));
    publish();
}

void Mixer::remove_feed(const std::shared_ptr<Feed>& feed)
{
    const std::lock_guard held(lock);
    std::erase(feeds, feed);
    publish();
}

// Null when there is no such stream. The caller shares ownership, so the stream outlives a drop().
std::shared_ptr<const Stream> Mixer::find(const StreamKey& key) const
{
    const std::lock_guard held(lock);
    return setting_of(streams, key);
}

std::set<std::uint16_t> Mixer::talkers(const std::string& connection_id) const
{
    const std::lock_guard held(lock);
    std::set<std::uint16_t> clients;
    for (const auto& [key, stream] : streams)
        if (key.connection_id == connection_id && stream->is_talking())
            clients.insert(key.client_id);
    return clients;
}

// Answers only the keys that had a stream; kept packets of strangers vanish without mention.
std::vector<StreamKey> Mixer::drop(const std::string& connection_id)
{
    const std::lock_guard held(lock);
    std::vector<StreamKey> dropped;
    for (const auto& [key, stream] : streams)
        if (key.connection_id == connection_id)
            dropped.push_back(key);
    for (const StreamKey& key : dropped)
        streams.erase(key);
    auto is_there = [&](const auto& entry) { return entry.first.connection_id == connection_id; };
    std::erase_if(introduced, is_there);
    std::erase_if(strangers, is_there);
    publish();
    return dropped;
}

std::vector<StreamKey> Mixer::watch(Loop::Time now)
{
    std::unique_lock held(lock);
    // Works on a copy, so that packets needn't wait for the lock while each stream is looked at.
    const auto watched = streams;
    held.unlock();

    std::vector<StreamKey> stopped;
    for (const auto& [key, stream] : watched)
        if (stream->watch(now))
            stopped.push_back(key);

    held.lock();
    const std::size_t forgotten =
        std::erase_if(streams, [now](auto& entry) { return entry.second->is_forgotten(now); });
    // Added rather than joined with "or", because the sounds must be cleared even when a stream
    // was forgotten.
    if (forgotten + std::erase_if(sounds, std::mem_fn(&Sound::is_over)) > 0)
        publish();
    return stopped;
}

// Feeds and strangers don't count. A finished sound does, until it is cleared away.
bool Mixer::is_idle() const
{
    const std::lock_guard held(lock);
    return streams.empty() && sounds.empty();
}

} // namespace orvane_yorn::voice
