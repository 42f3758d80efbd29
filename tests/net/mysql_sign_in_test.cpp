#include <gmock/gmock.h>

#include <thread>

#include "base/errors.h"
#include "logs/loopback.h"
#include "net/sql/sql_connection.h"
#include "support/error_of.h"
#include "support/shipped_data.h"
#include "support/test_context.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr const char* wholePassword = "\1\4";  // is what a server wants that does not know its hash yet

// Greets like a server without TLS, and keeps what it gets.
class FakeMySQLServer {
 public:
  // `answer` follows on the first packet of the client: how it wants the password now.
  FakeMySQLServer(const std::string& plugin, const std::string& answer)
      : thread([this, plugin, answer] {
          for (int client; (client = socket.Accept()) >= 0; close(client)) {
            const std::string greeting =
                "\x0a"
                "8.0.36" +
                std::string(1, '\0') + std::string(4, '\1') + "saltsalt" + std::string(1, '\0') + "\xff\xf7\xff\x02" +
                std::string(1, '\0') + "\xff\xdf\x15" + std::string(10, '\0') + "saltsaltsalt" + std::string(1, '\0') +
                plugin + std::string(1, '\0');
            Send(client, 0, greeting);
            if (!Receive(client)) continue;
            Send(client, 2, answer);
            if (Receive(client)) Send(client, 4, wholePassword);
            Receive(client);
          }
        }) {}
  ~FakeMySQLServer() {
    shutdown(socket.descriptor, SHUT_RDWR);
    thread.join();
  }

  uint16_t GetPort() const { return socket.port; }
  const std::string& GetReceived() const { return received; }

 private:
  static void Send(int client, char number, const std::string& packet) {
    const std::string head = {static_cast<char>(packet.size()), 0, 0, number};
    send(client, (head + packet).data(), packet.size() + 4, MSG_NOSIGNAL);
  }
  bool Receive(int client) {
    char buffer[1000];
    const ssize_t n = recv(client, buffer, sizeof buffer, 0);
    if (n > 0) received.append(buffer, n);
    return n > 0;
  }

  LoopbackSocket socket{SOCK_STREAM};
  std::string received;
  std::thread thread;
};

}  // namespace

// Nobody who listens reads the password, nor whoever has taken the port of a server on this machine.
TEST(MySQLSignIn, NeverSendsThePasswordInTheClear) {
  TestContext context;
  AddShippedData(context.ctx, "language/english/lang_messages", context.ctx.processState.currentLanguage);
  const std::string nul(1, '\0'), salt = "saltsaltsaltsaltsalt" + nul;
  const auto switchTo = [&](const std::string& plugin) { return '\xfe' + plugin + nul; };
  const char *needsTLS = "TLS and a valid certificate", *triedOn = "There is no connection";
  const struct {
    const char* plugin;
    std::string answer;
    const char* error;
  } cases[] = {
      {"mysql_native_password", switchTo("mysql_clear_password"), needsTLS},
      {"mysql_native_password", switchTo("dialog") + "\4Password: ", needsTLS},
      {"caching_sha2_password", wholePassword, triedOn},
      {"mysql_native_password", switchTo("caching_sha2_password") + salt, triedOn},
      {"mysql_native_password", switchTo("sha256_password") + salt, triedOn},
  };
  for (const auto& [plugin, answer, error] : cases) {
    SCOPED_TRACE(answer);
    FakeMySQLServer fake(plugin, answer);
    const SQLServer server = {.host = "127.0.0.1", .port = fake.GetPort(), .username = "me", .password = "hush-hush"};
    EXPECT_THAT(ErrorOf(context.ctx, [&] { SQLConnection::Connect(server, SQLConnection::ExistingDatabase); }),
                AllOf(HasSubstr(error), Not(HasSubstr("hush"))));
    EXPECT_THAT(fake.GetReceived(), AllOf(HasSubstr("me"), Not(HasSubstr("hush"))));
  }
}
