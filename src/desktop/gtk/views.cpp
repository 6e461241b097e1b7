#include "desktop/gtk/views.hpp"

#include "base/signals.hpp"
#include "desktop/gtk/page_files.hpp"
#include "desktop/gtk/tooltips.hpp"
#include "desktop/page_view.hpp"
#include "platform/process.hpp"
#include "store/page_storage.hpp"

namespace orvane_yorn::desktop {
namespace {

// The web view stops all its pages for 16 ms to weigh itself, unless told otherwise twice a minute. The process of our
// own page is weighed by its extension instead; a foreign site or a plugin is ended when it takes more than this.
constexpr std::chrono::seconds own_weighing = std::chrono::hours(1), outside_weighing{30};
constexpr guint most_outside_memory = 2048; // MB

Ref<WebKitWebsiteDataManager> kept_in(const std::filesystem::path& storage)
{
    return Ref<WebKitWebsiteDataManager>(webkit_website_data_manager_new(
        "base-data-directory", storage.c_str(), "base-cache-directory", (storage / "cache").c_str(), nullptr));
}

WebKitWebContext* new_context(const Ref<WebKitWebsiteDataManager>& data, std::chrono::seconds weighing)
{
    WebKitMemoryPressureSettings* memory = webkit_memory_pressure_settings_new();
    webkit_memory_pressure_settings_set_poll_interval(memory, double(weighing.count()));
    if (weighing == outside_weighing) {
        webkit_memory_pressure_settings_set_memory_limit(memory, most_outside_memory);
        webkit_memory_pressure_settings_set_kill_threshold(memory, 1);
    }
    WebKitWebContext* context = WEBKIT_WEB_CONTEXT(g_object_new(
        WEBKIT_TYPE_WEB_CONTEXT, "website-data-manager", data.get(), "memory-pressure-settings", memory, nullptr));
    webkit_memory_pressure_settings_free(memory);
    // With "C" as its language a page's Intl throws.
    if (const std::string_view language = g_get_language_names()[0];
        language == "C" || language.starts_with("C.") || language == "POSIX") {
        const char* languages[] = {"de-DE", nullptr};
        webkit_web_context_set_preferred_languages(context, languages);
    }
    return context;
}

// What is beside the program, or as installed.
void add_to_web_process(WebKitWebContext* context)
{
    const fs::path program = platform::running_executable().value_or("").parent_path();
    for (const char* folder : {"web-process", "../lib/orvane-yorn/web-process"})
        if (store::is_folder(program / folder))
            return webkit_web_context_set_web_extensions_directory(context, (program / folder).c_str());
}

// Outside a click the page's request would be denied without anybody being asked.
void grant_notifications(WebKitWebContext* context)
{
    g_autoptr(WebKitSecurityOrigin) origin = webkit_security_origin_new_for_uri(page_origin);
    GList allowed{.data = origin};
    webkit_web_context_initialize_notification_permissions(context, &allowed, nullptr);
}

template <typename... Properties>
Ref<WebKitWebView> new_view(const StartOptions& options, bool for_page, Properties... more)
{
    Ref<WebKitSettings> settings(webkit_settings_new());
    webkit_settings_set_javascript_can_access_clipboard(settings, for_page);
    webkit_settings_set_javascript_can_open_windows_automatically(settings, for_page);
    webkit_settings_set_enable_page_cache(settings, false);
    webkit_settings_set_enable_mock_capture_devices(settings, options.mock_capture_devices);
    auto* view = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "settings", settings.get(), more..., nullptr));
    bound_tooltips(view);
    return Ref<WebKitWebView>(WEBKIT_WEB_VIEW(g_object_ref_sink(view)));
}

Ref<WebKitWebsitePolicies> with_autoplay()
{
    return Ref<WebKitWebsitePolicies>(
        webkit_website_policies_new_with_policies("autoplay", WEBKIT_AUTOPLAY_ALLOW, nullptr));
}

// Any site could otherwise put files into the user's download folder unasked.
void refuse_downloads(WebKitWebContext* context)
{
    connect(context, "download-started",
            [](WebKitWebContext*, WebKitDownload* download) { webkit_download_cancel(download); });
}

