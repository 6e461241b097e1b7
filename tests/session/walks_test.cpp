/*
 * Lets Walk try sequences of deeds on a Directory with up to three tabs, whose connections and
 * voice are made up, and checks after each deed who hears the user. Deeds are plain texts: deeds
 * offers them, tab_in finds the tab by the digit in them, and carry_out tells them apart by how
 * they begin and end, so their wording must agree in all three. Walk takes equal texts from
 * situation for the same state, so whatever can change the outcome of a deed has to show there.
 * The fixture keeps its own record of the switch, of what each server was told and of who last
 * heard the user openly, and holds the session to it.
 */
#include "base/text.hpp"
#include "rig/made_up.hpp"
#include "session/audio.hpp"
#include "session/directory.hpp"
#include "session/walk.hpp"
#include "support/files.hpp"
#include "support/loop.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using session::TabRef, session::Wish;
using Texts = std::vector<std::string>;

// The user with up to three servers; Ann and Bob are on each. After each step there are two questions. Does anybody
// hear the user against their will? And is a user who hasn't muted heard, or told why not? Only the session's own code
// runs, so that it gets around.
struct ThreeServers : testing::Test, World {
    void SetUp() override
    {
        loop->advance(0s);
        directory.hooks = {.on_row = [](auto&&...) {},
                           .on_connected = [](auto&&...) {},
                           .on_lost = [](auto&&...) {},
                           .on_closed = [](auto&&...) {}};
        directory.voice = voice;
        directory.dial = [](link::ConnectParams params, link::Listener listener) {
            return std::make_shared<MadeUpConnection>(std::move(params), std::move(listener));
        };
        // Far more than a step sends, so that no command has to wait for a clock that seldom moves
        // here.
        directory.commands_in_a_second = 1000;
        directory.start();
    }

    // Closes the tabs while the loop and the voice still exist, and lets the loop finish what that
    // set off before the members are destroyed.
    void TearDown() override
    {
        directory.close_all();
        loop.settle();
    }

    // Two servers, of which the last is in view and hears them.
    void begin() override
    {
        // These are all the askers that whisper uses, so no wish of the last story is left over.
        for (const char* asker : {"menu", "key", "plugin"})
            session::end_whisper(directory, asker);
        // Goes through a copy, because close_tab changes the list. Tabs that are connected and
        // still have Ann are kept for the next story.
        for (const TabRef& tab : std::vector(directory.tabs))
            if (!tab->connected() || !tab->clients.find(ann))
                directory.close_tab(tab->id);
        while (directory.tabs.size() < 2) {
            carry_out("connect to another", nullptr);
            server_acts(*directory.tabs.back(), "lets them in");
        }
        // set_deafened is given no tab, so each one is brought into view before it. The last stays
        // in view.
        for (const TabRef& tab : directory.tabs) {
            directory.set_active(tab->id);
            tab->away = false;
            session::set_deafened(directory, false);
        }
        // The argument also resets the fixture's own record, so that both start from a microphone
        // that is on.
        session::set_muted(directory, is_off = false);
        heard_openly = directory.active;
    }

    // Tabs go by their places, so that servers in other roles are no other situation.
    std::string place_of(const std::string& id)
    {
        // Counts from 1, as tab_in expects it. An id that belongs to no tab, such as an empty one,
        // is "nowhere".
        const auto found = std::ranges::find(directory.tabs, id, &session::Tab::id);
        return found == directory.tabs.end() ? "nowhere" : std::to_string(found - directory.tabs.begin() + 1);
    }

    // Leaving out something that matters makes Walk fail, since one deed would then lead from one
    // text to two. Putting in something that always changes, such as an id, would make every
    // situation new and the walk endless in breadth. After the state of a tab, 001 means not away,
    // not deafened, and Ann is there.
    std::string situation() override
    {
        std::string all = fmt::format("looks at {}, wants {:d}{:d}, heard by {}", place_of(directory.active),
                                      directory.preferred.input_muted, directory.preferred.output_muted,
                                      place_of(directory.microphone));
        for (const TabRef& tab : directory.tabs)
            all += fmt::format(", {} {:d}{:d}{:d}", tab->busy() ? session::name_of(tab->state) : "over", tab->away,
                               tab->deafened, tab->clients.find(ann) != nullptr);
        // The wishes are listed in the order in which they are kept, so the same ones in another
        // order are another situation. The number of listeners is enough, as whisper adds nobody
        // but Ann.
        for (const Wish& wish : directory.whispers.wishes)
            all += fmt::format(", {} {} {} {}", wish.asker, place_of(wish.tab.lock()->id), wish.window,
                               wish.listeners.size());
        return all;
    }

