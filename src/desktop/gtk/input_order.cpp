#include "desktop/gtk/input_order.hpp"

#include "base/log.hpp"
#include "base/signals.hpp"

#include <algorithm>
#include <webkit2/webkit2.h>

namespace orvane_yorn::desktop {
namespace {

// No keyboard has this one, and no page does anything with it. So the web view gives it back when its turn has come and
// the page has had all keys before it.
constexpr guint mark = GDK_KEY_VoidSymbol;

bool is_key(const GdkEvent& event)
{
    return event.type == GDK_KEY_PRESS || event.type == GDK_KEY_RELEASE;
}

// The press with which a double or triple click is complete.
bool is_repeated_press(const GdkEvent& event)
{
    return event.type == GDK_2BUTTON_PRESS || event.type == GDK_3BUTTON_PRESS;
}

bool is_click(const GdkEvent& event)
{
    return event.type == GDK_BUTTON_PRESS || event.type == GDK_BUTTON_RELEASE;
}

bool is_of_pointer(const GdkEvent& event)
{
    constexpr GdkEventType types[] = {GDK_BUTTON_PRESS, GDK_2BUTTON_PRESS, GDK_3BUTTON_PRESS, GDK_BUTTON_RELEASE,
                                      GDK_MOTION_NOTIFY};
    return std::ranges::count(types, event.type) > 0;
}

bool is_drawn(const GdkEvent& event)
{
    return event.type == GDK_MOTION_NOTIFY && event.motion.state & GDK_BUTTON1_MASK;
}

// Nothing where the page hasn't heard of the press yet.
constexpr const char* can_drag_what_is_pressed =
    "document.querySelector(':active') && document.querySelector('[draggable=true]:active') !== null";
constexpr int most_questions = 5;

} // namespace

InputOrder::InputOrder(GtkWidget* view, std::function<void(const GdkEvent&)> on_input)
    : view(view)
    , on_input(std::move(on_input))
{
    connect(view, "event", [this](GtkWidget*, GdkEvent* event) -> gboolean { return holds(event); });
}

// What a page has no use for comes by a second time, for the window's own keys. The web view expects it at once.
bool InputOrder::is_returned(const GdkEvent& event) const
{
    return is_key(event) && last_key_at && std::int32_t(event.key.time - *last_key_at) <= 0;
}

bool InputOrder::holds(GdkEvent* event)
{
    if (is_handing_on || !(is_key(*event) || is_of_pointer(*event)))
        return false;
    if (event->type == GDK_KEY_PRESS && event->key.keyval == mark) {
        has_new_keys = false;
        patience = Loop::here().after(0ms, [this] { go_on(); });
        return false; // the web view waits for it
    }
    if (is_returned(*event))
        return false;
    on_input(*event);
    waiting.emplace_back(gdk_event_copy(event));
    if (waiting.size() == 1)
        go_on();
    return true;
}

bool InputOrder::is_near_press(const GdkEvent& event) const
{
    double x = 0;
    double y = 0;
    gdk_event_get_coords(&event, &x, &y);
    return press && !gtk_drag_check_threshold(view, press->at.x, press->at.y, int(x), int(y));
}

void InputOrder::follow_press(GdkEvent& event)
{
    if (is_drawn(event))
        press.reset();
    if (!is_of_pointer(event) || event.type == GDK_MOTION_NOTIFY || event.button.button != GDK_BUTTON_PRIMARY)
        return;
    guint double_click_time = 0;
    g_object_get(gtk_widget_get_settings(view), "gtk-double-click-time", &double_click_time, nullptr);
    const bool is_release = event.type == GDK_BUTTON_RELEASE;
    if (is_near_press(event) && press->can_drag == true
        && (is_release || event.button.time - press->time < double_click_time)) {
        event.button.x = press->at.x;
        event.button.y = press->at.y;
    } else if (!is_release) {
        press = Press{.at = {int(event.button.x), int(event.button.y)}, .time = event.button.time};
    }
}

void InputOrder::send_mark()
{
    const std::unique_ptr<GdkEvent, Free> event(gdk_event_new(GDK_KEY_PRESS));
    event->key.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(view)));
    event->key.send_event = true;
    event->key.time = last_key_at.value_or(GDK_CURRENT_TIME);
    event->key.keyval = mark;
    gdk_event_set_device(event.get(),
                         gdk_seat_get_keyboard(gdk_display_get_default_seat(gtk_widget_get_display(view))));
    patience = Loop::here().after(10s, [this] {
        log::warn("[windows] a click has waited for the keys before it in vain");
        loses_marks = true;
        go_on();
    });
    hand_on(event.get());
}

// The answer to a script comes after that to the last click, whereupon the web view sends the next one.
void InputOrder::ask_page()
{
    auto on_answer = [](GObject* view, GAsyncResult* result, gpointer data) {
        const std::unique_ptr<std::weak_ptr<InputOrder*>> asker(static_cast<std::weak_ptr<InputOrder*>*>(data));
        const Ref<JSCValue> answer(webkit_web_view_evaluate_javascript_finish(WEBKIT_WEB_VIEW(view), result, nullptr));
        const auto order = asker->lock();
        if (!order)
            return;
        (*order)->new_clicks = std::max((*order)->new_clicks - 1, 0);
        if (std::optional<Press>& press = (*order)->press)
            if (!answer || jsc_value_is_boolean(answer) || ++press->questions == most_questions)
                press->can_drag = answer && jsc_value_to_boolean(answer);
        (*order)->go_on();
    };
    webkit_web_view_evaluate_javascript(WEBKIT_WEB_VIEW(view), can_drag_what_is_pressed, -1, nullptr, nullptr, nullptr,
                                        on_answer, new std::weak_ptr(self));
}

void InputOrder::go_on()
{
    patience = nullptr;
    while (!waiting.empty()) {
        if (waiting.front()->type == GDK_BUTTON_PRESS && has_new_keys && !loses_marks)
            return send_mark();
        if (waiting.front()->type == GDK_KEY_PRESS && new_clicks > 0)
            return ask_page();
        const bool trembles = is_drawn(*waiting.front()) && is_near_press(*waiting.front());
        if (trembles && !press->can_drag)
            return ask_page();
        auto event = std::move(waiting.front());
        waiting.pop_front();
        if (trembles && *press->can_drag)
            continue;
        // GDK sends the second press of a double click twice, and the web view leaves out the plain one when it sees
        // the other behind it. Here it can't, and would count three.
        if (event->type == GDK_BUTTON_PRESS && !waiting.empty() && is_repeated_press(*waiting.front()))
            continue;
        follow_press(*event);
        if (is_key(*event)) {
            has_new_keys = true;
            last_key_at = event->key.time;
        } else if (is_click(*event)) {
            new_clicks = std::min(new_clicks + 1, 2);
        }
        hand_on(event.get());
        if (event->type == GDK_MOTION_NOTIFY)
            last_move = std::move(event);
    }
}

void InputOrder::hand_on(GdkEvent* event)
{
    is_handing_on = true;
    gtk_widget_event(view, event);
    is_handing_on = false;
}

} // namespace orvane_yorn::desktop
