#pragma once
#include <gst/gst.h>
#include <mutex>

namespace orvane_yorn::video {

// How much the way to the other side carries. Packets that wait somewhere tell so long before one of them is lost, so
// the other side's reports of when each arrived count most. For any thread; `now` is the time of GStreamer's own clock.
class Path {
public:
    void take_departure(int packets, GstClockTime now);
    void take_loss();
    // GStreamer's "RTPTWCCPackets".
    void take_report(const GstStructure* report, GstClockTime now);

    // Four times a second. Answers which part of `bitrate` is to be sent.
    double part_of(int bitrate);
    // So much is under way that the next picture had better wait.
    bool is_full(GstClockTime now) const;
    // Whether something was sent of late.
    bool is_in_use(GstClockTime now) const;
    // For how long the other side has said nothing of what is sent; 0 where it never does.
    GstClockTime unanswered(GstClockTime now) const;

private:
    // The shortest time of late. It forgets slowly: the two clocks drift apart, and the way may change.
    struct Usual {
        GstClockTimeDiff time = G_MAXINT64;
        void take(GstClockTimeDiff next);
    };
    struct Arrivals {
        std::uint64_t bytes = 0;
        GstClockTime first = GST_CLOCK_TIME_NONE, last = 0; // by the other side's clock
        GstClockTimeDiff quickest = G_MAXINT64; // from here to there; by two clocks, so only changes mean anything
    };

    bool expects_report(GstClockTime now) const;

    mutable std::recursive_mutex lock;
    int sent = 0, lost = 0;
    GstClockTime last_departure = 0, last_report = 0;
    GstClockTime unreported = GST_CLOCK_TIME_NONE; // the first departure that no report covers
    Usual way, answer;
    Arrivals recent;
    double part = 1;
    double carried = 0; // the part that came through while packets waited
};

} // namespace orvane_yorn::video
