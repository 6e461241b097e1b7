#include "standin/host.hpp"

#include "runtime/wait.hpp"

namespace orvane_yorn::standin {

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
        if (seated.contains(peer))
            world.take_voice(seated.at(peer), frame, spoken.whisper.value_or(protocol::WhisperTargets()));
    };
    server.on_gone = [this](PeerId peer) {
        if (seated.contains(peer))
            world.remove(seated.at(peer), Reason::TimedOut, {{"reasonmsg", "connection lost"}});
    };
}

// All that the command makes the world say to its sender belongs to the answer.
void Host::take(PeerId peer, const std::string& line)
{
    const int client = client_of(peer);
    if (mood.most == 0ms && mood.lost == 0)
        return world.take(client, line);
    std::pair<PeerId, std::vector<std::string>> answer{peer, {}};
    answering = &answer;
    world.take(client, line);
    answering = nullptr;
    if (std::uniform_real_distribution()(dice) < mood.lost)
        return;
    const Loop::Time now = Loop::here().now();
    Loop::Time due = now + Loop::Time(std::uniform_int_distribution(mood.least.count(), mood.most.count())(dice));
    if (!mood.shuffled)
        due = latest_answer = std::max(due, latest_answer);
    tasks.spawn(answer_later(std::move(answer.second), peer, due - now));
}

Task<> Host::answer_later(std::vector<std::string> lines, PeerId peer, Loop::Time delay)
{
    co_await sleep(delay);
    for (std::string& line : lines)
        server.send(peer, std::move(line));
}

void Host::switch_off()
{
    server.stop();
    while (!seated.empty())
        world.remove(seated.begin()->second, Reason::TimedOut);
}

int Host::client_of(PeerId peer)
{
    if (seated.contains(peer))
        return seated.at(peer);
    auto say = [this, peer](std::string line) {
        if (answering && answering->first == peer)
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
    return seated[peer] = world.arrive({server.peer(peer).value().public_key, say, play, hang_up});
}

// The server's mode: 0 as the channel says, 1 never, 2 always.
bool Host::wants_encrypted_voice(PeerId peer) const
{
    const std::int64_t mode = num(world.server, "virtualserver_codec_encryption_mode");
    const Channel& channel = world.channels.at(world.clients.at(seated.at(peer)).channel);
    return mode == 2 || (mode == 0 && !num(channel.row, "channel_codec_is_unencrypted"));
}

} // namespace orvane_yorn::standin
