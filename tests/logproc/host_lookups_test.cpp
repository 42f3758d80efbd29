/*
 * Runs a log with IP numbers against a DNS server in the same process and checks the host names
 * that come out. The server's thread answers over UDP on the loopback address, and the profile
 * tells the run its port. Stop joins the thread, after which the test can read the counts that the
 * thread wrote without a lock.
 */
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <map>
#include <thread>

#include "logproc/log_run_fixture.h"

using testing::UnorderedElementsAre;

// A DNS server on a free port of this machine that knows some names and keeps silent about the rest.
class FakeDNSServer {
 public:
  explicit FakeDNSServer(std::map<std::string, std::string> names)
      : names(std::move(names)), socket(::socket(AF_INET, SOCK_DGRAM, 0)) {
    // sin_port stays 0, so bind takes a free port and getsockname reads back which one.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(socket, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    thread = std::thread([this] { Serve(); });
  }
  ~FakeDNSServer() { Stop(); }
  void Stop() {
    if (!thread.joinable()) return;
    // This wakes the thread out of recvfrom, which ends Serve. The socket is closed only after the
    // join, when the thread no longer uses it.
    shutdown(socket, SHUT_RDWR);
    thread.join();
    close(socket);
  }

  std::string Address() const { return "127.0.0.1:" + std::to_string(port); }
  std::map<std::string, int> questions;  // by the reversed address; to be read after Stop

 private:
  void Serve() {
    char buffer[512];
    sockaddr_in client;
    for (;;) {
      socklen_t size = sizeof client;
      ssize_t n = recvfrom(socket, buffer, sizeof buffer, 0, reinterpret_cast<sockaddr*>(&client), &size);
      if (n <= 0) return;
      std::string message(buffer, static_cast<size_t>(n));
      std::string asked = message.substr(12, message.find("\x07in-addr") - 12);
      for (char& c : asked) c = c < ' ' ? '.' : c;
      questions[asked]++;
      auto known = names.find(asked);
      if (known == names.end()) continue;
      message[2] = '\x81';
      message[7] = 1;                                                // one answer:
      message += std::string("\xc0\x0c\0\x0c\0\x01\0\0\0\0\0", 11);  // the name of the question, PTR, for 0 seconds
      // The 11 bytes above end in the high byte of the data length, and this is the low one. So a
      // name can take 255 bytes at most; the longest here has 3 * 64 + 13 = 205.
      message += static_cast<char>(known->second.size());
      message += known->second;
      // A forgery with another number comes first.
      std::string forged = message;
      forged[0] ^= 1;
      // Turns a.example into a.exampXe, which would show in the output if the forgery were taken.
      forged[forged.size() - 3] = 'X';
      for (const std::string& answer : {forged, message}) {
        sendto(socket, answer.data(), answer.size(), 0, reinterpret_cast<sockaddr*>(&client), size);
      }
    }
  }

  std::map<std::string, std::string> names;
  int socket;
  uint16_t port;
  std::thread thread;
};

TEST_F(LogRunTest, PutsHostNamesInThePlaceOfAddresses) {
  using namespace std::string_literals;
  // Labels with their lengths in front; the second answer has a control character in the name.
  std::string longLabel = "\x3f" + std::string(63, 'x');
  FakeDNSServer server({{".1.0.0.10", "\1a\7example\0"s},
                        {".2.0.0.10", "\1\n\7example\0"s},
                        {".4.0.0.10", longLabel + longLabel + longLabel + "\13example-org\0"s}});
  SetUpProfile({{"log.fields.host.type", "host"},
                {"log.fields.host.index", "1"},
                {"log.fields.number.index", "2"},
                {"log.filters.a", "if (host eq 'a.example' and number eq '5') then 'reject'"},
                {"network.look_up_ip_numbers", "true"},
                {"network.look_up_ip_numbers_before_filtering", "true"},
                {"network.dns_timeout", "1"},
                {"network.dns_server", server.Address()},
                {"database.fields.host.type", "string"},
                {"database.fields.number.type", "string"}});
  directory.Write("a.log", "10.0.0.1 1\n10.0.0.2 2\n10.0.0.3 3\nname 4\n10.0.0.1 5\n10.0.0.1 6\n10.0.0.4 7\n");
  EXPECT_THAT(Run(),
              UnorderedElementsAre("a.example 1", "10.0.0.2 2", "10.0.0.3 3", "name 4", "a.example 6", "(mint) 7"));
  EXPECT_EQ(counts.accepted, 6u);
  EXPECT_EQ(counts.rejectedByFilter, 1u);
  server.Stop();
  // The address stands on three lines but is asked for once.
  EXPECT_EQ(server.questions[".1.0.0.10"], 1);
}
