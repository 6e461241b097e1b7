#pragma once
#include "runtime/outbox.hpp"
#include "session/tab.hpp"
#include "store/store.hpp"
#include "voice/voice.hpp"

namespace orvane_yorn::session {

// What tabs need of the floors above.
struct Hooks {
    std::function<void(Tab&, const codec::ParsedCommand&)> on_row;
    std::function<void(Tab&)> on_closed;
};

// All tabs, and what they share.
class Directory {
public:
    // Null when there is none.
    TabRef find(std::string_view id) const;
    TabRef active_tab() const { return find(active); }

    // Takes the tab out of the list and ends all that it does.
    void close_link(std::string_view id);

    Outbox& outbox;
    store::Store& store;
    const i18n::Texts& texts;
    std::shared_ptr<voice::Voice> voice;
    link::Dial dial;
    Hooks hooks;

    std::vector<TabRef> tabs; // in the order of opening
    std::string active; // the id of the tab that the user looks at
};

} // namespace orvane_yorn::session
