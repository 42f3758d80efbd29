// Servers that break off, fall silent or say what is not true.

#include <poll.h>

#include <atomic>
#include <functional>
#include <thread>

#include "base/descriptor.h"
#include "logs/log_source_fixture.h"
#include "logs/loopback.h"
#include "support/shipped_data.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Serves one connection after the other.
class FakeServer {
 public:
  // Gets the number of the connection and its descriptor, which is closed afterwards.
  using Serve = std::function<void(int number, int connection)>;

  explicit FakeServer(Serve serve)
      : thread([this, serve = std::move(serve)] {
          for (int number = 0; !ended; number++) {
            // Closes the connection at the end of each round. For a client that reads until the
            // connection closes, this is the end of the answer.
            Descriptor connection(socket.Accept());
            if (!ended) serve(number, connection.Get());
          }
        }) {}
  // `ended` must be set before the shutdown, which wakes the thread from its wait in Accept();
  // otherwise the thread could go on to serve a connection that does not exist. The join also
  // waits for a `serve` that is still running, so each of them has to end when its client goes.
  ~FakeServer() {
    ended = true;
    shutdown(socket.descriptor, SHUT_RDWR);
    thread.join();
  }
  std::string GetAddress() const { return "127.0.0.1:" + std::to_string(socket.port); }

  static void Send(int connection, const std::string& text) {
    // Without MSG_NOSIGNAL, sending to a client that has already gone would end the test program
    // with SIGPIPE.
    send(connection, text.data(), text.size(), MSG_NOSIGNAL);
  }
  // Up to the given text; empty when the client has gone.
  static std::string ReadTo(int connection, const std::string& end) {
    std::string text;
    // Takes single bytes, so that nothing behind `end` is lost to the next call on the same
    // connection.
    for (char c; !text.ends_with(end); text += c) {
      if (recv(connection, &c, 1, 0) != 1) return "";
    }
    return text;
  }

 private:
  const LoopbackSocket socket{SOCK_STREAM};
  std::atomic<bool> ended = false;
  // Has to stay the last member: the thread starts while the object is being built and uses
  // `socket` and `ended` at once.
  std::thread thread;
};

class FakeServersTest : public LogSourceTest {
 protected:
  FakeServersTest() {
    Set("log.source.0.timeout", "19");  // from 20 on there are pauses between attempts
    Set("log.source.0.pathname", "/a.log");
    AddShippedData(ctx, "language/english/lang_messages", state.currentLanguage);
  }

  // What is read from a web server that gives the answers one after another, and the last one for ever; after "|" it
  // falls silent. Lines of the requests that matter come into `requests`.
  std::vector<std::string> ReadFrom(const std::vector<std::string>& answers) {
    requests.clear();
    // The destructor joins the thread before ReadFrom() returns, so the tests can look at
    // `requests` without a lock.
    FakeServer server([&](int number, int connection) {
      const std::string request = FakeServer::ReadTo(connection, "\r\n\r\n");
      const size_t range = request.find("Range: ");
      // "Range: " has 7 characters, so "Range: bytes=0-0" is kept as "bytes=0-0". A request
      // without a range adds an empty string, which makes the size of `requests` the number of
      // connections served.
      requests.push_back(range == request.npos ? "" : request.substr(range + 7, request.find('\r', range) - range - 7));
      const std::string& answer = answers[std::min<size_t>(static_cast<size_t>(number), answers.size() - 1)];
      FakeServer::Send(connection, answer.substr(0, answer.find('|')));
      // The client does not send this text, so the call lasts until the client gives up and closes
      // the connection.
      if (answer.ends_with('|')) FakeServer::ReadTo(connection, "never");
    });
    Set("log.source.0.type", "http");
    Set("log.source.0.hostname", server.GetAddress());
    auto files = Read();
    missing = FindMissingData();
    return files;
  }

  std::vector<std::string> requests;
  std::string missing;
};

}  // namespace

