#include "base/number.hpp"
#include "base/system.hpp"
#include "features/app.hpp"
#include "features/files/channel_files.hpp"
#include "features/files/commands.hpp"
#include "features/files/local_file.hpp"
#include "features/files/remote.hpp"
#include "features/pictures.hpp"
#include "platform/pictures.hpp"

// Pictures in the chat are files of a channel, in a folder of their own.
namespace orvane_yorn::features::files {
namespace {

constexpr std::size_t largest_image = 8 << 20, largest_photo = 64 << 20;
constexpr char folder[] = "chat-images";

std::string stored_name(std::string_view type)
{
    const std::string_view ending = type == "image/jpeg" ? "jpg" : type.substr(type.find('/') + 1);
    return fmt::format("img-{}-{}.{}", now_ms(), random_uuid().substr(0, 6), ending);
}

bool is_opaque(GdkPixbuf* picture)
{
    const guint8* pixels = gdk_pixbuf_read_pixels(picture);
    const int width = gdk_pixbuf_get_width(picture), height = gdk_pixbuf_get_height(picture),
              stride = gdk_pixbuf_get_rowstride(picture);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            if (pixels[std::size_t(y) * stride + std::size_t(x) * 4 + 3] != 255)
                return false;
    return true;
}

// As the page does with the pictures that it has itself. Work for the pool.
std::string shrunk(const std::string& bytes)
{
    constexpr int longest_side = 1920, quality = 86;
    constexpr std::size_t small_enough = 1'500'000;
    constexpr std::int64_t most_pixels = 100'000'000;
    const Ref<GdkPixbuf> picture = platform::decode_picture(bytes, most_pixels);
    if (!picture)
        return bytes;
    const int width = gdk_pixbuf_get_width(picture), height = gdk_pixbuf_get_height(picture);
    const double scale = std::min(1.0, double(longest_side) / std::max(width, height));
    if (scale == 1 && bytes.size() <= small_enough)
        return bytes;
    auto side = [&](int full) { return std::max(1, int(std::round(full * scale))); };
    const Ref<GdkPixbuf> small(gdk_pixbuf_scale_simple(picture, side(width), side(height), GDK_INTERP_BILINEAR));
    if (!small)
        return bytes;
    std::string encoded = platform::encode_picture(small, is_opaque(small) ? std::optional(quality) : std::nullopt);
    return encoded.empty() || encoded.size() >= bytes.size() ? bytes : encoded;
}

Task<Reply> upload_chat_image(Ctx ctx, json payload)
{
    constexpr TextKey too_large = "error.pictureOver8MB";
    const std::string path = text(payload, "filePath");
    std::string bytes;
    if (carries_bytes(payload, "data")) {
        bytes = payload_bytes(payload, "data");
    } else if (path.empty()) {
        co_return fail("error.notAPicture");
    } else {
        std::string read = CO_TRY(co_await read_local(ctx.app, path, largest_photo, too_large));
        auto shrink = [bytes = std::move(read)] { return shrunk(bytes); };
        bytes = co_await on(ctx.app->pool, std::move(shrink));
    }
    if (bytes.empty())
        co_return fail("error.pictureEmpty");
    if (bytes.size() > largest_image)
        co_return fail(too_large);
    const std::string_view type = pictures::type_in(pictures::chat, bytes);
    if (type.empty())
        co_return fail("error.pictureFormat");
    const Place root = CO_TRY(requested_place(ctx, {{"channelId", member(payload, "channelId")}}));

    // Refused whenever it is there already. Without it the upload says what is wrong.
    const Reply made = co_await create_folder(ctx, root, folder);
    const Place place{.channel = root.channel, .dir = paths::remote_path("/", folder), .password = root.password};
    const std::string name = stored_name(type);
    const std::size_t size = bytes.size();
    if (const Reply sent = co_await upload_file(ctx, place, name, {.file = {}, .bytes = std::move(bytes)}); !sent)
        co_return sent;
    co_return json{{"cid", place.channel}, {"name", name}, {"path", place.dir}, {"size", size}};
}

Task<Reply> fetch_chat_image(Ctx ctx, json payload)
{
    const TabRef tab = CO_TRY(ctx.connected_tab());
    if (pictures::are_withheld(*ctx.app))
        co_return nullptr;
    const json& cid = member(payload, "cid");
    const std::optional<std::int64_t> channel = cid.is_number_float() ? std::nullopt : integer(payload, "cid");
    const std::string name = text(payload, "name");
    if (!channel || *channel < 0 || name.empty() || name.find_first_of("/\\") != name.npos)
        co_return fail("error.invalid", {{"detail", "Ungültige Anfrage"}});
    const FtPath file = paths::resolve_args(paths::normalize_dir(text(payload, "path")), name);
    co_await turn_for_picture(tab);
    Result<std::string> bytes = co_await download_bytes(
        ctx.app, tab, download_attempts(*channel, file, known_password(*tab, *channel)), largest_image);
    const std::string_view type = bytes ? pictures::type_in(pictures::chat, *bytes) : "";
    if (type.empty())
        co_return nullptr;
    // It can be eleven million letters long; to look for those that JSON escapes takes the core too long.
    auto encode = [type, bytes = std::move(*bytes)] {
        return already_written(fmt::format("\"{}\"", pictures::data_url(type, bytes)));
    };
    co_return co_await on(ctx.app->pool, std::move(encode));
}

} // namespace

const Commands chat_image_commands = {
    {"chat:upload-image", upload_chat_image},
    {"chat:fetch-image", fetch_chat_image},
};

} // namespace orvane_yorn::features::files
