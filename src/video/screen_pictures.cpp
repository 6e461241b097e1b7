/*
 * Takes pictures of a shared screen from a PipeWire stream, converts them to BGRx and hands them
 * out at a bounded rate. The constructor offers the formats; the answer comes to accept(), which
 * asks for buffers, and then read() copies what arrives into `last` and sets the timer. The timer
 * calls show(), which gives out `last` and sets itself again, so a still screen is repeated.
 * `format`, `last` and `due` have no lock of their own: they are used on PipeWire's thread, and
 * the constructor and destructor hold its loop's lock.
 */
#include "video/screen_pictures.hpp"

#include <libyuv.h>
#include <spa/param/video/format-utils.h>

#pragma clang diagnostic ignored "-Wsign-compare" // in PipeWire's own macros

namespace orvane_yorn::video {
namespace {

constexpr std::int64_t longest_pause = 250'000; // microseconds

// How the bytes of a point may lie in memory, and what makes BGRx of them, which libyuv calls ARGB.
struct PointFormat {
    spa_video_format name;
    std::uint32_t size;
    decltype(&libyuv::ARGBCopy) convert;
};
// SPA names most of these by the order of bytes in memory, libyuv by the order in a little-endian
// word, so the names look reversed: RGBx goes with ABGRToARGB. RAW is libyuv's name for bytes in
// the order R, G, B.
constexpr PointFormat point_formats[] = {
    {SPA_VIDEO_FORMAT_BGRx, 4, libyuv::ARGBCopy},         {SPA_VIDEO_FORMAT_BGRA, 4, libyuv::ARGBCopy},
    {SPA_VIDEO_FORMAT_RGBx, 4, libyuv::ABGRToARGB},       {SPA_VIDEO_FORMAT_RGBA, 4, libyuv::ABGRToARGB},
    {SPA_VIDEO_FORMAT_xRGB, 4, libyuv::BGRAToARGB},       {SPA_VIDEO_FORMAT_ARGB, 4, libyuv::BGRAToARGB},
    {SPA_VIDEO_FORMAT_xBGR, 4, libyuv::RGBAToARGB},       {SPA_VIDEO_FORMAT_ABGR, 4, libyuv::RGBAToARGB},
    {SPA_VIDEO_FORMAT_BGR, 3, libyuv::RGB24ToARGB},       {SPA_VIDEO_FORMAT_RGB, 3, libyuv::RAWToARGB},
    {SPA_VIDEO_FORMAT_xRGB_210LE, 4, libyuv::AR30ToARGB}, {SPA_VIDEO_FORMAT_xBGR_210LE, 4, libyuv::AB30ToARGB},
};

// The result points into the builder's memory, which has to live until the stream is connected. No
// size or frame rate is named, so any will do.
const spa_pod* wanted_formats(spa_pod_builder& builder)
{
    spa_pod_frame object, choice;
    spa_pod_builder_push_object(&builder, &object, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat);
    spa_pod_builder_add(&builder, SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video), SPA_FORMAT_mediaSubtype,
                        SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw), 0);
    spa_pod_builder_prop(&builder, SPA_FORMAT_VIDEO_format, 0);
    spa_pod_builder_push_choice(&builder, &choice, SPA_CHOICE_Enum, 0);
    spa_pod_builder_id(&builder, point_formats[0].name); // the best one, before all that will do
    for (const PointFormat& format : point_formats)
        spa_pod_builder_id(&builder, format.name);
    spa_pod_builder_pop(&builder, &choice);
    return static_cast<const spa_pod*>(spa_pod_builder_pop(&builder, &object));
}

// Its thread waits meanwhile.
struct Turn {
    explicit Turn(pw_thread_loop* loop)
        : loop(loop)
    {
        pw_thread_loop_lock(loop);
    }
    Turn(const Turn&) = delete;
    ~Turn() { pw_thread_loop_unlock(loop); }
    pw_thread_loop* const loop;
};

