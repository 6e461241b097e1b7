#pragma once
#include "features/feature.hpp"

// Tray, quitting, log file, reports and news.
namespace orvane_yorn::features::shell {

extern const Feature feature;

// Once, first thing: from here on all threads log to this run's file in the data folder, and to the standard output.
void init_logging(const std::filesystem::path& data_folder);

inline constexpr Loop::Time longest_goodbye = 3s;

// Leaves the servers, writes out what is pending and ends the process, within that time.
void quit_now(App& app);
bool is_quitting(App& app);
// Quits, but first the page asks the user if a connection or a recording would be lost.
void request_quit(App& app);
// To go on as that program, an update. The page asks only if work would be lost, and who stays gets it with the next
// start.
void request_restart(App& app, const std::filesystem::path& program);
// `work` is done when it is settled that the program ends.
void when_quitting(App& app, std::function<void()> work);

// The status bar's notice of a newer build belongs to the channel that was chosen before.
void ask_for_updates_anew(App& app);

} // namespace orvane_yorn::features::shell
