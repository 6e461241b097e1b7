/*
 * Runs transports over loopback, mostly two joined in one process, and checks what arrives, which
 * states are told and what is given up. Candidates and credentials go straight from one end to the
 * other, in place of signalling. Events are gathered in lists while a test polls the loop, so a
 * test waits on conditions and doesn't sleep for fixed times. The last two tests use a single
 * transport and play the other side with bare UDP sockets.
 */
#include "support/loop.hpp"
#include "video/transport.hpp"

#include <gtest/gtest.h>

// GLib lets go of its first table of names when GStreamer's many make it grow. Only a whole stack tells that apart.
extern "C" const char* __asan_default_options()
{
    // AddressSanitizer calls this by name as it starts. Without it, nothing does.
    return "fast_unwind_on_malloc=0";
}

using namespace orvane_yorn;
using namespace orvane_yorn::video;

namespace {

// Two transports on loopback that hear each other's candidates.
struct Pair {
    struct End {
        std::unique_ptr<Transport> transport;
        std::vector<State> states;
        std::vector<Frame> frames;
        int sounds = 0;
        End* other = nullptr;
    };

    explicit Pair(const std::string& told_fingerprint = "")
    {
        gst_init(nullptr, nullptr);
        caller.other = &callee;
        callee.other = &caller;
        // Both transports must exist before either is started: the start below takes the other's
        // credentials, and a candidate is handed to the other's transport. The callbacks hold
        // pointers to the ends, so a pair must stay where it was made.
        for (End* end : {&caller, &callee})
            end->transport = std::make_unique<Transport>(
                Transport::Settings{.only_address = "127.0.0.1"},
                Transport::Events{
                    .on_candidate =
                        [end](const std::string& line) {
                            if (!line.empty())
                                end->other->transport->add_candidate(line);
                        },
                    .on_state = [end](State state, const std::string&) { end->states.push_back(state); },
                    .on_frame = [end](Frame frame) { end->frames.push_back(std::move(frame)); },
                    .on_sound = [end](std::uint32_t, std::span<const float> stereo) { end->sounds += !stereo.empty(); },
                });
        for (End* end : {&caller, &callee}) {
            const Credentials& other = *end->other->transport->own();
            // Exactly one end may be the DTLS client, here the caller. A given fingerprint is told
            // to both ends in place of the true one.
            end->transport->start({.ufrag = other.ufrag,
                                   .password = other.password,
                                   .fingerprint_type = "sha-256",
                                   .fingerprint = told_fingerprint.empty() ? other.fingerprint : told_fingerprint,
                                   .dtls_client = end == &caller,
                                   .codecs = {{120, "VP8"}, {111, "OPUS"}},
                                   .feedback_extension = 3});
            end->transport->gather(end == &caller);
        }
    }

    // The condition is asked again after the loop ends, so one that also sends does so once more.
    // A condition that stays false makes this a plain wait of the given length with the loop
    // running.
    bool until(const std::function<bool()>& holds, std::chrono::seconds patience = 60s)
    {
        const auto end = std::chrono::steady_clock::now() + patience;
        while (!holds() && std::chrono::steady_clock::now() < end)
            if (!loop.poll())
                std::this_thread::sleep_for(2ms);
        return holds();
    }

    // Stands before the ends so that it is made first and outlives their transports.
    ThreadLoop loop;
    End caller, callee;
};

void send_picture(Transport& transport, std::uint32_t ssrc)
{
    g_autoptr(GstBuffer) buffer = gst_buffer_new_allocate(nullptr, 320 * 180 * 3 / 2, nullptr);
    // All bytes at the middle value make an even grey. I420 takes one and a half bytes a pixel,
    // 86,400 here.
    gst_buffer_memset(buffer, 0, 0x80, 320 * 180 * 3 / 2);
    g_autoptr(GstCaps) caps = gst_caps_from_string("video/x-raw,format=I420,width=320,height=180,framerate=30/1");
    g_autoptr(GstSample) sample = gst_sample_new(buffer, caps, nullptr, nullptr);
    transport.send(ssrc, sample);
}

} // namespace

