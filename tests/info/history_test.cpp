/*
 * Tests how the messages heard live and the history kept by the server become one chat, and how
 * messages are sent and deleted on that basis. hear_live puts in a message with this computer's
 * time, server_keeps sets what the next history command returns, and chat asks for the merged list
 * as a page does. The order counts: a history that was answered isn't fetched again just to show
 * the chat, so server_keeps has to come before the first chat of a channel.
 */
#include "base/system.hpp"
#include "info/fixture.hpp"

namespace orvane_yorn::tests {
namespace {

struct History : Info {
    // Gives only the texts, in the order shown. The request itself may fetch the history, so
    // calling this has an effect on the server's list of commands.
    Texts chat(const std::string& name)
    {
        Texts texts;
        for (const json& message : rig.get("chat:get-messages", name))
            texts.push_back(text(message, "text"));
        return texts;
    }

    // Answers the time that this computer gave it.
    std::int64_t hear_live(const std::string& message)
    {
        // No channel is named, so the message belongs to the one the user is in. Tests place the
        // server's copies relative to the time returned.
        say("notifytextmessage targetmode=2 invokerid=2 invokername=Kim msg=" + message);
        return tab->chat_messages.back()["timestamp"];
    }

    void server_keeps(const std::vector<std::pair<std::string, std::int64_t>>& messages)
    {
        // The answer is replaced, not added to, so a second call stands for a changed history.
        Texts& answer = lines["conversationhistory"] = {};
        for (const auto& [message, time] : messages)
            answer.push_back(
                fmt::format("notifyconversationhistory sender_name=Kim msg={} timestamp={}", message, time));
    }
};

TEST_F(History, IsFetchedOnceAndMergedWithWhatCameLive)
{
    const std::int64_t now = hear_live("hi");
    // One live message takes in one copy only. Of the copies 10 and 11 seconds later one is merged
    // and the other stays; the one 16 seconds earlier is too far off. That makes three "hi". The
    // empty text is dropped, and both "first" stay although their times are equal.
    server_keeps(
        {{"hi", now + 10'000}, {"hi", now + 11'000}, {"", 5}, {"hi", now - 16'000}, {"first", 7}, {"first", 7}});
    EXPECT_THAT(chat("ch-1"), ElementsAre("first", "first", "hi", "hi", "hi"));
    expect_members(rig.get("chat:get-messages", "ch-1")[0], R"({"id": "hist-ch-1-7-0", "author": "Kim"})");
    // The root chat asks for channel 0, and a private chat has no history to fetch. The second
    // look at ch-1 above cost no command.
    chat("server-root");
    chat("pm-2");
    EXPECT_THAT(
        all_sent(),
        ElementsAre("conversationhistory cid=1 message_count=80", "conversationhistory cid=0 message_count=80"));
}

TEST_F(History, IsAskedForAgainAfterSilenceButNotAfterARefusal)
{
    unanswered = {"conversationhistory"};
    const int call = rig.begin("chat:get-messages", "ch-1");
    // After 15 seconds of silence the page gets an empty list, not an error, and the next look
    // asks again.
    pass(15s);
    EXPECT_EQ(rig.finish(call).value(), json::array());
    unanswered.clear();
    outcomes["conversationhistory"] = denied;
    chat("ch-1");
    chat("ch-1");
    // Two commands for three looks: one for the silence and one for the refusal, which is
    // remembered.
    EXPECT_EQ(rig.server().asked("conversationhistory").size(), 2u);
}

TEST_F(History, OnlyWhereEachChannelHasAConversationOneWritesInAnothers)
{
    const json elsewhere = {{"channelId", "ch-2"}, {"text", "here it is"}};
    // A server that doesn't know the command has no conversation for each channel, so a text for
    // another channel is refused.
    outcomes["conversationhistory"] = R"(id=256 msg=command\snot\sfound)";
    chat("ch-2");
    EXPECT_NE(rig.error_of("chat:send-message", elsewhere), "");
    outcomes.clear();
    server_keeps({{"who has the key?", 7}});
    // An answered history, even of a third channel, shows that the server has them, and ch-2 can
    // now be written to.
    chat("ch-3");
    for (int time = 0; time < 2; ++time) {
        EXPECT_EQ(rig.error_of("chat:send-message", elsewhere), "");
        EXPECT_EQ(sent(), R"(sendtextmessage targetmode=2 target=2 msg=here\sit\sis)");
        // The echo names channel 2, so the text arrived where it was meant to. The second round
        // shows that sending stays allowed.
        say(R"(notifytextmessage targetmode=2 cid=2 invokerid=1 invokername=Me msg=here\sit\sis)");
    }
    EXPECT_THAT(rig.events("connection:on-event-log"), IsEmpty());
}

TEST_F(History, WhereATextForAnotherChannelIsReadByTheOwnOneTheUserHearsItAndSendsNoMore)
{
    server_keeps({{"who has the key?", 7}});
    chat("ch-3");
    const json here = {{"channelId", "ch-1"}, {"text", "ok"}}, elsewhere = {{"channelId", "ch-2"}, {"text", "ok"}};
    // This echo names no channel, which means that the text was read in the user's own. After a
    // text for ch-1 that is right; after one for ch-2 it shows that it went astray.
    const std::string back = "notifytextmessage targetmode=2 invokerid=1 invokername=Me msg=ok";
    EXPECT_EQ(rig.error_of("chat:send-message", here), "");
    say(back);
    EXPECT_EQ(rig.error_of("chat:send-message", elsewhere), "");
    EXPECT_THAT(rig.events("connection:on-event-log"), IsEmpty());
    say(back);
    EXPECT_THAT(text(rig.events("connection:on-event-log").back(), "text"), HasSubstr("“Lobby”"));
    // The answered history must not bring the permission back, so the next text is refused without
    // a command.
    chat("ch-1"); // whose history is answered, too
    rig.lines.clear();
    all_sent();
    EXPECT_THAT(rig.error_of("chat:send-message", elsewhere), HasSubstr("not in this channel"));
    EXPECT_THAT(all_sent(), IsEmpty());
}

TEST_F(History, APageThatWasAwayHearsWhatOthersHaveSaid)
{
    const std::int64_t heard = hear_live("heard");
    server_keeps({{"long ago", heard + 60'000}});
    chat("ch-1");
    // Messages must be later than since to count as missed. Without this wait the next one could
    // fall into the same millisecond.
    rig.loop.until([&] { return now_ms() > heard; });
    say("notifytextmessage targetmode=1 target=1 invokerid=2 invokername=Kim msg=psst");
    say("notifytextmessage targetmode=2 invokerid=1 invokername=Me msg=mine");
    say("notifyclientpoke invokerid=2 invokername=Kim msg=hey");
    const json missed = rig.get("chat:get-missed", {{"since", heard}});
    // Only "psst" is left: "heard" isn't later than since, "mine" is the user's own, and "long
    // ago" came from the history in spite of its later time.
    ASSERT_EQ(missed["messages"].size(), 1u);
    expect_members(missed["messages"][0], R"({"text": "psst"})");
    ASSERT_EQ(missed["pokes"].size(), 1u);
    expect_members(missed["pokes"][0], R"({"message": "hey"})");
}

TEST_F(History, ThatArrivesAfterItsChatWasClearedIsDropped)
{
    unanswered = {"conversationhistory"};
    const int call = rig.begin("chat:get-messages", "ch-1");
    // The chat is cleared while its history is on the way. The late answer must not bring "old"
    // back, but it ends the waiting request, which then gives the one new message.
    rig.get("chat:clear-messages", "ch-1");
    hear_live("new");
    rig.server().answer(rig.server().asked("conversationhistory").at(0),
                        {"notifyconversationhistory sender_name=Kim msg=old timestamp=7"});
    EXPECT_EQ(rig.finish(call).value().size(), 1u);
    EXPECT_THAT(chat("ch-1"), ElementsAre("new"));
}

TEST_F(History, APrivateChatMovesToItsPartnersIdentity)
{
    say("notifytextmessage targetmode=1 invokerid=2 msg=psst");
    // Both ids lead to the same chat: the one by client number and the one by the partner's
    // percent-encoded identity.
    EXPECT_THAT(chat("pm-2"), ElementsAre("psst"));
    EXPECT_THAT(chat("pm-uid-kim%2B%3D"), ElementsAre("psst"));
}

TEST_F(History, AMessageIsDeletedByTheServersOwnTime)
{
    const std::int64_t live = hear_live("oops");
    auto erase = [&](std::int64_t time) {
        return rig.error_of("chat:delete-channel-message",
                            {{"channelId", "ch-1"}, {"timestamp", time}, {"password", "p"}});
    };
    server_keeps({{"old", 7}});
    chat("ch-1");
    // The live message is not in the server's history yet, so its time there is unknown, and no
    // deletion is sent on a guess.
    EXPECT_NE(erase(live), "");
    EXPECT_THAT(rig.server().asked("conversationmessagedelete"), IsEmpty());

    // Nothing calls chat before the next deletion, so the deletion fetches the history anew. It
    // finds the copy 5 seconds later and sends that time instead of the local one.
    server_keeps({{"old", 7}, {"oops", live + 5000}});
    EXPECT_EQ(erase(live), "");
    EXPECT_EQ(
        sent(),
        fmt::format("conversationmessagedelete cid=1 cpw=p timestamp_begin=0 timestamp_end={} limit=1", live + 5000));
    all_sent();
    outcomes["conversationmessagedelete"] = denied;
    EXPECT_EQ(erase(7), "denied");
    EXPECT_THAT(all_sent().back(), HasSubstr("timestamp_end=7 "));
    // The accepted deletion took "oops" out of the chat; the refused one left "old" in it.
    EXPECT_THAT(chat("ch-1"), ElementsAre("old"));
    EXPECT_EQ(erase(-1), "Invalid request (Ungültige Kanalnachricht)");
}

TEST_F(History, AClockThatIsWrongShowsNothingTwiceAndOwnMessagesCanBeDeleted)
{
    hear_live("one");
    say("notifytextmessage targetmode=2 invokerid=1 invokername=Me invokeruid=me= msg=mine");
    const std::int64_t mine = tab->chat_messages.back()["timestamp"], ahead = 3'600'000;
    // The server's clock is an hour ahead, so both live messages have copies 3600000 ms later.
    // These are still merged, while the "mine" with time 7 is an older message of its own.
    lines["conversationhistory"] = {
        fmt::format("notifyconversationhistory sender_name=Me sender_unique_id=me= msg=mine timestamp={}", 7),
        fmt::format("notifyconversationhistory sender_name=Kim msg=one timestamp={}", mine + ahead),
        fmt::format("notifyconversationhistory sender_name=Me sender_unique_id=me= msg=mine timestamp={}",
                    mine + ahead)};
    EXPECT_THAT(chat("ch-1"), ElementsAre("mine", "one", "mine"));
    rig.get("chat:delete-channel-message", {{"channelId", "ch-1"}, {"timestamp", mine}});
    // The page names the message by its local time, and the command carries the server's, one hour
    // later.
    EXPECT_THAT(sent(), HasSubstr(fmt::format("timestamp_end={} ", mine + ahead)));
}

TEST_F(History, DeletingAMessageTwiceCostsNoOtherOne)
{
    server_keeps({{"old", 7}, {"oops", 9}});
    chat("ch-1");
    unanswered = {"conversationmessagedelete"};
    const json oops = {{"channelId", "ch-1"}, {"timestamp", 9}};
    const int first = rig.begin("chat:delete-channel-message", oops);
    // The first deletion is still open, so the second waits and sends nothing. The command covers
    // all times up to 9 with limit=1; sent again, it could take "old".
    const int second = rig.begin("chat:delete-channel-message", oops);
    const auto asked = rig.server().asked("conversationmessagedelete");
    ASSERT_EQ(asked.size(), 1u);
    unanswered.clear();
    // Set before the first answer, so that the second deletion finds the message gone from the
    // history and fails.
    server_keeps({{"old", 7}});
    rig.server().answer(asked[0], {});
    EXPECT_TRUE(rig.finish(first));
    EXPECT_FALSE(rig.finish(second));
    EXPECT_THAT(chat("ch-1"), ElementsAre("old"));

    // Nobody is told when another moderator has deleted one.
    server_keeps({{"older", 5}});
    // The chat still shows "old", but the history fetched for the deletion has only "older".
    // Sending time 7 would take that one, so no second command goes out.
    EXPECT_NE(rig.error_of("chat:delete-channel-message", {{"channelId", "ch-1"}, {"timestamp", 7}}), "");
    EXPECT_EQ(rig.server().asked("conversationmessagedelete").size(), 1u);
}

} // namespace
} // namespace orvane_yorn::tests
