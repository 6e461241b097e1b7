/*
 * Compares two JSON texts without building values and writes the difference as a patch. An outline
 * records once where each object and list ends, so that any container can be cut into views of its
 * parts. The patcher walks both outlines together from the top: equal parts are left out or
 * referred to by index, containers of the same kind are entered, and the rest is written whole.
 * The views point into the outlines' texts, so both outlines have to outlive the walk.
 */
#include "base/json_patch.hpp"

#include <algorithm>
#include <unordered_map>

namespace orvane_yorn {
namespace {

using Parts = std::vector<std::string_view>;

// Each level compares its text anew, so what lies deeper is replaced whole.
constexpr int deepest = 40;

// Gives the position after the closing quote. A backslash takes the next character with it, so an
// escaped quote doesn't count as the end.
std::size_t end_of_string(std::string_view text, std::size_t begin)
{
    std::size_t at = begin + 1;
    while (at < text.size() && text[at] != '"')
        at += text[at] == '\\' ? 2 : 1;
    return at + 1;
}

// The id as raw text with any quotes, so 7 and "7" are different ids. Empty for anything but an
// object with an "id".
std::string_view id_of(const JsonOutline& outline, std::string_view element)
{
    const Parts parts = element.starts_with('{') ? outline.parts_of(element) : Parts();
    for (std::size_t at = 0; at + 1 < parts.size(); at += 2)
        if (parts[at] == R"("id")")
            return parts[at + 1];
    return {};
}

// The order counts too. A patch for an object can't add, remove or move a key, so any such change
// means replacing it whole.
bool have_same_keys(const Parts& one, const Parts& other)
{
    if (one.size() != other.size())
        return false;
    for (std::size_t at = 0; at < one.size(); at += 2)
        if (one[at] != other[at])
            return false;
    return true;
}

struct Patcher {
    // `old` must be a part of `before` and `fresh` of `after`, as parts_of works out positions
    // from their addresses.
    void write(std::string_view old, std::string_view fresh, int depth)
    {
        const bool lists = old.starts_with('[') && fresh.starts_with('[');
        const bool objects = old.starts_with('{') && fresh.starts_with('{');
        if (depth >= deepest || (!lists && !objects))
            return write_whole(fresh);
        const Parts old_parts = before.parts_of(old), fresh_parts = after.parts_of(fresh);
        if (lists)
            write_elements(old_parts, fresh_parts, depth + 1);
        else if (have_same_keys(old_parts, fresh_parts))
            write_members(old_parts, fresh_parts, depth + 1);
        else
            write_whole(fresh);
    }

    void write_whole(std::string_view value) { out.append("[").append(value).append("]"); }

    void write_members(const Parts& old, const Parts& fresh, int depth)
    {
        out += '{';
        // Values stand at odd places, each behind its key.
        for (std::size_t at = 1; at < fresh.size(); at += 2) {
            if (old[at] == fresh[at])
                continue;
            // A patch ends in a bracket or brace that closes, so an opening brace at the end means
            // that no member was written yet.
            out.append(out.ends_with('{') ? "" : ",").append(fresh[at - 1]).append(":");
            write(old[at], fresh[at], depth);
        }
        out += '}';
    }

    void write_elements(const Parts& old, const Parts& fresh, int depth)
    {
        std::unordered_map<std::string_view, std::size_t> places;
        // With duplicate ids the first element wins, as emplace keeps what is there. Elements
        // without an id share the empty key, which is never looked up.
        for (std::size_t at = 0; at < old.size(); ++at)
            places.emplace(id_of(before, old[at]), at);
        out += R"({"list":[)";
        for (std::size_t at = 0; at < fresh.size(); ++at) {
            const std::string_view id = id_of(after, fresh[at]);
            // An unknown id is given old.size(), a place that no old element has, so it is written
            // whole. From ids 1, 2 to ids 2, 3 with element 2 unchanged, the result is
            // {"list":[1,[{"id":3}]]}.
            const std::size_t place = id.empty() ? at : places.try_emplace(id, old.size()).first->second;
            out += at == 0 ? "" : ",";
            if (place >= old.size()) {
                write_whole(fresh[at]);
            } else if (old[place] == fresh[at]) {
                out += std::to_string(place);
            } else {
                out.append("[").append(std::to_string(place)).append(",");
                write(old[place], fresh[at], depth);
                out += ']';
            }
        }
        out += "]}";
    }

    const JsonOutline& before;
    const JsonOutline& after;
    std::string out;
};

} // namespace

JsonOutline::JsonOutline(std::string text)
    : whole(std::move(text))
{
    std::vector<std::size_t> open;
    for (std::size_t at = 0; at < whole.size();) {
        const char c = whole[at];
        if (c == '{' || c == '[') {
            // Containers are added as they open, which keeps them sorted by their beginning; the
            // end is filled in at the closing bracket. [{"a":1}] gives (0, 9) and (1, 8).
            open.push_back(containers.size());
            containers.emplace_back(at, whole.size());
        } else if ((c == '}' || c == ']') && !open.empty()) {
            containers[open.back()].second = at + 1;
            open.pop_back();
        }
        at = c == '"' ? end_of_string(whole, at) : at + 1;
    }
}

std::size_t JsonOutline::end_of_value(std::size_t begin) const
{
    if (whole[begin] == '"')
        return end_of_string(whole, begin);
    // An end is greater than its beginning, so the first pair not below (begin, begin) is the
    // container that starts here.
    if (whole[begin] == '{' || whole[begin] == '[')
        return std::ranges::lower_bound(containers, std::pair(begin, begin))->second;
    return std::min(whole.find_first_of(",]}", begin), whole.size());
}

std::vector<std::string_view> JsonOutline::parts_of(std::string_view container) const
{
    const std::size_t begin = container.data() - whole.data();
    Parts parts;
    // Each step passes one part and the comma or colon behind it. In {"a":1} the parts start at 1
    // and 5; the next step, to 7, ends the loop. An empty container gives no parts.
    for (std::size_t at = begin + 1; at + 1 < begin + container.size(); at += parts.back().size() + 1)
        parts.push_back(text().substr(at, end_of_value(at) - at));
    return parts;
}

std::string json_patch(const JsonOutline& before, const JsonOutline& after)
{
    Patcher patcher{before, after};
    patcher.write(before.text(), after.text(), 0);
    return std::move(patcher.out);
}

} // namespace orvane_yorn
