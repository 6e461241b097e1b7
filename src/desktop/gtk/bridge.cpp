#include "desktop/gtk/bridge.hpp"

#include "base/assets.hpp"
#include "base/signals.hpp"
#include "base/text.hpp"
#include "base/url.hpp"
#include "desktop/page_view.hpp"

namespace orvane_yorn::desktop {
namespace {

constexpr char world[] = "yorn";
// A window that is slow must not keep the others waiting.
constexpr Loop::Time longest_turn = 150ms;

std::string file(const std::string& name)
{
    return asset("/resources/shell/" + name).value();
}

void inject(WebKitUserContentManager* manager, const std::string& source, const char* script_world,
            WebKitUserContentInjectedFrames frames = WEBKIT_USER_CONTENT_INJECT_TOP_FRAME)
{
    const std::string pattern = fmt::format("{}/*", page_origin);
    const char* own[] = {pattern.c_str(), nullptr};
    const char** allowed = frames == WEBKIT_USER_CONTENT_INJECT_TOP_FRAME ? own : nullptr;
    constexpr auto moment = WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START;
    WebKitUserScript* script = script_world
        ? webkit_user_script_new_for_world(source.c_str(), frames, moment, script_world, allowed, nullptr)
        : webkit_user_script_new(source.c_str(), frames, moment, allowed, nullptr);
    webkit_user_content_manager_add_script(manager, script);
    webkit_user_script_unref(script);
}

// What `system-ui` stands for here, and which families of other systems are missing: the page's lists begin with those.
json fonts()
{
    PangoFontMap* map = pango_cairo_font_map_get_default();
    const Ref<PangoContext> context(pango_font_map_create_context(map));
    g_autoptr(PangoFontDescription) wanted = pango_font_description_from_string("system-ui");
    const Ref<PangoFont> found(pango_font_map_load_font(map, context, wanted));
    g_autoptr(PangoFontDescription) own = found ? pango_font_describe(found) : nullptr;
    json missing = json::array();
    for (const char* family : {"Segoe UI Variable Text", "Segoe UI", "Tahoma", "Geneva", "Verdana"})
        if (!pango_font_map_get_family(map, family))
            missing.push_back(family);
    return {{"own", own ? pango_font_description_get_family(own) : "sans-serif"}, {"missing", missing}};
}

} // namespace

Bridge::Bridge(Owner given, WebKitWebView* view)
    : owner(std::move(given))
    , view(view)
    , manager(g_object_ref(webkit_web_view_get_user_content_manager(view)))
{
    connect(manager, "script-message-received::yorn",
            [this](WebKitUserContentManager*, WebKitJavascriptResult* message) {
                if (shows_page())
                    receive(take_text(jsc_value_to_string(webkit_javascript_result_get_js_value(message))));
            });
    webkit_user_content_manager_register_script_message_handler_in_world(manager, "yorn", world);
    inject(manager, file("relay.js"), world);
    inject(manager, file("shell.js"), nullptr);
}

Bridge::~Bridge()
{
    webkit_user_content_manager_unregister_script_message_handler_in_world(manager, "yorn", world);
    webkit_user_content_manager_remove_all_scripts(manager);
}

void Bridge::watch_keys(WebKitWebView* view, std::function<void(const json& key)> tell)
{
    WebKitUserContentManager* manager = webkit_web_view_get_user_content_manager(view);
    connect(manager, "script-message-received::keys",
            [tell = std::move(tell)](WebKitUserContentManager*, WebKitJavascriptResult* message) {
                const std::string text = take_text(jsc_value_to_string(webkit_javascript_result_get_js_value(message)));
                if (const std::optional<json> key = parse_json(text))
                    tell(*key);
            });
    webkit_user_content_manager_register_script_message_handler_in_world(manager, "keys", world);
    inject(manager, file("keys.js"), world, WEBKIT_USER_CONTENT_INJECT_ALL_FRAMES);
}

void Bridge::tell_fonts()
{
    inject(manager, fmt::format("window.yornFonts = {};", to_text(fonts())), nullptr);
}

bool Bridge::shows_page() const
{
    const char* address = webkit_web_view_get_uri(view);
    return Url::parse(address ? address : "").value_or(Url{}).origin() == page_origin;
}

// KIND tab ID tab NAME tab JSON
void Bridge::receive(std::string_view text)
{
    const std::vector<std::string_view> fields = split(text, '\t');
    if (fields.size() != 4)
        return;
    const std::string_view kind = fields[0];
    const std::string id(fields[1]), name(fields[2]);
    if (kind == "ipc") {
        owner.on_call({owner.label, id, name, std::string(fields[3])});
    } else if (kind == "hello") {
        channels.clear();
        writer = {};
        end_batch(); // the document before will answer no more
    } else if (kind == "taken") {
        end_batch();
    } else if (kind == "listen") {
        channels.insert(name);
    } else if (kind == "unlisten") {
        channels.erase(name);
    } else if (kind == "window") {
        const Result<json> reply = owner.on_operation(name, parse_json(fields[3]).value_or(json()));
        deliver({std::make_shared<Letter>(answer_message(owner.label, id, reply))}, {});
    }
}

void Bridge::deliver(const Letters& letters, std::shared_ptr<void> held)
{
    const std::size_t before = waiting.size();
    std::ranges::copy_if(letters, std::back_inserter(waiting), [&](const auto& letter) {
        const PageMessage& message = letter->message;
        return (message.kind != PageMessage::Kind::Event || channels.contains(message.subject))
            && (message.window.empty() || message.window == owner.label);
    });
    if (waiting.size() == before)
        return;
    held_for_waiting.push_back(std::move(held));
    send_next();
}

void Bridge::end_batch()
{
    if (taken)
        std::exchange(taken, {})();
    send_next();
}

void Bridge::send_next()
{
    if (!waiting.empty() && !taken && !std::exchange(has_turn, true))
        tasks.spawn(send_in_turn());
}

Task<> Bridge::send_in_turn()
{
    Gate::Pass pass = co_await owner.turns.enter();
    has_turn = false;
    co_await within(longest_turn, send_waiting());
}

Later<bool> Bridge::send_waiting()
{
    const Letters letters = take_batch(waiting);
    auto held = waiting.empty() ? std::exchange(held_for_waiting, {}) : held_for_waiting;
    if (!shows_page()) {
        waiting.clear();
        held_for_waiting.clear();
        return Later<bool>(false);
    }

    GVariantBuilder builder;
    g_variant_builder_init(&builder, G_VARIANT_TYPE_VARDICT);
    g_variant_builder_add(&builder, "{sv}", "batch", g_variant_new_string(writer.write(letters).c_str()));
    g_autoptr(GVariant) arguments = g_variant_ref_sink(g_variant_builder_end(&builder));
    Later<bool> answer;
    taken = [give = answer.giver(), held] { give(true); };
    webkit_web_view_call_async_javascript_function(view, "globalThis.deliver?.(batch)", -1, arguments, world, nullptr,
                                                   nullptr, nullptr, nullptr);
    return answer;
}

} // namespace orvane_yorn::desktop
