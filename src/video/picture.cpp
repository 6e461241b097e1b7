/*
 * Converts, shrinks and blends pictures with libyuv, on samples that Mapped opens and closes.
 * Captured pictures come in through fitted, which makes them I420; preview_of and Curtain work on
 * I420. Every result is written into a sample of its own, so the picture that was handed in stays
 * as it was. Curtain keeps the latest outline and background from take under its lock, and
 * drawn_behind joins them with each picture.
 */
#include "video/picture.hpp"

#include <algorithm>
#include <libyuv.h>

namespace orvane_yorn::video {
namespace {

struct Size {
    int width, height;
};

// Even, as I420 has one colour for four points.
Size shrunk(Size from, Size most)
{
    const double scale = std::min({1.0, double(most.width) / from.width, double(most.height) / from.height});
    // 1366 x 768 into 683 x 683 gives a scale of 0.5, so 683 x 384, and cut to even numbers 682 x
    // 384. The floor of 2 keeps a very thin picture from losing a side altogether.
    return {std::max(2, int(from.width * scale) & ~1), std::max(2, int(from.height * scale) & ~1)};
}

// The pixels of a sample, mapped.
class Mapped {
public:
    Mapped(GstSample* sample, GstMapFlags way)
    {
        GstVideoInfo info;
        is_valid = gst_video_info_from_caps(&info, gst_sample_get_caps(sample))
            && gst_video_frame_map(&frame, &info, gst_sample_get_buffer(sample), way);
    }
    // A copy would unmap the same frame a second time.
    Mapped(const Mapped&) = delete;
    ~Mapped()
    {
        if (is_valid)
            gst_video_frame_unmap(&frame);
    }