TEST(Transport, carries_pictures_and_sound_and_notices_a_dead_path)
{
    Pair pair;
    ASSERT_TRUE(pair.until([&] { return !pair.caller.states.empty() && !pair.callee.states.empty(); }));
    // The whole list is compared, so a state told twice or a failure in between would show.
    EXPECT_EQ(pair.caller.states, std::vector{State::Connected});

    pair.caller.transport->set_sender(7, {.payload_type = 120});
    pair.callee.transport->set_heard(9, true);
    const std::vector<std::int16_t> piece(1920, 1000);
    // Sends a picture and a piece of sound each time it is asked, since early ones may be lost or
    // come before the other side can use them.
    auto came = [&] {
        send_picture(*pair.caller.transport, 7);
        pair.caller.transport->send_sound(9, 111, piece);
        return !pair.callee.frames.empty() && pair.callee.sounds > 0;
    };
    EXPECT_TRUE(pair.until(came));
    const auto picture = std::ranges::find(pair.callee.frames, 7u, [](const Frame& frame) { return frame.head.ssrc; });
    // The first picture to arrive has to be a key frame, as nothing before it could help to decode
    // it.
    EXPECT_TRUE(picture->head.key);
    EXPECT_EQ(picture->head.payload_type, 120);

    pair.callee.transport->set_heard(9, false);
    // The first second lets sound already under way run out. The count must then stand still for
    // another, although sending goes on.
    pair.until([&] { return came(), false; }, 1s);
    const int heard = pair.callee.sounds;
    pair.until([&] { return came(), false; }, 1s);
    EXPECT_EQ(pair.callee.sounds, heard);

    // The caller vanishes without a word, so the callee can only notice by its silence.
    pair.caller.transport.reset();
    EXPECT_TRUE(pair.until([&] { return pair.callee.states.back() == State::Failed; }, 10s));
    EXPECT_EQ(pair.callee.states, (std::vector{State::Connected, State::Disconnected, State::Failed}));
}

TEST(Transport, gives_up_a_picture_that_does_not_end)
{
    Pair pair;
    ASSERT_TRUE(pair.until([&] { return !pair.caller.states.empty() && !pair.callee.states.empty(); }));
    // Packets are made by hand here, as an encoder wouldn't leave a picture open for so long.
    // Stream 7 and payload type 120 match the head written below.
    GstElement* bin = pair.caller.transport->send_from(
        "appsrc name=packets is-live=true format=time do-timestamp=true"
        " caps=application/x-rtp,media=video,clock-rate=90000,payload=120,ssrc=(uint)7 ! identity");
    constexpr std::size_t packet_size = 8000; // a busy machine takes its time for each
    GstAppSrc* packets = GST_APP_SRC(part_of(bin, "packets"));
    int number = 0;
    auto send = [&](bool is_first, bool is_last) {
        std::string packet(packet_size, 1);
        // A 12-byte RTP head and one byte of VP8 descriptor. 0xf8 is payload type 120 with the
        // marker that ends a picture, 0x78 the same without. The timestamp is always 1, so all
        // packets up to a marker belong to one picture.
        const char head[] = {
            char(0x80), char(is_last ? 0xf8 : 0x78), char(number >> 8), char(number), 0, 0, 0, 1, 0, 0, 0,
            7,          char(is_first ? 0x10 : 0)};
        // The byte after the head becomes 0: its lowest bit marks a VP8 key frame when clear, and
        // the filling of ones would set it.
        packet.replace(0, sizeof head, head, sizeof head).replace(sizeof head, 1, 1, 0);
        gst_app_src_push_buffer(packets, gst_buffer_new_memdup(packet.data(), packet.size()));
        ++number;
        // Waits until the source has passed the packet on, so that they don't pile up in its
        // queue.
        pair.until([&] { return gst_app_src_get_current_level_bytes(packets) == 0; });
    };
    // 4,194,304 / 8000 gives 524. The loop sends 535 packets with 7987 bytes of picture in each,
    // 4,273,045 in all, and so goes past 4 MiB before the end comes.
    constexpr int most_packets = (4 << 20) / packet_size;
    for (int at = 0; at <= most_packets + 10; ++at)
        send(at == 0, at == most_packets + 10);
    auto came = [&] {
        send(true, true); // on a busy machine some packets are lost
        return !pair.callee.frames.empty();
    };
    ASSERT_TRUE(pair.until(came));
    // One packet alone makes a picture of at most 7987 bytes, so the first to arrive is a small
    // one and the long one was dropped.
    EXPECT_LT(pair.callee.frames.front().bytes.size(), packet_size);
}

TEST(Transport, gives_nothing_to_a_side_with_another_certificate)
{
    // Has the length of a SHA-256 in hex digits but belongs to neither certificate.
    Pair pair(std::string(64, 'a'));
    ASSERT_TRUE(pair.until([&] { return !pair.caller.states.empty() && !pair.callee.states.empty(); }));
    EXPECT_EQ(pair.caller.states, std::vector{State::Failed});
    pair.caller.transport->set_sender(7, {.payload_type = 120});
    // Sends for a whole second, to give a picture every chance to slip through.
    pair.until([&] { return send_picture(*pair.caller.transport, 7), false; }, 1s);
    EXPECT_TRUE(pair.callee.frames.empty());
}

