/*
 * Plays a sender, a line of limited width and a reporting receiver on a made-up clock, and checks
 * how the path under test steers the sender. Departures and reports go into the path; its share of
 * the wanted rate and its word on being full decide what is sent next. No real time passes, so the
 * results don't depend on the machine. The state of the line lasts between runs, which lets a test
 * change the width half way.
 */
#include "video/path.hpp"

#include <algorithm>
#include <deque>
#include <gtest/gtest.h>

using namespace orvane_yorn::video;

namespace {

constexpr double wanted = 2'500'000;

// Pictures on a way that carries so many bits a second and lets the rest wait. The encoder keeps to what it is told,
// but for a large first picture. The other side reports ten times a second, by a clock of its own.
struct Way {
    struct Packet {
        GstClockTime left, arrived;
        guint size;
    };

    explicit Way(double carries)
        : carries(carries)
    {
        gst_init(nullptr, nullptr);
    }

    // Answers how long a packet waited at most, in seconds.
    double run(int seconds)
    {
        double longest = 0;
        // A turn is 10 ms: a picture may leave every 30 ms, a report every 100 ms, and the share
        // is asked for every 250 ms. At full share a picture has 2,500,000 * 0.03 / 8 = 9375
        // bytes.
        for (const GstClockTime end = now + seconds * GST_SECOND; now < end; now += 10 * GST_MSECOND, ++turn) {
            if (turn % 3 == 0 && !path.is_full(now))
                send_picture(std::exchange(has_begun, true) ? part * wanted * 0.03 / 8 : 150'000);
            if (turn % 10 == 0)
                report();
            if (turn % 25 == 0)
                part = path.part_of(int(wanted));
            // A packet sent now would have to wait until the line is free. If that moment is past,
            // the difference is negative and changes nothing.
            longest = std::max(longest, double(free) / GST_SECOND - double(now) / GST_SECOND);
        }
        return longest;
    }

    void send_picture(double bytes)
    {
        for (; bytes > 0; bytes -= 1200) {
            const auto size = guint(std::min(bytes, 1200.));
            path.take_departure(1, now);
            // On an idle line the packet starts now, otherwise behind the one before. At 1,000,000
            // bits a second 1200 bytes take 9.6 ms.
            free = std::max(free, now) + GstClockTime(size * 8 / carries * GST_SECOND);
            // On a dead line packets still count as departed but are never reported.
            if (!is_dead)
                under_way.push_back({now, free + 30 * GST_MSECOND, size});
            sent += size;
        }
    }

    void report()
    {
        G_GNUC_BEGIN_IGNORE_DEPRECATIONS
        GValueArray* list = g_value_array_new(100);
        // The 30 ms are the report's own way back. Arrival times never fall along the queue, so
        // the first one too late ends the search. With none ready, an empty list is still
        // reported.
        for (; !under_way.empty() && under_way.front().arrived + 30 * GST_MSECOND < now; under_way.pop_front()) {
            const auto& [left, arrived, size] = under_way.front();
            GValue value = G_VALUE_INIT;
            g_value_init(&value, GST_TYPE_STRUCTURE);
            g_value_take_boxed(&value,
                               gst_structure_new("RTPTWCCPacket", "local-ts", G_TYPE_UINT64, left, "remote-ts",
                                                 G_TYPE_UINT64, arrived + 5000 * GST_SECOND, "size", G_TYPE_UINT, size,
                                                 nullptr));
            // The array keeps a copy, so the value must be cleared here.
            g_value_array_append(list, &value);
            g_value_unset(&value);
        }
        GstStructure* report = gst_structure_new("RTPTWCCPackets", "packets", g_value_array_get_type(), list, nullptr);
        path.take_report(report, now);
        gst_structure_free(report);
        g_value_array_free(list);
        G_GNUC_END_IGNORE_DEPRECATIONS
    }

    Path path;
    double carries;
    double part = 1;
    GstClockTime now = 1000 * GST_SECOND, free = 0;
    int turn = 0;
    bool has_begun = false, is_dead = false;
    double sent = 0;
    std::deque<Packet> under_way;
};

} // namespace

TEST(Path, a_narrow_way_is_used_and_packets_dont_wait_on_it)
{
    Way way(1'000'000);
    EXPECT_LT(way.run(5), 2); // the first picture alone takes 1.2 s, and nothing is known before
    way.sent = 0;
    EXPECT_LT(way.run(20), 0.4);
    EXPECT_GT(way.sent * 8 / 20, 700'000);

    way.carries = 400'000; // narrower all at once
    EXPECT_LT(way.run(5), 1.5);
    EXPECT_LT(way.run(20), 0.5);

    way.carries = 10'000'000;
    way.run(30);
    EXPECT_EQ(way.part, 1);
    EXPECT_EQ(way.path.unanswered(way.now) / GST_SECOND, 0);
    way.is_dead = true;
    way.run(8);
    // Reports go on all the time, but with nothing in them, and must not pass for answers.
    EXPECT_GE(way.path.unanswered(way.now) / GST_SECOND, 7);
}

TEST(Path, a_report_that_comes_while_somebody_asks_is_no_silence)
{
    Way way(10'000'000);
    way.run(1);
    // The last report came at 900 ms and the question is put for 500 ms. These times are unsigned,
    // so a plain difference would wrap to a huge number.
    EXPECT_EQ(way.path.unanswered(way.now - GST_SECOND / 2), 0);
}

TEST(Path, losses_count_where_nothing_is_reported)
{
    Path path;
    path.take_departure(100, GST_SECOND);
    EXPECT_EQ(path.part_of(1'000'000), 1);
    path.take_departure(10, GST_SECOND);
    for (int loss = 0; loss < 5; ++loss)
        path.take_loss();
    EXPECT_LT(path.part_of(1'000'000), 0.95);
    // Nothing was ever reported, so packets that left nine seconds ago must not hold up the
    // sender.
    EXPECT_FALSE(path.is_full(10 * GST_SECOND));
}