    // Walk asks for this only when a situation is new and keeps the answer, so the list must
    // follow from the situation alone.
    Texts deeds() override
    {
        // Both are offered whatever the switch says: switching on once more may bring the
        // microphone to the server in view.
        Texts deeds = {"switch on", "switch off"};
        if (const TabRef tab = directory.active_tab()) {
            deeds.push_back(tab->deafened ? "speakers on" : "speakers off");
            deeds.push_back(tab->away ? "back" : "away");
            if (tab->connected())
                deeds.insert(deeds.end(), {"whisper by key", "whisper by menu"});
        }
        if (directory.tabs.size() < 3)
            deeds.push_back("connect to another");
        for (const TabRef& tab : directory.tabs) {
            const std::string place = place_of(tab->id);
            deeds.push_back("close " + place);
            if (tab->id != directory.active)
                deeds.push_back("look at " + place);
            // The branches must have one type, hence two texts in each array. The doubled one is
            // just tried twice.
            for (const char* deed : tab->connected() ? std::array{"kicks them", "is lost"}
                     : tab->busy()                   ? std::array{"lets them in", "refuses them"}
                                                     : std::array{"is tried again", "is tried again"})
                deeds.push_back("server " + place + " " + deed);
            if (tab->connected())
                deeds.push_back(fmt::format("server {} {}", place, tab->clients.find(ann) ? "loses Ann" : "gets Ann"));
        }
        for (const Wish& wish : directory.whispers.wishes)
            deeds.push_back("end of whisper by " + wish.asker);
        if (session::is_whisper_key_down(directory))
            deeds.push_back("lose the key");
        // A plugin whispers where the voice goes already, so transmit must name a tab.
        if (!directory.transmit.empty() && directory.whispers.wishes.empty())
            deeds.push_back("whisper by plugin");
        return deeds;
    }

    // Takes down what was true before the deed, carries it out, and then asks both questions of
    // the voice's view. The first is whether anybody new hears the user without the deed allowing
    // it, the second whether silence is explained.
    void happen(const std::string& deed) override
    {
        const TabRef tab = tab_in(deed);
        // Must be asked before the deed, which changes both answers. A server that lets the user
        // in may hear them if it never had them before, or if the microphone was on there while it
        // was away.
        const bool is_expected = tab && (tab->connection_count == 0 || session::microphone_of(*tab) == "on");
        const std::string before = directory.transmit;
        std::map<std::string, std::size_t> listeners;
        for (const Wish& wish : directory.whispers.wishes)
            listeners[wish.asker] = wish.listeners.size();
        carry_out(deed, tab);
        // Follows the switch alone and never asks the session: after "switch off" and "look at 1"
        // it is still off.
        is_off = deed == "switch off" || (is_off && deed != "switch on");

        const voice::AudioView& view = voice->view;
        const std::string heard = view.audience ? view.audience->connection_id : "";
        const bool is_private = std::ranges::any_of(directory.whispers.wishes, &Wish::is_users_own);
        // Only a new whisper may gain listeners. When the server loses Ann, a wish goes from 1 to
        // 0, and when it gets her again it must stay at 0. Askers that weren't there before the
        // deed have no number to compare.
        for (const Wish& wish : directory.whispers.wishes)
            if (!deed.starts_with("whisper") && listeners.contains(wish.asker))
                EXPECT_LE(wish.listeners.size(), listeners[wish.asker]) << "whoever was gone hears them again";
        if (!heard.empty()) {
            EXPECT_FALSE(is_off);
            EXPECT_FALSE(told[heard]) << "others take them for muted";
        }
        // Whispers are left out, so heard_openly still names the server to which the microphone
        // may return when they end.
        if (view.audience && !view.audience->whisper) {
            EXPECT_FALSE(is_private) << "private words are said aloud";
            const TabRef shown = directory.active_tab();
            const bool is_back = heard == heard_openly, is_shown = heard == directory.active;
            // Switching on may bring the microphone to the server in view or back to the last one,
            // speakers on and back only to the one in view, and letting in only to that server.
            // After any other deed it may only return to where it was last heard openly.
            const bool is_their_doing = deed == "switch on" ? is_shown || is_back || !shown->connected()
                : deed == "speakers on" || deed == "back"   ? is_shown
                : deed.ends_with("lets them in")            ? heard == tab->id && is_expected
                                                            : is_back;
            EXPECT_TRUE(is_their_doing || heard == before) << "somebody new hears them";
            heard_openly = heard;
        }

        // Who may be heard where they look is, or reads in the toolbar where else, or why not.
        const TabRef shown = directory.active_tab();
        // Silence needs no reason when the user is muted, or when no connected server with its
        // sound on is in view.
        if (is_off || !shown || !shown->connected() || shown->output_muted() || !heard.empty())
            return;
        // A whisper that is held but has no one left explains the silence by itself.
        const bool reads_of_whisper = view.whisper.is_held && view.whisper.target["clientIds"].empty();
        const bool reads_why = std::ranges::any_of(directory.tabs, [&](const TabRef& it) {
            const std::string_view microphone = session::microphone_of(*it);
            return microphone == "on" ? !it->connected() : microphone == "waits" && it == shown;
        });
        EXPECT_TRUE(reads_of_whisper || reads_why) << "nobody hears them, and nothing says so";
    }

