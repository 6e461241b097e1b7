/*
 * Links a client to the world by plain calls in place of a network. Making a Direct enters the
 * client into the world and sends its "clientinit"; later lines go to world.take() at once, while
 * the world's lines come back through the loop. The listener sits in a shared pointer, since
 * posted lines may outlive the connection; emptying it is what silences them.
 */
#include "standin/direct.hpp"

#include "identity/identity.hpp"

namespace orvane_yorn::standin {
namespace {

Row hello(const link::ConnectParams& params)
{
    const std::string& channel = params.default_channel;
    // Rewrites a channel given as "ch-5" into "/5"; others pass unchanged.
    return {{"client_nickname", params.nickname},
            {"client_default_channel", channel.starts_with("ch-") ? "/" + channel.substr(3) : channel},
            {"client_default_channel_password", identity::hash_password(params.channel_password)},
            {"client_server_password", identity::hash_password(params.password)},
            {"client_key_offset", std::to_string(params.key_offset)}};
}

class Direct final : public link::Connection {
public:
    Direct(World& world, const link::ConnectParams& params, link::Listener told)
        : world(world)
        , listener(std::make_shared<link::Listener>(std::move(told)))
    {
        auto say = [listener = listener](std::string line) {
            // Posting keeps the world from calling the listener in the middle of send() or of the
            // constructor.
            Loop::here().post([listener, line] {
                // Works on a copy of the handler, because the handler may close the connection,
                // which empties the listener while it's still running.
                if (auto on_rows = listener->on_rows)
                    on_rows(codec::parse(line));
            });
        };
        auto play = [listener = listener](const protocol::VoiceFrame& frame) {
            if (listener->on_voice)
                listener->on_voice(frame);
        };
        // A key that can't be parsed isn't an error: the nickname then serves as the public key.
        const auto identity = identity::Identity::parse(params.private_key);
        id = world.arrive({identity ? identity->public_key : params.nickname, say, play});
        world.take(id, line_of("clientinit", {hello(params)}));
    }

    ~Direct() override { *listener = {}; }

    std::optional<resolve::Address> server() const override { return resolve::Address{"127.0.0.1", 9987}; }

    void send(std::string line) override { world.take(id, line); }

    void send_voice(protocol::Uplink frame) override
    {
        // Hands the frame to the loop the connection was made on, so the world isn't touched from
        // the calling thread. The number is drawn before that, in the order of the calls, and
        // wraps from 65535 to 0. The task captures the world and the id, not `this`, so it can run
        // after the connection is gone.
        home.post([&world = world, id = id, voice_id = next_voice_id++, frame = std::move(frame)] {
            world.take_voice(id, {.voice_id = voice_id, .codec = 4, .whisper = !!frame.whisper, .payload = frame.opus},
                             frame.whisper.value_or(protocol::WhisperTargets()));
        });
    }

    void set_voice_encrypted(bool) override {}

    Later<bool> close(std::string quit_message) override
    {
        *listener = {};
        // The listener is already empty here, so nothing that the removal causes reaches it.
        world.remove(id, Reason::Left, {{"reasonmsg", quit_message}});
        return Later<bool>(true);
    }

private:
    World& world;
    const std::shared_ptr<link::Listener> listener;
    const Loop::Address home = Loop::here().address();
    std::atomic<std::uint16_t> next_voice_id = 0;
    int id;
};

} // namespace

link::Dial dial_directly(World& world)
{
    return [&world](link::ConnectParams params, link::Listener listener) {
        return std::make_shared<Direct>(world, params, std::move(listener));
    };
}

} // namespace orvane_yorn::standin
