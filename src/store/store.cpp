#include "store/store.hpp"

#include "base/payload.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "i18n/i18n.hpp"
#include "runtime/wait.hpp"

#include <sys/stat.h>

namespace orvane_yorn::store {
namespace {

// A document that changes its kind, say from a list to an object, was not what its writer expects. Null is how a
// document is emptied.
bool is_damaged(const fs::path& path, std::string_view replacement)
{
    auto stored = read_file(path);
    if (!stored || !*stored)
        return !stored;
    std::optional<json> old = parse_json(**stored);
    if (!old)
        return true;
    std::optional<json> next = parse_json(replacement);
    return next && !next->is_null() && !old->is_null() && old->type() != next->type();
}

// A copy that failed stays owed: the next write may already build on this one, and know nothing of what it dropped.
Result<> replace(const fs::path& path, std::string_view text, CopyAside copy, std::set<fs::path>& copies_owed,
                 const std::function<void()>& tell_of_copy)
{
    if (copy == CopyAside::Always)
        copies_owed.insert(path);
    if (copies_owed.contains(path) || is_damaged(path, text)) {
        const bool is_there = store::exists(path);
        TRY(quarantine(path));
        if (is_there)
            tell_of_copy();
    }
    copies_owed.erase(path);
    return write_atomic(path, text);
}

std::uint64_t inode_of(const fs::path& path)
{
    struct stat status{};
    return stat(path.c_str(), &status) == 0 ? status.st_ino : 0;
}

fs::path prepared(fs::path folder)
{
    prepare_folder(folder);
    remove_unfinished(folder);
    return folder;
}

} // namespace

fs::path data_folder()
{
    std::error_code ignored;
    if (std::string chosen = environment("ORVANE_YORN_DATA"); !chosen.empty())
        return fs::absolute(chosen, ignored);
    if (fs::path data = environment("XDG_DATA_HOME"); data.is_absolute())
        return data / "Orvane Yorn";
    if (fs::path home = environment("HOME"); !home.empty())
        return home / ".local/share/Orvane Yorn";
    return fs::path(g_get_tmp_dir()) / "Orvane Yorn";
}

void prepare_folder(const fs::path& folder)
{
    std::error_code ignored;
    if (fs::create_directories(folder, ignored))
        fs::permissions(folder, fs::perms::owner_all, ignored);
    for (const char* name : {"logs", "plugins", "themes", "soundpacks", "icons", "downloads"})
        fs::create_directory(folder / name, ignored);
}

bool loses_members(const json& stored, const json& understood)
{
    for (const auto& [key, value] : stored.items())
        if (!value.is_null() && value != member(understood, key))
            return true;
    return false;
}

Store::Store(fs::path folder)
    : root(prepared(std::move(folder)))
    , root_inode(inode_of(root))
    , first_hardware_id(to_hex(random_bytes(16)))
{
}

// A file system was taken away or the folder moved. Its user is no new one, and what would be written into another
// folder in its place would be hidden as soon as it is back.
bool Store::is_gone() const
{
    return inode_of(root) != root_inode && !store::exists(root / settings_document);
}

json Store::read(const std::string& name) const
{
    auto text = read_text(name);
    return text && *text ? parse_json(**text).value_or(json()) : json();
}

Result<std::optional<std::string>> Store::read_text(const std::string& name) const
{
    if (auto found = unwritten.find(name); found != unwritten.end())
        return found->second->text;
    auto text = read_file(root / name);
    if (text && !*text && is_gone())
        return system_error({ENOENT, std::generic_category()});
    return text;
}

Later<Result<>> Store::write(const std::string& name, const json& value, CopyAside copy)
{
    return write_text(name, to_pretty_text(value), copy);
}

Later<Result<>> Store::write_text(const std::string& name, std::string text, CopyAside copy)
{
    Later<Result<>> outcome;
    auto draft = std::make_shared<Draft>(std::move(text));
    draft->waiting.push_back(outcome.giver());
    if (const std::shared_ptr<Draft> older = std::exchange(unwritten[name], draft))
        older->is_overtaken = true;
    // What waited for this one then waits for the text that has overtaken it.
    auto hand_on = [this, name, draft] {
        std::ranges::move(std::exchange(draft->waiting, {}), std::back_inserter(unwritten.at(name)->waiting));
    };
    file_thread.post([this, name, draft, copy, hand_on] {
        const fs::path path = root / name;
        if (draft->is_overtaken) {
            if (copy == CopyAside::Always)
                copies_owed.insert(path);
            return home.post(hand_on);
        }
        auto tell = [this, name] { home.post([this, name] { listener.on_set_aside(name); }); };
        const Result<> result = is_gone() ? not_written(ENOENT) : replace(path, draft->text, copy, copies_owed, tell);
        home.post([this, name, draft, result] { finish(name, draft, result); });
    });
    return outcome;
}

void Store::finish(const std::string& name, const std::shared_ptr<Draft>& draft, const Result<>& result)
{
    if (const auto found = unwritten.find(name); found != unwritten.end() && found->second == draft)
        unwritten.erase(found);
    if (!result) {
        log::warn("[store] {} was not written: {}", name, i18n::plain(result.error()));
        listener.on_not_written(name, result.error());
    }
    for (const auto& give : std::exchange(draft->waiting, {}))
        give(result);
}

Later<Result<>> Store::update(const std::string& name, const std::function<void(json&)>& change, CopyAside copy)
{
    auto text = read_text(name);
    if (!text) {
        listener.on_not_written(name, text.error());
        return Later<Result<>>(fail(text.error()));
    }
    json document = *text ? parse_json(**text).value_or(json()) : json();
    if (!document.is_object())
        document = json::object();
    change(document);
    return write(name, document, copy);
}

void Store::keep_unless_understood(const std::string& name, const json& understood)
{
    if (!read_text(name) || loses_members(read(name), understood))
        file_thread.post([this, path = root / name] { copies_owed.insert(path); });
}

json Store::ensure_settings()
{
    json settings = read(settings_document);
    if (settings.contains("hwid"))
        return settings;
    auto fill = [this](json& document) {
        document.emplace("hwid", first_hardware_id);
        document.emplace("updateChannel", "beta");
    };
    update(settings_document, fill);
    if (!settings.is_object())
        settings = json::object();
    fill(settings);
    return settings;
}

void Store::set_aside(const std::string& name)
{
    std::error_code problem;
    fs::rename(root / name, free_name_for_copy(root / name), problem);
    if (!problem)
        home.post([this, name] { listener.on_set_aside(name); });
}

Task<> Store::written()
{
    co_await on(file_thread, [] {});
}

} // namespace orvane_yorn::store
