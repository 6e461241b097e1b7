#pragma once
#include "features/app.hpp"
#include "features/profiles/stored_identity.hpp"

// "identities.json". The file is the state: each operation loads it, changes it and saves it without waiting in
// between. A private key can't be made again, so whatever a save would drop is copied aside first.
namespace orvane_yorn::features::profiles::identities {

struct Doc {
    std::vector<StoredIdentity> records; // never empty
    std::string active_id; // of one of them
    bool changed = false; // against the file
    bool lost_records = false; // the file holds more than was understood

    // The first with that id, or null.
    StoredIdentity* find(std::string_view id);
};

// Repaired. Where there is no record, it holds a new one of that name. Fails when the file is there but can't be read.
Result<Doc> load(App& app, std::string_view first_name = default_name);
Later<Result<>> save(App& app, const Doc& doc);
// For readers: repairs are saved on the side, and a disk that refuses them hides no identity.
Result<Doc> load_and_repair(App& app, std::string_view first_name = default_name);
Result<StoredIdentity> find_record(App& app, std::string_view id);
// Loads, changes and saves; answers what the change answered once the disk has it. A failed change saves nothing.
Task<Reply> update(App* app, std::function<Reply(Doc&)> change);

std::unexpected<Error> not_found();

// At the start: makes the first identity.
void ensure_identity(App& app);

extern const Commands commands;

} // namespace orvane_yorn::features::profiles::identities
