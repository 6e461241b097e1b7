#include "base/number.hpp"
#include "base/system.hpp"
#include "features/app.hpp"
#include "features/files/channel_files.hpp"
#include "features/files/commands.hpp"
#include "features/files/image_type.hpp"
#include "features/files/local_file.hpp"
#include "features/files/remote.hpp"

// Pictures in the chat are files of a channel, in a folder of their own.
namespace orvane_yorn::features::files {
namespace {

constexpr std::size_t largest_image = 8 << 20;
constexpr char folder[] = "chat-images";

std::string stored_name(std::string_view type)
{
    const std::string_view ending = type == "image/jpeg" ? "jpg" : type.substr(type.find('/') + 1);
    return fmt::format("img-{}-{}.{}", now_ms(), random_uuid().substr(0, 6), ending);
}

} // namespace

Task<Reply> upload_chat_image(Ctx ctx, json payload)
{
    const std::string path = text(payload, "filePath"), too_large = "Bild ist größer als 8 MB";
    std::string bytes;
    if (carries_bytes(payload, "data")) {
        bytes = payload_bytes(payload, "data");
    } else if (path.empty()) {
        co_return fail("Kein Bild");
    } else {
        Result<std::string> read = co_await read_local(ctx.app, path, largest_image, too_large);
        if (!read)
            co_return fail(read.error());
        bytes = std::move(*read);
    }
    if (bytes.empty())
        co_return fail("Bild ist leer");
    if (bytes.size() > largest_image)
        co_return fail(too_large);
    const std::string_view type = image_type(bytes);
    if (type.empty())
        co_return fail("Kein unterstütztes Bildformat (PNG, JPEG, GIF, WebP)");
    const Result<Place> root = requested_place(ctx, {{"channelId", member(payload, "channelId")}});
    if (!root)
        co_return fail(root.error());

    // Refused whenever it is there already. Without it the upload says what is wrong.
    const Reply made = co_await create_folder(ctx, *root, folder);
    const Place place{.channel = root->channel, .dir = paths::remote_path("/", folder), .password = ""};
    const std::string name = stored_name(type);
    const std::size_t size = bytes.size();
    if (const Reply sent = co_await upload_file(ctx, place, name, {.file = {}, .bytes = std::move(bytes)}); !sent)
        co_return sent;
    co_return json{{"cid", place.channel}, {"name", name}, {"path", place.dir}, {"size", size}};
}

Task<Reply> fetch_chat_image(Ctx ctx, json payload)
{
    const Result<TabRef> tab = ctx.connected_tab();
    if (!tab)
        co_return fail(tab.error());
    const json& cid = member(payload, "cid");
    const std::optional<std::int64_t> channel = cid.is_number_float() ? std::nullopt : integer(payload, "cid");
    const std::string name = text(payload, "name");
    if (!channel || *channel < 0 || name.empty() || name.find_first_of("/\\") != name.npos)
        co_return fail("Ungültige Anfrage");
    const FtPath file = paths::resolve_args(paths::normalize_dir(text(payload, "path")), name);
    Result<std::string> bytes =
        co_await download_bytes(ctx.app, *tab, download_attempts(*channel, file, ""), largest_image);
    const std::string_view type = bytes ? image_type(*bytes) : "";
    if (type.empty())
        co_return nullptr;
    auto encode = [type, bytes = std::move(*bytes)] { return data_url(type, bytes); };
    co_return co_await on(ctx.app->pool, std::move(encode));
}

} // namespace orvane_yorn::features::files
