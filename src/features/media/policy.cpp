/*
 * Works out whether the user may broadcast and at what bitrate. The limit comes from the
 * permissions already told or else from a permget, whose outcome stays in the tab's AskedLimit;
 * limit_on reads them in that order. effective_bitrate gives the rate to begin with, retry_bitrate
 * a lower one after a refusal. Await ensure_bitrate_limit before limit_on, or the limit may still
 * be unknown.
 */
#include "features/media/policy.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "features/media/commands.hpp"
#include "features/media/state.hpp"
#include "features/permissions/permissions.hpp"
#include "runtime/wait.hpp"

namespace orvane_yorn::features::media {
namespace {

// In bit/s, whereas a Limit is in kbit/s.
constexpr std::int64_t assumed_limit = 2'500'000, least_useful = 100'000;
constexpr char may_share_screen[] = "b_video_screen", may_share_camera[] = "b_video_camera";
constexpr char max_kbps[] = "i_video_max_kbps";

// One look-up for all that need it at the time.
struct LimitLookUp : Gate {};

std::int64_t in_bits(std::int64_t kbps)
{
    // Stops at INT64_MAX instead of overflowing; 2500 becomes 2500000.
    return kbps > INT64_MAX / 1000 ? INT64_MAX : kbps * 1000;
}

std::optional<std::int64_t> limit_in(const Rows& rows)
{
    for (const Row& row : rows) {
        const char* name = row.contains("permsid") ? "permsid" : "permname";
        const auto value = parse_integer(trim(arg(row, row.contains("permvalue") ? "permvalue" : "value")));
        // A row that names no permission counts as the answer to the one asked for. Values below
        // -1 are skipped and the search goes on.
        if ((!row.contains(name) || arg(row, name) == max_kbps) && value && *value >= -1)
            return value;
    }
    return {};
}

bool allows(const std::optional<std::int64_t>& value)
{
    // Unknown and -1 allow; 0 and other negative numbers forbid.
    return !value || *value == -1 || *value > 0;
}

Task<Reply> get_video_permissions(Ctx ctx)
{
    if (!ctx.connected_tab())
        co_return json{{"camera", true}, {"maxKbps", nullptr}, {"screen", true}};
    co_await look_up_rights(ctx.tab);
    co_await ensure_bitrate_limit(ctx.tab);
    const Limit limit = limit_on(*ctx.tab);
    co_return json{{"camera", allows(permissions::own_value(*ctx.tab, may_share_camera))},
                   {"maxKbps", limit ? json(std::max<std::int64_t>(*limit, -1)) : json()},
                   {"screen", allows(permissions::own_value(*ctx.tab, may_share_screen))}};
}

} // namespace

std::string_view name_of(Mode mode)
{
    return mode == Screen ? "screen" : "camera";
}

Limit limit_on(Tab& tab)
{
    const Limit told = permissions::own_value(tab, max_kbps);
    return told ? told : tab.part<TabMedia>().asked_limit.limit;
}

std::int64_t effective_bitrate(std::int64_t wanted, Limit limit)
{
    // Without a limit there is no number to put in place of a wish of 0, so it stays 0. Under a
    // limit of 1000 kbit/s, wishes of 0 and of 3000000 both give 1000000.
    if (limit && *limit < 0)
        return std::max<std::int64_t>(wanted, 0);
    const std::int64_t most = limit ? in_bits(*limit) : assumed_limit;
    return wanted > 0 ? std::min(wanted, most) : most;
}

std::optional<std::int64_t> retry_bitrate(std::int64_t refused, std::int64_t wanted, Limit limit)
{
    const auto lower = std::int64_t(double(refused) * 0.6);
    // A refused rate of 166666 ends the tries, since 60 percent of it is 99999, below
    // least_useful. An unknown limit isn't equal to 0 and doesn't end them.
    if (refused <= 0 || lower < least_useful || lower >= refused || limit == 0)
        return {};
    const std::int64_t allowed = effective_bitrate(wanted, limit);
    // Say 2000000 was refused and nothing was wished for. A limit of 3000 kbit/s allows more than
    // that, so 1200000 is next; a limit of 1500 gives 1500000, which is already lower.
    if (allowed >= refused)
        return lower;
    return allowed < least_useful ? std::nullopt : std::optional(allowed);
}

Error refused(Mode mode, Limit limit)
{
    const Value shown = !limit ? Value("error2", Error{"error.limitUnknown"})
        : *limit < 0           ? Value("error2", Error{"error.limitNone"})
                               : Value("error2", fmt::format("{} kbps", *limit));
    return {mode == Screen ? TextKey("error.screenRefused") : TextKey("error.cameraRefused"), {shown}};
}

Task<> look_up_rights(TabRef tab)
{
    return permissions::look_up(tab, {may_share_screen, may_share_camera, max_kbps});
}

Task<> ensure_bitrate_limit(TabRef tab)
{
    const Gate::Pass pass = co_await tab->part<LimitLookUp>().enter();
    auto is_settled = [&] { return limit_on(*tab) || tab->part<TabMedia>().asked_limit.is_unknown; };
    // Those who waited at the gate find the matter settled by the one before them.
    if (is_settled())
        co_return;
    const std::uint64_t epoch = tab->part<TabMedia>().channel_epoch;
    const Result<Rows> answer =
        co_await tab->ask({.name = "permget", .parameters = {{"permsid", max_kbps}}, .is_by_itself = true}, 2s);
    TabMedia& media = tab->part<TabMedia>();
    if (media.channel_epoch != epoch) // the limit may be another one in the new channel
        co_return;
    if (!answer)
        log::info("[rtc] permget i_video_max_kbps failed: {}", i18n::plain(answer.error()));
    const std::optional<std::int64_t> limit = limit_in(answer.value_or(Rows()));
    // A failed or unreadable answer counts as unknown, and that stops further asking until the
    // asked limit is reset.
    media.asked_limit.is_unknown = !limit;
    // The server may have told the limit by itself during the wait; that one stands.
    if (limit && !is_settled()) {
        log::info("[rtc] i_video_max_kbps={} (permget)", *limit);
        media.asked_limit.limit = limit;
    }
}

const Commands permission_commands = {{"media:get-video-permissions", get_video_permissions}};

} // namespace orvane_yorn::features::media
