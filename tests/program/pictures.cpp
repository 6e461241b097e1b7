// Shows one picture in PipeWire, 30 times a second, as a camera or a shared screen does: in memory of its own, which
// whoever looks keeps after the end. Like many, the camera names a smaller size first. (GStreamer's own way lends
// PipeWire's memory, and the web view crashes over that.)
//   yorn-pictures NAME ROLE WIDTH HEIGHT < PICTURE      raw, as YUY2 for the role "Camera", else as BGRx
// Behind the picture a line "WIDTH HEIGHT SHOWN_WIDTH SHOWN_HEIGHT" gives a screen another size, as desktops do while a
// window is resized. Only the part in its middle counts then: it has the first picture's colour, and all else is black.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <pipewire/pipewire.h>
#include <spa/param/video/format-utils.h>
#include <string>
#include <sys/mman.h>
#include <unistd.h>
#include <vector>

namespace {

// The callbacks share all this without locks: they run in the one main loop, as the stream is
// connected without the flag that would move on_process to another thread.
pw_loop* loop;
pw_stream* stream;
spa_source* timer;
// The whole picture and the part that counts. They are equal until on_order reads a line.
spa_rectangle size, shown;
std::string picture;
int row_size;

const spa_pod* pod(void* made)
{
    return static_cast<const spa_pod*>(made);
}

void on_param(void*, uint32_t id, const spa_pod* format)
{
    // A null format means that the old one was taken back, and then there is nothing to size
    // buffers for.
    if (!format || id != SPA_PARAM_Format)
        return;
    uint8_t space[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(space, sizeof space);
    // The buffers are sized from picture and row_size, so both must already fit the new format.
    // Only MemFd is allowed because on_add brings nothing else, and the crop must be asked for
    // here or on_process finds no place for it.
    const spa_pod* params[] = {
        pod(spa_pod_builder_add_object(&builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers,
                                       SPA_PARAM_BUFFERS_buffers, SPA_POD_Int(8), SPA_PARAM_BUFFERS_blocks,
                                       SPA_POD_Int(1), SPA_PARAM_BUFFERS_size, SPA_POD_Int(int(picture.size())),
                                       SPA_PARAM_BUFFERS_stride, SPA_POD_Int(row_size), SPA_PARAM_BUFFERS_dataType,
                                       SPA_POD_CHOICE_FLAGS_Int(1 << SPA_DATA_MemFd))),
        pod(spa_pod_builder_add_object(&builder, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, SPA_PARAM_META_type,
                                       SPA_POD_Id(SPA_META_VideoCrop), SPA_PARAM_META_size,
                                       SPA_POD_Int(int(sizeof(spa_meta_region)))))};
    pw_stream_update_params(stream, params, 2);
}

void on_add(void*, pw_buffer* buffer)
{
    spa_data& data = buffer->buffer->datas[0];
    // The pixels are written once, when the buffer is added; on_process sends them again and again
    // without touching them. A changed picture therefore needs new buffers.
    const int file = memfd_create("picture", MFD_CLOEXEC);
    if (write(file, picture.data(), picture.size()) != ssize_t(picture.size()))
        std::perror("picture");
    data.type = SPA_DATA_MemFd;
    data.flags = SPA_DATA_FLAG_READWRITE;
    data.fd = file;
    data.mapoffset = 0;
    data.maxsize = uint32_t(picture.size());
}

void on_remove(void*, pw_buffer* buffer)
{
    // on_add made this descriptor, so it is closed here. The memory itself lives on while another
    // process has it open or mapped.
    close(int(buffer->buffer->datas[0].fd));
}

void on_state(void*, pw_stream_state, pw_stream_state state, const char*)
{
    // 33 ms gives about 30 pictures a second. Two zeros stop the timer, so nothing is triggered
    // while the stream is paused or gone.
    timespec pause{0, state == PW_STREAM_STATE_STREAMING ? 33'000'000 : 0};
    pw_loop_update_timer(loop, timer, &pause, &pause, false);
}

spa_region shown_part()
{
    // Half of what is left over lies before the part: 800 wide with 600 shown begins at 100. The
    // part must not be larger than the whole, as on_order writes at this position.
    return {{int(size.width - shown.width) / 2, int(size.height - shown.height) / 2}, shown};
}

void on_process(void*)
{
    // No buffer is free while the other side still holds them all. The picture is skipped then,
    // and the timer soon tries again.
    pw_buffer* buffer = pw_stream_dequeue_buffer(stream);
    if (!buffer)
        return;
    // The place for the crop is there only if the other side agreed to it.
    if (void* part = spa_buffer_find_meta_data(buffer->buffer, SPA_META_VideoCrop, sizeof(spa_meta_region)))
        *static_cast<spa_region*>(part) = shown_part();
    *buffer->buffer->datas[0].chunk = {.offset = 0, .size = uint32_t(picture.size()), .stride = row_size, .flags = 0};
    pw_stream_queue_buffer(stream, buffer);
}

const spa_pod* offer(spa_pod_builder& builder, spa_video_format format, spa_rectangle size)
{
    spa_fraction rate{30, 1};
    return pod(spa_pod_builder_add_object(
        &builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat, SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),
        SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw), SPA_FORMAT_VIDEO_format, SPA_POD_Id(format),
        SPA_FORMAT_VIDEO_size, SPA_POD_Rectangle(&size), SPA_FORMAT_VIDEO_framerate, SPA_POD_Fraction(&rate)));
}

