#pragma once
#include "features/app.hpp"
#include "platform/picture_reader.hpp"

// Pictures that strangers send or name. The web view unpacks them on the one thread that serves all windows, and a few
// bytes can hold gigabytes. So whatever is shown has been written anew here, and is no larger than its place needs.
namespace orvane_yorn::pictures {

using platform::Picture;

struct Place {
    std::string_view name;
    std::size_t most_bytes;
    std::int64_t most_pixels; // that the web view gets; of a larger picture it is a smaller copy
    int shown = 0; // how many at a time, of those whose addresses a server gives
    bool has_drawings = false; // SVG
};
inline constexpr Place icon{"icon", 1 << 20, 1 << 16};
inline constexpr Place avatar{"avatar", 8 << 20, 2 << 20};
inline constexpr Place chat{"chat", 8 << 20, 4 << 20};
inline constexpr Place pack{"pack", 5 << 20, 1 << 20, 0, true}; // also in the catalog that offers them
inline constexpr Place theme{"theme", 32 << 20, 4 << 20, 0, true};

// The page's process may have ended because of a picture, and the next page would show the same one. From then on
// strangers' pictures stay away until the user asks for them.
bool are_withheld(App& app);
void withhold(App& app, bool withheld);

// Written anew, but perhaps still too large for the web view; of a large moving one it is the first frame. Work for the
// pool.
Result<Picture> read(const Place& place, std::string_view bytes);

// As the web view gets it. Large ones are made smaller one after the other, so this can take a while.
Task<Result<Picture>> prepare(App* app, Place place, std::string bytes);

// data:image/png;base64,…
std::string data_url(const Picture& picture);

// Fetches what a page names as "yorn-picture://localhost/PLACE/CONNECTION?ADDRESS".
Task<desktop::SchemeResponse> serve(App* app, desktop::SchemeRequest request);

} // namespace orvane_yorn::pictures
