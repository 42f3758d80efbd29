/*
 * Runs PISocket over loopback connections and checks what it reads, when it gives up and what
 * state it is left in. Connect() gives a test two joined ends, `socket` under test and `peer`
 * played by the test; other tests accept from the same listener themselves. Where both ends must
 * move at the same time, as in a long write, a TLS handshake or a script that waits for its
 * server, one end runs in a thread.
 */
#include "net/sockets.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <csignal>
#include <thread>

#include "base/descriptor.h"
#include "config/node_access.h"
#include "logs/loopback.h"
#include "script/interp/evaluate.h"
#include "support/error_of.h"
#include "support/plain_context.h"
#include "support/server_process.h"
#include "support/shipped_data.h"
#include "support/test_context.h"

class SocketsTest : public testing::Test, protected TestContext {
 protected:
  // Makes `socket` a connection to `peer`.
  void Connect() {
    socket = ConnectUnixSocket("localhost", listener.port);
    ASSERT_TRUE(socket->IsOpen());
    peer = std::make_unique<PISocket>(listener.Accept());
  }

  LoopbackSocket listener{SOCK_STREAM};
  std::unique_ptr<PISocket> socket, peer;
};

TEST_F(SocketsTest, ReadsLinesAndBytes) {
  Connect();
  // Only the "\r" directly before "\n" belongs to the line end, so the first line keeps one of its
  // two.
  peer->WriteString("abc\r\r\n\r\nd\ne");
  EXPECT_EQ(socket->ReadLine(), "abc\r");
  EXPECT_EQ(socket->ReadLine(), "");
  EXPECT_TRUE(socket->HasData()) << "in the socket's own buffer";
  char bytes[4];
  ASSERT_EQ(socket->ReadBytes(bytes, 3), 3U);
  EXPECT_EQ(std::string(bytes, 3), "d\ne");
  EXPECT_FALSE(socket->HasData());

  // With no time to wait and nothing sent, the read ends as a timeout, which must not look like a
  // close by the peer.
  socket->timeoutSeconds = 0;
  EXPECT_EQ(socket->Read(bytes, 4), 0U);
  EXPECT_TRUE(socket->timedOut && !socket->remoteClose);
  peer->WriteString("rest\r");
  peer->Close();
  socket->timeoutSeconds = 10;
  EXPECT_EQ(socket->ReadLine(), "rest\r");
  EXPECT_TRUE(socket->remoteClose && !socket->timedOut && !socket->IsOpen());
  EXPECT_FALSE(socket->WriteString("x"));
}

