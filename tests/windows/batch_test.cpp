#include "desktop/batch.hpp"

#include <gtest/gtest.h>

namespace orvane_yorn::tests {
namespace {

using namespace desktop;

TEST(JsonPatch, NamesOnlyWhatChanged)
{
    constexpr std::array<std::string_view, 3> cases[] = {
        {R"({"a":1,"b":{"c":"x","d":null}})", R"({"a":1,"b":{"c":"y","d":null}})", R"({"b":{"c":["y"]}})"},
        {R"({"a":1})", R"({"a":1})", "{}"},
        {R"({"a":1})", R"({"b":1})", R"([{"b":1}])"},
        {R"({"a":[1]})", R"({"a":{}})", R"({"a":[{}]})"},
        {"[1,[2],3]", "[1,[4]]", R"({"list":[0,[1,{"list":[[0,[4]]]}]]})"},
        {"[]", "[true]", R"({"list":[[true]]})"},
        {R"([{"id":"a","n":1},{"id":"b","n":2}])", R"([{"id":"c"},{"id":"b","n":3},{"id":"a","n":1}])",
         R"({"list":[[{"id":"c"}],[1,{"n":[3]}],0]})"},
        {R"(["]\\","\",{",1])", R"(["]\\","\",{",2])", R"({"list":[0,1,[2,[2]]]})"},
    };
    for (const auto& [before, after, patch] : cases)
        EXPECT_EQ(json_patch(JsonOutline(std::string(before)), JsonOutline(std::string(after))), patch) << after;
}

std::shared_ptr<Letter> large(std::string series, int version, std::size_t bytes = 20'000)
{
    const std::string text = to_text(json::array({std::string(bytes, 'x'), version}));
    return std::make_shared<Letter>(PageMessage{PageMessage::Kind::Event, "", "tree", text, std::move(series)});
}

TEST(Batch, ASeriesComesAsPatchesWhileItHasASlot)
{
    BatchWriter writer;
    auto is_whole = [&](std::string series) { return writer.write({large(series, 1)}).size() > 20'000; };
    EXPECT_TRUE(is_whole("a"));
    EXPECT_TRUE(is_whole("b"));
    EXPECT_EQ(writer.write({large("b", 2), large("a", 1)}),
              R"([[0,"tree",{"list":[0,[1,[2]]]},1],[0,"tree",{"list":[0,1]},0]])");
    for (const char* series : {"", "", "c", "d", "e"})
        EXPECT_TRUE(is_whole(series)) << series;
    EXPECT_FALSE(is_whole("a"));
    EXPECT_TRUE(is_whole("b"));
}

TEST(Batch, EndsAfterALargeLoad)
{
    Letters waiting = {large("", 1), large("", 2, 900'000), large("a", 3, 900'000), large("", 4)};
    for (std::size_t size : {2, 1, 1})
        EXPECT_EQ(take_batch(waiting).size(), size);
}

} // namespace
} // namespace orvane_yorn::tests
