#include "base/text.hpp"
#include "features/profiles/ts3.hpp"
#include "profiles/known_key.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

namespace ts3 = features::profiles::ts3;

const std::string value = "42V" + known::obfuscated;
const std::string file = "[Identity]\nid=Jo\nidentity=\"" + value + "\"\nnickname=Jo";

std::string as_utf16(std::string_view ascii, bool little)
{
    std::string bytes = little ? "\xff\xfe" : "\xfe\xff";
    // ASCII needs one zero byte per character, after it or before it. The single byte added at the
    // end is half a unit, which decoding must put up with.
    for (char c : ascii)
        bytes += little ? std::string{c, '\0'} : std::string{'\0', c};
    return bytes + "?";
}

TEST(IdentityFile, IsWrittenAsOtherProgramsReadIt)
{
    EXPECT_EQ(ts3::export_ini("Jo", " " + known::key + "\n", 42), file);
}

TEST(IdentityFile, IsReadInEveryFormThatPeopleBring)
{
    const std::string url_safe = replace_all(replace_all(replace_all(value, "+", "-"), "/", "_"), "=", "");
    // Covers byte order marks, blanks, Windows line ends, other case and URL-safe Base64 without
    // padding. With two candidates, the quoted value is taken over the unusable identity line
    // before it.
    const std::pair<std::string, std::uint64_t> cases[] = {
        {file, 42},
        {as_utf16(file, true), 42},
        {as_utf16(file, false), 42},
        {"\uFEFF\uFEFF " + value, 42},
        {"IDENTITY = \" " + value + " \"", 42},
        {"[Identity]\r\n  identity=" + value + "\r\nnickname=Jo", 42},
        {"identity=1Vx\nother=\"" + value + "\"", 42},
        {"\"" + url_safe + "\"", 42},
        {"9007199254740991V" + known::obfuscated, 9007199254740991},
        {"7V" + known::behind_running_sum, 7},
        {known::key.substr(0, 40) + "\n\u00a0" + known::key.substr(40), 0},
    };
    for (const auto& [bytes, offset] : cases) {
        SCOPED_TRACE(bytes);
        const auto parsed = ts3::parse_input(ts3::decode_file(bytes));
        ASSERT_TRUE(parsed);
        EXPECT_EQ(parsed->private_key, known::key);
        EXPECT_EQ(parsed->key_offset, offset);
    }
}

TEST(IdentityFile, SaysWhatIsWrong)
{
    auto error_of = [](const std::string& input) {
        const auto parsed = ts3::parse_input(input);
        return parsed ? TextKey() : parsed.error().key;
    };
    for (const char* input : {"", "\"", "identity=", "12V", "12VA", "12VAAAA", "123"})
        EXPECT_EQ(error_of(input), "error.identityKeyUnreadable") << input;
    // 9007199254740991, or 2^53 - 1, is read above; one more is refused. The second number doesn't
    // even fit into 64 bits.
    for (const char* offset : {"9007199254740992V", "123456789012345678901V"})
        EXPECT_EQ(error_of(offset + known::obfuscated), "error.identityOffset");
}

TEST(IdentityFile, ANameCannotPutAnotherKeyIntoIt)
{
    // The name brings its own line break and quoted value. The export must still have four lines,
    // or reading it back could find the wrong key.
    const std::string exported = ts3::export_ini("x\nidentity=\"1Vabc\"", known::key, 42);
    EXPECT_EQ(split(exported, '\n').size(), 4u);
    EXPECT_EQ(ts3::parse_input(exported).value().private_key, known::key);
}

} // namespace
} // namespace orvane_yorn::tests
