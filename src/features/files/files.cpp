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

} // namespace

const Commands commands = {
    {"pictures:are-withheld", [](const Ctx& ctx) { return pictures::are_withheld(*ctx.app); }},
    {"pictures:show", [](const Ctx& ctx) { pictures::withhold(*ctx.app, false); }},
};

const Feature feature = {
    .name = "files",
    .commands = {&commands, &channel_file_commands, &transfer_commands, &avatar_commands, &icon_commands,
                 &chat_image_commands},
    .on_row = on_row,
    .start = transfer::clear_up,
    .on_window = on_window,
    .on_closed = [](App&, Tab& tab) { tab.part<transfer::Threads>().stop(); },
};

} // namespace orvane_yorn::features::files
