#pragma once
#include "features/feature.hpp"

// Problem reports and feature requests.
namespace orvane_yorn::features::shell {

Task<Reply> preview_report_logs(Ctx ctx, json payload);
Task<Reply> send_problem_report(Ctx ctx, json payload);
Task<Reply> send_feature_request(Ctx ctx, json payload);

void open_logs_folder(App& app);

} // namespace orvane_yorn::features::shell
