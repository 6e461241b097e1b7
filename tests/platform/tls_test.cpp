/*
 * Checks how the HTTP client takes a TLS connection that breaks in the middle of a body. The test
 * makes a certificate for localhost and starts two servers with it, each on a thread of its own
 * and for one connection only. The first is met before the certificate is trusted, the second
 * after. The expected error carries the bytes received and announced, which tells a cut body from
 * a refused connection.
 */
#include "platform/http.hpp"
#include "support/files.hpp"
#include "support/loop.hpp"

#include <botan/auto_rng.h>
#include <botan/ecdsa.h>
#include <botan/pkcs8.h>
#include <botan/x509self.h>
#include <gmock/gmock.h>

namespace orvane_yorn::tests {
namespace {

// Only the certificate goes into the file, to be trusted later. The returned text has the private
// key as well, which the server needs.
std::string make_certificate(const fs::path& file)
{
    Botan::AutoSeeded_RNG random;
    const Botan::ECDSA_PrivateKey key(random, Botan::EC_Group("secp256r1"));
    Botan::X509_Cert_Options options("localhost");
    options.dns = "localhost";
    const std::string certificate = Botan::X509::create_self_signed_cert(options, key, "SHA-256", random).PEM_encode();
    put_file(file, certificate);
    return certificate + Botan::PKCS8::PEM_encode(key);
}

// Offers HTTP/2 too, sends a part of a body and resets the connection.
class BreakingServer {
public:
    explicit BreakingServer(const std::string& pem)
        : certificate(g_tls_certificate_new_from_pem(pem.data(), gssize(pem.size()), nullptr))
        , port(g_socket_listener_add_any_inet_port(listener, nullptr, nullptr))
        , thread([this] { answer(); })
    {
    }
    // The thread waits in accept until somebody connects. A server that nobody calls would
    // therefore block here for good.
    ~BreakingServer() { thread.join(); }

    std::string address() const { return fmt::format("https://localhost:{}/", port); }
    // Set before the answer is sent, so it is filled by the time a client has its response. It
    // stays empty when no protocol was agreed.
    std::string protocol;

private:
    void answer()
    {
        Ref<GSocketConnection> plain(g_socket_listener_accept(listener, nullptr, nullptr, nullptr));
        Ref<GTlsConnection> line(g_tls_server_connection_new(G_IO_STREAM(plain.get()), certificate, nullptr));
        const char* offered[] = {"h2", "http/1.1", nullptr};
        g_tls_connection_set_advertised_protocols(line, offered);
        char request[4096];
        // This first read also does the handshake, and only then is the agreed protocol known.
        g_input_stream_read(g_io_stream_get_input_stream(G_IO_STREAM(line.get())), request, sizeof request, nullptr,
                            nullptr);
        const char* chosen = g_tls_connection_get_negotiated_protocol(line);
        protocol = chosen ? chosen : "";
        constexpr std::string_view part = "HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nabcde";
        g_output_stream_write_all(g_io_stream_get_output_stream(G_IO_STREAM(line.get())), part.data(), part.size(),
                                  nullptr, nullptr, nullptr);
        // The socket is shut beneath the TLS layer, so the client gets no proper goodbye after 5
        // of the 100 bytes.
        g_socket_shutdown(g_socket_connection_get_socket(plain), true, true, nullptr);
    }

    // The order of these members matters: port is initialized from listener, and thread comes last
    // because answer uses all the others as soon as it starts.
    Ref<GSocketListener> listener{g_socket_listener_new()};
    Ref<GTlsCertificate> certificate;
    const int port;
    std::thread thread;
};

TEST(HttpOverTls, ABrokenConnectionIsNoticedAtOnce)
{
    TestLoop loop;
    TempFolder folder;
    const std::string pem = make_certificate(folder.path / "authority.pem");
    BreakingServer unknown(pem), known(pem);
    EXPECT_FALSE(loop.wait(platform::http({.url = unknown.address(), .whole_limit = {}})));

    // The certificate signed itself, so it serves as its own authority. The database applies to
    // the whole process and is reset straight after the call, before anything is checked.
    Ref<GTlsDatabase> trusted(g_tls_file_database_new((folder.path / "authority.pem").c_str(), nullptr));
    g_tls_backend_set_default_database(g_tls_backend_get_default(), trusted);
    Result<platform::HttpResponse> response = loop.wait(platform::http({.url = known.address(), .whole_limit = {}}));
    g_tls_backend_set_default_database(g_tls_backend_get_default(), nullptr);
    EXPECT_EQ(response.error(),
              (Error{"error.downloadIncomplete", {{"received", 5}, {"size", 100}}, platform::http_body_failed}));
    EXPECT_EQ(known.protocol, "http/1.1");
}

} // namespace
} // namespace orvane_yorn::tests
