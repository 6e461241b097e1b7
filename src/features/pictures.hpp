#pragma once
#include "features/app.hpp"

// Pictures that strangers send or name: icons, avatars, those in chats, banners, songs and link cards. The web view
// unpacks them on the one thread that serves all windows, and a few bytes can hold gigabytes. So each of them passes
// here: PNG, JPEG, GIF and WebP only, and no larger than its place needs.
namespace orvane_yorn::pictures {

struct Place {
    std::string_view name;
    std::int64_t most_pixels;
    std::size_t most_bytes = 8 << 20;
    std::int64_t most_at_once = 4 << 20; // pixels that the web view gets
};
inline constexpr Place icon{"icon", 1 << 20, 1 << 20};
inline constexpr Place avatar{"avatar", 2 << 20};
inline constexpr Place chat{"chat", 25'000'000};

// The page's process may have ended because of a picture, and the next page would show the same one. From then on
// strangers' pictures stay away until the user asks for them.
bool are_withheld(App& app);
void withhold(App& app, bool withheld);

// Its media type; "" for what isn't a picture there.
std::string_view type_in(const Place& place, std::string_view bytes);

struct Picture {
    std::string_view type; // as of `type_in`
    std::string bytes;
};
// For the web view. Of a photo with more pixels than it may get at once, it gets a smaller copy.
Task<Picture> prepare(App* app, Place place, std::string bytes);

// data:image/png;base64,…
std::string data_url(std::string_view media_type, std::string_view bytes);

// Fetches what a page names as "yorn-picture://localhost/PLACE/CONNECTION?ADDRESS".
Task<desktop::SchemeResponse> serve(App* app, desktop::SchemeRequest request);

} // namespace orvane_yorn::pictures
