/*
 * Carries out the theme commands and drops a theme under which the main page keeps crashing. Work
 * that changes themes goes through `change`, which runs it in turn with other theme work and then
 * tells the windows what is active. Crashes take another path: two close together switch the theme
 * off and leave its name in `LeftOut`, where the page collects it once.
 */
#include "base/log.hpp"
#include "features/content/commands.hpp"

namespace orvane_yorn::features::content {
namespace {

// Does the work, tells every window which theme holds now, and answers what the work gave.
template <typename Work> Task<std::invoke_result_t<Work&, const Themes&>> change(Ctx ctx, Work work)
{
    using Outcome = std::invoke_result_t<Work&, const Themes&>;
    // Both steps share one turn, so no other change can slip in between and the theme announced is
    // the one this work left active. When the work fails, nothing is read or announced.
    auto both = [work](const Themes& themes) {
        Outcome outcome = work(themes);
        json active = outcome ? themes.active() : json();
        return std::pair(std::move(outcome), std::move(active));
    };
    auto [outcome, active] = co_await in_turn<Themes>(ctx.app, both);
    if (outcome)
        ctx.emit("theme:on-active-changed", active);
    co_return std::move(outcome);
}

Task<Reply> list_themes(Ctx ctx)
{
    // The lambda owns its `Themes`, as it runs on the pool after this function has returned.
    return on(ctx.app->pool, [themes = Themes{ctx.app->store.folder()}]() -> Reply {
        return list_of(themes.list(), [](const ThemeInfo& theme) { return to_json(theme); });
    });
}

// A theme may end every page that shows it, the one with the settings among them.
struct LeftOut {
    std::optional<Loop::Time> page_ended;
    std::string name; // until the page has told the user
};

Task<> leave_out_theme(App* app)
{
    // The name comes back only if a theme was active and could be switched off; otherwise it is
    // empty and nothing is logged.
    auto give_up = [](const Themes& themes) {
        const std::string name = text(themes.active(), "name");
        return name.empty() || !themes.set_active("") ? "" : name;
    };
    const std::string name = co_await in_turn<Themes>(app, give_up);
    if (!name.empty())
        log::warn("[theme] {} is left out: the page has ended twice in a row with it", name);
    app->part<LeftOut>().name = name;
}

// The empty turn queues behind a switch-off that is already waiting. Taking the name also clears
// it, so a second call answers with an empty text.
Task<Reply> take_left_out_theme(Ctx ctx)
{
    co_await in_turn<Themes>(ctx.app, [](const Themes&) { return true; }); // it may just be leaving
    co_return std::exchange(ctx.app->part<LeftOut>().name, "");
}

Task<Reply> set_active_theme(Ctx ctx, json payload)
{
    return change(ctx, [id = id_text(payload, "id")](const Themes& themes) -> Reply {
        const std::string stored = TRY(themes.set_active(id));
        return json{{"ok", true}, {"id", stored}};
    });
}

Task<Reply> import_theme(Ctx ctx, json payload)
{
    desktop::FileDialog dialog{.title = ctx.app->t("extensions.importThemeTitle"),
                               .filters = {{"Theme", {"zip", "css", "json"}}, {ctx.app->t("common.allFiles"), {"*"}}}};
    const fs::path path = CO_TRY(co_await file_to_import(ctx, payload, std::move(dialog)));
    // The empty texts mean no catalog id and no chosen name; the import then takes the name from
    // the theme itself.
    co_return co_await add_theme(ctx, path, "", "");
}

Task<Reply> delete_theme(Ctx ctx, json payload)
{
    return change(ctx, [id = id_text(payload, "id")](const Themes& themes) -> Reply {
        TRY(themes.remove(id));
        return ok();
    });
}

Task<Reply> open_theme_folder(Ctx ctx, json payload)
{
    const Themes themes{ctx.app->store.folder()};
    // An unknown id opens the folder that holds all themes.
    co_return opened(*ctx.app, themes.folder_of(id_text(payload, "id")).value_or(themes.root()));
}

Task<Reply> create_theme(Ctx ctx, json payload)
{
    auto create = [name = text(payload, bare)](const Themes& themes) { return themes.create_from_template(name); };
    const ThemeInfo theme = CO_TRY(co_await change(ctx, create));
    json reply = opened(*ctx.app, theme.folder);
    reply["id"] = theme.id;
    co_return reply;
}

} // namespace

Task<Reply> add_theme(Ctx ctx, fs::path path, std::string catalog_id, std::string name)
{
    return change(ctx, [path, catalog_id, name](const Themes& themes) -> Reply {
        return to_json(TRY(themes.import(path, catalog_id, name)));
    });
}

void leave_out_theme_when_pages_end(App& app, const desktop::WindowEvent& event)
{
    if (event.label != "main" || event.kind != desktop::WindowEvent::Kind::PageCrashed)
        return;
    // The first time the pictures of others are what is left out.
    constexpr Loop::Time in_a_row = 90s;
    const Loop::Time now = Loop::here().now();
    // Each crash replaces the time of the one before, so only neighbours are compared. Crashes at
    // 0, 100 and 150 seconds act at the third, 50 seconds after the second.
    const auto before = std::exchange(app.part<LeftOut>().page_ended, now);
    if (before && now - *before < in_a_row)
        app.tasks.spawn(leave_out_theme(&app));
}

const Commands theme_commands = {
    {"theme:list", list_themes},
    {"theme:get-active",
     [](const Ctx& ctx) {
         // Takes its turn as well, so it does not read in the middle of a change.
         return in_turn<Themes>(ctx.app, [](const Themes& themes) { return Reply(themes.active()); });
     }},
    {"theme:set-active", set_active_theme},
    {"theme:take-left-out", take_left_out_theme},
    {"theme:import", import_theme},
    {"theme:delete", delete_theme},
    {"theme:open-folder", open_theme_folder},
    {"theme:create-from-template", create_theme},
};

} // namespace orvane_yorn::features::content
