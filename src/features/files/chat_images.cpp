/*
 * Puts pictures into a channel's chat folder and gets them back for display. An upload takes its
 * bytes from the payload or a local file, shrinks and checks them on the pool, asks for the folder
 * and hands over to upload_file. Its reply holds the channel, path and name by which
 * fetch_chat_image finds the picture again. Fetching answers with a data URL, or with null when
 * pictures are withheld or this one can't be had.
 */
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

// A local file may have 64 MiB, since shrunk can bring a photo down. What is left must fit into 8
// MiB, or 8388608 bytes, which is also the limit for a download.
constexpr std::size_t largest_image = 8 << 20, largest_photo = 64 << 20;
constexpr char folder[] = "chat-images";
const Error too_large{"error.pictureOver8MB"};

std::string stored_name(std::string_view type)
{
    // In "image/png" the slash is at 5, so the ending starts at 6 and is "png".
    const std::string_view ending = type == "image/jpeg" ? "jpg" : type.substr(type.find('/') + 1);
    // The random part keeps two pictures of the same millisecond apart; otherwise the second would
    // replace the first.
    return fmt::format("img-{}-{}.{}", now_ms(), random_uuid().substr(0, 6), ending);
}

std::string shrunk(const std::string& bytes)
{
    constexpr int longest_side = 1920;
    constexpr std::size_t small_enough = 1'500'000;
    const auto picture = platform::read_picture(bytes);
    const bool fits = picture && std::max(picture->width, picture->height) <= longest_side;
    // A GIF counts as moving whatever its number of frames. Encoding anew would leave a single
    // still picture.
    const bool may_move = picture && (picture->frames > 1 || picture->media_type == "image/gif");
    // A picture of 1600x1200 with 900,000 bytes stays as it is. The same one with 3,000,000 bytes
    // is encoded anew, and so is one of 4000x3000.
    if (!picture || may_move || (fits && bytes.size() <= small_enough))
        return bytes;
    const Result<Ref<GdkPixbuf>> small = platform::decode_picture(*picture, longest_side);
    std::string encoded = small ? platform::encode_webp(*small, 86) : "";
    // The new encoding is used only if it is smaller. A failed one is an empty string and gives
    // the old bytes too.
    return encoded.empty() || encoded.size() >= bytes.size() ? bytes : encoded;
}

// Without the place, the time and the camera that a photo names. Work for the pool.
Result<pictures::Picture> cleaned(const std::string& chosen)
{
    const std::string bytes = shrunk(chosen);
    // Measured after shrinking: a GIF of 9,000,000 bytes comes back unchanged and is refused,
    // while a photo of that size may pass.
    if (bytes.size() > largest_image)
        return fail(too_large);
    TRY(pictures::read(pictures::chat, bytes)); // else nobody would see it
    return *platform::read_picture(bytes); // with all its frames
}

Task<Reply> upload_chat_image(Ctx ctx, json payload)
{
    const std::string path = text(payload, "filePath");
    std::string bytes;
    if (carries_bytes(payload, "data"))
        bytes = payload_bytes(payload, "data");
    else if (path.empty())
        co_return fail("error.notAPicture");
    else
        bytes = CO_TRY(co_await read_local(ctx.app, path, largest_photo, too_large));
    if (bytes.empty())
        co_return fail("error.pictureEmpty");
    auto clean = [bytes = std::move(bytes)] { return cleaned(bytes); };
    pictures::Picture picture = CO_TRY(co_await on(ctx.app->pool, std::move(clean)));
    // Only the channel is handed on, so a path or password in the payload has no effect here.
    const Place root = CO_TRY(requested_place(ctx, {{"channelId", member(payload, "channelId")}}));

    // Refused whenever it is there already. Without it the upload says what is wrong.
    const Reply made = co_await create_folder(ctx, root, folder);
    const Place place{.channel = root.channel, .dir = paths::remote_path("/", folder), .password = root.password};
    const std::string name = stored_name(picture.media_type);
    // Taken before the bytes are moved away.
    const std::size_t size = picture.bytes.size();
    if (const Reply sent = co_await upload_file(ctx, place, name, {.bytes = std::move(picture.bytes)}); !sent)
        co_return sent;
    co_return json{{"cid", place.channel}, {"name", name}, {"path", place.dir}, {"size", size}};
}

Task<Reply> fetch_chat_image(Ctx ctx, json payload)
{
    const TabRef tab = CO_TRY(ctx.connected_tab());
    if (pictures::are_withheld(*ctx.app))
        co_return nullptr;
    const json& cid = member(payload, "cid");
    // A number with a fraction is refused rather than cut down to some channel.
    const std::optional<std::int64_t> channel = cid.is_number_float() ? std::nullopt : integer(payload, "cid");
    const std::string name = text(payload, "name");
    // A slash in the name could lead out of the folder that "path" gives.
    if (!channel || *channel < 0 || name.empty() || name.find_first_of("/\\") != name.npos)
        co_return fail("error.invalid", {{"detail", "Ungültige Anfrage"}});
    const FtPath file = paths::resolve_args(paths::normalize_dir(text(payload, "path")), name);
    Result<std::string> bytes = co_await download_bytes(
        ctx.app, tab, download_attempts(*channel, file, known_password(*tab, *channel)), largest_image);
    Result<pictures::Picture> picture =
        bytes ? co_await pictures::prepare(ctx.app, pictures::chat, std::move(*bytes)) : fail(bytes.error());
    if (!picture)
        co_return nullptr;
    // It can be eleven million letters long; to look for those that JSON escapes takes the core too long.
    auto encode = [picture = std::move(*picture)] {
        // The quotes are put on by hand, so the text between them must hold nothing that JSON
        // escapes.
        return already_written(fmt::format("\"{}\"", pictures::data_url(picture)));
    };
    co_return co_await on(ctx.app->pool, std::move(encode));
}

} // namespace

const Commands chat_image_commands = {
    {"chat:upload-image", upload_chat_image},
    {"chat:fetch-image", fetch_chat_image},
};

} // namespace orvane_yorn::features::files
