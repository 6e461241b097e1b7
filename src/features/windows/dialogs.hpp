#pragma once
#include "features/feature.hpp"

// The windows whose route and title come from a payload.
namespace orvane_yorn::features::windows {

Reply open_dialog(const Ctx& ctx, const json& payload);
Reply open_settings(const Ctx& ctx, const json& payload);
Reply open_server_edit(const Ctx& ctx, const json& payload);
Reply open_icon_viewer(const Ctx& ctx, const json& payload);
Reply open_channel_edit(const Ctx& ctx, const json& payload);
Reply open_channel_files(const Ctx& ctx, const json& payload);
Reply open_permission_editor(const Ctx& ctx, const json& payload);
Reply open_group_create(const Ctx& ctx, const json& payload);
Reply open_group_rename(const Ctx& ctx, const json& payload);
Reply open_group_assignment(const Ctx& ctx, const json& payload);

} // namespace orvane_yorn::features::windows
