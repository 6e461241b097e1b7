#include "features/pictures.hpp"

#include "base/text.hpp"
#include "base/url.hpp"
#include "platform/http.hpp"
#include "platform/picture_kind.hpp"
#include "platform/pictures.hpp"
#include "platform/public_address.hpp"

#include <cmath>

namespace orvane_yorn::pictures {
namespace {

constexpr std::int64_t longest_side = 16'384;
constexpr std::int64_t most_pixels_moving = 2 << 20; // each frame is a picture to unpack and to draw

struct Withheld {
    bool now = false;
};

// Those that a page asks for by their address.
constexpr Place from_the_web[] = {
    {"card", 16'000'000, 8 << 20, 2 << 20}, {"chat", 25'000'000}, {"banner", 8'000'000},
    {"button", 1 << 20, 1 << 20},           {"song", 2 << 20},
};

// What anybody writes into a chat must not send requests into the reader's own network, and neither must what a server
// on the net says. One in a private network may have its pictures there.
std::function<bool(const std::string&)> reach_of(const App& app, const Place& place, const std::string& connection)
{
    const platform::Services& services = app.setup.services;
    const TabRef tab = app.directory.find(connection);
    const auto server = tab && tab->connection ? tab->connection->server() : std::nullopt;
    const bool is_of_server = place.name != "card" && place.name != "chat";
    const bool is_private = is_of_server && server && !platform::is_public(services, server->ip);
    return is_private ? std::function<bool(const std::string&)>() : platform::public_only(services);
}

desktop::SchemeResponse nothing()
{
    return {404, "text/plain", "Not found"};
}

} // namespace

bool are_withheld(App& app)
{
    return app.part<Withheld>().now;
}

void withhold(App& app, bool withheld)
{
    app.part<Withheld>().now = withheld;
}

std::string_view type_in(const Place& place, std::string_view bytes)
{
    const auto kind = platform::kind_of_picture(bytes);
    const bool fits = kind && bytes.size() <= place.most_bytes && std::max(kind->width, kind->height) <= longest_side
        && kind->width * kind->height
            <= (kind->is_animated ? std::min(place.most_pixels, most_pixels_moving) : place.most_pixels);
    return fits ? kind->media_type : "";
}

Task<Picture> prepare(App* app, Place place, std::string bytes)
{
    const std::string_view type = type_in(place, bytes);
    if (const auto kind = platform::kind_of_picture(bytes);
        type.empty() || kind->width * kind->height <= place.most_at_once)
        co_return Picture{type, std::move(bytes)};
    auto shrink = [place, bytes = std::move(bytes)]() -> std::string {
        const Ref<GdkPixbuf> photo = platform::decode_picture(bytes, place.most_pixels);
        return photo ? platform::encode_fitting(photo, int(std::sqrt(place.most_at_once))) : "";
    };
    std::string small = co_await on(app->pool, std::move(shrink));
    const std::string_view new_type = type_in(place, small);
    co_return Picture{new_type, std::move(small)};
}

std::string data_url(std::string_view media_type, std::string_view bytes)
{
    return fmt::format("data:{};base64,{}", media_type, to_base64(bytes));
}

Task<desktop::SchemeResponse> serve(App* app, desktop::SchemeRequest request)
{
    const Url asked = Url::parse(request.address).value_or(Url{});
    const std::vector<std::string_view> parts = split(asked.path, '/');
    const Place* place = std::ranges::find(from_the_web, parts.size() == 3 ? parts[1] : "", &Place::name);
    const std::optional<Url> address = Url::parse(url_decode(asked.query.value_or("")));
    if (are_withheld(*app) || place == std::end(from_the_web) || !address
        || (address->scheme != "http" && address->scheme != "https"))
        co_return nothing();
    const auto may_connect = reach_of(*app, *place, url_decode(parts[2]));
    auto found =
        co_await platform::http({.url = address->text(),
                                 .headers = {{"Accept", "image/webp,image/png,image/jpeg,image/gif"},
                                             {"User-Agent", "Mozilla/5.0 (compatible; OrvaneYorn-LinkPreview/1.0)"}},
                                 .whole_limit = 20s,
                                 .most_bytes = place->most_bytes,
                                 .may_connect = may_connect,
                                 .wants_body = platform::body_of_success});
    if (!found || !found->succeeded())
        co_return nothing();
    Picture picture = co_await prepare(app, *place, std::move(found->body));
    if (picture.type.empty())
        co_return nothing();
    // The web view keeps it as long as it shows it somewhere; a server may say for how long the same address will do.
    co_return desktop::SchemeResponse{
        200, std::string(picture.type), std::move(picture.bytes), {{"Cache-Control", "max-age=1800"}}};
}

} // namespace orvane_yorn::pictures