void connect(bool is_camera)
{
    uint8_t space[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(space, sizeof space);
    std::vector<const spa_pod*> offered;
    if (is_camera)
        offered.push_back(offer(builder, SPA_VIDEO_FORMAT_YUY2, {320, 180}));
    offered.push_back(offer(builder, is_camera ? SPA_VIDEO_FORMAT_YUY2 : SPA_VIDEO_FORMAT_BGRx, size));
    // As the driver, this stream sets the pace itself, which is why the timer triggers it.
    // ALLOC_BUFFERS leaves the memory to on_add. The offers point into space and are used up
    // before it goes.
    pw_stream_connect(stream, PW_DIRECTION_OUTPUT, PW_ID_ANY,
                      pw_stream_flags(PW_STREAM_FLAG_DRIVER | PW_STREAM_FLAG_ALLOC_BUFFERS), offered.data(),
                      std::uint32_t(offered.size()));
}

void on_order(void* source, int, uint32_t)
{
    // At the end of the input, or at a line that isn't four numbers, the source is removed, or a
    // closed pipe would wake the loop without end. The last picture stays on show.
    if (std::scanf("%u %u %u %u", &size.width, &size.height, &shown.width, &shown.height) != 4) {
        pw_loop_destroy_source(loop, *static_cast<spa_source**>(source));
        return;
    }
    // Static, so it is taken at the first order alone: one pixel of four bytes from the picture's
    // corner. Later pictures may have a black corner.
    static const std::string colour = picture.substr(0, 4);
    const spa_region part = shown_part();
    // "800 600 400 300" gives rows of 3200 bytes and 1,920,000 bytes in all. The part begins at
    // 200, 150, so its first pixel is at byte 150 * 3200 + 200 * 4 = 480,800.
    row_size = int(size.width) * 4;
    picture.assign(size_t(row_size) * size.height, 0);
    for (uint32_t y = 0; y < shown.height; ++y)
        for (uint32_t x = 0; x < shown.width; ++x)
            colour.copy(&picture[size_t(part.position.y + int(y)) * row_size + (part.position.x + x) * 4], 4);
    uint8_t space[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(space, sizeof space);
    // The new size is offered last: once it is agreed on, on_param reads picture and row_size for
    // the new buffers.
    const spa_pod* offered = offer(builder, SPA_VIDEO_FORMAT_BGRx, size);
    pw_stream_update_params(stream, &offered, 1);
}

} // namespace

int main(int, char** arguments)
{
    const char *name = arguments[1], *role = arguments[2];
    size = shown = {uint32_t(std::atoi(arguments[3])), uint32_t(std::atoi(arguments[4]))};
    const bool is_camera = std::strcmp(role, "Camera") == 0;
    // YUY2 takes two bytes for a pixel and BGRx four: 640 pixels make 1280 or 2560 bytes.
    row_size = int(size.width) * (is_camera ? 2 : 4);
    picture.resize(size_t(row_size) * size.height);
    std::setvbuf(stdin, nullptr, _IONBF, 0); // or what follows it would seem to be read
    if (std::fread(picture.data(), 1, picture.size(), stdin) != picture.size())
        return 1;

    pw_init(nullptr, nullptr);
    pw_main_loop* main_loop = pw_main_loop_new(nullptr);
    loop = pw_main_loop_get_loop(main_loop);
    // The timer does nothing until on_state sets it.
    timer = pw_loop_add_timer(loop, [](void*, uint64_t) { pw_stream_trigger_process(stream); }, nullptr);
    pw_stream_events events{};
    events.version = PW_VERSION_STREAM_EVENTS;
    events.state_changed = on_state;
    events.param_changed = on_param;
    events.add_buffer = on_add;
    events.remove_buffer = on_remove;
    events.process = on_process;
    pw_properties* properties = pw_properties_new(PW_KEY_MEDIA_CLASS, "Video/Source", PW_KEY_MEDIA_ROLE, role,
                                                  PW_KEY_NODE_NAME, name, PW_KEY_NODE_DESCRIPTION, name, nullptr);
    stream = pw_stream_new_simple(loop, name, properties, &events, nullptr);
    connect(is_camera);
    // The source isn't known before this call returns, so on_order gets the address of the
    // variable that will hold it. That stays valid, as main doesn't leave the loop below.
    spa_source* orders = pw_loop_add_io(loop, STDIN_FILENO, SPA_IO_IN | SPA_IO_HUP, false, on_order, &orders);
    pw_main_loop_run(main_loop);
}
