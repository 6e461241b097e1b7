#include "link/questions.hpp"
#include "link/refusals.hpp"
#include "support/loop.hpp"

#include <gtest/gtest.h>

namespace orvane_yorn::link {
namespace {

TEST(CommandLine, HasItsReturnCodeBeforeTheSecondRowAndItsFlagsLast)
{
    EXPECT_EQ(build_command({"ask", {{"a", "x y"}, {"empty", ""}}, {}, {"uid"}}, "yorn-1"),
              R"(ask a=x\sy empty return_code=yorn-1 -uid)");
    EXPECT_EQ(build_command({"ask", {{"a", "|"}, {"|", ""}, {"a", "2"}, {"|", ""}, {"a", "3"}}}, "yorn-1"),
              R"(ask a=\p return_code=yorn-1|a=2|a=3)");
}

TEST(ServerError, IsReadFromItsLine)
{
    const std::pair<const char*, Error> cases[] = {
        {"id=768 msg=bad", verbatim("bad", 768)},
        {"id=768 msg extra_msg=why", {"error.numbered", {{"id", "768 (why)"}}, 768}},
        {"id=519 msg=bad extra_msg=23", {"error.securityLevelNeeded", {{"level", 23}}, 519}},
        {"id=519 msg=bad", {"error.identityRefused", {}, 519}},
    };
    for (const auto& [line, error] : cases)
        EXPECT_EQ(server_error(codec::parse(std::string("error ") + line).at(0).row), error);
}

struct Asking : testing::Test {
    Asking() { loop->advance(0s); }

    Later<Result<Rows>> ask(const Command& command) { return ask(questions, command); }
    static Later<Result<Rows>> ask(Questions& asked, const Command& command)
    {
        Later<Result<Rows>> answer;
        std::ignore = asked.ask(command, usual_patience, answer.giver());
        return answer;
    }
    Result<Rows> answer(Later<Result<Rows>>& asked) { return loop.wait(std::move(asked)); }
    void hear(std::initializer_list<std::string> lines)
    {
        for (const std::string& line : lines)
            questions.take(codec::parse(line));
    }

    tests::TestLoop loop;
    Questions questions;
};

TEST_F(Asking, RowsBelongToTheirReturnCodeOrToTheNextErrorLine)
{
    auto first = ask({"list"}), second = ask({"info", {}, {"notifyinfo"}}), third = ask({"info", {}, {"notifyinfo"}});
    hear({"a=1|a=2 return_code=yorn-1", "notifyinfo for=nobody", "notifyother a=3 return_code=yorn-3", "list pushed=1",
          "error id=0 return_code=yorn-1", "notifyinfo a=4", "notifyother a=5", "error id=0 return_code=yorn-2",
          "notifyinfo a=6", "error id=0 return_code=yorn-3"});
    EXPECT_EQ(answer(first).value(), (Rows{{{"a", "1"}}, {{"a", "2"}}}));
    EXPECT_EQ(answer(second).value(), (Rows{{{"a", "4"}}}));
    EXPECT_EQ(answer(third).value(), (Rows{{{"a", "3"}}, {{"a", "6"}}}));
}

TEST_F(Asking, AnAnswerIsWholeHoweverItsLinesAreCutAndInterleaved)
{
    const std::string code_1 = " return_code=yorn-1", code_2 = " return_code=yorn-2";
    const std::string end_1 = "error id=0" + code_1, end_2 = "error id=0" + code_2;
    const std::vector<std::vector<std::string>> cases = {
        {"notifylist cid=2 n=1" + code_1 + "|n=2|n=3", "notifylist cid=3 n=7" + code_2 + "|n=8", end_1, end_2},
        {"notifylist cid=2 n=1|n=2" + code_1 + "|n=3", "error id=0 return_code=yorn-9", end_1,
         "notifylist cid=3 n=7|n=8", end_2},
        {"notifylist cid=2 n=1|n=2", "error id=0 msg=ok", "notifylist n=3", end_1, "notifylist n=7|n=8", end_2},
        {"notifylist cid=2 n=1|n=2|n=3", "notifylist cid=3 n=7|n=8", end_1, end_2},
        {"notifylist cid=3 n=7|n=8", "notifylist cid=2 n=1|n=2|n=3", end_1, end_2},
        {"cid=2 n=0|n=2|n=3", "notifylist cid=2 n=1|n=2|n=3", "cid=2 n=1|n=2|n=3", end_1, "cid=3 n=7|n=8", end_2},
    };
    for (const std::vector<std::string>& lines : cases) {
        Questions asked;
        auto about_2 = ask(asked, {"list", {{"cid", "2"}}, {"notifylist"}});
        auto about_3 = ask(asked, {"list", {{"cid", "3"}}, {"notifylist"}});
        for (const std::string& line : lines)
            asked.take(codec::parse(line));
        auto numbers = [&](Later<Result<Rows>>& answer) {
            std::string text;
            for (const Row& row : loop.wait(std::move(answer)).value_or(Rows()))
                text += arg(row, "n");
            return text;
        };
        EXPECT_EQ(numbers(about_2) + " " + numbers(about_3), "123 78") << lines.front();
    }
}

TEST_F(Asking, ALateAnswerFindsNobodyAndReachesNoOtherQuestion)
{
    auto forgotten = ask({"list"});
    loop->advance(14s);
    hear({"a=1"});
    auto next = ask({"list"});
    EXPECT_FALSE(forgotten.await_ready());
    loop->advance(1s);
    EXPECT_EQ(answer(forgotten).error(), (Error{"error.commandTimeout", {{"command", "list"}}}));
    hear({"a=1", "error id=0 return_code=yorn-1", "a=2", "error id=0 return_code=yorn-2"});
    EXPECT_EQ(answer(next).value(), (Rows{{{"a", "2"}}}));
}

TEST_F(Asking, TheTimeToAnswerBeginsWhenTheServerIsWithinReach)
{
    Loop::Time steady = 0s;
    Questions asked([&] { return steady; });
    auto heeded = ask(asked, {"say"}), ignored = ask(asked, {"list"});
    loop->advance(20s);
    steady = 1s; // it came back
    asked.take(codec::parse("error id=0 return_code=yorn-1"));
    EXPECT_TRUE(answer(heeded));
    steady = 11s;
    loop->advance(10s);
    EXPECT_FALSE(ignored.await_ready());
    steady = 15s;
    loop->advance(4s);
    EXPECT_FALSE(answer(ignored));
}

TEST_F(Asking, ARefusalAndALostConnectionAreErrors)
{
    auto refused = ask({"list"}), open = ask({"list"});
    hear({"a=1", "error id=2568 msg=no return_code=yorn-1"});
    questions.fail_all(verbatim("gone"));
    EXPECT_EQ(answer(refused).error(), verbatim("no", 2568));
    EXPECT_EQ(answer(open).error(), verbatim("gone"));
}

TEST_F(Asking, AnAnswerWithoutEndDoesNotFillTheMemory)
{
    auto flooded = ask({"list"});
    const codec::ParsedCommand megabyte{"a=x", {{"a", std::string(1 << 20, 'x')}}};
    for (int count = 0; count < 200; ++count)
        questions.take({megabyte});
    ASSERT_TRUE(flooded.await_ready());
    EXPECT_FALSE(answer(flooded));
}

} // namespace
} // namespace orvane_yorn::link
