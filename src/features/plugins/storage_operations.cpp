// The values that a plugin keeps between its runs.
#include "features/plugins/files.hpp"

namespace orvane_yorn::features::plugins {
namespace {

const fs::path storage_file = "storage.json";

// Nothing when the file can't be read: it must not be replaced then. What isn't an object counts as empty.
std::expected<json, Refusal> read_storage(const fs::path& path, std::size_t most, bool* is_damaged = nullptr)
{
    const Result<std::optional<std::string>> text = store::read_file(path, most);
    if (!text)
        return disk_problem(text.error(), path);
    const std::optional<json> stored = parse_json(text->value_or("{}"));
    const bool is_object = stored && stored->is_object();
    if (is_damaged)
        *is_damaged = !is_object;
    return is_object ? *stored : json::object();
}

Outcome change_storage(const fs::path& path, std::size_t most, const std::string& key, json value)
{
    bool is_damaged = false;
    json storage = TRY(read_storage(path, most, &is_damaged));
    if (is_damaged)
        if (const Result<> kept = store::quarantine(path); !kept)
            return disk_problem(kept.error(), path);
    storage[key] = std::move(value);
    const std::string text = to_pretty_text(storage);
    if (text.size() > most) // nothing in it could be read again
        return file_problem(EFBIG, path);
    if (const Result<> written = store::write_atomic(path, text); !written)
        return disk_problem(written.error(), path);
    return nullptr;
}

Outcome find_stored(const fs::path& path, std::size_t most, const std::string& key)
{
    const std::expected<json, Refusal> storage = read_storage(path, most);
    const bool is_there = storage && storage->contains(key);
    return is_there ? already_written(R"({"found":true,"value":)" + to_text(storage->at(key)) + "}")
                    : json{{"found", false}};
}

// Values are made and freed on the pool: a list of half a million numbers takes long to walk through.
Task<Outcome> get_stored(Caller caller, json arguments)
{
    const Gate::Pass turn = co_await caller.host->file_work.enter();
    co_return co_await on(caller.app->pool,
                          [path = caller.host->folder / storage_file, most = caller.host->most_stored,
                           key = text(arguments, "key")] { return find_stored(path, most, key); });
}

Task<Outcome> set_stored(Caller caller, json arguments)
{
    const Gate::Pass turn = co_await caller.host->file_work.enter();
    if (caller.host->torn_down)
        co_return nullptr;
    co_return co_await on(caller.app->pool,
                          [path = caller.host->folder / storage_file, most = caller.host->most_stored,
                           arguments = std::move(arguments)]() mutable {
                              json own = std::move(arguments);
                              return change_storage(path, most, text(own, "key"),
                                                    own.is_object() ? std::move(own["value"]) : json());
                          });
}

} // namespace

const Operations storage_operations = {{"storage.get", get_stored}, {"storage.set", set_stored}};

} // namespace orvane_yorn::features::plugins
