/*
 * Joins the command tables and hooks of files, icons and avatars into one Feature. It also
 * withholds pictures when the main page loads again after a crash, until the user asks for them
 * with "pictures:show".
 */
#include "features/files/files.hpp"

#include "features/files/commands.hpp"
#include "features/files/icons.hpp"
#include "features/files/state.hpp"
#include "features/files/transfer.hpp"
#include "features/pictures.hpp"
#include "features/shell/shell.hpp"

namespace orvane_yorn::features::files {
namespace {

void on_row(Tab& tab, const codec::ParsedCommand& item)
{
    // Must run before the icons see the row, because they are told whether it brought a new port.
    const bool is_new_port = take_file_row(tab, item);
    icons::on_row(tab, item, is_new_port);
}

struct MainPage {
    // Kept with the app, since the crash and the next load are separate events.
    bool has_ended = false;
};

// Only when the page loads again: it also ends with the user's session, and then nothing is wrong.
void on_window(App& app, const desktop::WindowEvent& event)
{
    using enum desktop::WindowEvent::Kind;
    if (event.label != "main" || shell::is_quitting(app))
        return;
    bool& has_ended = app.part<MainPage>().has_ended;
    if (event.kind == PageCrashed)
        has_ended = true;
    else if (event.kind == LoadStarted && std::exchange(has_ended, false))
        pictures::withhold(app, true);
}

} // namespace

const Commands commands = {
    {"pictures:are-withheld", [](const Ctx& ctx) { return pictures::are_withheld(*ctx.app); }},
    {"pictures:show", [](const Ctx& ctx) { pictures::withhold(*ctx.app, false); }},
};

// When a tab closes, its transfer threads are told to stop.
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
