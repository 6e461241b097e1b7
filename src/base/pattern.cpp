/*
 * Compiles an expression once with PCRE2 and runs it over UTF-8 text. A single search serves both
 * finding and replacing; it keeps "no match" apart from "the engine gave up", which lets
 * replace_all report failure while find treats both as empty.
 */
#include "base/pattern.hpp"

// Must precede pcre2.h, which names its functions after this width.
#define PCRE2_CODE_UNIT_WIDTH 8
#include <glib.h>
#include <pcre2.h>

namespace orvane_yorn {
namespace {

// Includes the whole match, so seven groups are left. A match that sets a later group makes
// pcre2_match return 0, which search treats as giving up.
constexpr std::uint32_t most_groups = 8;

} // namespace

Pattern::Pattern(const std::string& expression)
{
    int problem = 0;
    PCRE2_SIZE where = 0;
    pcre2_code* compiled = pcre2_compile(PCRE2_SPTR(expression.data()), expression.size(),
                                         PCRE2_UTF | PCRE2_UCP | PCRE2_DOLLAR_ENDONLY, &problem, &where, nullptr);
    if (!compiled)
        throw std::invalid_argument("redaction pattern");
    code.reset(compiled, pcre2_code_free);
    // The result can be ignored: without compiled machine code, pcre2_match interprets the
    // expression.
    pcre2_jit_compile(compiled, PCRE2_JIT_COMPLETE);
}

std::optional<Pattern::Groups> Pattern::search(std::string_view text, std::size_t from) const
{
    // One per thread, so threads can share a Pattern without overwriting each other's matches.
    thread_local const std::unique_ptr<pcre2_match_data, void (*)(pcre2_match_data*)> found(
        pcre2_match_data_create(most_groups, nullptr), pcre2_match_data_free);
    // Empty matches are ruled out, so each round of replace_all moves forward.
    const int count = pcre2_match(static_cast<pcre2_code*>(code.get()), PCRE2_SPTR(text.empty() ? "" : text.data()),
                                  text.size(), from, PCRE2_NO_UTF_CHECK | PCRE2_NOTEMPTY, found.get(), nullptr);
    if (count == PCRE2_ERROR_NOMATCH)
        return Groups();
    if (count <= 0)
        return {};
    Groups groups(most_groups);
    const PCRE2_SIZE* ends = pcre2_get_ovector_pointer(found.get());
    for (int group = 0; group < count; ++group, ends += 2)
        if (ends[0] != PCRE2_UNSET)
            groups[group] = text.substr(ends[0], ends[1] - ends[0]);
    return groups;
}

Pattern::Groups Pattern::find(std::string_view text) const
{
    return search(text, 0).value_or(Groups());
}

bool Pattern::replace_all(std::string& text, const Rule& rule) const
{
    std::string replaced;
    std::size_t done = 0;
    std::optional<Groups> groups;
    // Searching from `done` in the unchanged text lets lookbehind see what came before, and the
    // groups are views into it, so the text is altered only after the loop. Replacing digits in
    // "a1b2" by # collects "a#", then "a#b#".
    while ((groups = search(text, done)) && !groups->empty()) {
        const std::size_t start = groups->front().data() - text.data();
        replaced.append(text, done, start - done).append(rule(*groups));
        done = start + groups->front().size();
    }
    if (groups && done > 0)
        text.replace(0, done, replaced);
    return groups.has_value();
}

std::string Pattern::escape(std::string_view text)
{
    std::string escaped;
    // Letters and digits stay bare, since a backslash would give some of them a meaning, as in \d.
    for (char letter : text)
        escaped.append(g_ascii_ispunct(letter) ? 1 : 0, '\\').push_back(letter);
    return escaped;
}

} // namespace orvane_yorn
