/*
 * Opens, raises and hides windows by label and keeps the notes in Registry that go with them.
 * open() stores a window's binding before the window is made, and the connection lookups read it
 * back by the same label. A question is noted with its asker by note_question, looked up by
 * awaits_answer, and loses its asker in drop_questions once that window has closed or moved to
 * another route.
 */
#include "features/windows/open.hpp"

#include "base/text.hpp"
#include "features/windows/kinds.hpp"
#include "features/windows/windows.hpp"

namespace orvane_yorn::features::windows {

namespace {

void show(App& app, const std::string& label)
{
    if (const desktop::WindowState* window = app.window(label); window && window->minimized)
        app.desktop.act(label, WindowAction::Unminimize);
    app.set_visible(label, true);
}

} // namespace

void raise(App& app, const std::string& label)
{
    show(app, label);
    app.desktop.act(label, WindowAction::Focus);
}

void hide_all(App& app)
{
    app.set_visible("main", false);
    for (const WindowSpec& kind : all_kinds())
        app.set_visible(std::string(kind.label), false);
    for (const std::string& label : app.part<Registry>().popouts)
        app.set_visible(label, false);
}

void show_main(App& app)
{
    raise(app, "main");
    // Raised last, the main window would cover the poke; this puts the poke back above it.
    app.desktop.act("poke-received", WindowAction::KeepAbove);
}

void show_main_if_hidden(App& app)
{
    if (const desktop::WindowState* main = app.window("main"); main && !main->visible)
        show_main(app);
}

void note_question(const Ctx& ctx, const std::string& source)
{
    if (!source.empty())
        ctx.app->part<Registry>().questions[source] = ctx.window;
}

void drop_questions(App& app, std::string_view label)
{
    // The entry stays with an empty asker instead of being erased, because awaits_answer takes a
    // source it has never seen as still wanted.
    for (auto& [source, asker] : app.part<Registry>().questions)
        if (asker == label)
            asker.clear();
}

bool awaits_answer(App& app, std::string_view source)
{
    const auto& questions = app.part<Registry>().questions;
    auto found = questions.find(source);
    return found == questions.end() || !found->second.empty();
}

void open(App& app, const Request& request)
{
    // The label has to be a kind's, since find_kind gives null for others.
    const WindowSpec& kind = *find_kind(request.label);
    // First of all: the page's first call needs it.
    Registry& registry = app.part<Registry>();
    if (request.binding && request.binding->empty())
        registry.bindings.erase(request.label);
    else if (request.binding)
        registry.bindings[request.label] = *request.binding;

    // A window closed by its user counts as left until it is opened again, which is now.
    registry.left.erase(request.label);

    const std::string title = request.title.value_or(app.t(kind.title_key));
    const desktop::WindowState* shown = app.window(request.label);
    // A new window takes its kind's size and ignores takes_focus; the rest of the function is for
    // one that is open already.
    if (!shown)
        return app.open_window(
            {.label = request.label,
             .route = request.route,
             .title = title,
             .size = kind.size,
             .least_size = kind.least_size,
             .background = registry.background.empty() ? std::string(kind.background) : registry.background,
             .visible = !request.hidden,
             .centred = true,
             .child_of_main = request.child_of_main,
             .fixed = request.fixed});
    if (shown->route != request.route)
        drop_questions(app, request.label);
    app.desktop.set_route(request.label, request.route);
    if (request.retitle)
        app.desktop.set_title(request.label, title);
    if (request.size)
        app.desktop.resize(request.label, *request.size);
    request.takes_focus ? raise(app, request.label) : show(app, request.label);
}

std::string route_with(std::string_view name, FormFields query)
{
    // Done before the "?" is decided on: a=1 with an empty b gives "name?a=1", and an empty b
    // alone gives just "name".
    std::erase_if(query, [](const auto& field) { return field.second.empty(); });
    return fmt::format("{}{}{}", name, query.empty() ? "" : "?", form_encode(query));
}

std::string param(const json& payload, std::string_view key)
{
    const json& value = member(payload, key);
    if (value.is_boolean())
        return value.get<bool>() ? "1" : "0";
    // A whole float is written as an integer: 5.0 gives "5", while 5.5 goes to to_text. NAN equals
    // nothing, so other types fall through, and below 9e15 a double holds whole numbers exactly
    // and fits the cast.
    if (const double whole = value.is_number_float() ? value.get<double>() : NAN;
        whole == std::trunc(whole) && std::abs(whole) < 9e15)
        return std::to_string(std::int64_t(whole));
    return value.is_number() ? to_text(value) : trimmed(text(value, bare));
}

std::string pinned_connection(App& app, std::string_view label)
{
    const auto& bindings = app.part<Registry>().bindings;
    auto found = bindings.find(label);
    return found == bindings.end() ? "" : found->second;
}

std::string named_connection(App& app, std::string_view label, const json& payload)
{
    const std::string id = trimmed(text(payload, "connectionId"));
    return id.empty() ? pinned_connection(app, label) : id;
}

std::string dialog_connection(const Ctx& ctx, const json& payload)
{
    const std::string id = named_connection(*ctx.app, ctx.window, payload);
    return id.empty() ? ctx.app->directory.active : id;
}

} // namespace orvane_yorn::features::windows
