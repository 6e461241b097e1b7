// The core serves all tabs and windows. Whatever reads a text of others takes time in proportion to its length.
#include "base/system.hpp"
#include "base/text.hpp"
#include "codec/codec.hpp"
#include "connect_url/connect_url.hpp"
#include "features/activity/record.hpp"
#include "features/content/link_preview.hpp"
#include "features/content/mapping.hpp"
#include "features/plugins/http_request.hpp"
#include "features/shell/logger.hpp"
#include "features/shell/redact.hpp"
#include "platform/picture_reader.hpp"
#include "session/event_log.hpp"
#include "session/texts.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using Read = void (*)(const std::string&);

// Each entry pairs a name for the failure message with a lambda that captures nothing, so that it
// converts to the plain function pointer Read. What the readers return is dropped, as their time
// is what counts. A reader added here must cope with each piece below, also with bytes that are
// not UTF-8.
const std::pair<const char*, Read> readers[] = {
    {"a line of a server", [](const std::string& text) { (void)codec::parse("say msg=" + text); }},
    {"a name", [](const std::string& text) { (void)lower(trim(valid_utf8(text))); }},
    {"a poke", [](const std::string& text) { (void)session::without_client_links(session::strip_bbcode(text)); }},
    {"an activity", [](const std::string& text) { (void)features::activity::decode(text); }},
    {"a connect link", [](const std::string& text) { (void)connect_url::parse_connect_url("oynserver://" + text); }},
    {"an address", [](const std::string& text) { (void)Url::parse("http://a/" + text).value_or(Url{}).text(); }},
    {"a linked page",
     [](const std::string& text) { (void)features::content::read_preview(text, *Url::parse("http://a/")); }},
    {"a sound pack",
     [](const std::string& text) {
         // The text stands once inside the quoted argument of play and once as lines of its own,
         // so that it is met both as a value and as lines. A quote or a line break among the
         // pieces ends the first place early.
         const std::string settings = "[soundfiles]\nSOUND_TEST=play(\"" + text + "\")\n" + text;
         (void)features::content::parse_ini_info(settings);
         (void)features::content::build_mapping_from_ini(settings, "/none");
     }},
    {"a request to a plugin",
     [](const std::string& text) { features::plugins::RequestReader().take("GET /" + text + "\r\n\r\n"); }},
    {"a line of the log",
     [](const std::string& text) {
         features::shell::Redaction("/home/ann")
             .redact_log_text(features::shell::log_line(log::Level::Info, "orvane_yorn", text));
     }},
    {"a picture",
     [](const std::string& text) {
         // The signatures of PNG, JPEG, GIF and WebP come first, so that a reader doesn't turn the
         // text away at its first bytes. The word size fills the four bytes of the length in a
         // RIFF header. The time measured is that of all four readings together.
         for (const char* begin : {"\x89PNG\r\n\x1a\n", "\xff\xd8\xff", "GIF89a", "RIFFsizeWEBP"})
             (void)platform::read_picture(begin + text);
     }},
};

// A text is one piece repeated. Openings without an end are the hard ones: 20,000 times "[url="
// fit into 100,000 bytes, and a reader that looks for the end from each of them anew would pass
// over about a billion characters.
constexpr std::string_view pieces[] = {" ",
                                       "\t",
                                       "\n",
                                       "a",
                                       ".",
                                       "/",
                                       "[",
                                       "]",
                                       "&",
                                       "&a;",
                                       "=",
                                       "\\s",
                                       "|",
                                       "\"",
                                       "<",
                                       "{",
                                       "%",
                                       "%41",
                                       "://",
                                       "[url=",
                                       "[/url]",
                                       "<meta a",
                                       "[url=client",
                                       "[URL=client://",
                                       "<title",
                                       "a=b\n",
                                       "Σ",
                                       "א",
                                       "\xff",
                                       "1.",
                                       "1.2.3.4 ",
                                       "::",
                                       "a.b",
                                       "a@b.c ",
                                       "[soundfiles]\n",
                                       "${clienttype}",
                                       "\r\n",
                                       "!\x01"};

// The best of three: the machine may be busy.
std::chrono::nanoseconds time_for(Read read, std::string_view piece, std::size_t length)
{
    std::string text;
    // Whole pieces are added, so the text may become a little longer than asked: 9,091 times the
    // 11 bytes of "[url=client" make 100,001. An empty piece would keep this loop running for
    // ever.
    while (text.size() < length)
        text += piece;
    std::chrono::nanoseconds best = 1h;
    for (int tries = 0; tries < 3; ++tries) {
        // The text is complete before the clock starts, so building it doesn't count.
        const auto began = thread_time();
        read(text);
        best = std::min(best, thread_time() - began);
    }
    return best;
}

// A tenth of a second is the limit in the program that people run. This one is not optimised and looks after itself: it
// may take longer, but then four times the text must not take much more than four times as long.
TEST(OutsideTexts, AreReadInTimeProportionalToTheirLength)
{
    for (const auto& [name, read] : readers)
        for (std::string_view piece : pieces) {
            const auto whole = time_for(read, piece, 100'000);
            if (whole > 100ms) {
                // For a quarter of the text a proportional reader needs a quarter of the time, a
                // quadratic one a sixteenth. Eight lies between them: if the whole takes 400 ms, a
                // quarter that takes 100 ms allows 800 and passes, one that takes 25 ms allows 200
                // and fails.
                EXPECT_LE(whole, 8 * time_for(read, piece, 25'000)) << name << " of " << piece;
                // The ratio alone would also let a reader pass that is proportional but very slow.
                EXPECT_LE(whole, 1s) << name << " of " << piece;
            }
        }
}

} // namespace
} // namespace orvane_yorn::tests
