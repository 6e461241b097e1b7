#include "features/activity/record.hpp"

#include "base/payload.hpp"
#include "base/text.hpp"

namespace orvane_yorn::features::activity {
namespace {

constexpr std::size_t longest_text = 80;
constexpr char record_name[] = "orvAct";

std::string cut(std::string_view text)
{
    return cut_chars(trim(text), longest_text);
}

} // namespace

std::string encode(const std::optional<Activity>& activity)
{
    if (!activity)
        return {};
    return to_text({{record_name, {{"d", cut(activity->detail)}, {"k", activity->kind}, {"n", cut(activity->name)}}}});
}

json decode(std::string_view meta_data)
{
    // Most clients have none, or another program's.
    if (!meta_data.contains(record_name))
        return nullptr;
    const json outer = parse_json(trim(meta_data)).value_or(json());
    const json& record = member(outer, record_name);
    const std::string kind = cut(text(record, "k")), name = cut(text(record, "n")), detail = cut(text(record, "d"));
    if ((kind != "game" && kind != "music") || name.empty())
        return nullptr;
    return {{"kind", kind}, {"name", name}, {"detail", detail.empty() ? json() : json(detail)}};
}

} // namespace orvane_yorn::features::activity
