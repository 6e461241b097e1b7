/*
 * Shows file choosers for opening, saving and picking folders without holding up the caller, and
 * hands the chosen paths to a callback. Each chooser is kept in a map with the visit it belongs to
 * until its response arrives. The response handler is the one place that takes it out, calls back
 * and releases it. A visit that ends or a parent that is destroyed therefore goes through it as
 * well, as a cancel with no paths.
 */
#include "desktop/gtk/file_dialog.hpp"

#include "base/glib.hpp"
#include "base/signals.hpp"
#include "base/text.hpp"
#include "desktop/page_view.hpp"
#include "store/files.hpp"

namespace orvane_yorn::desktop {
namespace {

// Plugins name dialogs and filters. GTK ends the program when a window would have to be too wide.
constexpr std::size_t most_letters = 100;

// "*.[pP][nN][gG]": GTK's patterns tell upper case from lower.
std::string pattern_for(const std::string& extension)
{
    std::string pattern = "*.";
    // Only ASCII letters get a pair; the rest is kept as it is, so "mp3" gives "*.[mM][pP]3".
    for (const char letter : extension)
        pattern += g_ascii_isalpha(letter) ? fmt::format("[{}{}]", g_ascii_tolower(letter), g_ascii_toupper(letter))
                                           : std::string(1, letter);
    return pattern;
}

void add_filter(GtkFileChooser* chooser, const FileDialog::Filter& wanted)
{
    GtkFileFilter* filter = gtk_file_filter_new();
    gtk_file_filter_set_name(filter, cut_chars(wanted.name, most_letters).c_str());
    // A lone "*" is passed on unchanged, since "*.*" would leave out names without a dot.
    for (const std::string& extension : wanted.extensions)
        gtk_file_filter_add_pattern(filter, extension == "*" ? "*" : pattern_for(extension).c_str());
    gtk_file_chooser_add_filter(chooser, filter);
}

std::vector<std::string> chosen_paths(GtkFileChooser* chooser)
{
    std::vector<std::string> paths;
    g_autoptr(GSList) names = gtk_file_chooser_get_filenames(chooser);
    for (GSList* name = names; name; name = name->next)
        paths.push_back(take_text(static_cast<char*>(name->data)));
    return paths;
}

// What a file dialog asks by itself ("Replace it?") holds up all windows of its group: alone in one, it holds up nobody
// who mutes the microphone elsewhere, and takes none of their keys for an answer.
void give_own_group()
{
    g_autoptr(GList) windows = gtk_window_list_toplevels();
    for (GList* window = windows; window; window = window->next)
        if (GTK_IS_FILE_CHOOSER_DIALOG(window->data) && !gtk_window_has_group(GTK_WINDOW(window->data))) {
            // The window keeps its group alive after this reference is gone.
            const Ref<GtkWindowGroup> group(gtk_window_group_new());
            gtk_window_group_add_window(group, GTK_WINDOW(window->data));
        }
}

void cancel(GtkNativeDialog* dialog)
{
    // Hiding a native dialog sends no response, so one is sent by hand to run the handler from
    // show. That handler releases the dialog, so callers must not use it afterwards.
    gtk_native_dialog_hide(dialog);
    g_signal_emit_by_name(dialog, "response", GTK_RESPONSE_CANCEL);
}

} // namespace

void FileDialogs::show(const FileDialog& dialog, GtkWindow* parent,
                       std::function<void(std::vector<std::string>)> chosen)
{
    using enum FileDialog::Kind;
    const GtkFileChooserAction action = dialog.kind == Save ? GTK_FILE_CHOOSER_ACTION_SAVE
        : dialog.kind == Folder || dialog.kind == Folders   ? GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER
                                                            : GTK_FILE_CHOOSER_ACTION_OPEN;
    const bool is_of_plugin = view_of(dialog.parent) == View::PluginHost; // whose window nobody sees
    const std::string title = cut_chars(dialog.title, most_letters);
    GtkFileChooserNative* native =
        gtk_file_chooser_native_new(title.c_str(), is_of_plugin ? nullptr : parent, action, nullptr, nullptr);
    GtkFileChooser* chooser = GTK_FILE_CHOOSER(native);
    gtk_file_chooser_set_select_multiple(chooser, dialog.kind == OpenMany || dialog.kind == Folders);
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, true);
    for (const FileDialog::Filter& filter : dialog.filters)
        add_filter(chooser, filter);
    const fs::path suggested = dialog.default_path;
    // "/music/take.wav" opens "/music" and, when saving, suggests "take.wav". If "/music" is a
    // folder, it is opened itself and no name is suggested. A relative path gives only the name.
    const bool is_folder = suggested.is_absolute() && store::is_folder(suggested);
    if (suggested.is_absolute())
        gtk_file_chooser_set_current_folder(chooser, (is_folder ? suggested : suggested.parent_path()).c_str());
    else if (action == GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER)
        // It would begin with the recently used folders, where no other one can be typed.
        gtk_file_chooser_set_current_folder(chooser, g_get_home_dir());
    if (dialog.kind == Save && !is_folder)
        gtk_file_chooser_set_current_name(chooser, suggested.filename().c_str());

    open.emplace(GTK_NATIVE_DIALOG(native), dialog.visit);
    connect(native, "response", [this, chosen = std::move(chosen)](GtkNativeDialog* answered, int response) {
        // Taken out before the callback, so that an end() called from there doesn't cancel it
        // again. The handler uses this object, which has to outlive its open dialogs.
        open.erase(answered);
        chosen(response == GTK_RESPONSE_ACCEPT ? chosen_paths(GTK_FILE_CHOOSER(answered)) : std::vector<std::string>());
        g_object_unref(answered);
    });
    // The connection ends with the dialog, so a parent destroyed after the answer no longer
    // reaches it. Dialogs of plugins are tied to it too, though they aren't shown as its children.
    if (parent)
        g_signal_connect_object(parent, "destroy",
                                G_CALLBACK(+[](GtkWidget*, GtkNativeDialog* question) { cancel(question); }), native,
                                GConnectFlags{});
    gtk_native_dialog_show(GTK_NATIVE_DIALOG(native));
    give_own_group();
}

void FileDialogs::end(std::uint64_t visit)
{
    // Goes through a copy, because each cancel erases its entry from the map.
    for (const auto& [dialog, about] : std::map(open))
        if (about == visit)
            cancel(dialog);
}

} // namespace orvane_yorn::desktop
