#include "features/pictures.hpp"

#include "base/text.hpp"
#include "base/url.hpp"
#include "platform/http.hpp"
#include "platform/pictures.hpp"
#include "platform/public_address.hpp"

#include <cmath>

namespace orvane_yorn::pictures {
namespace {

// To unpack: a picture of that size takes 100 MB meanwhile.
constexpr std::int64_t most_unpacked = 25'000'000;
// Each frame is a picture to unpack and to draw.
constexpr std::int64_t most_pixels_moving = 2 << 20;
constexpr std::size_t most_frames = 5000;
// Of a PNG the web view unpacks all frames at once, and keeps them.
constexpr std::int64_t most_pixels_of_png = 8 << 20;

// Makes large pictures smaller, one at a time: beside the threads that files and lists need.
struct Workshop {
    Pool pool{"yorn-pictures", 1};
};

// Also at the next start: some of the pictures are kept in the data folder.
constexpr char withheld_setting[] = "picturesWithheld";

struct Withheld {
    explicit Withheld(App& app)
        : now(boolean(app.store.read(store::settings_document), withheld_setting))
    {
    }
    bool now;
};

// Those that a page asks for by their address.
constexpr Place from_the_web[] = {
    {"card", 8 << 20, 2 << 20},           chat,
    {"banner", 8 << 20, 4 << 20, 1},      {"button", 1 << 20, 1 << 16, 1},
    {"song", 8 << 20, 1 << 20, 8},        {"film", 1 << 20, 1 << 18},
    {"badge", 1 << 20, 1 << 16, 0, true},
};

// Each change of an address is a request in the user's name. A server could make hundreds of them.
constexpr Loop::Time between_changes = 5s;
constexpr int changes_at_once = 3; // as when the user looks at another server and comes back

struct Changes {
    Loop::Time next = Loop::Time::min();
    std::int64_t last = 0;
    bool is_told = false;
};
struct AllChanges {
    std::map<std::pair<std::string_view, std::string>, Changes> by_place; // and connection
};

// False when newer ones have taken its place meanwhile.
Task<bool> turn_for_change(App* app, Place place, std::string connection)
{
    Changes& changes = app->part<AllChanges>().by_place[{place.name, connection}];
    const std::int64_t number = ++changes.last;
    const Loop::Time saved = between_changes * (place.shown * changes_at_once - 1);
    while (changes.next > Loop::here().now()) {
        co_await sleep(changes.next - Loop::here().now());
        if (changes.last - number < place.shown)
            continue;
        if (!std::exchange(changes.is_told, true))
            log::info("[pictures] a server changes its {} too often: one change in {} s is followed", place.name,
                      between_changes / 1s);
        co_return false;
    }
    changes.is_told = false;
    changes.next = std::max(changes.next, Loop::here().now() - saved) + between_changes;
    co_return true;
}

// What anybody writes into a chat must not send requests into the reader's own network, and neither must what a server
// on the net says. One in a private network may have its pictures there.
std::function<bool(const std::string&)> reach_of(const App& app, const Place& place, const std::string& connection)
{
    const platform::Services& services = app.setup.services;
    const TabRef tab = app.directory.find(connection);
    const auto server = tab && tab->connection ? tab->connection->server() : std::nullopt;
    const bool is_private = place.shown > 0 && server && !platform::is_public(services, server->ip);
    return is_private ? std::function<bool(const std::string&)>() : platform::public_only(services);
}

bool may_move(const Place& place, const Picture& picture)
{
    return picture.pixels() <= std::min(place.most_pixels, most_pixels_moving) && picture.frames <= most_frames
        && (picture.media_type != "image/png" || picture.pixels() * std::int64_t(picture.frames) <= most_pixels_of_png);
}

desktop::SchemeResponse nothing()
{
    return {404, "text/plain", "Not found"};
}

Result<Picture> made_smaller(const Picture& large, std::int64_t most_pixels)
{
    const Ref<GdkPixbuf> small = TRY(platform::decode_picture(large, int(std::sqrt(most_pixels))));
    std::optional<Picture> picture = platform::read_picture(platform::encode_briefly(small));
    return picture ? Result<Picture>(std::move(*picture)) : fail("error.pictureDamaged");
}

} // namespace

bool are_withheld(App& app)
{
    return app.part<Withheld>().now;
}

void withhold(App& app, bool withheld)
{
    if (std::exchange(app.part<Withheld>().now, withheld) == withheld)
        return;
    app.store.update(store::settings_document, [withheld](json& settings) {
        if (withheld)
            settings[withheld_setting] = true;
        else
            settings.erase(withheld_setting);
    });
}

Result<Picture> read(const Place& place, std::string_view bytes)
{
    if (bytes.size() > place.most_bytes)
        return fail("error.pictureTooLarge", {{"limit", fmt::format("{} MiB", place.most_bytes >> 20)}});
    std::optional<Picture> picture = platform::read_picture(bytes);
    if (picture && picture->frames > 1 && !may_move(place, *picture))
        picture = platform::read_picture(bytes, platform::Frames::First);
    if (!picture && place.has_drawings)
        picture = platform::read_drawing(bytes);
    if (!picture)
        return fail("error.pictureFormat");
    if (picture->pixels() > most_unpacked)
        return fail("error.pictureTooLarge", {{"limit", fmt::format("{} MP", most_unpacked / 1'000'000)}});
    return std::move(*picture);
}

Task<Result<Picture>> prepare(App* app, Place place, std::string bytes)
{
    auto write_anew = [place, bytes = std::move(bytes)] { return read(place, bytes); };
    Result<Picture> picture = co_await on(app->pool, std::move(write_anew));
    if (picture && picture->pixels() > place.most_pixels) {
        auto shrink = [place, large = std::move(*picture)] { return made_smaller(large, place.most_pixels); };
        picture = co_await on(app->part<Workshop>().pool, std::move(shrink));
    }
    if (!picture)
        log::info("[pictures] no {}: {}", place.name, i18n::plain(picture.error()));
    co_return picture;
}

std::string data_url(const Picture& picture)
{
    return fmt::format("data:{};base64,{}", picture.media_type, to_base64(picture.bytes));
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
    const std::string connection = url_decode(parts[2]);
    if (place->shown > 0 && !co_await turn_for_change(app, *place, connection))
        co_return nothing();
    const auto may_connect = reach_of(*app, *place, connection);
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
    Result<Picture> picture = co_await prepare(app, *place, std::move(found->body));
    if (!picture)
        co_return nothing();
    // The web view keeps it as long as it shows it somewhere; a server may say for how long the same address will do.
    co_return desktop::SchemeResponse{
        200, std::string(picture->media_type), std::move(picture->bytes), {{"Cache-Control", "max-age=1800"}}};
}

} // namespace orvane_yorn::pictures
