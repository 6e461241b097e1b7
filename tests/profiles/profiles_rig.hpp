/*
 * Starts the program on a data folder filled by the test, reads back what it has saved there, and
 * builds the JSON records and identity documents that go into such a folder. Each read first runs
 * the loop until the store's writes are through, so that a test compares finished files and not
 * the state before a pending write.
 */
#pragma once
#include "profiles/known_key.hpp"
#include "rig/rig.hpp"

namespace orvane_yorn::tests {

// A program that starts with these files in its data folder.
struct ProfilesRig : Rig {
    explicit ProfilesRig(const std::map<std::string, std::string>& files = {})
        : Rig([&](Setup& setup) {
            // The base class runs this while it is built, so app exists by the time the body below
            // waits on its store.
            for (const auto& [name, bytes] : files)
                put_file(setup.folder / name, bytes);
        })
    {
        loop.wait(app->store.written());
    }

    std::string file(const std::string& name)
    {
        loop.wait(app->store.written());
        return contents(folder.path / name);
    }

    json stored(const std::string& name) { return json::parse(file(name)); }

    // The contents of the files whose names hold that text.
    std::vector<std::string> files_like(std::string_view part)
    {
        std::vector<std::string> found;
        loop.wait(app->store.written());
        for (const auto& entry : fs::directory_iterator(folder.path))
            if (entry.path().filename().string().contains(part))
                found.push_back(contents(entry));
        return found;
    }
};

// One member of each entry, as text.
inline std::vector<std::string> column(const json& entries, std::string_view name)
{
    std::vector<std::string> values;
    for (const json& entry : entries)
        values.push_back(text(entry, name));
    return values;
}

// A complete record with the known key.
inline json record(const std::string& id, const json& more = json::object())
{
    json value = {{"id", id},
                  {"name", id},
                  {"privateKey", known::key},
                  {"uniqueId", known::unique_id},
                  {"keyOffset", known::level_8.key_offset},
                  {"securityLevel", known::level_8.security_level}};
    // A merge patch replaces members and removes those that are null: {"name": null} gives a
    // record without a name.
    value.merge_patch(more);
    return value;
}

inline std::string identities_file(const std::vector<json>& records, const json& more = {{"activeId", "a"}})
{
    json document = more;
    // Set after the copy, so the records win over any "identities" in more.
    document["identities"] = records;
    return to_text(document);
}

inline bool only_owner_may_read(const fs::path& path)
{
    // Compares the whole mode: exactly 0600 passes, and one more bit for group or others fails.
    return fs::status(path).permissions() == (fs::perms::owner_read | fs::perms::owner_write);
}

} // namespace orvane_yorn::tests
