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

using session::TabRef;
using Texts = std::vector<std::string>;

// The user with up to three servers. Whoever says that the microphone is off is heard nowhere until they switch it on,
// and nobody begins to hear them without their doing. Only the session's own code runs, so that it gets around.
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
        directory.commands_in_a_second = 1000;
        directory.start();
    }

    void TearDown() override
    {
        directory.close_all();
        loop.settle();
    }

    // Two servers, of which the last is in view and hears them.
    void begin() override
    {
        for (const TabRef& tab : std::vector(directory.tabs))
            if (!tab->connected())
                directory.close_tab(tab->id);
        while (directory.tabs.size() < 2) {
            carry_out("connect to another", nullptr);
            server_acts(*directory.tabs.back(), "lets them in");
        }
        for (const TabRef& tab : directory.tabs) {
            directory.set_active(tab->id);
            tab->away = false;
            session::set_deafened(directory, false);
        }
        session::set_muted(directory, is_off = false);
    }

    // Tabs go by their places, so that servers in other roles are no other situation.
    std::string place_of(const std::string& id)
    {
        const auto found = std::ranges::find(directory.tabs, id, &session::Tab::id);
        return found == directory.tabs.end() ? "nowhere" : std::to_string(found - directory.tabs.begin() + 1);
    }

    std::string situation() override
    {
        std::string all = fmt::format("looks at {}, wants {:d}{:d}{:d}, heard by", place_of(directory.active),
                                      directory.preferred.input_muted, directory.preferred.output_muted,
                                      directory.stored.input_muted);
        for (const std::string& id : directory.microphone)
            all += " " + place_of(id);
        for (const TabRef& tab : directory.tabs)
            all += fmt::format(", {} {:d}{:d}", tab->busy() ? session::name_of(tab->state) : "over", tab->away,
                               tab->deafened);
        return all;
    }

    Texts deeds() override
    {
        Texts deeds = {"switch on", "switch off"};
        if (const TabRef tab = directory.active_tab()) {
            deeds.push_back(tab->deafened ? "speakers on" : "speakers off");
            deeds.push_back(tab->away ? "back" : "away");
        }
        if (directory.tabs.size() < 3)
            deeds.push_back("connect to another");
        for (const TabRef& tab : directory.tabs) {
            const std::string place = place_of(tab->id);
            deeds.push_back("close " + place);
            if (tab->id != directory.active)
                deeds.push_back("look at " + place);
            for (const char* deed : tab->connected() ? std::array{"kicks them", "is lost"}
                     : tab->busy()                   ? std::array{"lets them in", "refuses them"}
                                                     : std::array{"is tried again", "is tried again"})
                deeds.push_back("server " + place + " " + deed);
        }
        return deeds;
    }

    void happen(const std::string& deed) override
    {
        const std::string before = directory.transmit;
        const TabRef tab = tab_in(deed);
        sounds = 0;
        const bool never_stood = tab && tab->connection_count == 0;
        const bool was_shown_muted = voice->view.muted && !voice->view.mic_elsewhere;
        const TabRef shown = directory.active_tab();
        const bool was_away = shown && shown->away;
        carry_out(deed, tab);

        const voice::AudioView& view = voice->view;
        const std::string heard = directory.transmit;
        is_off = deed == "switch off" || (is_off && deed != "switch on");
        if (was_shown_muted
            && (deed.starts_with("connect") || deed.ends_with("tried again")
                || (deed.starts_with("close") && directory.tabs.empty() && !was_away)))
            EXPECT_TRUE(view.muted) << "the screen had said that it is off";
        for (const TabRef& other : directory.tabs)
            if (other->connected()) {
                EXPECT_EQ(other->input_muted(), other->id != heard);
                EXPECT_EQ(told[other->id], other->input_muted());
            }
        EXPECT_EQ(view.audience ? view.audience->connection_id : "", heard);
        if (heard.empty())
            return;
        EXPECT_FALSE(is_off);
        EXPECT_EQ(view.muted && view.mic_elsewhere, heard != directory.active);
        if (heard == before)
            return;
        const bool is_users_doing =
            heard == directory.active && std::ranges::count(Texts{"switch on", "speakers on", "back"}, deed) > 0;
        outbox.flush();
        const bool is_let_in =
            tab && tab->id == heard && deed.ends_with("lets them in") && (heard == directory.active || sounds > 0);
        EXPECT_TRUE(is_users_doing || is_let_in || (never_stood && !tab->busy())) << "somebody new hears them";
    }

    // Null when it names none.
    TabRef tab_in(const std::string& deed)
    {
        const std::size_t digit = deed.find_first_of("123");
        return digit == std::string::npos ? nullptr : directory.tabs.at(std::size_t(deed[digit] - '1'));
    }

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
            const std::string id = tab ? tab->id : std::to_string(++tabs_opened);
            directory.open_tab({.address = id, .nickname = "Me"}, id, id);
        } else {
            server_acts(*tab, deed);
        }
    }

    void server_acts(session::Tab& tab, std::string_view deed)
    {
        const auto connection = std::static_pointer_cast<MadeUpConnection>(tab.attempt);
        MadeUpConnection& server = *connection;
        if (deed.ends_with("lets them in")) {
            server.on_command = [this, &server, id = tab.id](const codec::ParsedCommand& command) {
                if (command.row.contains("client_input_muted"))
                    told[id] = arg(command.row, "client_input_muted") == "1";
                server.answer(command);
            };
            server.say("initserver aclid=1");
            server.say("notifycliententerview ctid=1 clid=1 client_nickname=Me|clid=2 client_unique_identifier=ann="
                       "|clid=3 client_unique_identifier=bob=");
        } else if (deed.ends_with("refuses them")) {
            server.say("error id=3329 msg=banned");
        } else if (deed.ends_with("kicks them")) {
            server.say("notifyclientleftview clid=1 reasonid=5");
        } else {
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
    int sounds = 0; // that the user has heard
    Outbox outbox{[this](const std::vector<PageMessage>& messages) {
        sounds += std::ranges::count(messages, "connection:on-sound-event", &PageMessage::subject);
        return Later<bool>(true);
    }};
    std::shared_ptr<MadeUpVoice> voice = std::make_shared<MadeUpVoice>();
    session::Directory directory{.outbox = outbox, .store = store, .texts = texts};
    std::map<std::string, bool> told; // of each server: that the microphone is muted
    bool is_off = false;
    int tabs_opened = 0;
};

TEST_F(ThreeServers, HearNobodyAgainstTheirWillWhateverHappens)
{
    Walk(*this).go(3);
}

// Ann and Bob are on each server. What is begun as a whisper to one of them becomes open speech by the user's hand, or
// with a sound.
struct TwoListeners : ThreeServers {
    void begin() override
    {
        for (const char* asker : {"menu", "key", "plugin"})
            session::end_whisper(directory, asker);
        ThreeServers::begin();
        is_private = false;
    }

    std::string situation() override
    {
        std::string all = ThreeServers::situation() + (directory.whispers.is_paused ? ", paused" : "");
        for (const session::Wish& wish : directory.whispers.wishes)
            all += fmt::format(", {} {} {}{:d}{:d}{:d}{:d}", wish.asker,
                               place_of(wish.tab.lock() ? wish.tab.lock()->id : ""), wish.window, wish.ends_with_pause,
                               wish.rests, wish.was_heard, wish.took_microphone);
        return all;
    }

    Texts deeds() override
    {
        Texts deeds = ThreeServers::deeds();
        std::erase_if(deeds, [](const std::string& deed) {
            return deed.starts_with("speakers") || deed.starts_with("away") || deed.ends_with("refuses them");
        });
        if (const TabRef tab = directory.active_tab(); tab && tab->connected()) {
            deeds.push_back("whisper key down");
            deeds.push_back("whisper to Ann");
        }
        for (const session::Wish& wish : directory.whispers.wishes)
            deeds.push_back("whisper ends: " + wish.asker);
        if (session::is_whisper_key_down(directory))
            deeds.push_back("whisper key lost");
        if (voice->view.whisper.awaits_pause)
            deeds.push_back("whisper pauses");
        if (!directory.transmit.empty() && !voice->view.whisper.is_held)
            deeds.push_back("whisper of a plugin");
        return deeds;
    }

    void happen(const std::string& deed) override
    {
        sounds = 0;
        if (!deed.starts_with("whisper"))
            carry_out(deed, tab_in(deed));
        else
            whisper(deed);
        outbox.flush();

        const auto& audience = voice->view.audience;
        const bool is_open = audience && !audience->whisper;
        if (audience && audience->whisper) {
            const session::Wish& wish = directory.whispers.wishes.back();
            EXPECT_THAT(audience->whisper->clients, testing::ElementsAre(wish.asker == "key" ? 3 : 2));
            EXPECT_EQ(audience->connection_id, directory.active);
        }
        const bool is_users_doing = deed == "switch on" || deed == "whisper ends: key" || deed == "whisper ends: menu";
        EXPECT_TRUE(!is_open || !is_private || is_users_doing || sounds > 0) << "private words are said aloud";
        EXPECT_FALSE(is_open && voice->view.whisper.is_held);
        EXPECT_FALSE(is_open && is_private && directory.transmit != directory.active) << "behind their back";
        const bool has_ended = is_users_doing || deed == "whisper ends: plugin";
        is_private = voice->view.whisper.is_held || (is_private && !is_open && !has_ended);
    }

    void whisper(const std::string& deed)
    {
        const std::string asker = deed.ends_with("Ann") ? "menu" : deed.ends_with("plugin") ? "plugin" : "key";
        auto is_theirs = [&](const session::Wish& wish) { return wish.asker == asker; };
        if (deed.starts_with("whisper ends: "))
            return session::end_whisper(directory, deed.substr(14));
        if (deed == "whisper key lost")
            return session::let_whispers_fade(directory, is_theirs);
        if (deed == "whisper pauses")
            return session::end_with_pause(directory);
        session::Wish wish{.asker = asker,
                           .tab = directory.active_tab(),
                           .record = {{"label", asker}},
                           .window = asker == "key" ? "main" : "",
                           .is_users_own = asker != "plugin"};
        if (asker == "plugin")
            wish.tab = directory.find(directory.transmit);
        session::add_client(wish, asker == "key" ? 3 : 2);
        session::begin_whisper(directory, wish);
    }

    bool is_private = false;
};

TEST_F(TwoListeners, HearInPrivateWhatWasBegunSo)
{
    Walk(*this).go(3);
}

} // namespace
} // namespace orvane_yorn::tests