// The part that counts. Of what lies outside of the picture nothing can be shown.
spa_region part_shown(const spa_buffer& buffer, spa_rectangle whole)
{
    const auto* crop = static_cast<const spa_meta_region*>(
        spa_buffer_find_meta_data(&buffer, SPA_META_VideoCrop, sizeof(spa_meta_region)));
    if (!crop || !spa_meta_region_is_valid(crop))
        return {{}, whole};
    const auto [position, size] = crop->region;
    const auto left = std::uint32_t(position.x), top = std::uint32_t(position.y); // a negative one is far outside
    const bool is_inside = left < whole.width && top < whole.height;
    // A start inside keeps the subtractions from wrapping. In a picture 1920 wide, a part 300 wide
    // at x = 1800 is cut to 120.
    return is_inside
        ? spa_region{position, {std::min(size.width, whole.width - left), std::min(size.height, whole.height - top)}}
        : spa_region{{}, whole};
}

} // namespace

ScreenPictures::ScreenPictures(const PipeWire& connection, std::uint32_t node, int frame_rate, Events events)
    : loop(connection.thread())
    , period(G_USEC_PER_SEC / frame_rate)
    , events(std::move(events))
{
    // The stream keeps a pointer to this table, so it has to be static.
    static const pw_stream_events stream_events = {
        .version = PW_VERSION_STREAM_EVENTS,
        .state_changed =
            [](void* self, pw_stream_state, pw_stream_state state, const char* why) {
                if (state == PW_STREAM_STATE_ERROR)
                    static_cast<ScreenPictures*>(self)->events.on_failure(why ? why : "");
            },
        .param_changed =
            [](void* self, std::uint32_t id, const spa_pod* chosen) {
                if (id == SPA_PARAM_Format && chosen)
                    static_cast<ScreenPictures*>(self)->accept(chosen);
            },
        .process = [](void* self) { static_cast<ScreenPictures*>(self)->read(); },
    };
    // Held to the end, so no event comes before `stream` and `timer` are set.
    const Turn turn(loop);
    if (!connection.server())
        return;
    timer = pw_loop_add_timer(
        pw_thread_loop_get_loop(loop), [](void* self, std::uint64_t) { static_cast<ScreenPictures*>(self)->show(); },
        this);
    stream = pw_stream_new(connection.server(), "Shared screen",
                           pw_properties_new(PW_KEY_MEDIA_TYPE, "Video", PW_KEY_MEDIA_CATEGORY, "Capture",
                                             PW_KEY_MEDIA_ROLE, "Screen", nullptr));
    pw_stream_add_listener(stream, &hook, &stream_events, this);
    std::uint8_t space[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(space, sizeof space);
    const spa_pod* wanted = wanted_formats(builder);
    // Nothing takes the place of what the user has chosen.
    constexpr auto flags = PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_MAP_BUFFERS | PW_STREAM_FLAG_DONT_RECONNECT;
    // Buffers come mapped, so copied() can read them through a plain pointer. Without the flag for
    // real-time processing, read() runs on the loop's thread, as the timer does.
    pw_stream_connect(stream, PW_DIRECTION_INPUT, node, pw_stream_flags(flags), &wanted, 1);
}

ScreenPictures::~ScreenPictures()
{
    const Turn turn(loop);
    if (!stream)
        return;
    pw_stream_destroy(stream);
    pw_loop_destroy_source(pw_thread_loop_get_loop(loop), timer);
}

// Comes anew whenever the size changes.
void ScreenPictures::accept(const spa_pod* chosen)
{
    spa_format_video_raw_parse(chosen, &format);
    std::uint8_t space[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(space, sizeof space);
    // Only plain memory, no DMA-BUF, as copied() reads with the processor. The crop has to be
    // asked for too, or part_shown() would find none.
    const spa_pod* wanted[] = {
        static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers, SPA_PARAM_BUFFERS_dataType,
            SPA_POD_CHOICE_FLAGS_Int(1 << SPA_DATA_MemPtr | 1 << SPA_DATA_MemFd))),
        static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, SPA_PARAM_META_type, SPA_POD_Id(SPA_META_VideoCrop),
            SPA_PARAM_META_size, SPA_POD_Int(sizeof(spa_meta_region)))),
    };
    pw_stream_update_params(stream, wanted, std::size(wanted));
}

