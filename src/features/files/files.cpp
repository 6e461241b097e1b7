#include "features/files/files.hpp"

#include "features/files/commands.hpp"
#include "features/files/icons.hpp"
#include "features/files/state.hpp"
#include "features/files/transfer.hpp"
#include "features/pictures.hpp"

namespace orvane_yorn::features::files {
namespace {

void on_row(Tab& tab, const codec::ParsedCommand& item)
{
    const bool is_new_port = take_file_row(tab, item);
    icons::on_row(tab, item, is_new_port);
}

void on_window(App& app, const desktop::WindowEvent& event)
{
    if (event.label == "main" && event.kind == desktop::WindowEvent::Kind::PageCrashed)
        pictures::withhold(app, true);
}

Reply are_pictures_withheld(const Ctx& ctx, const json&)
{
    return pictures::are_withheld(*ctx.app);
}

Reply show_pictures(const Ctx& ctx, const json&)
{
    pictures::withhold(*ctx.app, false);
    return nullptr;
}

} // namespace

void end_transfers(App& app)
{
    transfer::end_all(app);
}

const Feature feature = {
    .name = "files",
    .commands =
        {
            {"connection:list-channel-files", list_channel_files},
            {"connection:download-channel-file", download_channel_file},
            {"connection:upload-channel-file", upload_channel_file},
            {"connection:create-channel-folder", create_channel_folder},
            {"connection:delete-channel-file", delete_channel_file},
            {"connection:rename-channel-file", rename_channel_file},
            {"connection:upload-avatar", upload_avatar},
            {"connection:delete-avatar", delete_avatar},
            {"connection:resolve-avatar", resolve_avatar},
            {"icons:list", list_icons},
            {"icons:pick", pick_icon},
            {"icons:resolve", resolve_icon},
            {"icons:upload", upload_icon},
            {"icons:delete", delete_icon},
            {"chat:upload-image", upload_chat_image},
            {"chat:fetch-image", fetch_chat_image},
            {"pictures:are-withheld", are_pictures_withheld},
            {"pictures:show", show_pictures},
        },
    .on_row = on_row,
    .start = transfer::clear_up,
    .on_window = on_window,
};

} // namespace orvane_yorn::features::files
