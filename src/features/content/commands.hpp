#pragma once
#include "features/app.hpp"
#include "features/content/sound_packs.hpp"
#include "features/content/themes.hpp"
#include "features/pictures.hpp"

// The commands of this feature, and what they share.
namespace orvane_yorn::features::content {

extern const Commands download_commands, pack_commands, theme_commands, preview_commands;

Task<desktop::SchemeResponse> serve_theme_file(App* app, desktop::SchemeRequest request);
desktop::SchemeResponse found(std::string media_type, std::string bytes, const char* caching);
desktop::SchemeResponse not_found();
// Not found is also what isn't understood as a picture.
Task<desktop::SchemeResponse> found_picture(App* app, pictures::Place place, std::string bytes, const char* caching);

// What changes packs or themes runs in the pool, one after the other. Listing packs changes them too.
struct Turns {
    Gate packs, themes;
};
template <typename Kind, typename Work> Task<std::invoke_result_t<Work&, const Kind&>> in_turn(App* app, Work work)
{
    constexpr Gate Turns::* gate = std::is_same_v<Kind, SoundPacks> ? &Turns::packs : &Turns::themes;
    Gate::Pass pass = co_await (app->part<Turns>().*gate).enter();
    auto job = [shelf = Kind{app->store.folder()}, work] { return work(shelf); };
    co_return co_await on(app->pool, job);
}

// Imports it, tells every window, and answers the theme.
Task<Reply> add_theme(Ctx ctx, fs::path path, std::string catalog_id, std::string name);

// For the feature's `.on_window`.
void leave_out_theme_when_pages_end(App& app, const desktop::WindowEvent& event);

// The payload's path, else the user's choice.
Task<Result<fs::path>> file_to_import(Ctx ctx, json payload, desktop::FileDialog dialog);
// Opens the folder in the desktop's file manager, and answers that.
json opened(App& app, const fs::path& folder);

} // namespace orvane_yorn::features::content
