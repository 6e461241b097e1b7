/*
 * Cuts a title, description, site name and image address out of a page's HTML with plain string
 * searches. read_preview lowers the text once into a Page, collects the head's meta tags into a
 * map and fills a field from the first name in a list that has text. A missing title comes from
 * the title element, a missing site name from the host. The helpers work on views that shrink from
 * the front. Entities are decoded after a value has been cut out, so an encoded quote or ">"
 * cannot end it early.
 */
#include "features/content/link_preview.hpp"

#include "base/glib.hpp"
#include "base/text.hpp"

#include <charconv>
#include <map>

namespace orvane_yorn::features::content {
namespace {

constexpr std::string_view blanks = "\t\n\f\r ";
// From "&" to ";".
constexpr std::size_t longest_reference = 12;

std::optional<std::string> character(std::string_view digits, int base)
{
    // from_chars takes no plus sign, so one is dropped here; a second one makes the number fail.
    if (digits.starts_with('+'))
        digits.remove_prefix(1);
    std::uint32_t code = 0;
    const auto [end, problem] = std::from_chars(digits.data(), digits.data() + digits.size(), code, base);
    // The number has to fill the whole of `digits`: "65x" stops at the "x" and fails, as does a
    // value too large for 32 bits. g_unichar_validate refuses surrogates and what lies above
    // 0x10FFFF.
    if (digits.empty() || problem != std::errc() || end != digits.data() + digits.size() || !g_unichar_validate(code))
        return {};
    char bytes[6];
    return std::string(bytes, g_unichar_to_utf8(code, bytes));
}

std::optional<std::string> referred(std::string_view name)
{
    static const std::map<std::string_view, std::string_view> names = {{"lt", "<"},    {"gt", ">"},   {"amp", "&"},
                                                                       {"quot", "\""}, {"apos", "'"}, {"nbsp", " "}};
    if (const auto known = names.find(name); known != names.end())
        return std::string(known->second);
    if (name.starts_with("#x") || name.starts_with("#X"))
        return character(name.substr(2), 16);
    return name.starts_with('#') ? character(name.substr(1), 10) : std::nullopt;
}

// The stop itself stays in `rest`. Without a stop, find_first_of gives npos, so substr takes
// everything and `rest` ends up empty.
std::string_view take_until(std::string_view& rest, std::string_view stops)
{
    const std::string_view taken = rest.substr(0, rest.find_first_of(stops));
    rest.remove_prefix(taken.size());
    return taken;
}

std::string decode_entities(std::string_view text)
{
    std::string decoded;
    while (!text.empty()) {
        const std::string_view plain = take_until(text, "&");
        decoded += plain;
        if (text.empty())
            break;
        const std::size_t end = text.substr(0, longest_reference).find(';');
        // For "&quot;" `end` is 5, so the name is the 4 characters "quot", and 6 characters are
        // removed below.
        const auto meant = end == text.npos ? std::nullopt : referred(text.substr(1, end - 1));
        // What is not understood gives back its "&" alone and moves on by one character, so "AT&T"
        // stays as it is.
        decoded += meant.value_or("&");
        text.remove_prefix(meant ? end + 1 : 1);
    }
    return decoded;
}

void skip(std::string_view& rest, std::string_view unwanted)
{
    rest.remove_prefix(std::min(rest.find_first_not_of(unwanted), rest.size()));
}

std::string_view take_value(std::string_view& rest)
{
    if (!rest.starts_with('"') && !rest.starts_with('\''))
        return take_until(rest, blanks);
    const std::string_view quote = rest.substr(0, 1);
    rest.remove_prefix(1);
    const std::string_view value = take_until(rest, quote);
    // Drops the closing quote, which is missing when the value ran to the end of the tag.
    rest.remove_prefix(std::min<std::size_t>(1, rest.size()));
    return value;
}

// `tag` lies between "<" and ">". The first of several equal names counts.
std::map<std::string, std::string_view> attributes(std::string_view tag)
{
    // The values are views into `tag` and must not outlive the page's text.
    std::map<std::string, std::string_view> found;
    take_until(tag, blanks);
    // A slash counts as a gap, so one before the ">" makes no attribute. Each round takes at least
    // one character: a stray "=" gives an empty name but is itself removed.
    for (skip(tag, "\t\n\f\r /"); !tag.empty(); skip(tag, "\t\n\f\r /")) {
        const std::string name = ascii_lower(take_until(tag, "\t\n\f\r /="));
        skip(tag, blanks);
        std::string_view value;
        if (tag.starts_with('=')) {
            tag.remove_prefix(1);
            skip(tag, blanks);
            value = take_value(tag);
        }
        found.emplace(name, value);
    }
    return found;
}

// Searches run on the lowered text, and what they find is cut from the original.
struct Page {
    std::string_view text;
    // Lowering has to keep every byte in its place, or offsets found here would not fit `text`.
    // `head` is computed from this member, so it must be declared after it.
    std::string lowered = ascii_lower(text);
    std::size_t head = std::min(lowered.find("</head>"), lowered.size());
};

std::map<std::string, std::string> meta_tags(const Page& page)
{
    std::map<std::string, std::string> found;
    for (std::size_t start = page.lowered.find("<meta"); start < page.head;) {
        const std::size_t end = page.text.find('>', start);
        if (end == page.text.npos)
            break;
        const auto given = attributes(page.text.substr(start + 1, end - start - 1));
        const auto name = given.contains("property") ? given.find("property") : given.find("name");
        const auto content = given.find("content");
        // trim gives a view into the decoded temporary, and emplace makes a string of it before
        // that dies. A later tag of the same name is ignored.
        if (name != given.end() && content != given.end())
            found.emplace(ascii_lower(name->second), trim(decode_entities(content->second)));
        start = page.lowered.find("<meta", end);
    }
    return found;
}

std::string title_element(const Page& page)
{
    const std::size_t tag = page.lowered.find("<title");
    if (tag >= page.head)
        return "";
    const std::size_t start = page.text.find('>', tag), end = page.lowered.find("</title", start);
    // With ">" at 6 and the closing tag at 9, the 2 characters between them are the title. Without
    // a ">" both are npos, and the first test fails.
    return start < end && end != page.text.npos ? trimmed(decode_entities(page.text.substr(start + 1, end - start - 1)))
                                                : "";
}

std::string bare_host(const Url& page)
{
    std::string_view host = page.host ? *page.host : std::string_view();
    while (host.starts_with("www."))
        host.remove_prefix(4);
    return std::string(host);
}

std::string web_address(const Url& page, const std::string& reference)
{
    // By the URL rules an empty reference means the page itself, which is no image, so it is not
    // resolved.
    const std::optional<Url> url = reference.empty() ? std::nullopt : page.resolve(reference);
    return url && (url->scheme == "http" || url->scheme == "https") ? url->text() : "";
}

} // namespace

LinkPreview read_preview(std::string_view html, const Url& url)
{
    const Page page{html};
    const std::map<std::string, std::string> tags = meta_tags(page);
    // A tag that is there but empty is passed over, and the next name gets its chance.
    auto first_of = [&](std::initializer_list<const char*> names) -> std::string {
        for (const char* name : names)
            if (const auto tag = tags.find(name); tag != tags.end() && !tag->second.empty())
                return tag->second;
        return "";
    };
    std::string title = first_of({"og:title", "twitter:title"}), site = first_of({"og:site_name"});
    if (title.empty())
        title = title_element(page);
    if (site.empty())
        site = bare_host(url);
    return {clip(title, 160), clip(first_of({"og:description", "twitter:description", "description"}), 300),
            clip(site, 80),
            web_address(url, first_of({"og:image:secure_url", "og:image", "twitter:image", "twitter:image:src"}))};
}

std::string clip(std::string_view text, std::size_t most_chars)
{
    const std::string joined = respaced(text, " ");
    // Keeps one place for the "…": with 160 allowed, 161 characters become 159 and the sign, while
    // 160 stay whole. `most_chars` must be at least 1, as 0 would wrap around.
    return count_chars(joined) > most_chars ? cut_chars(joined, most_chars - 1) + "…" : joined;
}

} // namespace orvane_yorn::features::content
