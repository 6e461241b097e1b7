/*
 * Sorts addresses by scheme: web addresses go to the one preview window or to the desktop's
 * handler, mail addresses to the desktop with a trimmed query, and other schemes are refused with
 * only the scheme logged. What the preview window reports comes back through on_preview_event,
 * which sends offered files and refused mail links through the same check. Connect links from the
 * arguments are both emitted and kept in PendingLink, so a page that wasn't listening yet can
 * still fetch the last one.
 */
#include "features/windows/commands.hpp"

#include "base/text.hpp"
#include "connect_url/connect_url.hpp"
#include "desktop/page_view.hpp"
#include "desktop/policy.hpp"
#include "features/windows/kinds.hpp"
#include "features/windows/open.hpp"
#include "features/windows/windows.hpp"
#include "platform/link_schemes.hpp"

// Where links go: those that are clicked in a window, and the connect links that the program is started with.
namespace orvane_yorn::features::windows {
namespace {

using desktop::preview_label;

constexpr char untitled[] = "Browser";
// What a site may write into the title bar before its own name.
constexpr std::size_t longest_title = 60;

// The last connect link, until the main window's page takes it.
struct PendingLink {
    json link;
};

// With its colon. Of an address the log gets no more than this.
std::string scheme_for_log(std::string_view address)
{
    std::optional<Url> url = Url::parse(trim(address));
    return url ? url->scheme + ":" : "invalid";
}

// Some mail programs would take any of the user's files that a link names, and read "&amp;" and ";" as "&".
void keep_plain_fields(Url& mail)
{
    static const std::set<std::string> plain = {"to", "cc", "bcc", "subject", "body", "in-reply-to"};
    if (!mail.query)
        return;
    // Split at "&", "to=a&amp;attach=b" gives "to=a" and "amp;attach=b". The second loses its
    // "amp;", and as "attach" isn't in the list it is dropped.
    std::vector<std::string> kept;
    for (std::string_view field : split(*mail.query, '&')) {
        field.remove_prefix(field.starts_with("amp;") ? 4 : 0);
        // The name is decoded and lowered just for the comparison, so "%54o=a" counts as "to" and
        // is kept in its own spelling. A field without "=" is compared whole.
        if (plain.contains(ascii_lower(url_decode(field.substr(0, field.find('='))))))
            kept.push_back(replace_all(field, ";", "%3B"));
    }
    mail.query = kept.empty() ? std::nullopt : std::optional(join(kept, "&"));
}

// Returns the text of the parsed address, not the caller's string, so what gets opened is what was
// checked.
Result<std::string> safe_link(std::string_view address)
{
    const std::string scheme = scheme_for_log(address);
    if (scheme != "http:" && scheme != "https:" && scheme != "mailto:") {
        log::warn("[open-external] blocked {} link", scheme);
        return fail("error.notAllowed");
    }
    // This can't be empty: an address that doesn't parse has the scheme "invalid" and was refused
    // above.
    Url url = Url::parse(trim(address)).value();
    if (scheme == "mailto:")
        keep_plain_fields(url);
    return url.text();
}

std::string without_fragment(std::string_view address)
{
    return std::string(address.substr(0, address.find('#')));
}

// A site chooses its title, so its real name stands behind it.
std::string preview_title(std::string_view title, std::string_view address)
{
    const std::string shown = trim(title).empty() ? untitled : cut_chars(trim(title), longest_title);
    const std::optional<Url> url = Url::parse(address);
    return url && url->host ? fmt::format("{} – {}", shown, *url->host) : shown;
}

void preview(App& app, std::string_view address)
{
    std::optional<Url> target = desktop::preview_target(address);
    if (!target)
        return log::warn("[url-preview] blocked {} link", scheme_for_log(address));
    const WindowSpec& kind = *find_kind(preview_label);
    // A new window is titled by its address, as its page has reported no title yet. For an open
    // one, an address that differs only after "#" counts as the same and brings a reload.
    if (const desktop::WindowState* window = app.window(preview_label); !window)
        app.open_window({.label = preview_label,
                         .title = preview_title("", target->text()),
                         .size = kind.size,
                         .least_size = kind.least_size,
                         .background = std::string(kind.background),
                         .address = target->text(),
                         .browsing_data = app.store.folder() / preview_label});
    else if (without_fragment(window->address) == without_fragment(target->text()))
        app.desktop.act(preview_label, WindowAction::Reload);
    else
        app.desktop.navigate(preview_label, target->text());
    raise(app, preview_label);
}

// The desktop starts the program with one link of a scheme that it was registered for.
bool is_from_the_desktop(const std::vector<std::string>& arguments)
{
    if (arguments.size() != 1)
        return false;
    const std::string_view link = trim(arguments[0]);
    return std::ranges::count(platform::desktop_schemes, ascii_lower(link.substr(0, link.find(':')))) > 0;
}

Reply open_external(const Ctx& ctx, const json& payload)
{
    const std::string link = TRY(safe_link(text(payload, bare)));
    // The reply doesn't wait for the desktop, so only a refusal by safe_link reaches the page as
    // an error.
    ctx.app->desktop.open_external(link);
    return nullptr;
}

Reply open_url_preview(const Ctx& ctx, const json& payload)
{
    if (const std::string address = id_text(payload, "url"); !trim(address).empty())
        preview(*ctx.app, address);
    return ok();
}

} // namespace

Later<Result<>> open_external_safe(App& app, std::string_view address)
{
    const Result<std::string> link = safe_link(address);
    return link ? app.desktop.open_external(*link) : Later<Result<>>(fail(link.error()));
}

Later<Result<>> open_folder(App& app, const fs::path& folder)
{
    // Goes past safe_link, which would refuse the file: scheme. The folder must be absolute, as
    // GLib gives null for a relative one.
    return app.desktop.open_external(take_text(g_filename_to_uri(folder.c_str(), nullptr, nullptr)));
}

void route_external(App& app, std::string_view address)
{
    // An address that doesn't parse is dropped without a word in the log.
    const std::string scheme = scheme_for_log(address);
    if (scheme == "mailto:")
        open_external_safe(app, address);
    else if (scheme == "http:" || scheme == "https:")
        preview(app, address);
    else if (scheme != "invalid")
        log::warn("[links] blocked {} link", scheme);
}

void on_preview_event(App& app, const desktop::WindowEvent& event)
{
    using enum desktop::WindowEvent::Kind;
    const bool refused = event.kind == LinkRefused || event.kind == NewWindowRefused;
    // The order counts: LinkRefused ends at the warning, so of the two refusals only
    // NewWindowRefused can reach the last branch, which loads the address in the same preview
    // window.
    if (event.kind == DocumentTitle)
        app.desktop.set_title(preview_label, preview_title(event.detail, event.state.address));
    else if (event.kind == FileOffered)
        open_external_safe(app, event.detail);
    else if (refused && scheme_for_log(event.detail) == "mailto:")
        route_external(app, event.detail);
    else if (event.kind == LinkRefused)
        log::warn("[url-preview] blocked navigation to {} link", scheme_for_log(event.detail));
    else if (std::optional<Url> target = desktop::preview_target(event.detail); refused && target)
        app.desktop.navigate(preview_label, target->text());
}

void take_launch_links(App& app, const std::vector<std::string>& arguments, bool again)
{
    // The first start looks at all its arguments; a later one counts only if a single link of a
    // registered scheme is all it brings.
    if (again && !is_from_the_desktop(arguments))
        return;
    for (const std::string& argument : arguments)
        if (auto link = connect_url::parse_connect_url(valid_utf8(argument)))
            app.emit("app:on-connect-url", app.part<PendingLink>().link = *link);
}

const Commands link_commands = {
    {"app:open-external", open_external},
    {"app:open-url-preview", open_url_preview},
    {"app:get-pending-connect-url",
     [](const Ctx& ctx) {
         // Handing the link over clears it, so a reloaded page doesn't get it twice. Other windows
         // get null and leave it pending.
         return ctx.window == "main" ? std::exchange(ctx.app->part<PendingLink>().link, nullptr) : json();
     }},
};

} // namespace orvane_yorn::features::windows
