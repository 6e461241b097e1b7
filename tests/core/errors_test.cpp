/*
 * Checks how an Error, a key with parameters, becomes text. Texts translates it into the chosen
 * language, including errors nested as parameters, while i18n::plain gives the English form for
 * the log. link::refusal turns a server's message and number into such an error and leaves unknown
 * messages as they are.
 */
#include "i18n/i18n.hpp"
#include "link/refusals.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

TEST(Errors, AreSaidInTheUsersLanguage)
{
    // The part in brackets is the server's own addition. It survives translation, as the (x) in
    // the nested case shows.
    const Error not_connected{"error.notConnected"},
        refused = link::refusal("insufficient client permissions (x)", 2568);
    const std::pair<Error, const char*> cases[] = {
        {not_connected, "Bağlı değil"},
        {{"error.commandTimeout", {{"command", "banlist"}}}, "Sunucu zamanında yanıt vermedi (banlist)"},
        {{"error.fileTooLarge", {{"size", 12}}}, "Dosya çok büyük (12 bayt)"},
        // An error within an error, but no name that somebody gave.
        {{"error.serverEditFailed", {{"error", refused}}}, "Sunucu düzenlenemedi: Bunun için yetkin yok (x)"},
        {{"error.themeMissingId", {{"id", "Nicht verbunden"}}}, "Tema bulunamadı: Nicht verbunden"},
        {{"error.serviceFailed", {{"service", Error{"error.serviceBadges"}}, {"status", 500}}},
         "Rozet hizmeti: hata (500)"},
        {verbatim("privilege-key-invalid"), "privilege-key-invalid"},
        {link::refusal("what nobody foresaw", 1), "what nobody foresaw"},
        {{}, ""},
    };
    i18n::Texts texts;
    texts.set_locale("tr");
    for (const auto& [error, said] : cases)
        EXPECT_EQ(texts.t(error), said);
    texts.set_locale("en");
    EXPECT_EQ(texts.t(link::refusal("database empty result set", 1281)), "The server has no entries for this");
    // A nested error that was not translated along would leave its German words in the English
    // line.
    EXPECT_EQ(texts.t("log.connectionFailed", {{"error", Error{"error.serverUnreachable"}}}).find("nicht"),
              std::string::npos);
}

// The log is English, but a server's own words are what its operators know.
TEST(Errors, StayAsTheyWereSaidInTheLog)
{
    EXPECT_EQ(i18n::plain({"error.notConnected"}), "Not connected");
    // Known by its number, yet plain() gives the server's wording and not a translation.
    EXPECT_EQ(i18n::plain(link::refusal("invalid clientID (why)", 512)), "invalid clientID (why)");
}

} // namespace
} // namespace orvane_yorn::tests
