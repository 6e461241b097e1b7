// The values that a plugin keeps between its runs.
#include "features/plugins/files.hpp"

namespace orvane_yorn::features::plugins {
namespace {

const fs::path storage_file = "storage.json";

// Nothing when the file can't be read: it must not be replaced then. What isn't an object counts as empty.
std::expected<json, Refusal> read_storage(const fs::path& path, bool* is_damaged = nullptr)
{
    const Result<std::optional<std::string>> text = store::read_file(path);
    if (!text)
        return disk_problem(text.error(), path);
    const std::optional<json> stored = parse_json(text->value_or("{}"));
    const bool is_object = stored && stored->is_object();
    if (is_damaged)
        *is_damaged = !is_object;
    return is_object ? *stored : json::object();
}

Outcome change_storage(const fs::path& path, const std::string& key, const json& value)
{
    bool is_damaged = false;
    std::expected<json, Refusal> storage = read_storage(path, &is_damaged);
    if (!storage)
        return storage;
    if (is_damaged)
        if (const Result<> kept = store::quarantine(path); !kept)
            return disk_problem(kept.error(), path);
    (*storage)[key] = value;
    if (const Result<> written = store::write_atomic(path, to_pretty_text(*storage)); !written)
        return disk_problem(written.error(), path);
    return nullptr;
}

Task<Outcome> get_stored(Caller caller, json arguments)
{
    const Gate::Pass turn = co_await caller.host->file_work.enter();
    const auto storage = co_await on(caller.app->pool, [path = caller.host->folder / storage_file] {
        return read_storage(path).value_or(json::object());
    });
    const auto found = storage.find(text(arguments, "key"));
    co_return found == storage.end() ? json{{"found", false}} : json{{"found", true}, {"value", *found}};
}

Task<Outcome> set_stored(Caller caller, json arguments)
{
    const Gate::Pass turn = co_await caller.host->file_work.enter();
    if (caller.host->torn_down)
        co_return nullptr;
    co_return co_await on(caller.app->pool,
                          [path = caller.host->folder / storage_file, arguments = std::move(arguments)] {
                              return change_storage(path, text(arguments, "key"), member(arguments, "value"));
                          });
}

} // namespace

const Operations storage_operations = {{"storage.get", get_stored}, {"storage.set", set_stored}};

} // namespace orvane_yorn::features::plugins
