/*
 * Joins the network server to the world. A peer's first line gives it a client in the world, noted
 * in `seated`, and from then on lines and voice are passed both ways under that pairing. On the
 * way back, take() can gather the answer to a command and lose, delay or split it as `mood` says.
 * `answering` is set only while the world handles such a command.
 */
#include "standin/host.hpp"

#include "base/text.hpp"

namespace orvane_yorn::standin {
namespace {

// "name a=1|a=2" gives "name a=1" and "name a=2".
std::vector<std::string> in_parts(const std::vector<std::string>& lines)
{
    std::vector<std::string> parts;
    for (const std::string& line : lines) {
        // Without a blank, find() gives npos, and adding 1 makes it 0, so `first` is empty. A
        // first word with "=" in it is already a value, so there's no name to repeat.
        const std::string first = line.substr(0, line.find(' ') + 1);
        const std::string name = first.contains('=') ? "" : first;
        // The first row still starts where the line does and so has its name; the others get it
        // put in front.
        for (std::string_view row : split(line, '|'))
            parts.push_back(row.data() == line.data() ? std::string(row) : name + std::string(row));
    }
    return parts;
}

} // namespace

Host::Host(Options options)
    : server(options)
{
    server.on_line = [this](PeerId peer, const std::string& line) {
        if (on_line)
            on_line(line);
        take(peer, line);
    };
    server.on_voice = [this](PeerId peer, const Spoken& spoken) {
        const protocol::VoiceFrame frame{.voice_id = spoken.voice_id,
                                         .codec = spoken.codec,
                                         .whisper = spoken.whisper.has_value(),
                                         .reset_hint = spoken.reset_hint,
                                         .payload = spoken.opus};
        // Voice doesn't seat a peer; before its first line it's ignored.
        if (seated.contains(peer))
            world.take_voice(seated.at(peer), frame, spoken.whisper.value_or(protocol::WhisperTargets()));
    };
    server.on_gone = [this](PeerId peer) {
        if (seated.contains(peer))
            world.remove(seated.at(peer), Reason::TimedOut, {{"reasonmsg", "connection lost"}});
    };
}

void Host::take(PeerId peer, const std::string& line)
{
    const int client = client_of(peer);
    if (mood.most == 0ms && mood.lost == 0 && !mood.in_parts)
        return world.take(client, line);
    std::pair<PeerId, std::vector<std::string>> answer{peer, {}};
    // Points to a local, so it has to be cleared before this function returns. Until then `say`
    // gathers lines for this peer that belong to the answer; others go out at once.
    answering = &answer;
    world.take(client, line);
    answering = nullptr;
    // The world has already carried out the command; only its answer is lost. The draw is below 1,
    // so a share of 1 loses every answer and 0 none.
    if (std::uniform_real_distribution()(dice) < mood.lost)
        return;
    std::vector<std::string>& lines = answer.second;
    if (mood.in_parts)
        lines = in_parts(lines);
    // `least` must not be above `most`, as the distribution demands; equal values give a fixed
    // delay.
    const Loop::Time delay(std::uniform_int_distribution(mood.least.count(), mood.most.count())(dice));
    tasks.spawn(answer_later(std::move(lines), peer, Loop::here().now() + delay));
}

// However long the pauses really take, no answer begins before the end of the last one.
Task<> Host::answer_later(std::vector<std::string> lines, PeerId peer, Loop::Time due)
{
    std::optional<Gate::Pass> turn;
    // The pass is held until the last line is sent, so answers keep their order. Shuffled ones
    // skip the gate and may overtake each other.
    if (!mood.shuffled)
        turn.emplace(co_await answers.enter());
    // Time spent at the gate counts towards the delay: if an answer is due at 50 ms and gets its
    // turn at 70, it doesn't pause further.
    co_await sleep(std::max(due - Loop::here().now(), Loop::Time(0)));
    for (std::string& line : lines) {
        server.send(peer, std::move(line));
        if (mood.in_parts)
            co_await sleep(1ms);
    }
}

void Host::switch_off()
{
    server.stop();
    // The loop relies on each removal taking its peer out of `seated`, which hang_up does.
    while (!seated.empty())
        world.remove(seated.begin()->second, Reason::TimedOut);
    world.shuffle_numbers();
}

int Host::client_of(PeerId peer)
{
    if (seated.contains(peer))
        return seated.at(peer);
    auto say = [this, peer](std::string line) {
        if (answering && answering->first == peer && world.is_answering)
            answering->second.push_back(std::move(line));
        else
            server.send(peer, std::move(line));
    };
    auto play = [this, peer](const protocol::VoiceFrame& frame) {
        server.send_voice(peer, frame, wants_encrypted_voice(peer));
    };
    auto hang_up = [this, peer] {
        seated.erase(peer);
        server.drop(peer);
    };
    // The right side is evaluated first, so the peer isn't in `seated` until arrive() has
    // returned.
    return seated[peer] = world.arrive({server.peer(peer).value().public_key, say, play, hang_up});
}

// The server's mode: 0 as the channel says, 1 never, 2 always.
bool Host::wants_encrypted_voice(PeerId peer) const
{
    const std::int64_t mode = num(world.server, "virtualserver_codec_encryption_mode");
    const Channel& channel = world.channels.at(world.clients.at(seated.at(peer)).channel);
    // The channel's flag says "unencrypted", hence the negation: in mode 0, a flag of 1 gives
    // plain voice.
    return mode == 2 || (mode == 0 && !num(channel.row, "channel_codec_is_unencrypted"));
}

} // namespace orvane_yorn::standin
