#include "identity/identity.hpp"
#include "link/dial.hpp"
#include "main/assembly.hpp"
#include "session/fixture.hpp"
#include "standin/host.hpp"

namespace orvane_yorn::tests {
namespace {

// The whole way: page calls, the core, UDP on loopback and the stand-in server. The core's clock stands still.
struct RealServer : Session {
    // Of what assemble returns only dial is used; the rest of the setup stays as the fixture made
    // it.
    RealServer()
        : Session([](orvane_yorn::Setup& setup) { setup.dial = assemble({}, *setup.desktop).dial; })
    {
    }

    // Returns as soon as the attempt is decided, whether it got in or was refused, so callers must
    // check which.
    void enter(json request = json::object())
    {
        request["address"] = host.server.address();
        tab = dial(std::move(request));
        rig.loop.until([&] { return tab->state != session::State::Connecting; });
    }

    void await_tree(const std::string& expected)
    {
        rig.loop.until([&] { return outline(rig.get("connection:get-tree")[0]["children"]) == expected; });
        EXPECT_EQ(shown_tree(), expected);
    }

    standin::Host host;
    standin::World& world = host.world;
    // The order of the members matters: world refers into host, and Kim needs the number of Games.
    const int games = world.add_channel("Games");
    const int kim = world.add_person("Kim", games);
    TabRef tab;
};

TEST_F(RealServer, TheUserEntersJoinsChatsTalksAndLeaves)
{
    enter();
    await_tree("Lobby(Me) Games(Kim)");
    rig.get("connection:join-channel", {{"channelId", fmt::format("ch-{}", games)}});
    EXPECT_EQ(shown_tree(), "Lobby Games(Me Kim)");
    EXPECT_NE(rig.error_of("connection:join-channel", {{"channelId", "ch-99"}}), "");

    const int me = world.client_named("Me");
    // On the wire \s is a space and \p a pipe, so the page has to show "Hi | there".
    world.take(kim, fmt::format(R"(sendtextmessage targetmode=1 target={} msg=Hi\s\p\sthere)", me));
    rig.loop.until([&] { return !tab->chat_messages.empty(); });
    const std::string chat = last("chat:on-message")["channelId"];
    rig.get("chat:send-message", {{"channelId", chat}, {"text", "Grüß dich"}});
    EXPECT_THAT(seen("chat:on-message", "text"), ElementsAre("Hi | there", "Grüß dich"));
    EXPECT_THAT(seen("chat:on-message", "channelId"), ElementsAre(chat, chat));

    const std::uint8_t opus[] = {1, 2, 3};
    // Both directions are tried again in each turn, since a single packet may be lost. The user
    // speaks on another thread, which is joined before anything is checked.
    rig.loop.until([&] {
        std::jthread([&] { rig.voice->speak(tab->id, {{1, 2, 3}}); }).join();
        world.take_voice(kim, {.codec = 4, .payload = opus});
        return world.clients.at(me).voice_frames > 0 && rig.voice->frames_heard > 0;
    });

    std::string goodbye;
    host.on_line = [&](const std::string& line) { goodbye = line; };
    rig.get("connection:set-quit-message", {{"message", "Bye"}});
    rig.get("connection:disconnect-all");
    rig.loop.until([&] { return world.real_clients().empty(); });
    EXPECT_THAT(goodbye, HasSubstr("reasonmsg=Bye"));
    // The host outlives this body, but goodbye, to which the callback refers, does not.
    host.on_line = nullptr;
}

TEST_F(RealServer, IsFoundByItsNickname)
{
    const json target = {{"host", "127.0.0.1"}, {"port", host.server.port()}};
    // The entry is in small letters and the address below is not, so the case must not matter.
    rig.app->store.write("server-nickname-directory.json", {{"items", {{"my clan", target}}}});
    tab = dial({{"address", "My Clan"}});
    rig.loop.until([&] { return tab->state != session::State::Connecting; });
    EXPECT_TRUE(tab->connected()) << tab->error;
}

TEST_F(RealServer, ARefusalAndAKickAreFinal)
{
    world.refusals["clientinit"] = verbatim("invalid server password", 1028);
    enter();
    EXPECT_EQ(tab->error, "Wrong server password");
    EXPECT_EQ(last("connection:on-connections-changed")["connections"][0]["ended"]["isPasswordWrong"], true);

    world.refusals.clear();
    enter();
    world.remove(world.client_named("Me"), standin::Reason::Kick, {{"invokername", "Kim"}, {"reasonmsg", "Out"}});
    rig.loop.until([&] { return !tab->connected(); });
    EXPECT_EQ(states().back(), "disconnected");
    EXPECT_EQ(last("connection:on-disconnect-notice")["message"], "You got kicked from the server by Kim (Out)");
}

TEST_F(RealServer, AServerThatGoesAndComesBackIsEnteredAgainInTheSameChannel)
{
    // The world keeps the hash, while the page sends the word itself.
    const int vault = world.add_channel("Vault", 0, {{"channel_password", identity::hash_password("sesame")}});
    enter();
    const json dragged = {{"clientId", tab->own_client_id}, {"channelId", vault}, {"password", "sesame"}};
    rig.get("connection:move-client", dragged);
    world.stop("Update");
    rig.loop.until([&] { return !tab->connected(); });
    host.switch_off();
    // Retries wait for the core's clock: these 3 seconds bring one that fails, the 6 below one
    // that succeeds.
    pass(3s);
    rig.loop.until([&] { return log().back().contains("connection failed"); });

    host.server.start();
    // Kim moves while the user is away, so a tree kept from before would show her in Games.
    world.move(world.client_named("Kim"), 1);
    pass(6s);
    rig.loop.until([&] { return tab->connected(); });
    await_tree("Lobby(Kim) Games Vault(Me)");
    // The failed attempt in between adds neither a state nor a second notice.
    EXPECT_THAT(states(), ElementsAre("connecting", "connected", "reconnecting", "connected"));
    EXPECT_EQ(rig.events("connection:on-disconnect-notice").size(), 1u);
}

} // namespace
} // namespace orvane_yorn::tests
