#include "standin/host.hpp"

namespace orvane_yorn::standin {

Host::Host(Options options)
    : server(options)
{
    server.on_line = [this](PeerId peer, const std::string& line) {
        if (on_line)
            on_line(line);
        world.take(client_of(peer), line);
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
    auto say = [this, peer](std::string line) { server.send(peer, std::move(line)); };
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
