/*
 * Finds, describes, activates and deletes the user's themes, each a folder with a stylesheet, a
 * JSON description or both. A folder becomes a ThemeInfo in discover_theme, which checks it first
 * and then reads its description. Which theme is active stands in a small record under the data
 * folder, where an empty id means the program's own look. Record and folder are read anew whenever
 * they are needed, so nothing has to be kept in step in memory.
 */
#include "features/content/themes.hpp"

#include "base/payload.hpp"
#include "base/system.hpp"
#include "base/text.hpp"
#include "features/short_texts.hpp"

namespace orvane_yorn::features::content {
namespace {

constexpr char template_id[] = "_user_template";

// The order decides: first_file takes the first name that exists, so a folder with theme.css and
// custom.css uses theme.css alone.
const std::vector<const char*> stylesheets = {"theme.css", "style.css", "custom.css"};
const std::vector<const char*> descriptions = {"theme.json", "pack.json"};

std::optional<fs::path> first_file(const fs::path& folder, const std::vector<const char*>& names)
{
    for (const char* name : names)
        if (store::is_file(folder / name))
            return folder / name;
    return {};
}

fs::path active_record(const fs::path& data)
{
    return data / "settings/active-ui-theme.json";
}

std::string active_id(const json& record)
{
    const std::string id = trimmed(text(record, "id"));
    return id == "default" || !is_valid_id(id) ? "" : id;
}

} // namespace

bool is_theme_folder(const fs::path& folder)
{
    return first_file(folder, stylesheets) || first_file(folder, descriptions);
}

ThemeMeta read_theme_meta(const fs::path& folder)
{
    const auto path = first_file(folder, descriptions);
    const json object = path ? read_json(*path) : json();
    ThemeMeta meta{opt_text(object, "name").transform(short_name), opt_text(object, "author").transform(short_note),
                   opt_text(object, "version").transform(short_note), opt_text(object, "colorScheme"),
                   opt_text(object, "catalogId")};
    // Any other value, such as "auto", is dropped and then missing from the JSON, as if the
    // description had none.
    if (meta.colour_scheme != "light" && meta.colour_scheme != "dark")
        meta.colour_scheme.reset();
    return meta;
}

Result<> write_theme_meta(const fs::path& folder, const json& members)
{
    // An existing pack.json is updated where it is; only a folder without a description gets a new
    // theme.json.
    const fs::path path = first_file(folder, descriptions).value_or(folder / descriptions[0]);
    json object = read_json(path);
    // Members can't be merged into a list or a plain value, so such a description is replaced as a
    // whole.
    if (!object.is_object())
        object = json::object();
    object.update(members);
    return write_json(path, object, "\n");
}

std::optional<ThemeInfo> discover_theme(const std::string& id, const fs::path& folder)
{
    // The template has a reserved id: it doesn't count as a theme here, and remove refuses it as
    // well.
    if (!is_valid_id(id) || id == template_id || !store::is_folder(folder) || !is_theme_folder(folder))
        return {};
    ThemeInfo theme{read_theme_meta(folder), id, "", folder};
    theme.shown_name = first_inked({theme.name.value_or(""), id});
    return theme;
}

json to_json(const ThemeInfo& theme)
{
    json object = {{"id", theme.id}, {"name", theme.shown_name}};
    for (const auto& [key, value] : {std::pair("author", theme.author),
                                     {"version", theme.version},
                                     {"colorScheme", theme.colour_scheme},
                                     {"catalogId", theme.catalog_id}})
        if (value)
            object[key] = *value;
    return object;
}

std::vector<ThemeInfo> Themes::list() const
{
    return sorted(discover_theme, &ThemeInfo::shown_name);
}

json Themes::active() const
{
    const json record = read_json(active_record(data));
    const std::string id = active_id(record);
    const auto folder = folder_of(id);
    // "persisted" tells whether there is a record, not whether its theme still exists. After a
    // theme's folder was deleted by hand, the id is empty but "persisted" is true.
    if (!folder)
        return {{"id", ""}, {"css", ""}, {"persisted", record.is_object()}};
    const auto stylesheet = first_file(*folder, stylesheets);
    // A stylesheet can hold any bytes, but a JSON string has to be UTF-8.
    const std::string css = stylesheet ? valid_utf8(store::bytes_of(*stylesheet)) : "";
    const ThemeMeta meta = read_theme_meta(*folder);
    json payload = {{"id", id}, {"css", css}, {"name", first_inked({meta.name.value_or(""), id})}, {"persisted", true}};
    if (meta.colour_scheme)
        payload["colorScheme"] = *meta.colour_scheme;
    return payload;
}

Result<std::string> Themes::set_active(std::string_view given) const
{
    // "default" and an empty id are both stored as an empty id. The record is written all the
    // same, which keeps "persisted" true in active.
    const std::string id = trim(given) == "default" ? "" : trimmed(given);
    if (!id.empty() && !is_valid_id(id))
        return fail("error.invalid", {{"detail", "Ungültige Theme-ID"}});
    if (!id.empty() && !folder_of(id))
        return fail("error.themeMissingId", {{"id", id}});
    TRY(write_json(active_record(data), {{"id", id}, {"updatedAt", now_ms()}}));
    return id;
}

Result<> Themes::remove(std::string_view given) const
{
    const std::string id = trimmed(given);
    if (!is_valid_id(id) || id == template_id)
        return fail("error.invalid", {{"detail", "Ungültige Theme-ID"}});
    const auto folder = folder_of(id);
    if (!folder)
        return fail("error.themeMissing");
    // Has to come before the deletion, which takes the whole folder.
    if (!platform::is_inside(root(), *folder))
        return fail("error.themeElsewhere");
    if (const std::error_code problem = remove_folder(*folder))
        return system_error(problem);
    // Only after the folder is gone, so that a failed deletion leaves the active theme as it was.
    if (active_id(read_json(active_record(data))) == id)
        TRY(set_active(""));
    return {};
}

} // namespace orvane_yorn::features::content
