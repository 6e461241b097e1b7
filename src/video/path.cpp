/*
 * Estimates which share of a bitrate the way can carry, from departures, requests to resend and
 * the far side's reports. take_departure and take_loss count, take_report gathers arrivals in
 * `recent`, and part_of turns both into the share. The reports also move `unreported`, from which
 * is_full and unanswered tell how long an answer has been due. One lock guards all of it,
 * recursive because methods that hold it call is_in_use, which takes it again.
 */
#include "video/path.hpp"

#include <algorithm>
#include <string_view>
#include <utility>

namespace orvane_yorn::video {
namespace {

// A key frame keeps the packets behind it waiting, but not for long.
constexpr GstClockTimeDiff long_wait = 60 * GST_MSECOND;
constexpr GstClockTimeDiff most_under_way = 500 * GST_MSECOND;
constexpr GstClockTime least_measured = 100 * GST_MSECOND;
constexpr GstClockTime longest_pause = 3 * GST_SECOND;

GstClockTime time_in(const GstStructure* packet, const char* name)
{
    guint64 time = GST_CLOCK_TIME_NONE;
    gst_structure_get_uint64(packet, name, &time);
    return time;
}

} // namespace

void Path::Usual::take(GstClockTimeDiff next)
{
    // A shorter time counts at once, a longer one by a 64th of the difference: after 100 ms, 164
    // ms makes it 101 ms.
    time = time == G_MAXINT64 ? next : std::min(next, time + (next - time) / 64);
}

void Path::take_departure(int packets, GstClockTime now)
{
    std::lock_guard guard(lock);
    // Must look before last_departure is overwritten: after a long pause the wait for a report
    // starts anew, or the silence would count as unanswered.
    if (unreported == GST_CLOCK_TIME_NONE || !is_in_use(now))
        unreported = now;
    last_departure = now;
    sent += packets;
}

void Path::take_loss()
{
    std::lock_guard guard(lock);
    ++lost;
}

void Path::take_report(const GstStructure* report, GstClockTime now)
{
    const GValue* packets = gst_structure_get_value(report, "packets");
    if (!packets
        || std::string_view(G_VALUE_TYPE_NAME(packets)) != "GValueArray") // GLib deprecates its own name for it
        return;
    const auto* list = static_cast<const GValueArray*>(g_value_get_boxed(packets));
    std::lock_guard guard(lock);
    GstClockTime newest = 0;
    for (guint at = 0; at < list->n_values; ++at) {
        const GstStructure* packet = gst_value_get_structure(list->values + at);
        const GstClockTime left = time_in(packet, "local-ts"), arrived = time_in(packet, "remote-ts");
        guint size = 0;
        if (left == GST_CLOCK_TIME_NONE || arrived == GST_CLOCK_TIME_NONE
            || !gst_structure_get_uint(packet, "size", &size))
            continue;
        newest = std::max(newest, left);
        recent.bytes += size;
        recent.first = std::min(recent.first, arrived);
        recent.last = std::max(recent.last, arrived);
        recent.quickest = std::min(recent.quickest, GST_CLOCK_DIFF(left, arrived));
    }
    if (newest == 0)
        return;
    last_report = now;
    answer.take(GST_CLOCK_DIFF(newest, now));
    // Departures up to `newest` are answered. With 10 unreported, a newest of 30 and a last
    // departure at 50, the wait now counts from 30.
    unreported = newest < last_departure ? std::max(unreported, newest) : GST_CLOCK_TIME_NONE;
}

double Path::part_of(int bitrate)
{
    std::lock_guard guard(lock);
    // Requests to resend: the far side's own count of losses hides what resending has mended.
    const double missed = std::exchange(lost, 0) / (std::exchange(sent, 0) + 1.0);
    // 25 requests for 99 packets give 0.25, so the part shrinks; from 0.1 to 0.2 it stays.
    part *= missed > 0.2 ? 0.93 : missed < 0.1 ? 1.02 : 1;
    if (recent.last > recent.first && recent.last - recent.first > least_measured) {
        const Arrivals now = std::exchange(recent, {});
        way.take(now.quickest);
        const GstClockTimeDiff wait = now.quickest - way.time;
        if (wait > long_wait) {
            // 50,000 bytes within 500 ms are 800 kbit/s, 0.4 of a bitrate of 2 Mbit/s. With a wait
            // of 400 ms the part is at most 0.4 * 0.8 = 0.32. Once the wait is over, it rises to
            // at least 0.85 * 0.4 = 0.34, a single time, as `carried` is then emptied.
            carried = double(now.bytes) * 8 * GST_SECOND / double(now.last - now.first) / bitrate;
            // What waits is to get through within two seconds.
            part = std::min(part, carried * std::clamp(1 - double(wait) / (2.0 * GST_SECOND), 0.3, 0.85));
        } else
            part = std::max(part, 0.85 * std::exchange(carried, 0));
    }
    return part = std::clamp(part, 0.1, 1.0);
}

bool Path::is_full(GstClockTime now) const
{
    std::lock_guard guard(lock);
    // Without a picture now and then there'd be nothing left to report on.
    return expects_report(now) && GST_CLOCK_DIFF(unreported, now) > answer.time + most_under_way
        && now < last_departure + GST_SECOND;
}

bool Path::is_in_use(GstClockTime now) const
{
    std::lock_guard guard(lock);
    return last_departure > 0 && now < last_departure + longest_pause;
}

GstClockTime Path::unanswered(GstClockTime now) const
{
    std::lock_guard guard(lock);
    // Other threads may have noted something later than the time that the caller took.
    return expects_report(now) ? now - std::min(now, std::max(unreported, last_report)) : 0;
}

// Asked first in is_full, as answer.time is still G_MAXINT64 before the first report and adding to
// it would overflow.
bool Path::expects_report(GstClockTime now) const
{
    return last_report > 0 && unreported != GST_CLOCK_TIME_NONE && is_in_use(now);
}

} // namespace orvane_yorn::video
