#pragma once
#include "session/tab.hpp"

// The lines of a tab's event log, and how they name clients and channels. `row` is the notification.
namespace orvane_yorn::session {

// [URL=client://7/UNIQUE-ID~%5BAFK%5D%20Kim]AFK Kim[/URL], which the page shows as a name to click on.
std::string chat_tag(std::int64_t client_id, std::string_view nickname, std::string_view unique_id);
// Nickname and unique id of `row` win over those that the tab knows.
std::string client_link(const Tab& tab, std::int64_t client_id, const Row& row = {});
// "" when the notification names nobody.
std::string invoker_tag(const Row& row);
std::string channel_name(const Tab& tab, std::int64_t channel_id);
// " (the reason)", or "".
std::string msg_suffix(const Row& row);
// Text from others can't pose as a client link.
std::string without_client_links(std::string_view text);

void log_switch(Tab& tab, std::int64_t client_id, std::int64_t from, std::int64_t to, const Row& row);
void log_appearance(Tab& tab, std::int64_t client_id, std::int64_t from, std::int64_t to, const Row& row);
void log_leave(Tab& tab, std::int64_t client_id, const Row& row);
void log_channel_change(Tab& tab, std::string_view notification, std::string_view name, const Row& row);

} // namespace orvane_yorn::session
