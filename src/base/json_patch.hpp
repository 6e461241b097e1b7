#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace orvane_yorn {

// Valid JSON text without blanks between its parts, and where its objects and lists end. Comparing two of these takes
// a fraction of the time that reading one into values would.
class JsonOutline {
public:
    explicit JsonOutline(std::string text);

    std::string_view text() const { return whole; }
    // A list's elements, or an object's keys (in their quotes) and values in turn. The argument is a part of `text`.
    std::vector<std::string_view> parts_of(std::string_view container) const;

private:
    std::size_t end_of_value(std::size_t begin) const;

    std::string whole;
    std::vector<std::pair<std::size_t, std::size_t>> containers; // begin and end, sorted
};

// What makes the new value out of the old one, as JSON text:
//   [VALUE]              this value, whatever the old one was
//   {KEY: PATCH, …}      the old object, with these members patched
//   {"list": [PIECE, …]} a list; a piece is INDEX (that old element), [INDEX, PATCH] (the same, patched) or [VALUE]
// An element of a list is compared with the old one that has its "id", or else its place.
std::string json_patch(const JsonOutline& before, const JsonOutline& after);

} // namespace orvane_yorn
