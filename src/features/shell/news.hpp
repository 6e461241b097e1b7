#pragma once
#include "features/feature.hpp"

// The status bar's ticker: a notice of a newer build, then the maker's news.
namespace orvane_yorn::features::shell {

void start_news(App& app);
Reply get_news(const Ctx& ctx, const json& payload);
Task<Reply> refresh_news(Ctx ctx, json payload);

} // namespace orvane_yorn::features::shell
