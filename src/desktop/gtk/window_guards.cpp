// Where a window's web view may go, and what it may use.
#include "base/log.hpp"
#include "base/signals.hpp"
#include "base/text.hpp"
#include "desktop/gtk/window.hpp"
#include "desktop/page_view.hpp"
#include "desktop/policy.hpp"

namespace orvane_yorn::desktop {
namespace {

std::string address_of(WebKitNavigationAction* action)
{
    const char* address = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
    return address ? address : "";
}

std::vector<Permission> asked_for(WebKitPermissionRequest* request)
{
    if (WEBKIT_IS_NOTIFICATION_PERMISSION_REQUEST(request))
        return {Permission::Notifications};
    if (!WEBKIT_IS_USER_MEDIA_PERMISSION_REQUEST(request))
        return {Permission::Other};
    auto* media = WEBKIT_USER_MEDIA_PERMISSION_REQUEST(request);
    std::vector<Permission> asked;
    if (webkit_user_media_permission_is_for_audio_device(media))
        asked.push_back(Permission::Microphone);
    if (webkit_user_media_permission_is_for_video_device(media))
        asked.push_back(Permission::Camera);
    if (asked.empty() || webkit_user_media_permission_is_for_display_device(media))
        asked.push_back(Permission::DisplayCapture);
    return asked;
}

// A page is for showing; this is for the user's disk, or for another program.
bool is_file(WebKitResponsePolicyDecision* decision)
{
    SoupMessageHeaders* headers =
        webkit_uri_response_get_http_headers(webkit_response_policy_decision_get_response(decision));
    const char* disposition = headers ? soup_message_headers_get_one(headers, "Content-Disposition") : nullptr;
    return !webkit_response_policy_decision_is_mime_type_supported(decision)
        || (disposition && ascii_lower(trim(disposition)).starts_with("attachment"));
}

} // namespace

bool Window::is_for_frames(const std::string& address) const
{
    return !may_navigate(label, address) && may_be_framed(label, address, surroundings.player_origin);
}

// A site could start the mail program in a loop. Without a click it gets one try.
void Window::report_refused(WindowEvent::Kind kind, WebKitNavigationAction* action)
{
    const std::string address = address_of(action);
    const bool unasked_mail =
        label == preview_label && address.starts_with("mailto:") && !webkit_navigation_action_is_user_gesture(action);
    if (!unasked_mail || !std::exchange(has_mailed_unasked, true))
        report(kind, address);
}

bool Window::allows_new_window(WebKitNavigationAction* action)
{
    const bool granted = opens_popout(label, address_of(action));
    if (!granted)
        report_refused(WindowEvent::Kind::NewWindowRefused, action);
    return granted;
}

// The preview keeps no files. Only what the user has asked for is passed on: a site could start other programs.
bool Window::allows_document(WebKitResponsePolicyDecision* decision)
{
    const char* address = webkit_uri_response_get_uri(webkit_response_policy_decision_get_response(decision));
    const bool was_wished = std::exchange(is_wished, false);
    if (!may_navigate(label, address))
        return false;
    if (label != preview_label || !is_file(decision))
        return true;
    if (was_wished)
        report(WindowEvent::Kind::FileOffered, address);
    if (!has_document) // it would stay empty
        report(WindowEvent::Kind::CloseRequested);
    return false;
}

// A navigation doesn't tell whether it is a frame's. So what may only be framed passes there, and is stopped at its
// response when it would replace the window's document.
bool Window::allows(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type)
{
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) {
        auto* response = WEBKIT_RESPONSE_POLICY_DECISION(decision);
        return !webkit_response_policy_decision_is_main_frame_main_resource(response) || allows_document(response);
    }
    WebKitNavigationAction* action =
        webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    if (type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION)
        return allows_new_window(action);
    is_wished = is_wished || webkit_navigation_action_is_user_gesture(action);
    if (sort == View::PluginHost && has_document) // loaded anew it would be another page without its plugin
        return false;
    if (const std::string address = address_of(action); may_navigate(label, address) || is_for_frames(address))
        return true;
    report_refused(WindowEvent::Kind::LinkRefused, action);
    return false;
}

void Window::guard_navigation()
{
    connect(view, "decide-policy",
            [this](WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type) -> gboolean {
                if (allows(decision, type))
                    return false;
                webkit_policy_decision_ignore(decision);
                return true;
            });
    connect(view, "create", [this](WebKitWebView*, WebKitNavigationAction* action) {
        return allows_new_window(action) ? surroundings.pop_out() : nullptr;
    });
    // A browser's menu, with "Back" and "Reload", is of use only for text.
    connect(view, "context-menu",
            [this](WebKitWebView*, WebKitContextMenu*, GdkEvent*, WebKitHitTestResult* hit) -> gboolean {
                return label != preview_label && !webkit_hit_test_result_context_is_editable(hit)
                    && !webkit_hit_test_result_context_is_selection(hit);
            });
    if (sort == View::PluginHost)
        refuse_dialogs();
    // A page may print without end, and while the dialog is there no other window gets the mouse or a key.
    connect(view, "print", [](WebKitWebView*, WebKitPrintOperation*) -> gboolean { return true; });
    // The web view's own error page must not take the place of ours.
    connect(view, "load-failed", [this](WebKitWebView*, WebKitLoadEvent, char* address, GError*) -> gboolean {
        if (is_for_frames(address))
            report(WindowEvent::Kind::LinkRefused, address);
        return sort != View::Outside && sort != View::PluginWindow;
    });
}

// Of a hidden window's question nobody would ever know, and its page would wait for good.
void Window::refuse_dialogs()
{
    constexpr int most_logged = 20;
    auto refuse = [this, count = 0](WebKitWebView*, WebKitScriptDialog* dialog) mutable -> gboolean {
        const char* text = webkit_script_dialog_get_message(dialog);
        if (count++ < most_logged)
            log::info("[plugin:{}] shows a dialog: {}", label,
                      cut_chars(replace_all(valid_utf8(text ? text : ""), "\n", " | "), 1500));
        return true;
    };
    connect(view, "script-dialog", refuse);
}

void Window::guard_permissions()
{
    connect(view, "permission-request", [this](WebKitWebView*, WebKitPermissionRequest* request) -> gboolean {
        auto granted = [this](Permission permission) { return decide(label, state.address, permission); };
        if (std::ranges::all_of(asked_for(request), granted))
            webkit_permission_request_allow(request);
        else
            webkit_permission_request_deny(request);
        return true;
    });
}

} // namespace orvane_yorn::desktop
