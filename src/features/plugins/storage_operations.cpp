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

Deed get_stored(const Caller& caller, json arguments)
{
    return [path = caller.host->folder / storage_file, most = caller.host->most_stored, key = text(arguments, "key")] {
        return find_stored(path, most, key);
    };
}

Deed set_stored(const Caller& caller, json arguments)
{
    return [path = caller.host->folder / storage_file, most = caller.host->most_stored,
            arguments = std::move(arguments)]() mutable {
        return change_storage(path, most, text(arguments, "key"),
                              arguments.is_object() ? std::move(arguments["value"]) : json());
    };
}

} // namespace

const Operations storage_operations = {{"storage.get", get_stored}, {"storage.set", set_stored}};

} // namespace orvane_yorn::features::plugins
