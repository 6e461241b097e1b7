#include "i18n/i18n.hpp"

#include "base/assets.hpp"
#include "base/json.hpp"
#include "base/system.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace orvane_yorn::i18n {

std::string system_locale()
{
    std::string locale = valid_utf8(environment("LANG"));
    return locale.empty() ? "de-DE" : locale;
}

std::string language_of(std::string_view locale)
{
    std::string code = ascii_lower(locale.substr(0, locale.find_first_of("-_")));
    for (const char* known : {"de", "en", "nl", "pt", "hu", "es", "ru", "it", "tr", "pl", "fa", "be"})
        if (code == known)
            return code;
    return "de";
}

std::string fill(std::string_view pattern, const Values& values)
{
    std::string text;
    for (std::size_t at = 0; at < pattern.size(); ++at) {
        std::size_t end = pattern[at] == '{' ? pattern.find('}', at) : pattern.npos;
        auto value = end == pattern.npos
            ? values.end()
            : std::ranges::find(values, pattern.substr(at + 1, end - at - 1), &Values::value_type::first);
        if (value == values.end()) {
            text += pattern[at];
        } else {
            text += value->second;
            at = end;
        }
    }
    return text;
}

void Texts::set_locale(std::string_view locale)
{
    language = language_of(locale.empty() ? system_locale() : std::string(locale));
}

std::string Texts::t(std::string_view key, const Values& values) const
{
    for (const std::string& code : {language, std::string("en"), std::string("de")}) {
        const Catalog& texts = catalog(code, key.substr(0, key.find('.')));
        if (auto found = texts.find(key); found != texts.end())
            return fill(found->second, values);
    }
    return std::string(key);
}

const Texts::Catalog& Texts::catalog(const std::string& language, std::string_view area) const
{
    auto [entry, is_new] = loaded.try_emplace(fmt::format("/catalogs/{}/{}.json", language, area));
    if (is_new)
        if (auto document = parse_json(asset(entry->first).value_or("")))
            entry->second = document->get<Catalog>();
    return entry->second;
}

} // namespace orvane_yorn::i18n
