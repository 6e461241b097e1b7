/*
 * Checks the path of a call from the page to its handler and back, with a small probe feature
 * added to the program's own. The Contract tests compare the names listed in the page's contract
 * with the handlers and event names in the sources. The Router tests cover unknown names, refused
 * windows, and the matching of server answers to questions. Since the made-up server answers only
 * when told to, a test can fix the order of answers itself.
 */
#include "base/text.hpp"
#include "rig/rig.hpp"

#include <regex>

namespace orvane_yorn::tests {
namespace {

// Stands for a handler that waits for the server. It emits its event after the wait and before the
// reply, so a test can check both the tab it belongs to and the order of the two.
Task<Reply> list(Ctx ctx, json)
{
    Result<Rows> rows = co_await ctx.ask({"ftgetfilelist", {{"path", "/a b"}}, {"notifyfilelist"}});
    if (!rows)
        co_return fail(rows.error());
    ctx.emit("test:on-listed", ctx.tab->id);
    co_return json(*rows);
}

Reply throws(const Ctx&, const json& payload)
{
    // The call at() throws when the key is not there, which is the point of this probe.
    return payload.at("missing");
}

const Commands probe_commands = {{"test:list", list}, {"test:throw", throws}};
const Feature probe = {.name = "probe", .commands = {&probe_commands}};

struct Router : testing::Test {
    Rig rig{[](orvane_yorn::Setup& setup) { setup.features.push_back(&probe); }};
};

// What the page's contract names: its events, or its commands.
std::set<std::string> contract(bool events)
{
    std::set<std::string> names;
    // Matches a quoted name with a colon at the start of an indented line, such as 'theme:list':
    // in an object. The line break in the pattern means that an entry on the first line of a file
    // is not found.
    const std::regex entry(R"(\n +'([\w-]+:[\w-]+)':)");
    for (const auto& file : fs::directory_iterator(source_folder() / "page/contract")) {
        const std::string text = contents(file);
        for (std::sregex_iterator found(text.begin(), text.end(), entry), end; found != end; ++found)
            if (found->str(1).contains(":on-") == events)
                names.insert(found->str(1));
    }
    return names;
}

TEST(Contract, EveryCommandHasOneHandler)
{
    const std::set<std::string> known = contract(false);
    // Guards against a pattern that no longer fits: with few or no names found, the comparison
    // would say little.
    ASSERT_GT(known.size(), 300u);
    Rig rig;
    // A vector and not a set, so that a command with two handlers appears twice and fails the
    // comparison.
    std::vector<std::string> handled;
    for (const Feature* feature : rig.app->setup.features)
        for (const Commands* commands : feature->commands)
            for (const auto& [name, handler] : *commands)
                handled.emplace_back(name);
    EXPECT_THAT(handled, testing::UnorderedElementsAreArray(known));
}

TEST(Contract, EveryEventHasASender)
{
    std::set<std::string> named = {
        "voice:on-hotkey-action", // only where a program sees keys that are meant for others
        "voice:on-frame", "media:on-native-capture-ended", // the engine plays, and GStreamer captures
        "bot:on-state-changed", // the tree tells
    };
    for (const auto& entry : fs::recursive_directory_iterator(source_folder() / "src")) {
        const std::string text = entry.is_regular_file() ? contents(entry) : "";
        for (std::size_t at = text.find(":on-"); at != text.npos; at = text.find(":on-", at + 1)) {
            // Widens the hit to the whole string literal: from ":on-" back to the quote before it
            // and on to the next one, which gives a name such as theme:on-active-changed.
            const std::size_t start = text.rfind('"', at) + 1;
            named.insert(text.substr(start, text.find('"', at) - start));
        }
    }
    // Works both ways: an event without a sender fails, and so does one that the contract does not
    // name.
    EXPECT_THAT(named, testing::UnorderedElementsAreArray(contract(true)));
}

TEST_F(Router, AnswersEveryCallOnce)
{
    // A list- name under an unknown prefix gets an empty list. Under voice, which has commands of
    // its own, it gets null like other unknown names.
    EXPECT_EQ(rig.get("nobody:list-things"), json::array());
    EXPECT_EQ(rig.get("nobody:knows"), nullptr);
    EXPECT_EQ(rig.get("voice:list-unknown"), nullptr);
    // The exception from the handler ends as an ordinary error answer and does not leave the call
    // open.
    EXPECT_THAT(rig.error_of("test:throw"), testing::StartsWith("Interner Fehler"));
    EXPECT_EQ(rig.error_of("test:list"), "Nicht mit einem Server verbunden");
}

TEST_F(Router, RefusesForeignWindows)
{
    EXPECT_EQ(rig.error_of("app:get-path", "temp", "plugin-ui-x"),
              "Plugin-Fenster haben keinen Zugriff auf die Client-IPC");
    EXPECT_EQ(rig.error_of("app:get-path", "temp", "url-preview"), "Nicht erlaubt");
    EXPECT_EQ(rig.error_of("app:get-path", "temp", "channel-video-1"), "Nicht erlaubt");
}

TEST_F(Router, ACallStaysWithItsTabAndItsEventsComeBeforeItsAnswer)
{
    rig.add_tab("a");
    MadeUpConnection& server = rig.server();
    // This event would otherwise arrive at some point during the call and upset the check of the
    // last two lines.
    rig.loop.until([&] { return !rig.events("plugins:on-changed").empty(); }); // it comes by itself
    int call = rig.begin("test:list");
    rig.add_tab("b");
    EXPECT_EQ(server.lines.at(0), R"(ftgetfilelist path=\/a\sb return_code=yorn-1)");
    server.answer(server.asked("ftgetfilelist").at(0));
    ASSERT_TRUE(rig.finish(call));
    // The last line is the answer itself, so the event has to be the one before it. It names tab a
    // although b was opened while the call waited.
    EXPECT_EQ(rig.lines.end()[-2], json({{"event", "test:on-listed"}, {"args", {"a"}}}));
    EXPECT_EQ(rig.error_of("test:list", {{"connectionId", "gone"}}), "Nicht mit einem Server verbunden");
}

TEST_F(Router, EachQuestionGetsItsOwnRows)
{
    rig.add_tab();
    int first = rig.begin("test:list"), second = rig.begin("test:list"), third = rig.begin("test:list");
    auto asked = rig.server().asked("ftgetfilelist");
    // Answered out of order on purpose: only the return code can tell which question the rows
    // belong to. Rows of notifyother are left out, while rows without a name in front count.
    rig.server().answer(asked[1], {"notifyfilelist name=b|name=c", "notifyother name=x"});
    rig.server().answer(asked[0], {"name=a"});
    rig.server().answer(asked[2], {}, R"(id=768 msg=invalid\schannel extra_msg=7)");
    EXPECT_EQ(*rig.finish(first), json::parse(R"([{"name":"a"}])"));
    EXPECT_EQ(*rig.finish(second), json::parse(R"([{"name":"b"},{"name":"c"}])"));
    // The server's extra message is added in brackets, and the failure stays with this one
    // question.
    EXPECT_EQ(rig.finish(third).error().words, "invalid channel (7)");
}

TEST_F(Router, ASilentServerOrAClosedTabEndsTheQuestion)
{
    rig.add_tab("a");
    rig.loop->advance(0s);
    int silent = rig.begin("test:list");
    // The first question is 14 s old when the second begins. One more second brings the first to
    // 15 s and its timeout, with the second only 1 s old.
    rig.loop->advance(14s);
    int closed = rig.begin("test:list");
    rig.loop->advance(1s);
    EXPECT_EQ(rig.finish(silent).error().words, "Command timeout: ftgetfilelist");
    // An answer after the timeout must be dropped and not handed to the question that is still
    // open.
    rig.server().answer(rig.server().asked("ftgetfilelist")[0], {"name=late"});
    rig.loop.settle();
    EXPECT_FALSE(rig.is_answered(closed));
    rig.app->directory.close_link("a");
    EXPECT_EQ(rig.finish(closed).error().words, "Verbindung geschlossen");
}

} // namespace
} // namespace orvane_yorn::tests
