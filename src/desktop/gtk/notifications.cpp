/*
 * Sends the pages' notifications to the desktop's notification service over the session bus and
 * brings clicks back to the page. Each one runs as a task: it fetches the bus if there is none
 * yet, asks the service what it can do, sends the text, and files the page's notification under
 * the number that came back. Signals from the service are matched against that list by number. A
 * notification that gets no number is closed at once.
 */
#include "desktop/gtk/notifications.hpp"

#include "base/log.hpp"
#include "base/text.hpp"
#include "desktop/gtk/activation.hpp"
#include "runtime/wait.hpp"

namespace orvane_yorn::desktop {
namespace {

constexpr char service[] = "org.freedesktop.Notifications";
constexpr char service_path[] = "/org/freedesktop/Notifications";
// Desktops list them long after they were shown. A page hears of a click only until its notification is closed.
constexpr std::size_t most_kept = 50;

// D-Bus strings must be valid UTF-8, so the text is repaired before it is cut. A missing title or
// body becomes an empty one.
std::string text_or_empty(const char* text)
{
    constexpr std::size_t more_than_any_desktop_shows = 1000;
    return text ? cut_chars(valid_utf8(text), more_than_any_desktop_shows) : "";
}

// Decides whether the body is escaped: "a < b" must reach a service that reads markup as "a &lt;
// b", while one that doesn't would show those signs as they are. No answer counts as no.
bool reads_markup(GVariant* capabilities)
{
    // With "^a&s" the strings still belong to the variant, so just the array is freed.
    g_autofree const char** names = nullptr;
    if (capabilities)
        g_variant_get(capabilities, "(^a&s)", &names);
    for (const char** name = names; name && *name; ++name)
        if (std::string_view(*name) == "body-markup")
            return true;
    return false;
}

// The result is a floating reference, which the hints take over. Null when the image can't be
// loaded; the hint is then left out.
GVariant* icon()
{
    Ref<GdkPixbuf> image(gdk_pixbuf_new_from_resource_at_scale("/resources/icons/icon.png", 64, 64, true, nullptr));
    if (!image)
        return nullptr;
    g_autoptr(GBytes) pixels = gdk_pixbuf_read_pixel_bytes(image);
    return g_variant_new("(iiibii@ay)", gdk_pixbuf_get_width(image), gdk_pixbuf_get_height(image),
                         gdk_pixbuf_get_rowstride(image), gdk_pixbuf_get_has_alpha(image),
                         gdk_pixbuf_get_bits_per_sample(image), gdk_pixbuf_get_n_channels(image),
                         g_variant_new_from_bytes(G_VARIANT_TYPE_BYTESTRING, pixels, true));
}

} // namespace

Notifications::Notifications(std::function<void()> on_click)
    : on_click(std::move(on_click))
{
}

void Notifications::show(WebKitNotification* notification)
{
    // The extra reference keeps the notification alive while the task waits for the service.
    tasks.spawn(send(Ref<WebKitNotification>(g_object_ref(notification))));
}

Task<> Notifications::send(Ref<WebKitNotification> notification)
{
    const std::uint32_t id = co_await notify(text_or_empty(webkit_notification_get_title(notification)),
                                             text_or_empty(webkit_notification_get_body(notification)));
    if (id == 0)
        co_return webkit_notification_close(notification);
    shown.emplace_back(id, std::move(notification));
    // With the 51st entry the oldest is closed for its page and forgotten; a later click on it
    // finds no entry.
    if (shown.size() > most_kept) {
        webkit_notification_close(shown.front().second);
        shown.pop_front();
    }
}

void Notifications::listen_on(Ref<GDBusConnection> connection)
{
    bus = std::move(connection);
    auto heard = [](GDBusConnection*, const char*, const char*, const char*, const char* signal, GVariant* values,
                    gpointer self) {
        // Both signals carry a number and a text. Reading values of another type with this format
        // would be an error in GLib, so they are dropped.
        if (!g_variant_is_of_type(values, G_VARIANT_TYPE("(us)")))
            return;
        std::uint32_t id = 0;
        const char* detail = "";
        // `detail` points into `values`, which the posted job may outlive; hence the copies below.
        g_variant_get(values, "(u&s)", &id, &detail);
        // Behind the answer that told the number, which may still wait to be taken in.
        Loop::here().post([it = static_cast<Notifications*>(self), id, signal = std::string(signal),
                           detail = std::string(detail)] { it->on_signal(signal, id, detail); });
    };
    for (const char* signal : {"ActivationToken", "ActionInvoked"})
        g_dbus_connection_signal_subscribe(bus, service, service, signal, service_path, nullptr,
                                           G_DBUS_SIGNAL_FLAGS_NONE, heard, this, nullptr);
}

void Notifications::on_signal(std::string_view signal, std::uint32_t id, const std::string& detail)
{
    // The service may also report notifications of other programs, or ones no longer kept. Their
    // numbers are passed over.
    const auto clicked = std::ranges::find(shown, id, [](const auto& entry) { return entry.first; });
    if (clicked == shown.end())
        return;
    const bool is_token = signal == "ActivationToken"; // comes first
    // A click with a token comes through here twice: the token is just noted, then "ActionInvoked"
    // reaches the page and `on_click`.
    note_outside_click(is_token ? detail : "");
    if (is_token)
        return;
    webkit_notification_clicked(clicked->second);
    on_click();
}

Task<std::shared_ptr<GVariant>> Notifications::call(const char* method, GVariant* arguments)
{
    const Ref<GAsyncResult> answer = co_await gio(g_dbus_connection_call, bus, service, service_path, service, method,
                                                  arguments, nullptr, G_DBUS_CALL_FLAGS_NONE, 5000);
    // The warning below comes with the first failure in a row. After failure, failure, success,
    // failure it has been written twice, for the first and the last.
    Failure failure;
    // A shared pointer made from a null pointer still calls its deleter, hence the check in it.
    std::shared_ptr<GVariant> reply(g_dbus_connection_call_finish(bus, answer, failure.slot()),
                                    [](GVariant* it) { it ? g_variant_unref(it) : void(); });
    // A desktop without such a service would fill the log, with two lines for each message.
    if (!std::exchange(has_failed, !reply) && !reply)
        log::warn("[notifications] {}", failure.text());
    co_return reply;
}

Task<std::uint32_t> Notifications::notify(std::string title, std::string body)
{
    // The bus is fetched with the first notification and then kept.
    if (!bus) {
        const Ref<GAsyncResult> answer = co_await gio(g_bus_get, G_BUS_TYPE_SESSION);
        Ref<GDBusConnection> found(g_bus_get_finish(answer, nullptr));
        if (found && !bus) // another notification may have waited for it too
            listen_on(std::move(found));
    }
    if (!bus)
        co_return 0;
    // Asked each time: another program may have taken over the service.
    if (reads_markup((co_await call("GetCapabilities", nullptr)).get()))
        body = take_text(g_markup_escape_text(body.c_str(), -1));

    GVariantBuilder hints;
    g_variant_builder_init(&hints, G_VARIANT_TYPE_VARDICT);
    g_variant_builder_add(&hints, "{sv}", "desktop-entry", g_variant_new_string("orvane-yorn-handler"));
    if (GVariant* image = icon())
        g_variant_builder_add(&hints, "{sv}", "image-data", image);
    // Most desktops take a click anywhere. Some show a button instead, and only if it has a name: GTK's own word.
    const std::string open = replace_all(g_dgettext("gtk30", "_Open"), "_", "");
    // Actions go in pairs of key and label; "default" is the key for a click on the notification
    // itself.
    const char* actions[] = {"default", open.c_str(), nullptr};
    // The 0 asks for a new notification instead of replacing one, the empty text is the icon's
    // name, since the image is among the hints, and -1 leaves the duration to the service.
    const std::shared_ptr<GVariant> reply = co_await call(
        "Notify",
        g_variant_new("(susss^asa{sv}i)", "Orvane Yorn", 0, "", title.c_str(), body.c_str(), actions, &hints, -1));
    // Stays 0 when the call failed, which `send` takes as not shown.
    std::uint32_t id = 0;
    if (reply)
        g_variant_get(reply.get(), "(u)", &id);
    co_return id;
}

} // namespace orvane_yorn::desktop
