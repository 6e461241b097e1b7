/*
 * Holds tables of untidy input against the readers of addresses, numbers, ids, lists, bytes and
 * text, where input that doesn't fit matters as much as input that does. Depending on the reader,
 * a misfit shows as an empty optional, the caller's fallback, a skipped entry or an empty string.
 */
#include "base/payload.hpp"
#include "base/row.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "support/files.hpp"

#include <gtest/gtest.h>

namespace orvane_yorn::tests {
namespace {

// tests/program/bridge.test.mjs holds the web view against the same table.
TEST(Url, IsReadAsTheWebViewReadsIt)
{
    // A row is an address and the text it must turn into, or null where it must be refused.
    for (const json& row : json::parse(contents(source_folder() / "tests/base/urls.json"))) {
        const std::optional<Url> url = Url::parse(row[0].get<std::string>());
        EXPECT_EQ(url ? json(url->text()) : json(), row[1]) << row[0];
    }
}

TEST(Url, LinksLeadFromWhereTheyStand)
{
    const Url page = *Url::parse("https://example.org/a/b?q#f");
    // "../../c?x" climbs above the root and stops there, and a backslash counts as a slash.
    const std::pair<const char*, const char*> cases[] = {
        {"c", "https://example.org/a/c"},
        {"../../c?x", "https://example.org/c?x"},
        {"?x", "https://example.org/a/b?x"},
        {"//other.example", "https://other.example/"},
        {"/\\other.example", "https://other.example/"},
        {"http://other.example/", "http://other.example/"},
    };
    for (auto [link, target] : cases)
        EXPECT_EQ(page.resolve(link).value_or(Url{}).text(), target);
}

TEST(Payload, NumbersAndIdsAreReadStrictly)
{
    constexpr std::int64_t most = INT64_MAX;
    // Each row has the value, then its reading as an integer and as a channel id. Numbers are cut
    // toward zero and clamped, 1e300 to the largest, while text one past the largest is refused.
    const std::tuple<json, std::optional<std::int64_t>, std::optional<std::int64_t>> cases[] = {
        {7, 7, 7},
        {" +7\u00a0", 7, 7},
        {"ch-ch-7", {}, 7},
        {-7.9, -7, {}},
        {1e300, most, {}},
        {UINT64_MAX, most, {}},
        {"9223372036854775808", {}, {}},
        {"7x", {}, {}},
        {"7.0", {}, {}},
        {"u-7", {}, {}},
        {true, {}, {}},
    };
    for (const auto& [value, as_integer, as_channel] : cases) {
        EXPECT_EQ(integer({{"n", value}}, "n"), as_integer) << value;
        EXPECT_EQ(channel_id({{"n", value}}, "n"), as_channel) << value;
    }
}

TEST(Rows, ANumberIsReadWholeOrNotAtAll)
{
    const std::pair<const char*, std::int64_t> cases[] = {
        {" 42\u00a0", 42}, {"+7", 7}, {"-3", -3}, {"1,2,,x", 9}, {"4x", 9}, {"", 9}, {"9223372036854775808", 9}};
    for (const auto& [text, read] : cases)
        EXPECT_EQ(num({{"n", text}}, "n", 9), read) << text;
}

TEST(Payload, ListsSkipWhatDoesNotFit)
{
    // Bytes keep the low eight bits: 322 becomes 66, "B", and 70000 becomes 112, "p". As ids, 0
    // and 70000 fall outside 1 to 65535.
    const json list = {65, 256 + 66, -1, 1.5, "67", 0, 70000};
    EXPECT_EQ(payload_bytes({{"data", {{"__bytes", list}}}}, "data"), std::string("AB\0p", 4));
    EXPECT_EQ(id_list({{"ids", list}}, "ids", 1, 65535), (std::vector<std::uint64_t>{65, 322}));
    EXPECT_EQ(text(list, "name"), "");
}

TEST(Payload, BytesComeAsBase64OrAsAList)
{
    const json payload =
        parse_payload(R"({"a": [{"__bytes": "QUIA"}], "b": {"__bytes": [65, 66, 0]}, "c": 1})").value();
    // The list has become binary in parsing, before payload_bytes sees it.
    EXPECT_TRUE(payload["b"]["__bytes"].is_binary());
    EXPECT_EQ(payload_bytes(payload, "b"), std::string("AB\0", 3));
    EXPECT_EQ(payload_bytes({{"a", payload["a"][0]}}, "a"), std::string("AB\0", 3));
}

TEST(Text, FromOutsideBecomesHarmless)
{
    const std::string text = valid_utf8("a\xff\"\\\n\x01ü");
    std::string quoted;
    append_quoted(quoted, text);
    EXPECT_EQ(parse_json(quoted), "a\ufffd\"\\\n\x01ü");
    EXPECT_EQ(cut_chars("äöü", 2), "äö");
    // Nesting this deep must be refused, not followed until the stack runs out.
    EXPECT_FALSE(parse_json(std::string(100'000, '[') + std::string(100'000, ']')));
}

} // namespace
} // namespace orvane_yorn::tests
