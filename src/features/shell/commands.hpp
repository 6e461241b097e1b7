#pragma once
#include "features/feature.hpp"

// The tables of this feature's commands, and what its files need of each other.
namespace orvane_yorn::features::shell {

extern const Commands context_menu_commands, news_commands, preference_commands, report_commands, tray_commands;

// The status bar's ticker: a notice of a newer build, then the maker's news.
void start_news(App& app);
bool starts_hidden(const App& app);
void open_logs_folder(App& app);

// The way the program ends: while a tab is busy, only after the page has asked the user.
void answer_quit(App& app, bool quit);
void on_main_window_event(App& app, const desktop::WindowEvent& event);

// Much is stored without anybody waiting for it. From now on the user is told of damaged documents, each once, and of
// the first that can't be written.
void report_store_trouble(App& app);
// When the page's own settings are not being saved, the user is told once.
void watch_page_storage(App& app, const desktop::WindowEvent& event);

// The icon in the notification area, with its tooltip and menu. A desktop's own may come up later than this program,
// and comes back when it is started anew.
inline constexpr Loop::Time slowest_panel = 15s;
// The value tells whether the desktop shows it.
Later<bool> start_tray(App& app);
void on_tray(App& app, const desktop::TrayEvent& event);
bool is_in_tray(App& app);
// Into the tray; where there is none to bring it back from, into the task bar.
void hide_main_window(App& app);

} // namespace orvane_yorn::features::shell
