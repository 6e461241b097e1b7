#include "video/path.hpp"

#include <gtest/gtest.h>

using namespace orvane_yorn::video;

namespace {

// A hundred packets within a second: 1 Mbit/s. The first and the last wait so many milliseconds on their way.
void report_second(Path& path, int second, int first_wait, int last_wait)
{
    G_GNUC_BEGIN_IGNORE_DEPRECATIONS
    GValueArray* list = g_value_array_new(100);
    for (int at = 0; at < 100; ++at) {
        const GstClockTime left = (second * 1000 + at * 10) * GST_MSECOND;
        const GstClockTime arrived = left + (5000 + first_wait + (last_wait - first_wait) * at / 100) * GST_MSECOND;
        GstStructure* packet = gst_structure_new("RTPTWCCPacket", "local-ts", G_TYPE_UINT64, left, "remote-ts",
                                                 G_TYPE_UINT64, arrived, "size", G_TYPE_UINT, 1250, nullptr);
        GValue value = G_VALUE_INIT;
        g_value_init(&value, GST_TYPE_STRUCTURE);
        g_value_take_boxed(&value, packet);
        g_value_array_append(list, &value);
        g_value_unset(&value);
    }
    GstStructure* report = gst_structure_new("RTPTWCCPackets", "packets", g_value_array_get_type(), list, nullptr);
    path.take_report(report);
    gst_structure_free(report);
    g_value_array_free(list);
    G_GNUC_END_IGNORE_DEPRECATIONS
}

} // namespace

TEST(Path, packets_that_wait_lower_the_bitrate_to_what_has_arrived)
{
    gst_init(nullptr, nullptr);
    Path path;
    report_second(path, 0, 10, 10);
    EXPECT_EQ(path.part_of(4'000'000, 0), 1);
    report_second(path, 1, 10, 300); // after a key frame, say
    EXPECT_EQ(path.part_of(4'000'000, 0), 1);
    report_second(path, 2, 300, 300);
    EXPECT_NEAR(path.part_of(4'000'000, 0), 0.2, 0.01);
    report_second(path, 3, 10, 10);
    EXPECT_NEAR(path.part_of(4'000'000, 0), 0.216, 0.01);
    EXPECT_NEAR(path.part_of(4'000'000, 0.3), 0.162, 0.01); // no report: losses count
}
