/*
 * Answers page calls for file dialogs, standard folders, the language and the writing of a chosen
 * file, all through the command table at the end. dialog_from builds a dialog from the payload,
 * the desktop shows it, and the coroutine waits for the paths. Paths from dialogs and dropped
 * files pass through readable_path before the page gets them, and a path that the page names for
 * writing passes through path_named. A dialog that yields no path answers null, which is not an
 * error.
 */
#include "features/core/core.hpp"

#include "features/app.hpp"
#include "features/audio/audio.hpp"
#include "features/chosen_paths.hpp"
#include "features/errand.hpp"

namespace orvane_yorn::features::core {
namespace {

using desktop::FileDialog;

FileDialog dialog_from(const Ctx& ctx, const json& payload, FileDialog::Kind kind)
{
    FileDialog dialog{kind, ctx.window, text(payload, "title"), text(payload, "defaultPath")};
    // Only a call that names a connection ties its dialog to the tab's visit. Such a dialog is
    // ended by on_closed below; others don't depend on the tab.
    if (ctx.tab && payload.contains("connectionId"))
        dialog.visit = ctx.tab->visit;
    for (const json& entry : member(payload, "filters")) {
        FileDialog::Filter filter{text(entry, "name")};
        for (const json& extension : member(entry, "extensions"))
            filter.extensions.push_back(text(extension, bare));
        dialog.filters.push_back(filter);
    }
    return dialog;
}

// Takes its arguments by value, since the coroutine goes on after its caller has returned and
// references could dangle by then.
Task<Reply> choose(Ctx ctx, FileDialog dialog, bool as_list)
{
    std::vector<std::string> paths = co_await ctx.app->desktop.choose_files(std::move(dialog));
    if (paths.empty())
        co_return nullptr;
    for (std::string& path : paths)
        path = readable_path(*ctx.app, path);
    co_return as_list ? json(paths) : json(paths.front());
}

Task<Reply> show_open_dialog(Ctx ctx, json payload)
{
    using enum FileDialog::Kind;
    // "directory" wins over "multiSelections" for the kind of dialog, but not for the shape of the
    // answer: with both set, a folder dialog opens and its one path comes back in a list.
    const bool many = boolean(payload, "multiSelections");
    return choose(ctx,
                  dialog_from(ctx, payload,
                              boolean(payload, "directory") ? Folder
                                  : many                    ? OpenMany
                                                            : Open),
                  many);
}

// Tells whether the user has agreed that the file there is replaced: the dialog has asked them if there is one.
Task<Reply> show_download_dialog(Ctx ctx, json payload)
{
    const std::vector<std::string> paths =
        co_await ctx.app->desktop.choose_files(dialog_from(ctx, payload, FileDialog::Kind::Save));
    if (paths.empty())
        co_return nullptr;
    // The check uses the path as the dialog gave it, because the readable one is made for the page
    // and may differ.
    co_return json{{"destinationPath", readable_path(*ctx.app, paths.front())},
                   {"replaces", store::exists(paths.front())}};
}

Reply get_path(const Ctx&, const json& payload)
{
    const std::string name = text(payload, bare);
    if (name == "temp")
        return g_get_tmp_dir();
    // Without this check the choice below would answer the downloads folder for every unknown
    // name.
    if (name != "documents" && name != "downloads")
        return invalid_value("name");
    const char* path =
        g_get_user_special_dir(name == "documents" ? G_USER_DIRECTORY_DOCUMENTS : G_USER_DIRECTORY_DOWNLOAD);
    // GLib gives null when the user has no such folder set up; the home folder stands in for it.
    return path ? path : g_get_home_dir();
}

// Of a file that was dragged onto a window, and whose path can't be told to the page as it is.
Reply name_address(const Ctx& ctx, const json& payload)
{
    // GLib allocates the path that it returns, and returns null for what is no valid file address.
    const std::string path = take_text(g_filename_from_uri(text(payload, bare).c_str(), nullptr, nullptr));
    return path.empty() ? Reply(invalid_value("address")) : readable_path(*ctx.app, path);
}

Task<Reply> write_binary_file(Ctx ctx, json payload)
{
    const std::string path = path_named(*ctx.app, text(payload, "path"));
    // A string may contain a zero byte, but the system ends a path there: "a.png", a zero byte and
    // ".txt" would write to a.png.
    if (path.empty() || path.contains('\0'))
        co_return invalid_value("path");
    // Has to be read before the payload is moved into the function below.
    const std::optional<std::string> recording = opt_text(payload, "recording");
    auto write = [path, payload = std::move(payload)] {
        return store::write_chosen_file(path, payload_bytes(payload, "data"));
    };
    // The function runs only when no recording is named. Then decoding the data and writing it
    // both happen on the pool, away from the loop.
    CO_TRY(recording ? co_await audio::save_recording(ctx.app, *recording, path)
                     : co_await on(ctx.app->pool, std::move(write)));
    co_return nullptr;
}

Reply native_status()
{
    return json{{"connection", true},  {"dns", true}, {"connectionUsable", true},
                {"audioUsable", true}, {"ppt", true}, {"crashHandler", false},
                {"path", ""}};
}

} // namespace

// A handler takes the caller and the payload, the caller alone, or nothing. One without a result,
// such as that for the language, answers null.
const Commands commands = {
    {"app:show-open-dialog", show_open_dialog},
    {"app:show-save-dialog",
     [](Ctx ctx, json payload) { return choose(ctx, dialog_from(ctx, payload, FileDialog::Kind::Save), false); }},
    {"app:show-download-dialog", show_download_dialog},
    {"app:get-path", get_path},
    {"app:get-path-of-address", name_address},
    {"app:write-binary-file", write_binary_file},
    {"app:get-system-locale", [] { return i18n::system_locale(); }},
    {"app:sync-application-language",
     [](const Ctx& ctx, const json& payload) { ctx.app->set_language(text(payload, "language")); }},
    {"app:take-back",
     [](const Ctx& ctx, const json& payload) { return take_back_errand(*ctx.app, text(payload, bare)); }},
    {"native:get-status", native_status},
    {"native:smoke-test", native_status},
};

const Feature feature = {
    .name = "core",
    .commands = {&commands},
    .on_closed = [](App& app, Tab& tab) { app.desktop.end_file_dialogs(tab.visit); },
};

} // namespace orvane_yorn::features::core
