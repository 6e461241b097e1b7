/*
 * Tells the user when documents were damaged or could not be written, without flooding them with
 * messages. The store's callbacks and the storage events of windows lead here, and one Trouble per
 * app remembers what has been told. Damaged documents are gathered for a few seconds into one
 * message; trouble with writing and refused storage are each told once per run.
 */
#include "features/shell/commands.hpp"

#include "base/text.hpp"
#include "features/app.hpp"
#include "store/page_storage.hpp"

namespace orvane_yorn::features::shell {
namespace {

struct Trouble {
    // Holds each name reported in this run, so it keeps growing, while `untold` is emptied with
    // each message.
    std::set<std::string> damaged;
    std::string untold; // names of damaged documents, one in each line
    bool told_of_writing = false;
    bool told_of_quota = false;
};

std::string folder_of(const App& app)
{
    return valid_utf8(app.store.folder().string());
}

// What has hit one document has often hit others, and these are found during the next moments.
Task<> tell_of_damage(App* app)
{
    co_await sleep(3s);
    // Taking the names out also makes `untold` empty again, so a document found later starts a new
    // wait and a new message.
    const std::string names = std::exchange(app->part<Trouble>().untold, "");
    app->desktop.show_message(
        {.text = app->t("desktop.documentsSetAside", {{"names", names}, {"folder", folder_of(*app)}})});
}

void on_set_aside(App& app, const std::string& name)
{
    Trouble& trouble = app.part<Trouble>();
    if (!trouble.damaged.insert(name).second)
        return;
    // Empty means that no message is waiting. The test must precede the append, or no task would
    // ever be started.
    if (trouble.untold.empty())
        app.tasks.spawn(tell_of_damage(&app));
    trouble.untold += "\n" + name;
}

void tell_once(App& app, bool Trouble::* told, std::string text)
{
    // The pointer to member picks the flag. It is set before the message is shown, and the two
    // kinds of writing trouble share one.
    if (!std::exchange(app.part<Trouble>().*told, true))
        app.desktop.show_message({.text = std::move(text)});
}

void on_not_written(App& app, const std::string& name, const Error& error)
{
    tell_once(app, &Trouble::told_of_writing,
              app.t("desktop.documentNotWritten", {{"name", name}, {"folder", folder_of(app)}, {"error", error}}));
}

Task<> check_room(App* app)
{
    // Trying the disk may block, so it is done on the pool with a copy of the path.
    const Result<> room = co_await on(app->pool, [folder = app->store.folder()] { return store::try_room(folder); });
    if (!room)
        tell_once(*app, &Trouble::told_of_writing,
                  app->t("desktop.settingsNotWritten", {{"folder", folder_of(*app)}, {"error", room.error()}}));
}

} // namespace

void report_store_trouble(App& app)
{
    // bind_front stores copies of its arguments; std::ref makes it keep a reference to the app
    // instead.
    app.store.listen({std::bind_front(on_set_aside, std::ref(app)), std::bind_front(on_not_written, std::ref(app))});
}

void watch_page_storage(App& app, const desktop::WindowEvent& event)
{
    if (event.kind == desktop::WindowEvent::Kind::StorageRefused)
        tell_once(app, &Trouble::told_of_quota, app.t("desktop.settingsRefused"));
    // Once trouble with writing has been told, further checks would have nothing to say and are
    // spared.
    if (event.kind == desktop::WindowEvent::Kind::StorageWritten && !app.part<Trouble>().told_of_writing)
        app.tasks.spawn(check_room(&app));
}

} // namespace orvane_yorn::features::shell
