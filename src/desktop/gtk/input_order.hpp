#pragma once
#include "base/glib.hpp"
#include "runtime/loop.hpp"

#include <deque>
#include <gtk/gtk.h>
#include <memory>

namespace orvane_yorn::desktop {

// A web view hands its page one key at a time, each after the answer to the last, and clicks likewise, but neither
// waits for the other. On a busy machine a click would overtake the letters that were typed before it, and they would
// land in another field or be left out of what is sent. So a click waits here until the page has had all keys, and a
// key until it has had all clicks.
//
// A web view also begins to drag after three pixels, and then there is no click. So where something can be dragged, a
// hand that trembles is a quiet one: until the pointer has gone as far as the desktop asks for, it stays where it was.
class InputOrder {
public:
    // `on_input` is called at once, also for what has to wait here.
    InputOrder(GtkWidget* view, std::function<void(const GdkEvent&)> on_input);
    InputOrder(const InputOrder&) = delete;

    // As if the pointer had moved to where it is.
    void point_again() { hand_on(last_move.get()); }

private:
    struct Free {
        void operator()(GdkEvent* event) const { gdk_event_free(event); }
    };

    bool holds(GdkEvent* event);
    bool is_returned(const GdkEvent& event) const;
    bool is_near_press(const GdkEvent& event) const;
    void follow_press(GdkEvent& event);
    void send_mark();
    void ask_page();
    void go_on();
    void hand_on(GdkEvent* event);

    GtkWidget* const view;
    const std::function<void(const GdkEvent&)> on_input;
    std::deque<std::unique_ptr<GdkEvent, Free>> waiting;
    std::unique_ptr<GdkEvent, Free> last_move{gdk_event_new(GDK_NOTHING)};
    bool is_handing_on = false;
    bool has_new_keys = false; // since a mark came back
    int new_clicks = 0; // presses and releases that the page may not have had yet
    bool loses_marks = false;
    struct Press {
        GdkPoint at;
        guint32 time;
        std::optional<bool> can_drag; // once the page was asked
        int questions = 0;
    };
    std::optional<Press> press; // of the first button, until the pointer has left its place
    std::optional<guint32> last_key_at; // of those that the web view has got
    Loop::Timer patience;
    const std::shared_ptr<InputOrder*> self = std::make_shared<InputOrder*>(this);
};

} // namespace orvane_yorn::desktop