    // Null when it names none.
    TabRef tab_in(const std::string& deed)
    {
        // "server 2 is lost" gives the second tab. Apart from places no deed may contain a digit.
        const std::size_t digit = deed.find_first_of("123");
        return digit == std::string::npos ? nullptr : directory.tabs.at(std::size_t(deed[digit] - '1'));
    }

    // The order counts: "is tried again" has to be caught before the last branch, which takes the
    // rest for deeds of a server and needs a tab.
    void carry_out(const std::string& deed, const TabRef& tab)
    {
        auto is = [&](std::string_view begin) { return deed.starts_with(begin); };
        if (is("switch")) {
            session::set_muted(directory, deed == "switch off");
        } else if (is("speakers")) {
            session::set_deafened(directory, deed == "speakers off");
        } else if (deed == "away" || deed == "back") {
            directory.active_tab()->away = deed == "away";
            session::audio_changed(directory);
        } else if (is("look")) {
            directory.set_active(tab->id);
        } else if (is("close")) {
            directory.close_tab(tab->id);
        } else if (is("connect") || deed.ends_with("tried again")) {
            // Trying again hands over the id the tab has. A new tab gets a number that was never
            // used, since told and heard_openly go by id and would otherwise mix it up with a
            // closed one.
            const std::string id = tab ? tab->id : std::to_string(++tabs_opened);
            directory.open_tab({.address = id, .nickname = "Me"}, id, id);
        } else if (is("whisper by ")) {
            whisper(deed.substr(11));
        } else if (is("end of whisper by ")) {
            session::end_whisper(directory, deed.substr(18));
        } else if (deed == "lose the key") {
            session::lose_whispers(directory, [](const Wish& wish) { return !wish.window.empty(); });
        } else {
            server_acts(*tab, deed);
        }
    }

    // The user whispers on the server in view, a plugin on the one that gets the voice. Only the
    // key's wish has a window, by which "lose the key" finds it.
    void whisper(const std::string& asker)
    {
        const bool is_plugins = asker == "plugin";
        Wish wish{.asker = asker,
                  .tab = is_plugins ? directory.find(directory.transmit) : directory.active_tab(),
                  .record = {{"label", asker}},
                  .window = asker == "key" ? "main" : "",
                  .is_users_own = !is_plugins};
        session::add_client(wish, ann);
        session::begin_whisper(directory, wish);
    }

    void server_acts(session::Tab& tab, std::string_view deed)
    {
        // The cast holds because dial in SetUp makes nothing else. The pointer keeps the
        // connection alive in case the tab drops it during the deed.
        const auto connection = std::static_pointer_cast<MadeUpConnection>(tab.attempt);
        MadeUpConnection& server = *connection;
        if (deed.ends_with("lets them in")) {
            // Notes what the server is told about the microphone before it answers. The id is
            // copied, as the callback outlives this call.
            server.on_command = [this, &server, id = tab.id](const codec::ParsedCommand& command) {
                if (command.row.contains("client_input_muted"))
                    told[id] = arg(command.row, "client_input_muted") == "1";
                server.answer(command);
            };
            // The user is number 1, Ann 2, as the constant says, and Bob 3.
            server.say("initserver aclid=1");
            server.say("notifycliententerview ctid=1 clid=1 client_nickname=Me|clid=2 client_unique_identifier=ann="
                       "|clid=3 client_unique_identifier=bob=");
        } else if (deed.ends_with("refuses them")) {
            server.say("error id=3329 msg=banned");
        } else if (deed.ends_with("kicks them")) {
            server.say("notifyclientleftview clid=1 reasonid=5");
        } else if (deed.ends_with("loses Ann")) {
            server.say("notifyclientleftview clid=2");
        } else if (deed.ends_with("gets Ann")) {
            server.say("notifycliententerview ctid=1 clid=2 client_unique_identifier=ann=");
        } else {
            // The listener is taken out first, so this connection can't report anything after its
            // end.
            std::exchange(*server.listener, {}).on_end(verbatim("silence"));
            loop.settle();
            loop->advance(3s); // the next attempt is under way
        }
        loop.settle();
        server.lines.clear();
    }

    TestLoop loop;
    TempFolder folder;
    store::Store store{folder.path};
    i18n::Texts texts;
    Outbox outbox{[](const std::vector<PageMessage>&) { return Later<bool>(true); }};
    std::shared_ptr<MadeUpVoice> voice = std::make_shared<MadeUpVoice>();
    // Comes after the outbox, store and texts it refers to, and so is destroyed before them.
    session::Directory directory{.outbox = outbox, .store = store, .texts = texts};
    std::map<std::string, bool> told; // of each server: that the microphone is muted
    std::string heard_openly; // the last that was
    bool is_off = false;
    int tabs_opened = 0;

    static constexpr std::int64_t ann = 2;
};

TEST_F(ThreeServers, HearTheUserWhenTheyWantItAndOnlyThen)
{
    // By default each deed is tried in every situation found less than two steps from a beginning.
    Walk(*this).go(2);
}

} // namespace
} // namespace orvane_yorn::tests