TEST_F(FakeServersTest, AFileIsReadToItsRealEnd) {
  const std::string log = MakeLines("line", 1000);
  const std::string size = std::to_string(log.size());
  // Answers the first request, which asks for a single byte to learn the size of the file.
  const std::string known = "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes 0-0/" + size + "\r\n\r\nl";
  const std::string whole = "HTTP/1.1 200 OK\r\ncontent-LENGTH: " + size + "\r\n\r\n";
  // After a break at byte 5000 the client asks again from 3976, which is 1024 bytes earlier. The
  // bytes that come twice show whether the file is still the same.
  const std::string part = "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes 3976-/" + size +
                           "\r\nContent-Length: " + std::to_string(log.size() - 3976) + "\r\n\r\n";

  // What comes after the announced length does not belong to the file.
  EXPECT_THAT(ReadFrom({known, whole + log + "more than it said"}), ElementsAre(log));
  EXPECT_THAT(ReadFrom({known, whole + log.substr(0, 5000), part + log.substr(3976)}), ElementsAre(log));
  EXPECT_THAT(requests, ElementsAre("bytes=0-0", "", "bytes=3976-"));
  // Here the server falls silent without closing, so the test takes as long as the timeout.
  Set("log.source.0.timeout", "2");
  EXPECT_THAT(ReadFrom({known, whole + log.substr(0, 5000) + "|", part + log.substr(3976)}), ElementsAre(log));
  Set("log.source.0.timeout", "19");
  EXPECT_THAT(ReadFrom({known, whole + log.substr(0, 5000), whole + log}), ElementsAre(log)) << "it ignores ranges";
  EXPECT_EQ(missing, "no error");

  // The repeated bytes are all "x" and do not match, so nothing is added to the first 5000.
  EXPECT_THAT(ReadFrom({known, whole + log.substr(0, 5000), part + std::string(log.size(), 'x')}),
              ElementsAre(log.substr(0, 5000)));
  EXPECT_THAT(missing, HasSubstr("replaced"));
  // `part` now comes without its content, again and again. The client stops after the second
  // attempt that brings nothing: one request for the size, one for the whole file and two for the
  // rest make four.
  EXPECT_THAT(ReadFrom({known, whole + log.substr(0, 5000), part}), ElementsAre(log.substr(0, 5000)));
  EXPECT_THAT(missing, HasSubstr("closed by the server"));
  EXPECT_EQ(requests.size(), 4U);

  const std::string chunked = "HTTP/1.1 200 OK\r\nTransfer-Encoding: Chunked\r\n\r\n7;x=y\r\nline 0\n\r\n1\r\nl\r\n";
  EXPECT_THAT(ReadFrom({chunked + "0\r\n\r\n"}), ElementsAre("line 0\nl"));
  EXPECT_THAT(ReadFrom({chunked}), ElementsAre("line 0\nl"));
  EXPECT_THAT(missing, HasSubstr("closed by the server"));
  // With neither a length nor chunks, the closed connection is the regular end.
  EXPECT_THAT(ReadFrom({"HTTP/1.0 200 OK\r\n\r\ntext"}), ElementsAre("text"));
}

TEST_F(FakeServersTest, NobodyWaitsForEver) {
  EXPECT_THAT(ReadFrom({"HTTP/1.1 302 Found\r\nLocation: /b.log\r\n\r\n"}), ElementsAre(HasSubstr("302 Found")));
  // Each answer leads to /b.log on the same server, which gives the same answer again; after the
  // first request five redirections are followed.
  EXPECT_EQ(requests.size(), 6U);
  EXPECT_THAT(ReadFrom({"HTTP/1.1 503 Busy\r\n\r\n"}), ElementsAre(HasSubstr("503 Busy")));

  Set("log.source.0.timeout", "1");
  const std::string address = "http://127.0.0.1";
  EXPECT_THAT(ReadFrom({"|"}), ElementsAre(AllOf(HasSubstr(address), HasSubstr("no answer"))));
  // In both protocols the client first waits for a greeting from the server, which does not come
  // here.
  for (const char* type : {"ftp", "sftp"}) {
    FakeServer server([](int, int connection) { FakeServer::ReadTo(connection, "never"); });
    Set("log.source.0.type", type);
    Set("log.source.0.hostname", server.GetAddress());
    EXPECT_THAT(Read(), ElementsAre(AllOf(HasSubstr(server.GetAddress()), HasSubstr("no answer")))) << type;
  }
}

