/*
 * Opens 120 connections that never say a word, then one that asks for a WebSocket as the page
 * would, and expects it to be let in all the same.
 */
#include "base/glib.hpp"
#include "base/url.hpp"
#include "video/studio.hpp"

#include <gtest/gtest.h>

using namespace orvane_yorn;

TEST(Studio, LetsThePageInWhileOthersHoldTheDoor)
{
    const std::string page = "http://page.example";
    video::Studio studio(page, [](const std::string&) { return nullptr; });
    const Url address = Url::parse(studio.address()).value();
    const Ref<GSocketClient> client(g_socket_client_new());
    auto connect = [&] {
        return Ref<GSocketConnection>(
            g_socket_client_connect_to_host(client, "127.0.0.1", address.port.value(), nullptr, nullptr));
    };
    // Holding them here keeps them open until the test ends. Some may be null if they were turned
    // away, which doesn't matter.
    std::vector<Ref<GSocketConnection>> silent;
    for (int count = 0; count < 120; ++count)
        silent.push_back(connect());

    const Ref<GSocketConnection> own = connect();
    ASSERT_TRUE(own);
    // The path comes from the studio's own address and the origin is the page it was made for.
    const std::string question = "GET " + address.path + " HTTP/1.1\r\nHost: localhost\r\nOrigin: " + page
        + "\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Version: 13\r\n"
          "Sec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==\r\n\r\n";
    GIOStream* stream = G_IO_STREAM(own.get());
    g_output_stream_write_all(g_io_stream_get_output_stream(stream), question.data(), question.size(), nullptr, nullptr,
                              nullptr);
    // Just as long as the status line up to its number. The read blocks and no loop runs in this
    // thread, so the studio has to answer from another.
    std::string answer(12, ' ');
    g_input_stream_read_all(g_io_stream_get_input_stream(stream), answer.data(), answer.size(), nullptr, nullptr,
                            nullptr);
    EXPECT_EQ(answer, "HTTP/1.1 101");
}
