#pragma once
#include <cstdint>
#include <gst/gst.h>
#include <string>
#include <string_view>

namespace orvane_yorn::video {

// In front of every picture or sound on the page's socket, little-endian. The page's worker reads the same form.
struct FrameHead {
    std::uint32_t ssrc = 0;
    std::uint16_t width = 0, height = 0; // of an I420 picture; 0 for what is encoded, and for sound
    std::uint8_t payload_type = 0, key = 0;
    std::uint16_t description_size = 0; // H.264's parameter sets, between this head and a key frame
    std::uint32_t unused = 0;
    double microseconds = 0;
};
static_assert(sizeof(FrameHead) == 24);

struct Frame {
    FrameHead head;
    std::string bytes;
};

template <typename Use> void with_bytes(GstBuffer* buffer, Use use)
{
    GstMapInfo map;
    if (!gst_buffer_map(buffer, &map, GST_MAP_READ))
        return;
    use(std::string_view(reinterpret_cast<const char*>(map.data), map.size));
    gst_buffer_unmap(buffer, &map);
}

// The element keeps its bin, and the bin its elements.
inline GstElement* part_of(GstElement* bin, const std::string& name)
{
    g_autoptr(GstElement) element = gst_bin_get_by_name(GST_BIN(bin), name.c_str());
    return element;
}

} // namespace orvane_yorn::video
