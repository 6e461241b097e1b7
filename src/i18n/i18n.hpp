#pragma once
#include "base/result.hpp"

#include <map>

namespace orvane_yorn::i18n {

// LANG, else "de-DE".
std::string system_locale();
// "en_US.UTF-8" gives "en"; what isn't one of our twelve languages gives "de".
std::string language_of(std::string_view locale);

// The page's catalogs (page/i18n/catalogs), in the program's current language.
class Texts {
public:
    const std::string& locale() const { return language; }
    // Empty: the system's.
    void set_locale(std::string_view locale);

    // From the current language, else "en", else "de", else the key itself.
    std::string t(std::string_view key, const Values& values = {}) const;
    // What a failure says to the user.
    std::string t(const Error& error) const;

private:
    using Catalog = std::map<std::string, std::string, std::less<>>;
    const Catalog& catalog(const std::string& language, std::string_view area) const;

    std::string language = language_of(system_locale());
    mutable std::map<std::string, Catalog> loaded;
};

// A failure for those who have no language: the program's log, which is English, and answers that are the same for
// everybody. What others have said stays as they said it.
std::string plain(const Error& error, std::string_view language = "en");

} // namespace orvane_yorn::i18n