void ScreenPictures::read()
{
    while (pw_buffer* buffer = pw_stream_dequeue_buffer(stream)) {
        if (Sample picture = copied(*buffer->buffer)) {
            last = std::move(picture);
            // A `due` in the past gives a negative pause, which means at once. Until the timer
            // fires, further pictures only replace `last`: with `due` at 1,033,333, one at
            // 1,010,000 sets 23,333 microseconds and one at 1,020,000 sets 13,333, the same
            // moment.
            show_in(due - g_get_monotonic_time());
        }
        // Goes back even without a picture, or the stream would run out of buffers.
        pw_stream_queue_buffer(stream, buffer);
    }
}

// As BGRx. Null for a buffer without a picture.
Sample ScreenPictures::copied(const spa_buffer& buffer) const
{
    const auto* points = std::ranges::find(point_formats, format.format, &PointFormat::name);
    const spa_data& data = buffer.datas[0];
    if (points == std::end(point_formats) || !data.data || data.chunk->size == 0
        || data.chunk->flags & SPA_CHUNK_FLAG_CORRUPTED)
        return nullptr;
    const auto [position, size] = part_shown(buffer, format.size);
    // A stride of 0, or one too small, becomes that of full rows: 7680 bytes for 1920 points of 4.
    const std::size_t row = std::size_t(size.width) * points->size,
                      stride = std::max(data.chunk->stride, int(format.size.width * points->size)),
                      first = data.chunk->offset + position.y * stride + position.x * points->size;
    // The last row needs only `row` bytes, not a whole stride. With a stride of 800, a row of 400,
    // 100 rows and `first` at 8040, the end is 8040 + 80,000 - 400 = 87,640, which `maxsize` must
    // reach.
    if (first + size.height * stride > data.maxsize + stride - row)
        return nullptr;
    g_autoptr(GstBuffer) copy = gst_buffer_new_allocate(nullptr, std::size_t(4) * size.width * size.height, nullptr);
    GstMapInfo to;
    gst_buffer_map(copy, &to, GST_MAP_WRITE);
    points->convert(static_cast<const std::uint8_t*>(data.data) + first, int(stride), to.data, int(4 * size.width),
                    int(size.width), int(size.height));
    gst_buffer_unmap(copy, &to);
    g_autoptr(GstCaps) caps = gst_caps_new_simple("video/x-raw", "format", G_TYPE_STRING, "BGRx", "width", G_TYPE_INT,
                                                  int(size.width), "height", G_TYPE_INT, int(size.height), nullptr);
    return {gst_sample_new(copy, caps, nullptr, nullptr), gst_sample_unref};
}

void ScreenPictures::show_in(std::int64_t microseconds)
{
    // The timer fires once. All of the pause goes into the nanoseconds, so it has to stay below a
    // second.
    timespec pause = {0, std::max<std::int64_t>(1, microseconds * 1000)}; // 0 would be never
    pw_loop_update_timer(pw_thread_loop_get_loop(loop), timer, &pause, nullptr, false);
}

// The newest one, also when those before it came too quickly.
void ScreenPictures::show()
{
    // Counts on from the planned moment, so lateness doesn't add up: at 30 a second, a picture due
    // at 1,000,000 and shown at 1,000,400 leads to 1,033,333. After a long pause `due` becomes the
    // present, so the next picture may come at once, but no burst follows.
    due = std::max(due, g_get_monotonic_time() - period) + period;
    events.on_picture(last);
    show_in(longest_pause);
}

} // namespace orvane_yorn::video
