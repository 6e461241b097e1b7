/*
 * Reads plugins from their folders, checks them and describes them as JSON. The text of a manifest
 * is either turned into a whole Manifest or gives the first error found. The scan does this for
 * each folder that has a manifest, adds whether the plugin is enabled from "state.json", and sorts
 * the result by name. An invalid manifest is logged and costs only its own plugin its place in the
 * list.
 */
#include "features/plugins/manifest.hpp"

#include "base/encodings.hpp"
#include "base/log.hpp"
#include "base/payload.hpp"
#include "base/sort.hpp"
#include "base/text.hpp"
#include "features/short_texts.hpp"
#include "i18n/i18n.hpp"
#include "platform/paths.hpp"

namespace orvane_yorn::features::plugins {
namespace {

// Windows keeps these names for devices, whatever ending follows. The caller passes the part
// before the first dot, so "con.radio" and "com1" are refused, while "console" and "com10" pass.
bool is_reserved(std::string_view stem)
{
    const std::string name = ascii_lower(stem);
    if (name == "con" || name == "prn" || name == "aux" || name == "nul")
        return true;
    return name.size() == 4 && (name.starts_with("com") || name.starts_with("lpt")) && g_ascii_isdigit(name[3]);
}

std::unexpected<Error> wrong(std::string_view key, std::string_view what)
{
    return fail("error.pluginManifest", {{"detail", fmt::format("\"{}\" {}", key, what)}});
}

// An empty list passes, so a plugin may declare no permissions at all.
bool is_text_list(const json& value)
{
    return value.is_array() && std::ranges::all_of(value, &json::is_string);
}

// An object, or a list of its members.
Result<std::optional<Manifest::Ui>> read_ui(const json& value)
{
    if (value.is_null())
        return std::nullopt;
    if (!value.is_object() && !(value.is_array() && value.size() <= 2))
        return wrong("ui", "must be an object");
    // In an object a part is found by its name, in a list by its place: [true, "main.html"] gives
    // both parts, and [true] leaves the address null. Null counts as not given.
    auto part = [&](std::size_t at, const char* name) {
        return value.is_object() ? member(value, name) : at < value.size() ? value[at] : json();
    };
    const json openable = part(0, "openable"), url = part(1, "mainWindowUrl");
    if (!openable.is_null() && !openable.is_boolean())
        return wrong("openable", "must be true or false");
    if (!url.is_null() && !url.is_string())
        return wrong("mainWindowUrl", "must be a string");
    return Manifest::Ui{opt_boolean(openable, bare), opt_text(url, bare)};
}

// Of two copies the one counts that an installation replaces.
void add(std::vector<Installed>& found, Installed plugin)
{
    // When neither copy lies in a folder named like the id, the one found first stays.
    const auto same = std::ranges::find(found, plugin.manifest.id, [](const Installed& it) { return it.manifest.id; });
    if (same == found.end())
        found.push_back(std::move(plugin));
    else if (plugin.folder.filename() == plugin.manifest.id)
        *same = std::move(plugin);
}

} // namespace

std::string Manifest::main_window_url() const
{
    // Empty when there is no "ui", no address in it, or only blanks; `described` relies on that.
    return ui ? trimmed(ui->main_window_url.value_or("")) : "";
}

// An id also serves as the name of a folder. It can hold no slash, and it begins with a letter or
// digit, so it can be neither ".." nor one of the dotted names that the scan passes over. The
// check for empty has to come first, since front and back need a character.
bool is_valid_id(std::string_view id)
{
    auto is_allowed = [](char c) { return g_ascii_isalnum(c) || c == '-' || c == '.' || c == '_'; };
    return !id.empty() && id.size() <= 64 && g_ascii_isalnum(id.front()) && id.back() != '.'
        && std::ranges::all_of(id, is_allowed) && !is_reserved(id.substr(0, id.find('.')));
}

std::unexpected<Error> invalid_id(const json& id)
{
    return fail("error.pluginIdInvalid", {{"id", to_text(id)}});
}

Result<Manifest> parse_manifest(std::string_view text)
{
    text = without_byte_order_marks(text);
    const std::optional<json> document = parse_json(text);
    if (!document)
        return fail("error.pluginManifestJson", {{"detail", why_not_json(text)}});
    // The id is checked before the other keys, so a manifest with several mistakes is told about
    // this one first.
    const json& id = member(*document, "id");
    if (!id.is_string() || !is_valid_id(id.get_ref<const std::string&>()))
        return invalid_id(id);

    // Runs before the types are checked, so that a key left out is told as missing and not as of
    // the wrong type.
    for (const char* key : {"name", "version", "permissions", "entry"})
        if (!document->contains(key))
            return wrong(key, "is missing");
    for (const char* key : {"name", "version", "entry"})
        if (!member(*document, key).is_string())
            return wrong(key, "must be a string");
    const json &permissions = member(*document, "permissions"), &description = member(*document, "description");
    if (!is_text_list(permissions))
        return wrong("permissions", "must be a list of strings");
    if (!description.is_null() && !description.is_string())
        return wrong("description", "must be a string");
    std::optional<Manifest::Ui> ui = TRY(read_ui(member(*document, "ui")));
    auto get = [&](const char* key) { return orvane_yorn::text(*document, key); };
    // The id and the entry are kept as they are, since the program looks things up by them; name,
    // version and description go through the shortening for display.
    return Manifest{get("id"),
                    short_name(get("name")),
                    short_note(get("version")),
                    opt_text(*document, "description").transform(short_note),
                    permissions,
                    get("entry"),
                    std::move(ui)};
}

Result<Manifest> read_manifest(const fs::path& folder)
{
    const Result<std::optional<std::string>> text = store::read_file(folder / "manifest.json", 1 << 20);
    // No reason means that the text can be parsed. valid_utf8 returns something else than it was
    // given when the bytes aren't valid, so the comparison finds that out.
    const std::string why = !text      ? text.error().words
        : !*text                       ? "No such file or directory"
        : valid_utf8(**text) != **text ? "not UTF-8"
                                       : "";
    if (!why.empty())
        return fail("error.pluginManifestUnreadable", {{"error", why}});
    return parse_manifest(**text);
}

bool read_enabled(const fs::path& folder)
{
    const std::string text = store::bytes_of(folder / "state.json", 1 << 20);
    // A file that is missing, broken or not UTF-8 ends up as null here, and the plugin counts as
    // disabled.
    const json state = valid_utf8(text) == text ? parse_json(text).value_or(json()) : json();
    // Other values than true and false count as in JavaScript: 1 and "no" enable the plugin, 0, ""
    // and null don't, and a list or an object does.
    const json& flag = member(state, "enabled");
    if (flag.is_number())
        return flag.get<double>() != 0;
    if (flag.is_string())
        return !flag.get_ref<const std::string&>().empty();
    return flag.is_boolean() ? flag.get<bool>() : !flag.is_null();
}

// Writes the whole file anew, so other keys in it are lost.
Result<> write_enabled(const fs::path& folder, bool enabled)
{
    if (Result<> written = store::write_atomic(folder / "state.json", to_pretty_text({{"enabled", enabled}})); !written)
        return fail("error.pluginStateNotWritten", {{"error", written.error()}});
    return {};
}

void ensure_package_json(const fs::path& folder, const std::string& id)
{
    const fs::path path = folder / "package.json";
    const json package = parse_json(store::bytes_of(path, 1 << 20)).value_or(json());
    // With this type Node.js takes the folder's ".js" files for ES modules. A file that already
    // says so stays untouched; any other, even a broken one, is replaced whole. A failed write is
    // passed over.
    if (orvane_yorn::text(package, "type") != "module")
        std::ignore = store::write_atomic(
            path, to_pretty_text({{"name", "@orvane/plugin-" + id}, {"private", true}, {"type", "module"}}));
}

std::vector<Installed> scan(const fs::path& plugins_folder)
{
    std::vector<Installed> found;
    for (const fs::path& folder : platform::entries_of(plugins_folder)) {
        const std::string name = valid_utf8(folder.filename().string());
        // Folders that are being installed or were moved aside have a manifest, too, but begin
        // with a dot.
        if (name.starts_with('.') || !store::is_file(folder / "manifest.json"))
            continue;
        Result<Manifest> manifest = read_manifest(folder);
        if (!manifest)
            log::warn("[plugins] invalid manifest in {}: {}", name, i18n::plain(manifest.error()));
        else
            add(found, {std::move(*manifest), folder, read_enabled(folder)});
    }
    // The name in lower case decides first, and the exact name only between equals, so "Radio" and
    // "radio" stand together in a fixed order.
    sort_by(found,
            [](const Installed& plugin) { return std::pair(lower(plugin.manifest.name), plugin.manifest.name); });
    return found;
}

json described(const Installed& plugin, bool running, bool opens_ui)
{
    const auto& [manifest, folder, enabled] = plugin;
    // A "ui" without further words can be opened. With "openable" false it still can if it names a
    // main window, and only without one it can't.
    const bool openable = manifest.ui && (manifest.ui->openable.value_or(true) || !manifest.main_window_url().empty());
    json entry = {{"id", manifest.id},
                  {"name", manifest.name},
                  {"version", manifest.version},
                  {"permissions", manifest.permissions},
                  {"entry", manifest.entry},
                  {"enabled", enabled},
                  {"path", valid_utf8(folder.string())},
                  {"running", running},
                  {"canOpenUi", enabled && (opens_ui || openable)}};
    // What the manifest leaves out is left out here, too, instead of being sent as null.
    if (manifest.description)
        entry["description"] = *manifest.description;
    if (manifest.ui) {
        json& ui = entry["ui"] = json::object();
        if (manifest.ui->openable)
            ui["openable"] = *manifest.ui->openable;
        if (manifest.ui->main_window_url)
            ui["mainWindowUrl"] = *manifest.ui->main_window_url;
    }
    return entry;
}

} // namespace orvane_yorn::features::plugins
