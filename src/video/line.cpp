/*
 * Carries out the orders that the page sends over one WebSocket, and answers with news as JSON and
 * with pictures as binary messages. A line holds either a `Transport` to a peer or a `Capture`,
 * and refuses to open one while it has the other. The two kinds meet in `all.lines`: a capturing
 * line hands each picture to the lines whose senders name its capture. `unread` counts the bytes
 * sent up and shrinks when the page says what it has read; above the limit frames are dropped, and
 * a stream with a gap goes on at its next key frame.
 */
#include "video/line.hpp"

#include "base/log.hpp"
#include "base/number.hpp"
#include "base/payload.hpp"
#include "base/text.hpp"
#include "video/cameras.hpp"

#include <algorithm>
#include <malloc.h>

namespace orvane_yorn::video {
namespace {

constexpr std::size_t largest_message = 24 << 20; // a picture of 3840x2160 has 12 MB
constexpr std::size_t most_unread = 24 << 20;

// Clamps in 64 bits before it narrows, so a huge number ends at the bound instead of wrapping. For
// `stunPort`, 70000 becomes 65535, 0 becomes 1 and a missing one 3478.
int within(const json& payload, std::string_view name, int otherwise, int least, int most)
{
    return int(std::clamp<std::int64_t>(integer(payload, name).value_or(otherwise), least, most));
}

// 0 stands for a missing number, which is why `obey` takes an SSRC of 0 as no order.
std::uint32_t ssrc_of(const json& payload, std::string_view name)
{
    return std::uint32_t(integer(payload, name).value_or(0));
}

} // namespace

Line::Line(All& all, SoupWebsocketConnection* connection)
    : all(all)
    , socket(g_object_ref(connection))
{
    // libsoup's default limit of 128 KiB would end the connection at the first large layer for the
    // curtain.
    soup_websocket_connection_set_max_incoming_payload_size(socket, largest_message);
    auto on_message = +[](SoupWebsocketConnection*, int type, GBytes* message, Line* line) {
        if (type == SOUP_WEBSOCKET_DATA_BINARY)
            return line->take_layer(message);
        gsize size;
        const char* text = static_cast<const char*>(g_bytes_get_data(message, &size));
        line->obey(parse_json({text, size}).value_or(json()));
    };
    auto on_closed = +[](SoupWebsocketConnection*, Line* line) {
        // The list owns the line, so this destroys it, and nothing below may touch `line` any
        // more.
        std::erase_if(line->all.lines, [line](const auto& other) { return other.get() == line; });
        malloc_trim(0); // or every session leaves some 25 MB behind
    };
    g_signal_connect(socket, "message", G_CALLBACK(on_message), this);
    g_signal_connect(socket, "closed", G_CALLBACK(on_closed), this);
}

Line::~Line()
{
    // The socket may outlive this line, and its handlers hold a bare pointer to it.
    g_signal_handlers_disconnect_by_data(socket, this);
}

// The three orders at the top stand alone: whatever else their message holds is ignored. The
// others may share one message and are carried out in the order below, so a `start` takes effect
// before a `candidate` that comes with it.
void Line::obey(const json& order)
{
    if (const json& wanted = member(order, "openCapture"); wanted.is_object())
        return open_capture(wanted);
    if (boolean(order, "findCameras"))
        return looking.spawn(list_cameras());
    if (const json& wanted = member(order, "openPeer"); wanted.is_object())
        return open_peer(wanted);
    // Limited to what is outstanding, since the counter is unsigned: with 100 unread, a report of
    // 150 gives 0 and not a huge number.
    unread -= std::min<std::size_t>(unread, integer(order, "read").value_or(0));
    // Everything below needs the transport, and the methods it calls rely on this check. A
    // capturing line gets no further than the count above.
    if (!transport)
        return;
    if (const auto controlling = opt_boolean(order, "gather"))
        transport->gather(*controlling);
    if (const json& described = member(order, "start"); described.is_object())
        start(described);
    if (const auto candidate = opt_text(order, "candidate"))
        transport->add_candidate(*candidate);
    if (const std::uint32_t ssrc = ssrc_of(order, "keyWanted"))
        transport->ask_for_key_frame(ssrc);
    if (const std::uint32_t ssrc = ssrc_of(order, "sound"))
        set_volume(ssrc, number(order, "volume").value_or(0));
    if (const auto wanted = opt_boolean(order, "captureSound"))
        capture_sound(*wanted);
    // The payload type doubles as a switch: while it is 0, no sound is sent and pictures don't
    // wait for it.
    if (const std::uint32_t ssrc = ssrc_of(order, "soundSender")) {
        sound_ssrc = ssrc;
        sound_payload_type = within(order, "payloadType", 0, 0, 127);
    }
    if (ssrc_of(order, "sender"))
        set_sender(order);
}

void Line::open_peer(const json& wanted)
{
    // Holds for both kinds of line, so a second order to open changes nothing.
    if (transport || capture)
        return;
    connection_id = text(wanted, "connectionId");
    const Transport::Settings settings{.stun_address = text(wanted, "stunAddress"),
                                       .stun_port = within(wanted, "stunPort", 3478, 1, 65535),
                                       .only_address = text(wanted, "onlyAddress")};
    Transport::Events events{
        .on_candidate = [this](std::string line) { tell({{"candidate", line}}); },
        .on_state =
            [this](State state, std::string why) {
                constexpr const char* names[] = {"connected", "disconnected", "failed"};
                tell_state("connection", names[int(state)], why);
            },
        .on_frame = [this](Frame frame) { hand_up_in_order(frame); },
        .on_left_out =
            [this](std::uint32_t ssrc, PictureSize size) {
                // A width of 0 sends an empty `tooLarge`, so the page hears of that case as well,
                // but the log doesn't.
                const std::string said = size.first ? fmt::format("{} × {}", size.first, size.second) : "";
                if (!said.empty())
                    log::info("[video] pictures of {} are too large", said);
                tell({{"ssrc", ssrc}, {"tooLarge", said}});
            },
        .on_sound =
            [this](std::uint32_t ssrc, std::span<const float> stereo) {
                // Sound without a speaker is dropped; `set_volume` decides who has one.
                if (const auto speaker = speakers.find(ssrc); speaker != speakers.end())
                    speaker->second.first(stereo, speaker->second.second);
            },
    };
    transport = std::make_unique<Transport>(settings, std::move(events));
    // The transport may have failed to set itself up. Its error has to be told before the reset,
    // which destroys it; after that the line may be opened again.
    if (const auto& own = transport->own())
        return tell({{"own", {{"ufrag", own->ufrag}, {"password", own->password}, {"fingerprint", own->fingerprint}}}});
    tell_state("connection", "failed", transport->own().error().words);
    transport.reset();
}

void Line::start(const json& described)
{
    Remote remote{.ufrag = text(described, "ufrag"),
                  .password = text(described, "password"),
                  .fingerprint_type = ascii_lower(text(described, "fingerprintType")),
                  .fingerprint = ascii_lower(text(described, "fingerprint")),
                  .dtls_client = boolean(described, "dtlsClient"),
                  .feedback_extension = within(described, "feedbackExtension", 0, 0, 255)};
    // JSON keys are text, so {"96": "VP8"} becomes `codecs[96] = "VP8"`. Entries whose key is no
    // number or whose value is no text are skipped.
    for (const auto& [type, codec] : member(described, "codecs").items())
        if (const auto number = parse_integer<int>(type); number && codec.is_string())
            remote.codecs[*number] = codec;
    transport->start(std::move(remote));
}

void Line::set_sender(const json& wanted)
{
    const std::uint32_t ssrc = ssrc_of(wanted, "sender");
    // A line has at most 16 senders. A seventeenth is ignored, while one that is already known may
    // still change its capture and its limits.
    if (capture_of.size() >= 16 && !capture_of.contains(ssrc))
        return;
    // `share_picture` compares this with the name of each capture. The capture may open later or
    // be replaced, since only the name ties them together.
    capture_of[ssrc] = text(wanted, "capture");
    transport->set_sender(ssrc,
                          {.payload_type = within(wanted, "payloadType", 0, 0, 127),
                           .bitrate = within(wanted, "maxBitrate", 1'200'000, 30'000, 50'000'000),
                           .frame_rate = within(wanted, "maxFramerate", 30, 1, 120),
                           .keeps_frame_rate = text(wanted, "degradationPreference") == "maintain-framerate",
                           .gives_way = text(wanted, "priority") == "low"});
}

void Line::set_volume(std::uint32_t ssrc, double volume)
{
    // At most 64 speakers are open at once, so a 65th stream stays unheard, while those that have
    // one can still change their volume. A volume of 0 closes the speaker and makes room for
    // another.
    const bool is_heard = volume > 0 && (speakers.contains(ssrc) || speakers.size() < 64);
    transport->set_heard(ssrc, is_heard);
    if (!is_heard)
        speakers.erase(ssrc);
    else if (!speakers.contains(ssrc))
        speakers[ssrc] = {all.open_speaker(connection_id), volume};
    else
        speakers[ssrc].second = volume;
}

void Line::capture_sound(bool wanted)
{
    // The old capture goes first in either case, so a repeated order starts afresh and never has
    // two running.
    program_sound.reset();
    if (!wanted)
        return;
    program_sound = std::make_unique<ProgramSound>(ProgramSound::Events{
        .on_state = [this](bool is_there) { tell({{"programSound", is_there}}); },
        .on_piece =
            [this](const ProgramSound::Piece& piece) {
                // Looked up for every piece, so the page may name the sound's sender before or
                // after it asks for the capture.
                if (sound_payload_type)
                    transport->send_sound(sound_ssrc, sound_payload_type, piece);
            },
    });
}

void Line::open_capture(const json& wanted)
{
    if (transport || capture)
        return;
    capture_name = text(wanted, "name");
    auto size = [](const json& described) {
        return Capture::Size{.width = within(described, "width", 1920, 16, 7680),
                             .height = within(described, "height", 1080, 16, 4320),
                             .frame_rate = within(described, "frameRate", 30, 1, 120)};
    };
    // Shared by both ends: `take_layer` fills it with what the page sends, and the capture draws
    // with it. Without it, layers from the page are ignored.
    if (boolean(wanted, "hidesRoom"))
        curtain = std::make_shared<Curtain>();
    // Both kinds of preview go up in the same form. `key`, which marks key frames on a peer's
    // line, here tells the bare picture from the finished one.
    auto hand_up_as = [this](bool is_bare) {
        return [this, is_bare](const Preview& preview) {
            const auto width = std::uint16_t(preview.width), height = std::uint16_t(preview.height);
            hand_up({.width = width, .height = height, .key = is_bare}, preview.rgba);
        };
    };
    // Only the exact word captures the whole screen; any other text leads to the desktop's picker.
    // A camera, if one is named, goes before both.
    const Capture::Settings settings{.camera = opt_text(wanted, "camera"),
                                     .is_whole_screen = text(wanted, "screen") == "whole-screen",
                                     .cameras = all.cameras,
                                     .curtain = curtain,
                                     .picture = size(member(wanted, "picture")),
                                     .preview = size(member(wanted, "preview"))};
    Capture::Events events{
        .on_state =
            [this](Capture::State state, std::string why) {
                // Indexed by the state's value, so these names have to keep the order of
                // `Capture::State`.
                constexpr const char* names[] = {"capturing", "cancelled", "ended", "failed"};
                tell_state("capture", names[int(state)], why);
            },
        .on_picture = [this](const Sample& picture) { share_picture(picture); },
        .on_preview = hand_up_as(false),
        .on_bare = hand_up_as(true),
    };
    capture = std::make_unique<Capture>(settings, std::move(events));
}

Task<> Line::list_cameras()
{
    // Permission comes before the search. An error is told as failed, a refusal as cancelled, and
    // only otherwise does a list follow, which may be empty.
    const Result<bool> allowed = co_await are_cameras_allowed();
    if (!allowed)
        co_return tell({{"state", "failed"}, {"why", allowed.error().words}});
    if (!*allowed)
        co_return tell({{"state", "cancelled"}});
    json cameras = json::array();
    // The names come from devices and services and may hold any bytes, but the text sent to the
    // page has to be UTF-8.
    for (const Camera& camera : co_await find_cameras())
        cameras.push_back({{"id", valid_utf8(camera.id)}, {"label", valid_utf8(camera.name)}});
    tell({{"cameras", std::move(cameras)}});
}

void Line::share_picture(const Sample& picture)
{
    // One capture serves every peer that names it, and one peer may send it under several SSRCs. A
    // line may have senders left but no transport, hence the second check.
    for (const auto& line : all.lines)
        for (const auto& [ssrc, name] : line->capture_of)
            if (name == capture_name && line->transport)
                line->send_with_sound(ssrc, picture);
}

// The sound takes longer to come, and both have to leave together.
void Line::send_with_sound(std::uint32_t ssrc, const Sample& picture)
{
    // Without sound nothing has to wait. The pictures still held are older than this one and would
    // otherwise leave after it, so their timers are dropped.
    if (!program_sound || !sound_payload_type) {
        held_pictures.clear(); // this one is newer
        return transport->send(ssrc, picture.get());
    }
    // The timer keeps the picture until the sound has caught up: with a lag of 200 ms, it leaves
    // 200 ms after it came.
    held_pictures.push_back(Loop::here().after(program_sound->lag(), [this, ssrc, picture] {
        held_pictures.pop_front();
        transport->send(ssrc, picture.get());
    }));
}

void Line::take_layer(GBytes* message)
{
    gsize size;
    const char* data = static_cast<const char*>(g_bytes_get_data(message, &size));
    FrameHead head;
    // A message too short for the head is ignored. The head is then copied out, because the
    // message's bytes need not be aligned for its fields.
    if (!curtain || size < sizeof head)
        return;
    std::memcpy(&head, data, sizeof head);
    curtain->take(head.width, head.height, {data + sizeof head, size - sizeof head});
}

void Line::tell(const json& news)
{
    const std::string text = to_text(news);
    // News may still come while the socket is closing, and libsoup accepts messages only in the
    // open state.
    if (soup_websocket_connection_get_state(socket) == SOUP_WEBSOCKET_STATE_OPEN)
        soup_websocket_connection_send_text(socket, text.c_str());
}

void Line::tell_state(std::string_view subject, const char* state, const std::string& why)
{
    log::info("[video] the {} is {} {}", subject, state, why);
    tell({{"state", state}, {"why", valid_utf8(why)}});
}

// Without the page's word that it has read them, frames would pile up here behind a page that hangs.
void Line::hand_up_in_order(const Frame& frame)
{
    const std::uint32_t ssrc = frame.head.ssrc;
    const bool is_full = unread > most_unread;
    // A frame that builds on a lost one can't be decoded, so after a gap the stream waits for a
    // key frame. If frame 5 is dropped because too much is unread, frame 6 is dropped too, even
    // with room again, and asks for a key frame; that one clears the mark. While there is no room
    // nothing is asked for, as the key frame would be dropped as well.
    if (is_full || (broken.contains(ssrc) && !frame.head.key)) {
        if (!is_full && transport)
            transport->ask_for_key_frame(ssrc);
        // Keeps the set from growing without end when a peer keeps sending new SSRCs.
        if (broken.size() < 1000)
            broken.insert(ssrc);
        return;
    }
    broken.erase(ssrc);
    hand_up(frame.head, frame.bytes);
}

void Line::hand_up(const FrameHead& head, std::string_view bytes)
{
    // Previews come here directly and need the limit too. It is checked before the message is
    // added, so `unread` may pass it by one message.
    if (soup_websocket_connection_get_state(socket) != SOUP_WEBSOCKET_STATE_OPEN || unread > most_unread)
        return;
    std::string message(sizeof head + bytes.size(), 0);
    std::memcpy(message.data(), &head, sizeof head);
    std::memcpy(message.data() + sizeof head, bytes.data(), bytes.size());
    // The head counts as well: 230,400 bytes of picture add 230,424, and the page has to report
    // the same sum as read, or the rest stays counted.
    unread += message.size();
    soup_websocket_connection_send_binary(socket, message.data(), message.size());
}

} // namespace orvane_yorn::video
