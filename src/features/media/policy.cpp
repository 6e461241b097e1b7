#include "features/media/policy.hpp"

#include "base/number.hpp"
#include "base/text.hpp"
#include "features/media/state.hpp"
#include "runtime/wait.hpp"

namespace orvane_yorn::features::media {
namespace {

constexpr std::int64_t assumed_limit = 2'500'000, least_useful = 100'000;
constexpr char max_kbps[] = "i_video_max_kbps";
const std::string permissions[] = {"b_video_screen", "b_video_camera", max_kbps};

// One look-up for all that need it at the time.
struct IdLookUp {
    Gate gate;
};
struct LimitLookUp {
    Gate gate;
};

std::int64_t in_bits(std::int64_t kbps)
{
    return kbps > INT64_MAX / 1000 ? INT64_MAX : kbps * 1000;
}

std::optional<std::int64_t> limit_in(const Rows& rows)
{
    for (const Row& row : rows) {
        const char* name = row.contains("permsid") ? "permsid" : "permname";
        const auto value = parse_integer(trim(arg(row, row.contains("permvalue") ? "permvalue" : "value")));
        if ((!row.contains(name) || arg(row, name) == max_kbps) && value && *value >= -1)
            return value;
    }
    return {};
}

bool allows(const std::optional<std::int64_t>& value)
{
    return !value || *value == -1 || *value > 0;
}

} // namespace

std::string_view name_of(Mode mode)
{
    return mode == Mode::Screen ? "screen" : "camera";
}

std::int64_t kind_of(Mode mode)
{
    return mode == Mode::Screen ? screen : camera;
}

std::int64_t row_number(const Row& row, std::string_view property)
{
    return parse_integer(trim(arg(row, property))).value_or(0);
}

std::optional<std::int64_t> Rights::value(const std::string& permission) const
{
    const auto id = ids.find(permission);
    const auto found = id == ids.end() ? needed_values.end() : needed_values.find(id->second);
    return found == needed_values.end() ? std::nullopt : std::optional(found->second);
}

std::optional<std::int64_t> Rights::limit() const
{
    const std::optional<std::int64_t> known = value(max_kbps);
    return known ? known : fetched_limit;
}

std::int64_t effective_bitrate(std::int64_t wanted, Limit limit)
{
    if (limit && *limit < 0)
        return std::max<std::int64_t>(wanted, 0);
    const std::int64_t most = limit ? in_bits(*limit) : assumed_limit;
    return wanted > 0 ? std::min(wanted, most) : most;
}

std::optional<std::int64_t> retry_bitrate(std::int64_t refused, std::int64_t wanted, Limit limit)
{
    const auto lower = std::int64_t(double(refused) * 0.6);
    if (refused <= 0 || lower < least_useful || lower >= refused || limit == 0)
        return {};
    const std::int64_t allowed = effective_bitrate(wanted, limit);
    if (allowed >= refused)
        return lower;
    return allowed < least_useful ? std::nullopt : std::optional(allowed);
}

bool is_permission_error(std::string_view text)
{
    const std::string words = ascii_lower(text);
    return (words.contains("insufficient") && words.contains("permission")) || words.contains("2568")
        || words.contains("failed_permid");
}

bool is_broadcast_missing_error(std::string_view text)
{
    return ascii_lower(text).contains("broadcast does not exist");
}

std::string permission_error_text(Mode mode, Limit limit)
{
    const std::string shown = !limit ? "unbekannt" : *limit < 0 ? "unbegrenzt" : fmt::format("{} kbps", *limit);
    return fmt::format("{}-Stream abgelehnt (fehlende Rechte). Prüfe b_video_screen / b_video_camera und "
                       "i_video_max_kbps (Limit {}).",
                       mode == Mode::Screen ? "Bildschirm" : "Kamera", shown);
}

Task<> ensure_permission_ids(TabRef tab)
{
    const Gate::Pass pass = co_await tab->part<IdLookUp>().gate.enter();
    if (std::exchange(tab->part<TabMedia>().rights.ids_were_asked_for, true))
        co_return;
    link::Parameters all;
    for (const std::string& permission : permissions) {
        if (!all.empty())
            all.emplace_back("|", "");
        all.emplace_back("permsid", permission);
    }
    Rows rows = (co_await tab->ask({"permidgetbyname", all})).value_or(Rows());
    if (rows.empty())
        for (const std::string& permission : permissions) {
            const Result<Rows> alone = co_await tab->ask({"permidgetbyname", {{"permsid", permission}}});
            for (const Row& row : alone.value_or(Rows()))
                rows.push_back(row);
        }
    for (const Row& row : rows)
        if (row.contains("permsid"))
            tab->part<TabMedia>().rights.ids[arg(row, "permsid")] = row_number(row, "permid");
}

Task<> ensure_bitrate_limit(TabRef tab)
{
    const Gate::Pass pass = co_await tab->part<LimitLookUp>().gate.enter();
    const auto is_settled = [](const Rights& rights) { return rights.limit() || rights.limit_is_unknown; };
    if (is_settled(tab->part<TabMedia>().rights))
        co_return;
    const std::uint64_t epoch = tab->part<TabMedia>().channel_epoch;
    const Result<Rows> answer = co_await tab->ask({"permget", {{"permsid", max_kbps}}}, 2s);
    TabMedia& media = tab->part<TabMedia>();
    if (media.channel_epoch != epoch) // the limit may be another one in the new channel
        co_return;
    if (!answer)
        log::info("[rtc] permget i_video_max_kbps failed: {}", answer.error().text);
    const std::optional<std::int64_t> limit = limit_in(answer.value_or(Rows()));
    media.rights.limit_is_unknown = !limit;
    if (limit && !is_settled(media.rights)) {
        log::info("[rtc] i_video_max_kbps={} (permget)", *limit);
        media.rights.fetched_limit = limit;
    }
}

Task<Reply> get_video_permissions(Ctx ctx, json)
{
    if (!ctx.connected_tab())
        co_return json{{"camera", true}, {"maxKbps", nullptr}, {"screen", true}};
    co_await ensure_permission_ids(ctx.tab);
    co_await ensure_bitrate_limit(ctx.tab);
    const Rights& rights = ctx.tab->part<TabMedia>().rights;
    const Limit limit = rights.limit();
    co_return json{{"camera", allows(rights.value("b_video_camera"))},
                   {"maxKbps", limit ? json(std::max<std::int64_t>(*limit, -1)) : json()},
                   {"screen", allows(rights.value("b_video_screen"))}};
}

} // namespace orvane_yorn::features::media
