#pragma once
#include "base/json.hpp"
#include "runtime/home.hpp"
#include "runtime/pool.hpp"
#include "runtime/task.hpp"
#include "store/files.hpp"

#include <atomic>
#include <set>

namespace orvane_yorn::store {

// ORVANE_YORN_DATA, else "Orvane Yorn" in the application-data folder, else in the temporary folder.
fs::path data_folder();
// Makes the folder, for its owner only, and the folders in it. Never fails.
void prepare_folder(const fs::path& folder);

// When the old document is copied aside before it is replaced. If that copy fails, nothing is replaced.
enum class CopyAside { WhenDamaged, Always };

// Whether an object has a member, other than null, that what a reader made of it has not, or has otherwise.
bool loses_members(const json& stored, const json& understood);

// The documents of the data folder; lives on the core. Reads are answered at once and see what is still being written.
// One thread writes, in order. A write is under way whether or not somebody waits for it; when it fails, that is
// logged and the document reads as before.
class Store {
public:
    explicit Store(fs::path folder);

    const fs::path& folder() const { return root; }

    // Null when it is missing, unreadable or not JSON.
    json read(const std::string& name) const;
    // Tells these apart: nothing when it is missing. While the whole folder is, every document is unreadable.
    Result<std::optional<std::string>> read_text(const std::string& name) const;

    Later<Result<>> write(const std::string& name, const json& value, CopyAside copy = CopyAside::WhenDamaged);
    Later<Result<>> write_text(const std::string& name, std::string text, CopyAside copy = CopyAside::WhenDamaged);
    // `change` gets the document as an object, an empty one in place of anything else, and is called at once.
    Later<Result<>> update(const std::string& name, const std::function<void(json&)>& change,
                           CopyAside copy = CopyAside::WhenDamaged);

    // For a reader that takes defaults for what it can't use, and later writes the whole document from memory: if
    // `understood` lacks something of the stored object, that is copied aside before it is next replaced.
    void keep_unless_understood(const std::string& name, const json& understood);

    // "settings.json", with the defaults of a first start filled in.
    json ensure_settings();

    // Comes when all that was written so far is on the disk.
    Task<> written();

    // For a damaged file that others write: moves it out of their way at once, which also works on a full disk.
    void set_aside(const std::string& name);

    // Each gets the document's name.
    struct Listener {
        std::function<void(const std::string&)> on_set_aside = [](auto&) {};
        std::function<void(const std::string&, const Error&)> on_not_written = [](auto&, auto&) {};
    };
    void listen(Listener given) { listener = std::move(given); }

private:
    // A text on its way to the disk. One that a newer text has overtaken is left out: a slider writes its document with
    // every step.
    struct Draft {
        const std::string text;
        std::atomic<bool> is_overtaken = false;
        std::vector<Later<Result<>>::Giver> waiting;
    };

    void finish(const std::string& name, const std::shared_ptr<Draft>& draft, const Result<>& result);
    bool is_gone() const;

    const fs::path root;
    const std::uint64_t root_inode;
    const std::string first_hardware_id; // stays the same during a run in which it can't be stored
    std::map<std::string, std::shared_ptr<Draft>> unwritten;
    std::set<fs::path> copies_owed; // only the file thread touches it
    Listener listener;
    const Home home;
    Pool file_thread{"yorn-files", 1};
};

inline const std::string settings_document = "settings.json";

} // namespace orvane_yorn::store