// Gives a listing and, for any file, "good". Commands come into `asked`.
static void ServeFtp(int control, const std::function<void(int data)>& sendListing, std::vector<std::string>& asked) {
  const LoopbackSocket data(SOCK_STREAM);
  // A greeting of two lines: "220-" says that more follows, "220 " ends it.
  FakeServer::Send(control, "220-Hello\r\n220 there\r\n");
  for (std::string line = FakeServer::ReadTo(control, "\r\n"); !line.empty();
       line = FakeServer::ReadTo(control, "\r\n")) {
    asked.push_back(line.substr(0, line.size() - 2));
    std::string answer = "200 OK\r\n";
    if (line.starts_with("USER")) answer = "230 Welcome\r\n";
    if (line.starts_with("FEAT")) answer = "211-Features:\r\n MLST type*;\r\n211 End\r\n";
    if (line.starts_with("PASV")) {
      answer =
          "227 Entering (10,9,8,7," + std::to_string(data.port / 256) + "," + std::to_string(data.port % 256) + ")\r\n";
    }
    if (line.starts_with("MLSD") || line.starts_with("RETR")) {
      // Waits for the data connection before it sends 150, so the client has to connect without
      // waiting for that answer. The connection closes at the end of this block, ahead of "226
      // Done", and so marks the end of the data.
      const Descriptor connection(data.Accept());
      FakeServer::Send(control, "150 Here it comes\r\n");
      line.starts_with("MLSD") ? sendListing(connection.Get()) : FakeServer::Send(connection.Get(), "good\n");
      answer = "226 Done\r\n";
    }
    FakeServer::Send(control, answer);
  }
}

// A name from a server must not lead out of its folder.
TEST_F(FakeServersTest, StrangeNamesAreLeftOut) {
  std::vector<std::string> asked;
  const auto sendListing = [](int data) {
    // Only the last entry is a plain name. The others point to a parent folder or an absolute
    // path, or contain a tab.
    FakeServer::Send(data,
                     "type=dir; ..\r\ntype=dir; ../../etc\r\ntype=file;modify=20240305101112; /etc/passwd\r\n"
                     "type=file;modify=20240305101112; a\tb.log\r\ntype=file;modify=20240305101112; good.log\r\n");
  };
  FakeServer server([&](int, int control) { ServeFtp(control, sendListing, asked); });
  Set("log.source.0.type", "ftp");
  Set("log.source.0.hostname", server.GetAddress());
  Set("log.source.0.pathname", "/logs/*");
  Set("log.source.0.process_subdirectories", "true");
  EXPECT_THAT(Read(), ElementsAre("good\n"));
  // It is not enough that the files are missing from the result: the client must not even have
  // asked for them.
  for (const std::string& command : asked) EXPECT_THAT(command, AllOf(Not(HasSubstr("etc")), Not(HasSubstr("b.log"))));
  EXPECT_THAT(asked, testing::Contains("RETR /logs/good.log"));
}

TEST_F(FakeServersTest, AnswersWithoutAnEndAreGivenUp) {
  // This line fits both protocols: it can be a header of an HTTP answer or an entry in an FTP
  // listing.
  const std::string line = "type=file;x: " + std::string(10'000, 'x') + "\r\n";
  const auto sendForEver = [&](int connection) {
    // Ends when the client closes the connection and send() fails; without that the server's
    // destructor would wait for ever.
    while (send(connection, line.data(), line.size(), MSG_NOSIGNAL) > 0) {
    }
  };
  std::vector<std::string> asked;
  FakeServer web([&](int, int connection) {
    // The empty line that would end the headers never comes.
    FakeServer::Send(connection, "HTTP/1.1 200 OK\r\n");
    sendForEver(connection);
  });
  FakeServer ftp([&](int, int control) { ServeFtp(control, sendForEver, asked); });
  Set("log.source.0.type", "http");
  Set("log.source.0.hostname", web.GetAddress());
  EXPECT_THAT(Read(), ElementsAre(HasSubstr("has no end")));
  Set("log.source.0.type", "ftp");
  Set("log.source.0.hostname", ftp.GetAddress());
  Set("log.source.0.pathname", "/logs/*");
  EXPECT_THAT(Read(), ElementsAre(HasSubstr("has no end")));
}

TEST_F(FakeServersTest, APasswordIsForOnePort) {
  std::vector<std::string> asked;
  // Stands on the same address as the first server and differs only in the port, which is enough
  // to keep the password back.
  FakeServer other([&](int, int connection) {
    asked.push_back(FakeServer::ReadTo(connection, "\r\n\r\n"));
    FakeServer::Send(connection, "HTTP/1.1 200 OK\r\n\r\ntext");
  });
  Set("log.source.0.username", "me");
  Set("log.source.0.password", "secret");
  EXPECT_THAT(ReadFrom({"HTTP/1.1 302 Found\r\nLocation: http://" + other.GetAddress() + "/b.log\r\n\r\n"}),
              ElementsAre("text"));
  EXPECT_THAT(asked, testing::Each(Not(HasSubstr("Authorization"))));
  // Each() also holds for an empty list, so this makes sure that the second server was asked at
  // all.
  EXPECT_FALSE(asked.empty());
}