// Foreign scripts see nothing of the user's files, even when they break out of the engine. Some systems don't allow
// programs to shut others in; the web view would end ours when it failed there.
void shut_in(WebKitWebContext* context)
{
    static const bool is_possible = [] {
        const char* words[] = {"bwrap", "--unshare-all", "--ro-bind", "/",    "/",    "--proc",
                               "/proc", "--dev",         "/dev",      "true", nullptr};
        const auto flags = GSpawnFlags(G_SPAWN_SEARCH_PATH | G_SPAWN_STDOUT_TO_DEV_NULL | G_SPAWN_STDERR_TO_DEV_NULL);
        int status = -1;
        return g_spawn_sync(nullptr, const_cast<char**>(words), nullptr, flags, nullptr, nullptr, nullptr, nullptr,
                            &status, nullptr)
            && g_spawn_check_wait_status(status, nullptr);
    }();
    webkit_web_context_set_sandbox_enabled(context, is_possible);
}

void set_feature(WebKitSettings* settings, std::string_view name, bool enabled)
{
    g_autoptr(WebKitFeatureList) features = webkit_settings_get_all_features();
    for (gsize at = 0; at < webkit_feature_list_get_length(features); ++at)
        if (WebKitFeature* feature = webkit_feature_list_get(features, at);
            std::string_view(webkit_feature_get_identifier(feature)) == name)
            webkit_settings_set_feature_enabled(settings, feature, enabled);
}

// In a window that isn't shown a timer would fire once a second.
void slow_down_when_hidden(WebKitSettings* settings, bool wanted)
{
    set_feature(settings, "HiddenPageDOMTimerThrottling", wanted);
}

} // namespace

Views::Views(const StartOptions& options)
    : options(options)
    , own_context(new_context(kept_in(store::page_storage(options.folder)), own_weighing))
{
    add_to_web_process(own_context);
    connect(own_context, "initialize-notification-permissions", grant_notifications);
}

Ref<WebKitWebView> Views::for_page(WebKitWebView* related) const
{
    auto make = [&](auto... more) {
        Ref<WebKitWebView> view = new_view(options, true, "website-policies", with_autoplay().get(), more...);
        // Workers take pictures from tracks, and make tracks of pictures.
        set_feature(webkit_web_view_get_settings(view), "MediaStreamTrackProcessing", true);
        adapt_to_videos(view);
        return view;
    };
    if (related)
        return make("related-view", related);
    return make("web-context", own_context, "is-controlled-by-automation", gboolean(options.automation));
}

Ref<WebKitWebView> Views::for_popout(WebKitWebView* opener) const
{
    Ref<WebKitWebView> view =
        new_view(options, false, "related-view", opener, "website-policies", with_autoplay().get());
    adapt_to_videos(view);
    return view;
}

void Views::adapt_to_videos(WebKitWebView* view) const
{
    slow_down_when_hidden(webkit_web_view_get_settings(view), !shows_videos);
}

Ref<WebKitWebContext> Views::context_for(const WindowOptions& window, Listener& core)
{
    const std::string& folder = window.browsing_data;
    if (const auto known = outside_contexts.find(folder); known != outside_contexts.end())
        return known->second;
    Ref<WebKitWebsiteDataManager> data;
    if (folder.empty()) {
        data = Ref<WebKitWebsiteDataManager>(webkit_website_data_manager_new_ephemeral());
    } else {
        g_mkdir_with_parents(folder.c_str(), 0700);
        data = kept_in(folder);
        webkit_cookie_manager_set_persistent_storage(webkit_website_data_manager_get_cookie_manager(data),
                                                     (folder + "/cookies.sqlite").c_str(),
                                                     WEBKIT_COOKIE_PERSISTENT_STORAGE_SQLITE);
    }
    const Ref<WebKitWebContext> context(new_context(data, outside_weighing));
    shut_in(context);
    refuse_downloads(context);
    serve_schemes(context, view_of(window.label), core);
    if (!folder.empty())
        outside_contexts.emplace(folder, context);
    return context;
}

Ref<WebKitWebView> Views::for_others(const WindowOptions& window, Listener& core)
{
    Ref<WebKitWebView> view = new_view(options, false, "web-context", context_for(window, core).get());
    if (view_of(window.label) == View::PluginHost)
        slow_down_when_hidden(webkit_web_view_get_settings(view), false);
    return view;
}

} // namespace orvane_yorn::desktop
