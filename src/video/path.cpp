#include "video/path.hpp"

#include <algorithm>
#include <string_view>

namespace orvane_yorn::video {
namespace {

// A key frame keeps the packets behind it waiting, but not for a whole second.
constexpr GstClockTimeDiff long_wait = 60 * GST_MSECOND;

GstClockTime time_in(const GstStructure* packet, const char* name)
{
    guint64 time = GST_CLOCK_TIME_NONE;
    gst_structure_get_uint64(packet, name, &time);
    return time;
}

} // namespace

void Path::take_report(const GstStructure* report)
{
    const GValue* packets = gst_structure_get_value(report, "packets");
    if (!packets
        || std::string_view(G_VALUE_TYPE_NAME(packets)) != "GValueArray") // GLib deprecates its own name for it
        return;
    const auto* list = static_cast<const GValueArray*>(g_value_get_boxed(packets));
    std::lock_guard guard(lock);
    for (guint at = 0; at < list->n_values; ++at) {
        const GstStructure* packet = gst_value_get_structure(list->values + at);
        const GstClockTime left = time_in(packet, "local-ts"), arrived = time_in(packet, "remote-ts");
        guint size = 0;
        if (left == GST_CLOCK_TIME_NONE || arrived == GST_CLOCK_TIME_NONE
            || !gst_structure_get_uint(packet, "size", &size))
            continue;
        second.bytes += size;
        second.first = std::min(second.first, arrived);
        second.last = std::max(second.last, arrived);
        second.quickest = std::min(second.quickest, GST_CLOCK_DIFF(left, arrived));
    }
}

double Path::part_of(int bitrate, double lost)
{
    std::lock_guard guard(lock);
    const Second now = std::exchange(second, {});
    part *= lost > 0.2 ? 0.75 : lost < 0.1 ? 1.08 : 1;
    if (now.bytes > 0 && now.last > now.first) {
        // Forgets slowly: the clocks drift apart, and the way may change.
        usual = usual == G_MAXINT64 ? now.quickest : std::min(now.quickest, usual + (now.quickest - usual) / 16);
        const double carried = double(now.bytes) * 8 * GST_SECOND / double(now.last - now.first);
        if (now.quickest - usual > long_wait)
            part = std::min(part, 0.8 * carried / bitrate); // so that what waits gets through
    }
    return part = std::clamp(part, 0.1, 1.0);
}

} // namespace orvane_yorn::video
