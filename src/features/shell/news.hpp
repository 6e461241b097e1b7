#pragma once
#include "features/feature.hpp"

// The status bar's ticker: a notice of a newer build, then the maker's news.
namespace orvane_yorn::features::shell {

void start_news(App& app);
extern const Commands news_commands;

} // namespace orvane_yorn::features::shell