TEST(Transport, knocks_at_no_more_doors_than_a_server_has)
{
    gst_init(nullptr, nullptr);
    tests::TestLoop loop;
    Transport transport({.only_address = "127.0.0.1"}, {.on_candidate = [](auto) {}, .on_state = [](State, auto) {}});
    // ICE asks for at least 4 characters of name and 22 of password. Nobody answers here, so their
    // values don't matter.
    transport.start({.ufrag = "abcd", .password = std::string(22, 'x')});
    transport.gather(true);
    std::vector<Ref<GSocket>> doors;
    for (int at = 0; at < 60; ++at) {
        GSocket* door = doors.emplace_back(
            g_socket_new(G_SOCKET_FAMILY_IPV4, G_SOCKET_TYPE_DATAGRAM, G_SOCKET_PROTOCOL_UDP, nullptr));
        // Port 0 lets the system choose a free one. The sockets stay open in the list, so no two
        // candidates share a port.
        Ref<GSocketAddress> any(g_inet_socket_address_new_from_string("127.0.0.1", 0));
        ASSERT_TRUE(g_socket_bind(door, any, false, nullptr));
        Ref<GSocketAddress> bound(g_socket_get_local_address(door, nullptr));
        // The priority falls from 1000 to 941, so the candidates are offered best first.
        transport.add_candidate(fmt::format("candidate:{} 1 udp {} 127.0.0.1 {} typ host", at, 1000 - at,
                                            g_inet_socket_address_get_port(G_INET_SOCKET_ADDRESS(bound.get()))));
    }
    // Looks whether a datagram waits, without taking it out.
    auto is_knocked_at = [&](int at) { return g_socket_condition_check(doors[at], G_IO_IN) != 0; };
    loop.until([&] { return is_knocked_at(49); });
    // Once the fiftieth has been tried, one more second is left for a knock at those beyond the
    // limit.
    loop.until([&, end = std::chrono::steady_clock::now() + 1s] { return std::chrono::steady_clock::now() > end; });
    for (int at = 50; at < 60; ++at)
        EXPECT_FALSE(is_knocked_at(at));
}

TEST(Transport, asks_a_server_for_its_address_as_others_see_it)
{
    gst_init(nullptr, nullptr);
    Ref<GSocket> server(g_socket_new(G_SOCKET_FAMILY_IPV4, G_SOCKET_TYPE_DATAGRAM, G_SOCKET_PROTOCOL_UDP, nullptr));
    Ref<GSocketAddress> any(g_inet_socket_address_new_from_string("127.0.0.1", 0));
    ASSERT_TRUE(g_socket_bind(server, any, false, nullptr));
    // The socket is read inside the loop's condition. A blocking read would stop the very loop
    // that has to send the request.
    g_socket_set_blocking(server, false);
    Ref<GSocketAddress> address(g_socket_get_local_address(server, nullptr));

    tests::TestLoop loop;
    // Must outlive the transport, whose callback writes to it.
    std::string candidates;
    Transport transport({.stun_address = "127.0.0.1",
                         .stun_port = g_inet_socket_address_get_port(G_INET_SOCKET_ADDRESS(address.get())),
                         .only_address = "127.0.0.1"},
                        {.on_candidate = [&](const std::string& line) { candidates += line + "\n"; }});
    transport.gather(true);
    loop.until([&] {
        char request[600];
        g_autoptr(GSocketAddress) sender = nullptr;
        // A STUN head is 20 bytes long. With nothing there the call gives -1 and the loop goes on.
        if (g_socket_receive_from(server, &sender, request, sizeof request, nullptr, nullptr) >= 20) {
            // A binding response: 203.0.113.9:5000, hidden behind the magic number.
            std::string answer("\x01\x01\0\x0c", 4);
            // The 16 bytes copied from the request hold the number that ties the answer to it.
            // Port and address are xored with the magic number: 5000 is 0x1388, and with 0x2112
            // that gives 0x329a.
            answer.append(request + 4, 16).append("\0\x20\0\x08\0\x01\x32\x9a\xea\x12\xd5\x4b", 12);
            g_socket_send_to(server, sender, answer.data(), answer.size(), nullptr, nullptr);
        }
        return candidates.contains(" 203.0.113.9 5000 typ srflx");
    });
}