    explicit operator bool() const { return is_valid; }
    Size size() const { return {frame.info.width, frame.info.height}; }
    std::uint8_t* plane(int at) const { return static_cast<std::uint8_t*>(frame.data[at]); }
    int stride(int at) const { return frame.info.stride[at]; }

private:
    // Filled only when mapping succeeded; size, plane and stride mean something only then.
    GstVideoFrame frame;
    bool is_valid;
};

// The pixels are not set yet, so the caller has to write all of them. The sample holds its own
// references to buffer and caps, which is why the local ones may go.
Sample new_picture(Size size)
{
    GstVideoInfo info;
    gst_video_info_set_format(&info, GST_VIDEO_FORMAT_I420, size.width, size.height);
    g_autoptr(GstCaps) caps = gst_video_info_to_caps(&info);
    g_autoptr(GstBuffer) buffer = gst_buffer_new_allocate(nullptr, info.size, nullptr);
    return {gst_sample_new(buffer, caps, nullptr, nullptr), gst_sample_unref};
}

void scale(const Mapped& from, const Mapped& to)
{
    libyuv::I420Scale(from.plane(0), from.stride(0), from.plane(1), from.stride(1), from.plane(2), from.stride(2),
                      from.size().width, from.size().height, to.plane(0), to.stride(0), to.plane(1), to.stride(1),
                      to.plane(2), to.stride(2), to.size().width, to.size().height, libyuv::kFilterBox);
}

Sample from_rgba(std::string_view pixels, Size size)
{
    // An odd last column or row is left out, but the rows of the source keep their full length: 5
    // x 3 points become 4 x 2, read in steps of 20 bytes.
    Sample picture = new_picture({size.width & ~1, size.height & ~1});
    const Mapped to(picture.get(), GST_MAP_WRITE);
    // Its ABGR is RGBA in memory.
    libyuv::ABGRToI420(reinterpret_cast<const std::uint8_t*>(pixels.data()), 4 * size.width, to.plane(0), to.stride(0),
                       to.plane(1), to.stride(1), to.plane(2), to.stride(2), to.size().width, to.size().height);
    return picture;
}

Sample scaled(const Sample& picture, Size size)
{
    Sample small = new_picture(size);
    scale(Mapped(picture.get(), GST_MAP_READ), Mapped(small.get(), GST_MAP_WRITE));
    return small;
}

// Nothing smaller than the first share can be told apart any more; growing in steps smoothens the rest.
Sample blurred(Sample picture, Size size)
{
    // Each step goes by the original size, so the shape stays: 1280 x 720 first shrinks to 52 x
    // 28. The share of 1 brings an even size back to its full measure, which the blend in
    // drawn_behind relies on.
    for (int share : {24, 12, 6, 3, 1})
        picture = scaled(picture, shrunk(size, {size.width / share, size.height / share}));
    return picture;
}

} // namespace

Sample fitted(GstSample* picture, int width, int height)
{
    const Mapped from(picture, GST_MAP_READ);
    if (!from)
        return nullptr;
    // `whole` is the source cut to even sides. Colours are converted at that size first, and
    // scaled only if the limits ask for less.
    const Size whole = shrunk(from.size(), from.size()), size = shrunk(from.size(), {width, height});
    Sample converted = new_picture(whole);
    {
        // The block ends the writing before the sample is read by scaled or handed out.
        const Mapped to(converted.get(), GST_MAP_WRITE);
        libyuv::ARGBToI420(from.plane(0), from.stride(0), to.plane(0), to.stride(0), to.plane(1), to.stride(1),
                           to.plane(2), to.stride(2), whole.width, whole.height);
    }
    return size.width == whole.width && size.height == whole.height ? converted : scaled(converted, size);
}

Preview preview_of(const Sample& picture, int width, int height)
{
    const Size whole = Mapped(picture.get(), GST_MAP_READ).size();
    const Size size = shrunk(whole, {width, height});
    const Sample small = scaled(picture, size);
    const Mapped from(small.get(), GST_MAP_READ);
    // Rows follow each other without padding, so a row is exactly four bytes times the width.
    Preview preview{size.width, size.height, std::string(4 * size.width * size.height, 0)};
    // Its ABGR is RGBA in memory.
    libyuv::I420ToABGR(from.plane(0), from.stride(0), from.plane(1), from.stride(1), from.plane(2), from.stride(2),
                       reinterpret_cast<std::uint8_t*>(preview.rgba.data()), 4 * size.width, size.width, size.height);
    return preview;
}

void Curtain::take(int wide, int high, std::string_view pixels)
{
    const std::size_t points = std::size_t(wide) * high;
    const std::lock_guard guard(lock);
    // The length alone tells the two kinds apart: for 160 x 90, 14,400 bytes are an outline and
    // 57,600 a background. Anything else is ignored, and what was there before stays.
    if (points > 4 && pixels.size() == 4 * points) {
        backdrop = from_rgba(pixels, {wide, high});
    } else if (points > 4 && pixels.size() == points) {
        person = pixels;
        // Only an outline gets a time. A background holds until another one replaces it.
        found = Clock::now();
        width = wide;
        height = high;
    }
}

Sample Curtain::drawn_behind(const Sample& picture)
{
    const Mapped front(picture.get(), GST_MAP_READ);
    const Size size = front.size();
    // Starts as all zeros, which means nobody anywhere. If the outline is too old it stays so, and
    // the blend shows only what lies behind.
    std::vector<std::uint8_t> outline(std::size_t(size.width) * size.height);
    Sample behind;
    {
        // Held just while the shared outline and background are read. Blurring and blending take
        // longer and run without it, so take needn't wait for them.
        const std::lock_guard guard(lock);
        if (Clock::now() - found < longest_trust)
            libyuv::ScalePlane(reinterpret_cast<const std::uint8_t*>(person.data()), width, width, height,
                               outline.data(), size.width, size.width, size.height, libyuv::kFilterBilinear);
        behind = backdrop;
    }
    // A background is stretched to the picture's size whatever its own shape; without one, the
    // picture's own blur serves.
    behind = behind ? scaled(behind, size) : blurred(picture, size);
    Sample whole = new_picture(size);
    const Mapped back(behind.get(), GST_MAP_READ), to(whole.get(), GST_MAP_WRITE);
    // Where the outline is 255 the front shows, where it is 0 the back, and between them a
    // mixture.
    libyuv::I420Blend(front.plane(0), front.stride(0), front.plane(1), front.stride(1), front.plane(2), front.stride(2),
                      back.plane(0), back.stride(0), back.plane(1), back.stride(1), back.plane(2), back.stride(2),
                      outline.data(), size.width, to.plane(0), to.stride(0), to.plane(1), to.stride(1), to.plane(2),
                      to.stride(2), size.width, size.height);
    return whole;
}

} // namespace orvane_yorn::video
