#pragma once
#include <gst/gst.h>
#include <mutex>

namespace orvane_yorn::video {

// How much the way to the other side carries. Packets that wait somewhere tell so long before one of them is lost, so
// the other side's reports of when each arrived count most.
class Path {
public:
    // GStreamer's "RTPTWCCPackets". Any thread.
    void take_report(const GstStructure* report);

    // Once a second, with the share of packets that were lost. Answers which part of `bitrate` is to be sent.
    double part_of(int bitrate, double lost);

private:
    struct Second {
        std::uint64_t bytes = 0; // that have arrived
        GstClockTime first = GST_CLOCK_TIME_NONE, last = 0; // arrival, by the other side's clock
        GstClockTimeDiff quickest = G_MAXINT64; // from here to there; by two clocks, so only changes mean anything
    };

    std::mutex lock;
    Second second;
    GstClockTimeDiff usual = G_MAXINT64; // the quickest of late
    double part = 1;
};

} // namespace orvane_yorn::video
