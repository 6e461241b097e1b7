#include "base/text.hpp"
#include "features/shell/pattern.hpp"
#include "i18n/i18n.hpp"
#include "support/files.hpp"

#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

using features::shell::Pattern;

struct Errors : testing::Test {
    Errors() { texts.set_locale("tr"); }

    i18n::Texts texts;
};

TEST_F(Errors, AreSaidInTheUsersLanguage)
{
    const std::pair<const char*, const char*> cases[] = {
        {"Nicht verbunden", "Bağlı değil"},
        {"Command timeout: banlist", "Sunucu zamanında yanıt vermedi (banlist)"},
        {"Datei ist zu groß (12 Bytes)", "Dosya çok büyük (12 bayt)"},
        // An error within an error, but no name that somebody gave.
        {"Serveredit fehlgeschlagen: insufficient client permissions (x)",
         "Sunucu düzenlenemedi: Bunun için yetkin yok (x)"},
        {"Theme nicht gefunden: Nicht verbunden", "Tema bulunamadı: Nicht verbunden"},
        {"Abzeichen-API-Fehler (500)", "Rozet hizmeti: hata (500)"},
        {"privilege-key-invalid", "privilege-key-invalid"},
        {"what nobody foresaw", "what nobody foresaw"},
        {"", ""},
    };
    for (const auto& [error, said] : cases)
        EXPECT_EQ(texts.translated(error), said);
    texts.set_locale("en");
    EXPECT_EQ(texts.translated("database empty result set"), "The server has no entries for this");
    EXPECT_EQ(texts.t("log.connectionFailed", {{"error", "Server nicht erreichbar"}}).find("nicht"), std::string::npos);
}

// One that is missing would be German in every language.
TEST_F(Errors, AreAllInTheCatalogs)
{
    const std::set<std::string> not_for_users = {
        "",
        "privilege-key-invalid",
        "video-broadcast-gone",
        "bans-own-address",
        "Import abgebrochen", // codes: the page shows none of them
        "Liste zu kurz",
        "Plugin-Fenster haben keinen Zugriff auf die Client-IPC", // calls that the page never makes
        "malformed data",
        "malformed header",
        "the response is not JSON", // a detail of another error
        "Orvane Yorn needs a graphical desktop: no display could be opened.", // before there is a language
    };
    // Codes with a detail, and what reads the same in all languages.
    const Pattern readable(
        "^(\\{\\}|HTTP |News-Ticker HTTP |Update-Download HTTP |rtc-not-owner: |Keine \\{\\} von Orvane)");
    const Pattern failure(R"re(\bfail\(\s*(?:fmt::format\(\s*)?((?:"(?:[^"\\]|\\.)*"\s*)+)(\+)?)re");
    const Pattern joint(R"re("\s*")re");
    std::set<std::string> missing;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(source_folder() / "src")) {
        std::string code = entry.path().extension() == ".cpp" ? contents(entry) : "";
        ASSERT_TRUE(failure.replace_all(code, [&](const Pattern::Groups& groups) {
            std::string text(groups[1].substr(1, groups[1].rfind('"') - 1));
            std::ignore = joint.replace_all(text, [](const auto&) { return ""; });
            if (readable.matches(text))
                return "";
            for (auto [written, meant] : {std::pair("\\n", "\n"), {"\\\"", "\""}, {"{}", "1"}})
                text = replace_all(text, written, meant);
            text += groups[2].empty() ? "" : text.contains('(') ? "1)" : "1";
            if (texts.translated(text) == text && !not_for_users.contains(text))
                missing.insert(text);
            return "";
        }));
    }
    EXPECT_THAT(missing, testing::IsEmpty());
}

} // namespace
} // namespace orvane_yorn::tests
