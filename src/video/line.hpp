#pragma once
#include "video/capture.hpp"
#include "video/program_sound.hpp"
#include "video/speaker.hpp"
#include "video/transport.hpp"

#include <libsoup/soup.h>

namespace orvane_yorn::video {

// One of the page's sockets. It carries one peer connection or one capture, and ends it when it closes, so a
// window that goes leaves nothing behind. Texts are JSON orders and news; binary messages are a FrameHead and a frame,
// or what a curtain takes.
class Line {
public:
    struct All {
        const OpenSpeaker& open_speaker;
        std::list<std::unique_ptr<Line>> lines;
        std::shared_ptr<Gate> cameras = std::make_shared<Gate>();
    };

    Line(All& all, SoupWebsocketConnection* socket);
    Line(const Line&) = delete;
    ~Line();

private:
    void obey(const json& order);
    void open_peer(const json& wanted);
    void open_capture(const json& wanted);
    Task<> list_cameras();
    void start(const json& described);
    void set_sender(const json& wanted);
    void take_layer(GBytes* message);
    void share_picture(const Sample& picture);
    void send_with_sound(std::uint32_t ssrc, const Sample& picture);
    void set_volume(std::uint32_t ssrc, double volume);
    void capture_sound(bool wanted);

    void tell(const json& news);
    void tell_state(std::string_view subject, const char* state, const std::string& why);
    void hand_up(const FrameHead& head, std::string_view bytes);
    void hand_up_in_order(const Frame& frame);

    All& all;
    const Ref<SoupWebsocketConnection> socket;
    std::size_t unread = 0; // bytes that the page hasn't taken yet
    std::set<std::uint32_t> broken; // streams that lost pictures on the way, and wait for a key frame
    std::string capture_name;
    std::map<std::uint32_t, std::string> capture_of; // sender → the name of the capture that feeds it
    std::string connection_id;
    std::map<std::uint32_t, std::pair<Speaker, double>> speakers; // with their volume, by sound that is to be heard
    std::uint32_t sound_ssrc = 0;
    int sound_payload_type = 0; // 0: the programs' sound isn't sent
    std::unique_ptr<Transport> transport;
    std::unique_ptr<Capture> capture;
    std::shared_ptr<Curtain> curtain;
    std::unique_ptr<ProgramSound> program_sound;
    std::deque<Loop::Timer> held_pictures;
    Tasks looking;
};

} // namespace orvane_yorn::video