TEST_F(SocketsTest, DoNotWaitForEverForAByteNowAndThen) {
  using namespace std::chrono_literals;
  Pace pace(60s);
  // Three notes make 60 s, which is just allowed; the fourth makes 80 s.
  for (int i = 0; i < 3; i++) pace.Note(20s, 1);
  EXPECT_FALSE(pace.IsOver());
  pace.Note(20s, 1);
  EXPECT_TRUE(pace.IsOver());
  pace.Note(0s, 10'000);
  // This adds 1000 s, far over the 60 s, but also 300,000 bytes, which keep the pace up.
  for (int i = 0; i < 10'000; i++) pace.Note(100ms, 30);  // small answers from far away
  EXPECT_FALSE(pace.IsOver());

  Connect();
  socket->pace = std::make_shared<Pace>(0s, 1e9);
  // Sends no newline and stops only when a write fails, so the socket must be closed before the
  // join.
  std::thread trickle([this] {
    while (peer->WriteBytes("x")) usleep(100);
  });
  EXPECT_THAT(socket->ReadLine(), testing::Not(testing::HasSubstr("\n")));
  EXPECT_EQ(socket->ReadLine(), "") << "nothing more is expected of it";
  EXPECT_TRUE(socket->timedOut);
  socket->Close();
  trickle.join();
}

TEST_F(SocketsTest, WritesAllOrGivesUp) {
  Connect();
  // 10 MiB are more than the system's socket buffers usually hold, so the write stalls unless the
  // peer reads.
  std::string text(10 << 20, 'x');
  socket->timeoutSeconds = 0;
  EXPECT_FALSE(socket->WriteBytes(text)) << "nobody reads";
  EXPECT_TRUE(socket->timedOut);

  Connect();
  std::string received(text.size(), '\0');
  std::thread reader([&] {
    PlainContext other;
    received.resize(peer->ReadBytes(received.data(), received.size()));
  });
  EXPECT_TRUE(socket->WriteBytes(text));
  reader.join();
  EXPECT_TRUE(received == text);
}

TEST_F(SocketsTest, SaysWhyItCannotConnect) {
  // Nothing is expected to listen on port 1. With false the failure is noted in the socket;
  // without it the next call raises an error.
  EXPECT_TRUE(ConnectUnixSocket(GetOwnAddress(), 1, false)->failed);
  EXPECT_THAT(ErrorOf(ctx, [&] { ConnectUnixSocket(GetOwnAddress(), 1); }),
              testing::HasSubstr("ERROR_CANT_CREATE_SOCKET"));
  EXPECT_STREQ(GetNodeString(state.volatileNode, "param3"), "Connection refused");
}

// A TLS context with a certificate that was just made.
static std::shared_ptr<SSL_CTX> MakeServerContext() {
  std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  EVP_PKEY* key = EVP_EC_gen("P-256");
  X509* certificate = X509_new();
  X509_gmtime_adj(X509_getm_notBefore(certificate), 0);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
  X509_set_pubkey(certificate, key);
  X509_sign(certificate, key, EVP_sha256());
  SSL_CTX_use_certificate(context.get(), certificate);
  SSL_CTX_use_PrivateKey(context.get(), key);
  X509_free(certificate);
  EVP_PKEY_free(key);
  return context;
}

TEST_F(SocketsTest, ServesScripts) {
  std::thread server([&] {
    const Descriptor connection(listener.Accept());
    // The text after the NUL fills bytes 1 to 9, so the five bytes received go to offset 10 and
    // replace the dots; 15 bytes are sent.
    char answer[] = "\0you said .....";
    recv(connection.Get(), answer + 10, 5, MSG_WAITALL);
    send(connection.Get(), answer, 15, 0);
    // The first connection is still open here, so the script gets its 15 bytes without waiting for
    // a close. This one closes as the thread ends, which breaks the endless loop of the second
    // script.
    const Descriptor closedAtOnce(listener.Accept());
  });
  const std::string connect =
      "string s = connect('localhost', " + std::to_string(listener.port) + "); data d; data answer; ";
  const std::string talk = "d = 'hello, world'; write_to_socket(s, d, 5); read_from_socket(s, answer, 100); ";
  EXPECT_EQ(GetCompiledCode(ctx, connect + talk + "disconnect(s); disconnect(''); answer;").Text(ctx),
            std::string("\0you said hello", 15));
  AddShippedData(ctx, "language/english/lang_messages", state.currentLanguage);
  EXPECT_THAT(ErrorOf(ctx, [&] { GetCompiledCode(ctx, connect + "d = 'x'; while (true) write_to_socket(s, d, 1);"); }),
              testing::HasSubstr("localhost:" + std::to_string(listener.port) + " broke: it was closed"));
  server.join();
  EXPECT_THAT(ErrorOf(ctx, [&] { GetCompiledCode(ctx, "data d; read_from_socket('1', d, 1);"); }),
              testing::HasSubstr("read_from_socket() got '1', which is no open connection"));
}

TEST_F(SocketsTest, ServesTLSConnections) {
  signal(SIGPIPE, SIG_IGN);
  auto serverContext = MakeServerContext();
  // These 10,001 bytes fit into one TLS record of at most 16,384, so reading 100 leaves the rest
  // decrypted.
  std::string request = std::string(10'000, 'r') + "\n", answer(100'000, 'a'), received;
  int endOfAnswer = 0;
  std::thread client([&] {
    std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
    std::shared_ptr<SSL> connection(SSL_new(context.get()), SSL_free);
    PlainContext other;
    sstring reason;
    int descriptor = ConnectDescriptor("localhost", listener.port, false, reason);
    // Clears O_NONBLOCK, so that each SSL call below can wait until it is done.
    fcntl(descriptor, F_SETFL, 0);
    SSL_set_fd(connection.get(), descriptor);
    EXPECT_EQ(SSL_connect(connection.get()), 1);
    SSL_write(connection.get(), request.data(), static_cast<int>(request.size()));
    char buffer[4096];
    int n;
    while ((n = SSL_read(connection.get(), buffer, sizeof buffer)) > 0) received.append(buffer, n);
    endOfAnswer = SSL_get_error(connection.get(), n);
    close(descriptor);
  });
  PISocket server(listener.Accept(), serverContext.get());
  char start[100];
  ASSERT_EQ(server.ReadBytes(start, sizeof start), sizeof start);
  EXPECT_TRUE(server.HasData()) << "the rest of the record was decrypted already";
  EXPECT_EQ(server.ReadLine().size(), request.size() - sizeof start - 1);
  EXPECT_TRUE(server.WriteBytes(answer));
  // The client reads until the end of the connection, so this must come before the join.
  server.Close();
  client.join();
  EXPECT_TRUE(received == answer);
  EXPECT_EQ(endOfAnswer, SSL_ERROR_ZERO_RETURN) << "the client must see that nothing was cut off";

  std::thread stranger([&] {
    PlainContext other;
    ConnectUnixSocket("localhost", listener.port)->WriteString("GET / HTTP/1.1\r\n\r\n");
  });
  PISocket refused(listener.Accept(), serverContext.get());
  // Plain HTTP is no TLS handshake; the socket reports the failure as an empty line and a remote
  // close.
  EXPECT_EQ(refused.ReadLine(), "");
  EXPECT_TRUE(refused.remoteClose);
  stranger.join();
}
