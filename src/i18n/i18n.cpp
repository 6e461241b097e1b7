/*
 * Finds texts by key in JSON catalogs, one for each language and area, and puts values into them.
 * Texts::t goes through the languages in turn and fills the first pattern it finds, while catalog
 * reads a file when it is first wanted and keeps the result, even an empty one. That cache changes
 * inside const methods, so one Texts object must not be used by two threads at once.
 */
#include "i18n/i18n.hpp"

#include "base/assets.hpp"
#include "base/json.hpp"
#include "base/system.hpp"
#include "base/text.hpp"

#include <algorithm>
#include <fmt/format.h>

namespace orvane_yorn::i18n {
namespace {

// In one pass: inserted values are not searched again.
std::string fill(std::string_view pattern, const std::map<std::string_view, std::string>& values)
{
    std::string text;
    for (std::size_t at = 0; at < pattern.size(); ++at) {
        const std::size_t end = pattern[at] == '{' ? pattern.find('}', at) : pattern.npos;
        const auto value = end == pattern.npos ? values.end() : values.find(pattern.substr(at + 1, end - at - 1));
        // An unknown name or a brace without an end stays as it is: "{a} of {b}" with only a = "3"
        // gives "3 of {b}".
        if (value == values.end()) {
            text += pattern[at];
        } else {
            text += value->second;
            at = end;
        }
    }
    return text;
}

// Persian has digits of its own, and is written from right to left: a name or a number in it keeps its own order.
std::string in_persian(std::string_view value)
{
    std::string written;
    // Only a value made of nothing but ASCII digits is rewritten: "42" becomes the two Persian
    // digits, "v42" stays. The bytes DB B0 to DB B9 are U+06F0 to U+06F9 in UTF-8.
    const bool is_number = std::ranges::all_of(value, [](char c) { return c >= '0' && c <= '9'; });
    for (char c : value)
        written += is_number ? std::string{'\xDB', static_cast<char>('\xB0' + (c - '0'))} : std::string{c};
    // U+2068 and U+2069 isolate the value, so its direction doesn't disturb the sentence around
    // it.
    return "\u2068" + written + "\u2069";
}

} // namespace

std::string system_locale()
{
    std::string locale = valid_utf8(environment("LANG"));
    return locale.empty() ? "de-DE" : locale;
}

std::string language_of(std::string_view locale)
{
    // The region is cut off at the first "-" or "_", so "pt_BR" gives "pt". A language counts as
    // present when it has a common.json.
    std::string code = ascii_lower(locale.substr(0, locale.find_first_of("-_")));
    return asset(fmt::format("/catalogs/{}/common.json", code)) ? code : "de";
}

void Texts::set_locale(std::string_view locale)
{
    language = language_of(locale.empty() ? system_locale() : std::string(locale));
}

std::string Texts::t(std::string_view key, const Values& values) const
{
    for (const std::string& code : {language, std::string("en"), std::string("de")}) {
        // The part before the first dot names the file, but the whole key is looked up in it:
        // "iconViewer.selectTitle" is sought in iconViewer.json.
        const Catalog& texts = catalog(code, key.substr(0, key.find('.')));
        if (auto found = texts.find(key); found != texts.end()) {
            std::map<std::string_view, std::string> said;
            for (const auto& [name, is] : values) {
                const Error* error = std::get_if<Error>(&is);
                // A failure used as a value is put into words first, by the other t. Whether the
                // value is set in Persian depends on the catalog that had the pattern, not on the
                // current language.
                const std::string value = error ? t(*error) : std::get<std::string>(is);
                said[name] = code == "fa" && !value.empty() ? in_persian(value) : value;
            }
            return fill(found->second, said);
        }
    }
    return std::string(key);
}

std::string Texts::t(const Error& error) const
{
    return error.key.empty() ? error.words : t(error.key, error.values);
}

const Texts::Catalog& Texts::catalog(const std::string& language, std::string_view area) const
{
    // A std::map leaves its entries in place, so the reference that t holds stays valid while a
    // nested failure loads further catalogs.
    auto [entry, is_new] = loaded.try_emplace(fmt::format("/catalogs/{}/{}.json", language, area));
    if (is_new)
        if (auto document = parse_json(asset(entry->first).value_or("")))
            entry->second = document->get<Catalog>();
    return entry->second;
}

std::string plain(const Error& error, std::string_view language)
{
    if (!error.words.empty())
        return error.words;
    Texts texts;
    texts.set_locale(language);
    return texts.t(error);
}

} // namespace orvane_yorn::i18n
