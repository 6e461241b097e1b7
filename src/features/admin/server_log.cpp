/*
 * Shows a server's log as lines of text, a page at a time and going back in time. view_server_log
 * asks for a number of entries, line writes each row as one text, and the answer carries the
 * oldest time seen, from which the page before can be asked for.
 */
#include "base/text.hpp"
#include "features/admin/commands.hpp"
#include "session/texts.hpp"

#include <fmt/chrono.h>

namespace orvane_yorn::features::admin {
namespace {

// 2023-11-14 22:13:20.123, in UTC
std::string time_text(std::int64_t milliseconds)
{
    // The first millisecond of the year 10000. From there on, and below 1, the text is empty.
    constexpr std::int64_t end_of_calendar = 253'402'300'800'000;
    if (milliseconds < 1 || milliseconds >= end_of_calendar)
        return "";
    // 1700000000123 is split into 1700000000 seconds, which is 2023-11-14 22:13:20, and 123
    // milliseconds, padded to three digits.
    return fmt::format("{:%Y-%m-%d %H:%M:%S}.{:03}", fmt::gmtime(std::time_t(milliseconds / 1000)),
                       milliseconds % 1000);
}

const char* level_of(const std::string& action)
{
    const std::string word = ascii_lower(action);
    auto has = [&](const char* part) { return word.contains(part); };
    // Parts of words are enough, so ClientKick gives ERROR. This test comes before the one for
    // warn, so an action that contains both failed and warn is an ERROR.
    if (std::ranges::any_of(std::array{"error", "failed", "ban", "kick"}, has))
        return "ERROR";
    return has("warn") ? "WARN" : "INFO";
}

// [2023-11-14 22:13:20.123][ERROR] ClientKick — admin reason=spam
json line(const Row& row)
{
    // Left out of the name=value pairs at the end of the line; other properties with a value are
    // written there.
    static const std::set<std::string_view> shown_elsewhere = {
        "sid", "action", "timestamp", "return_code", "invoker_nickname", "invoker_database_id"};
    const std::string &action = arg(row, "action"), &invoker = arg(row, "invoker_nickname");
    std::string text = fmt::format("[{}][{}] {}", time_text(leading_num(row, "timestamp")), level_of(action), action);
    if (!invoker.empty())
        text += " — " + invoker;
    for (const auto& [name, value] : row)
        if (!value.empty() && !shown_elsewhere.contains(name))
            text += fmt::format(" {}={}", name, value);
    constexpr std::size_t longest = 4096;
    return session::on_one_line(cut_chars(text, longest));
}

Task<Reply> view_server_log(Ctx ctx, json payload)
{
    const std::int64_t limit = integer(payload, "lines").value_or(100);
    link::Command question{
        "logquery", {{"limit", std::clamp<std::int64_t>(limit, 1, 1000)}, {"instance", boolean(payload, "instance")}}};
    // Only what is older than the page before.
    if (const std::int64_t begin = integer(payload, "beginPosition").value_or(-1); begin >= 0)
        question.parameters.emplace_back("end", std::max<std::int64_t>(begin - 1, 0));
    const Rows rows = CO_TRY(co_await gather(ctx, question));
    // 0 means no time found yet. Rows without a usable time are passed over, so lastPosition stays
    // 0 when no row has one.
    std::int64_t oldest = 0;
    for (const Row& row : rows)
        if (const std::int64_t time = leading_num(row, "timestamp"); time > 0 && (oldest == 0 || time < oldest))
            oldest = time;
    co_return json{{"lines", list_of(rows, line)}, {"lastPosition", oldest}, {"fileSize", 0}};
}

} // namespace

const Commands server_log_commands = {{"connection:view-server-log", view_server_log}};

} // namespace orvane_yorn::features::admin
