#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace orvane_yorn::i18n {

using Values = std::vector<std::pair<std::string_view, std::string>>;

// LANG, else "de-DE".
std::string system_locale();
// "en_US.UTF-8" gives "en"; what isn't one of our twelve languages gives "de".
std::string language_of(std::string_view locale);

// Fills "{name}" in one pass: inserted values are not searched again.
std::string fill(std::string_view pattern, const Values& values);

// The page's catalogs (page/i18n/catalogs), in the program's current language.
class Texts {
public:
    const std::string& locale() const { return language; }
    // Empty: the system's.
    void set_locale(std::string_view locale);

    // From the current language, else "en", else "de", else the key itself. Values "error" and "service" are translated
    // too.
    std::string t(std::string_view key, const Values& values = {}) const;

    // What an error says in the current language. Errors arise where no language is known, so they are written in
    // German there, and put into words where they leave the core. Those that "error.json" doesn't know stay as they
    // are: the servers' own, and the codes by which the page tells some from others.
    std::string translated(std::string_view error) const;

private:
    using Catalog = std::map<std::string, std::string, std::less<>>;
    const Catalog& catalog(const std::string& language, std::string_view area) const;

    std::string language = language_of(system_locale());
    mutable std::map<std::string, Catalog> loaded;
};

} // namespace orvane_yorn::i18n
