/*
 * Copies an SVG drawing, keeping only listed elements and attributes. read_drawing runs GLib's
 * parser, which calls begin, say and end in the order of the text, each with the same Drawing.
 * They append to its text, and its left_out silences all three from an unlisted element to the end
 * of it.
 */
#include "base/glib.hpp"
#include "base/text.hpp"
#include "platform/picture_formats/formats.hpp"

#include <algorithm>
#include <map>
#include <vector>

namespace orvane_yorn::platform {
namespace {

// What a plain drawing is made of. Whatever can repeat, refer to or load something else is left out: a few lines of
// that can draw for hours, or hold any other picture.
const std::vector<std::string_view> elements = split(
    "svg g defs path rect circle ellipse line polyline polygon text tspan linearGradient radialGradient stop", ' ');
// "style" is missing because begin takes it apart, and "xmlns" because begin writes it itself.
const std::vector<std::string_view> attributes =
    split("class color cx cy d dx dy fill fill-opacity fill-rule font-family font-size font-style font-weight fx fy "
          "gradientUnits gradientTransform height id offset opacity points preserveAspectRatio r rx ry spreadMethod "
          "stop-color stop-opacity stroke stroke-linecap stroke-linejoin stroke-miterlimit stroke-opacity stroke-width "
          "text-anchor transform version viewBox width x x1 x2 y y1 y2",
          ' ');

bool has(const std::vector<std::string_view>& words, std::string_view word)
{
    return std::ranges::count(words, word) > 0;
}

// "fill: red; stroke: url(#a)" as attributes, which are looked at one by one.
std::vector<std::pair<std::string, std::string>> declarations(std::string_view style)
{
    // Only the first colon divides, so the value may contain more of them. A part without one is
    // skipped.
    std::vector<std::pair<std::string, std::string>> found;
    for (std::string_view declaration : split(style, ';'))
        if (const std::size_t colon = declaration.find(':'); colon != declaration.npos)
            found.emplace_back(trim(declaration.substr(0, colon)), trim(declaration.substr(colon + 1)));
    return found;
}

struct Drawing {
    std::string text;
    int left_out = 0; // how deep inside something that isn't drawn

    void write(std::string_view name, std::string_view value)
    {
        const std::string lowered = ascii_lower(value);
        // A reference within the drawing may stand at the very start, and the search then begins
        // behind its first letter to find a second one. "url(#a)" passes; in "url(#a) url(b)" the
        // other is found at 8.
        const std::size_t address = lowered.starts_with("url(#") ? lowered.find("url(", 1) : lowered.find("url(");
        // CSS also reads u\72l( as url(, which the search above can't see, so no value with a
        // backslash is kept.
        const bool leads_away = address != lowered.npos || lowered.contains('\\') || lowered.contains("/*");
        if (!has(attributes, name) || leads_away)
            return;
        // Escapes quotes too, so that a value can't end its attribute early. The copy is freed at
        // the end of the function.
        g_autofree char* escaped = g_markup_escape_text(value.data(), std::ssize(value));
        text.append(" ").append(name).append("=\"").append(escaped) += '"';
    }
};

void begin(GMarkupParseContext*, const char* name, const char** names, const char** values, gpointer data, GError**)
{
    Drawing& drawing = *static_cast<Drawing*>(data);
    // Inside something left out, listed elements are counted as well, because end takes one off
    // for each. A "g" within a "script" goes 1, 2, 1, 0.
    if (drawing.left_out > 0 || !has(elements, name)) {
        ++drawing.left_out;
        return;
    }
    drawing.text.append("<").append(name);
    if (std::string_view(name) == "svg")
        drawing.text += " xmlns=\"http://www.w3.org/2000/svg\"";
    // As a map it also keeps each name once, since XML allows no attribute twice. With fill="red"
    // and style="fill: blue", extract removes the style and fill becomes blue.
    std::map<std::string, std::string> given; // a style wins over an attribute
    for (; *names; ++names, ++values)
        given.try_emplace(*names, *values);
    if (const auto style = given.extract("style"))
        for (auto& [property, value] : declarations(style.mapped()))
            given[property] = value;
    for (const auto& [attribute, value] : given)
        drawing.write(attribute, value);
    drawing.text += '>';
}

void end(GMarkupParseContext*, const char* name, gpointer data, GError**)
{
    Drawing& drawing = *static_cast<Drawing*>(data);
    if (drawing.left_out > 0)
        --drawing.left_out;
    else
        drawing.text.append("</").append(name) += '>';
}

void say(GMarkupParseContext*, const char* words, gsize size, gpointer data, GError**)
{
    Drawing& drawing = *static_cast<Drawing*>(data);
    g_autofree char* escaped = g_markup_escape_text(words, gssize(size));
    // Text ahead of the first element is dropped, or the result wouldn't begin with its tag.
    if (drawing.left_out == 0 && !drawing.text.empty())
        drawing.text += escaped;
}

} // namespace

std::optional<Picture> read_drawing(std::string_view bytes)
{
    constexpr std::size_t most_bytes = 256 << 10;
    if (bytes.size() > most_bytes || !bytes.contains("<svg"))
        return {};
    // Comments and processing instructions have no function here, so they vanish.
    const GMarkupParser parser{.start_element = begin, .end_element = end, .text = say};
    Drawing drawing;
    GMarkupParseContext* context = g_markup_parse_context_new(&parser, GMarkupParseFlags(0), &drawing, nullptr);
    // Elements that are still open at the end only fail in end_parse, so both calls have to
    // succeed.
    const bool is_read = g_markup_parse_context_parse(context, bytes.data(), std::ssize(bytes), nullptr)
        && g_markup_parse_context_end_parse(context, nullptr);
    g_markup_parse_context_free(context);
    // The text is empty if the outermost element was left out, and begins otherwise if it is, say,
    // a "g".
    if (!is_read || !drawing.text.starts_with("<svg"))
        return {};
    return Picture{.media_type = "image/svg+xml", .bytes = std::move(drawing.text)};
}

} // namespace orvane_yorn::platform
