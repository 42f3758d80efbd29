/*
 * Builds databases with the help of parsing servers and compares them byte for byte with what one
 * process makes of the same logs. A test calls BuildAndUpdate with "one_processor" to get the
 * expected database, starts servers in processes of their own, names their ports with UseServers
 * and calls BuildAndUpdate again. A relay may stand between feeder and server, to record the talk
 * or to spoil it after a number of bytes. The last tests deal with the choice of ports and speak
 * the protocol by hand.
 */
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>

#include <filesystem>
#include <fstream>

#include "base/files.h"
#include "base/threads.h"
#include "config/config_node.h"
#include "config/ipc_files.h"
#include "loading/database_loader.h"
#include "loading/log_reading.h"
#include "loading/log_run_fixture.h"
#include "loading/parsing_servers/parsing_server.h"
#include "loading/parsing_servers/protocol.h"
#include "net/shared_secret.h"
#include "support/server_process.h"
#include "support/shipped_data.h"

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// A process that listens on a port of this machine.
class Listener {
 public:
  // The port has to be open already: the new process goes on with the descriptor opened before it
  // started, so others may connect at once, even before the body has begun to accept.
  Listener(uint16_t port, const std::function<void()>& body) : port(port) {
    process = StartProcess([&] {
      body();
      return 0;
    });
  }
  // The bodies may run for ever or sit in pause(), so the process is killed and not asked. Waiting
  // for it clears it away; until then its number cannot go to another process, so the signal is
  // harmless if it has ended by itself.
  ~Listener() {
    kill(process, SIGKILL);
    WaitForProcess(process);
  }
  // A copy would kill and wait for the same process a second time.
  Listener(const Listener&) = delete;

  const uint16_t port;

 private:
  pid_t process;
};

class ParsingServersTest : public LogRunTest {
 protected:
  ParsingServersTest() {
    AddShippedData(ctx, "sql_keywords");
    AddShippedData(ctx, "language/english/lang_messages", state.currentLanguage);
    // The fields c_ip and cs_uri_stem have no index because the #Fields lines say where they
    // stand. Blocks of 4KB cut the logs into many pieces of work. The last filter puts line feeds
    // into some pages, which have to survive a protocol that is made of lines.
    SetUpProfile({{"log.fields.date.index", "1"},
                  {"log.fields.time.index", "2"},
                  {"log.fields.c_ip.type", "host"},
                  {"log.fields.cs_uri_stem.type", "page"},
                  {"log.fields.seconds.index", "5"},
                  {"log.format.ignore_format_lines", "false"},
                  {"log.processing.read_block_size", "4KB"},
                  {"log.filters.a", "if (ends_with(cs_uri_stem, '7')) then 'reject'"},
                  {"log.filters.b", "cs_uri_stem = replace_all(cs_uri_stem, '%0A', ascii_to_char(10))"},
                  {"database.fields.date_time.suppress_bottom", "3"},
                  {"database.fields.c_ip", ""},
                  {"database.fields.cs_uri_stem.suppress_bottom", "9"},
                  {"database.fields.seconds.type", "float"}});
    SetNodeString(state.commandLine, "parsing_server_hostname", address);
    // Port 0 lets the system choose a free one.
    SetNodeString(state.commandLine, "parsing_server_port", "0");
    SetNodeString(state.preferences, "miscellaneous.ipc_timeout", "60000");  // servers do all, however long it takes
    EnableThreads();
  }

  // The columns change on the way.
  void AddLines(const char* name, int from, int to) {
    // Appends, so that a second call lets the log grow as a server's log would.
    std::ofstream file(directory + name, std::ios::app);
    for (int i = from; i < to; i++) {
      bool swapped = i / 400 % 2;
      // A header is written only where i is a multiple of 400. A call that starts in between
      // writes rows without one: b.log starts at 900, in the order that the last header of a.log,
      // at 1600, has announced, and gets its own first header at 1200.
      if (i % 400 == 0)
        file << "#Fields: date time " << (swapped ? "cs-uri-stem c-ip" : "c-ip cs-uri-stem") << " seconds\n";
      std::string page = "/a/" + std::to_string(i) + (i % 9 == 0 ? "%0A%25%0a" : "");
      // The divisor grows by one every 50 lines: for i = 100 it is 3, and 700 % 3 gives 10.0.0.1.
      std::string host = "10.0.0." + std::to_string(i * 7 % (i / 50 + 1));  // new ones come all the time
      file << "2024-03-01 04:05:06 " << (swapped ? page : host) << ' ' << (swapped ? host : page) << ' ' << i / 7.0
           << '\n';
    }
  }

  // The server is made in this process, so that its port is open and known when this returns, and
  // it runs in the new one. It has the settings of this moment; what a test changes later does not
  // reach it.
  std::unique_ptr<Listener> StartServer() {
    ParsingServer server(ctx);
    return std::make_unique<Listener>(server.GetAddress().port, [&] { server.Run(); });
  }

  void UseServers(const std::vector<uint16_t>& ports) {
    Set("log.processing.distributed.method", "listed_servers");
    // Servers of an earlier call would otherwise stay in the list when the new one is shorter.
    state.profile->GetSubnodeByPath("log.processing.distributed.servers", IfMissing::Create)->DeleteAllSubnodes();
    for (size_t i = 0; i < ports.size(); i++) {
      const std::string server = "log.processing.distributed.servers." + std::to_string(i);
      Set(server + ".hostname", address);
      Set(server + ".port", std::to_string(ports[i]));
    }
  }

  void Load(ReadMode mode) {
    DatabaseLoader loader(GetCurrentProfile(ctx), mode);
    LogReading reading(GetCurrentProfile(ctx), mode);
    bool goesOn = true;
    // Adds to the counts, so that after BuildAndUpdate they cover the build and the update
    // together.
    counts += ReadIntoDatabase(GetCurrentProfile(ctx), loader, reading, goesOn);
    loader.Finish();
  }
  // Builds a database from two files, and goes on with what is written to one of them. Its rows and items.
  std::string BuildAndUpdate() {
    // AddLines appends, so the files of an earlier call have to go first.
    for (const char* name : {"a.log", "b.log"}) std::filesystem::remove(directory + name);
    AddLines("a.log", 0, 2000);
    AddLines("b.log", 900, 3000);
    counts = {};
    // Only the warnings of the build are kept, not those of the update.
    testing::internal::CaptureStderr();
    Load(ReadMode::All);
    warnings = testing::internal::GetCapturedStderr();
    // Starting at 2001 leaves out the header due at 2000, so the rows up to 2399 have the swapped
    // order without a line that says so. Whatever comes of them has to be the same with and
    // without servers.
    AddLines("a.log", 2001, 3000);
    Load(ReadMode::New);

    std::string database;
    // The texts of the items are compared as well as the rows, so items that were stored in
    // another order show up as a difference.
    for (const char* file : {"Tables/main_table/data.tbl", "items/c_ip/texts", "items/cs_uri_stem/texts"})
      database += ReadWholeFile(GetCurrentProfile(ctx).GetMainDirectory() + file);
    return database;
  }

  // Tests at the same time would get each other's connections to ports that were free again.
  const std::string address = GetOwnAddress();
  std::string warnings;
};

// Passes everything on between a feeder and a server, until the server has sent so many bytes.
enum class Fault { Closes, FallsSilent, TalksNonsense };
static void RelayUntil(int listener, const std::string& address, uint16_t server, size_t bytes, Fault fault,
                       std::ostream* record = nullptr) {
  std::string reason;
  pollfd ends[] = {{accept(listener, nullptr, nullptr), POLLIN, 0},
                   {ConnectDescriptor(address, server, false, reason), POLLIN, 0}};
  for (;;) {
    poll(ends, 2, -1);
    // End 0 is the feeder and end 1 the server; 1 - from is the other side.
    for (int from : {0, 1}) {
      if (!ends[from].revents) continue;
      char buffer[1000];
      ssize_t n = recv(ends[from].fd, buffer, sizeof buffer, 0);
      if (n <= 0) return;
      // Flushed at once, since the process gets killed and would lose what the stream still holds.
      if (from == 0 && record) record->write(buffer, n).flush();
      // Here bytes is what the server may still send. The fault hits the whole block that reaches
      // the limit: with 1 this is the first answer, with SIZE_MAX it never comes.
      if (from == 1 && static_cast<size_t>(n) >= bytes) {
        // The body of the relay ends with this, and the end of its process closes both
        // connections.
        if (fault == Fault::Closes) return;
        if (fault == Fault::FallsSilent) pause();
        // The line feed at the end makes it a complete line, so the feeder reads nonsense instead
        // of waiting for more. The rest is then 0, so later blocks of the server are overwritten
        // too.
        std::fill(buffer, buffer + n, 'x');
        buffer[n - 1] = '\n';
      }
      if (from == 1) bytes -= std::min(bytes, static_cast<size_t>(n));
      // A send may take only part of the block, so it goes on until the rest is gone. A failed
      // send counts as 0 bytes, and the next poll reports the error and ends the relay.
      // MSG_NOSIGNAL keeps a closed connection from killing the process.
      for (ssize_t sent = 0; sent < n;) {
        pollfd to{ends[1 - from].fd, POLLOUT, 0};
        poll(&to, 1, -1);
        if (to.revents & POLLERR) return;
        sent += std::max<ssize_t>(send(to.fd, buffer + sent, static_cast<size_t>(n - sent), MSG_NOSIGNAL), 0);
      }
    }
  }
}

TEST_F(ParsingServersTest, MakeTheSameDatabaseWhateverBecomesOfThem) {
  Set("log.processing.distributed.method", "one_processor");
  const std::string expected = BuildAndUpdate();
  const LineCounts expectedCounts = counts;
  EXPECT_GT(counts.rejectedByFilter, 0u);

  const auto server = StartServer(), other = StartServer();
  UseServers({server->port, other->port});
  EXPECT_TRUE(BuildAndUpdate() == expected);
  EXPECT_EQ(warnings, "");
  // Compares the bytes of the whole struct, so a difference in a single counter is enough to fail.
  EXPECT_EQ(std::memcmp(&counts, &expectedCounts, sizeof counts), 0);

  const struct {
    Fault fault;
    size_t bytes;
    // Part of the expected warning. The empty one fits any: after 20,000 bytes the nonsense may
    // begin anywhere in an answer, so the complaint is not fixed.
    const char* reason;
  } cases[] = {
      {Fault::Closes, 1, "closed the connection"},
      {Fault::Closes, 20'000, "closed the connection"},
      {Fault::TalksNonsense, 100, "it answered 'x"},
      {Fault::TalksNonsense, 20'000, ""},
  };
  for (const auto& c : cases) {
    std::string reason;
    const int listener = ListenDescriptor(address, 0, reason);
    const Listener relay(GetLocalEnd(listener).port, [&] {
      pollfd waiting{listener, POLLIN, 0};
      poll(&waiting, 1, -1);
      RelayUntil(listener, address, server->port, c.bytes, c.fault);
    });
    // The relay has its own copy. Without this one the port closes when the relay ends, and a
    // feeder that tries again is refused instead of left waiting in the queue.
    close(listener);
    UseServers({relay.port});
    EXPECT_TRUE(BuildAndUpdate() == expected) << c.reason;
    EXPECT_THAT(warnings, HasSubstr("The parsing server " + address + ":" + std::to_string(relay.port) + " failed ("));
    EXPECT_THAT(warnings, HasSubstr(c.reason));
    // A server that has failed is reported once, not for each block that it leaves undone.
    EXPECT_EQ(std::ranges::count(warnings, '\n'), 1) << warnings;
  }
}

TEST_F(ParsingServersTest, KeepNobodyWaiting) {
  Set("log.processing.distributed.method", "one_processor");
  const std::string expected = BuildAndUpdate();
  const auto server = StartServer(), slow = StartServer();
  // For the one that falls silent this would take ten minutes.
  SetNodeString(state.preferences, "miscellaneous.ipc_timeout", "600");
  std::string reason;
  const int listener = ListenDescriptor(address, 0, reason);
  const Listener relay(GetLocalEnd(listener).port,
                       [&] { RelayUntil(listener, address, slow->port, 20'000, Fault::FallsSilent); });
  close(listener);
  UseServers({server->port, relay.port});
  EXPECT_TRUE(BuildAndUpdate() == expected);
  // The silent server would be reported once its time was up. No warning means that the load was
  // finished by others before that.
  EXPECT_EQ(warnings, "");
}

// What they send later may refer to an answer that came when somebody else had parsed the lines.
TEST_F(ParsingServersTest, MayAnswerTooLate) {
  // The source is set to this file alone, so the logs that BuildAndUpdate writes are not read, and
  // its update finds nothing new.
  AddLines("long", 0, 100'000);
  Set("log.source.0.pathname", directory + "long");
  Set("log.processing.distributed.method", "one_processor");
  const std::string expected = BuildAndUpdate();
  const auto server = StartServer();
  UseServers({server->port});
  SetNodeString(state.preferences, "miscellaneous.ipc_timeout", "1");  // it is always late
  EXPECT_TRUE(BuildAndUpdate() == expected);
}

TEST_F(ParsingServersTest, ReadWholeFilesThemselvesWhereTheyHaveThem) {
  Set("log.processing.distributed.method", "one_processor");
  const std::string expected = BuildAndUpdate();
  const LineCounts expectedCounts = counts;
  const std::string ownFiles = GetNodeString(state.profile, "log.source.0.pathname");
  for (const std::string& filesOfServer : {ownFiles, std::string("/none/*.log")}) {
    SCOPED_TRACE(filesOfServer);
    // The server starts with this path, and the feeder gets its own back right after. In the
    // second round the server therefore has no such files, and the lines have to be sent to it.
    Set("log.source.0.pathname", filesOfServer);
    const auto server = StartServer();
    Set("log.source.0.pathname", ownFiles);
    std::string reason;
    const int listener = ListenDescriptor(address, 0, reason);
    const std::string sentFile = directory + "sent";
    const Listener relay(GetLocalEnd(listener).port, [&] {
      std::ofstream record(sentFile);
      // Feeders connect more than once, as the build and the update are separate runs, so the
      // relay goes back to waiting after each connection.
      for (;;) {
        pollfd waiting{listener, POLLIN, 0};
        poll(&waiting, 1, -1);
        RelayUntil(listener, address, server->port, SIZE_MAX, Fault::Closes, &record);
      }
    });
    close(listener);
    UseServers({relay.port});
    Set("log.processing.distributed.file_by_file", "true");
    EXPECT_TRUE(BuildAndUpdate() == expected);
    EXPECT_EQ(warnings, "");
    EXPECT_EQ(std::memcmp(&counts, &expectedCounts, sizeof counts), 0);
    const std::string sent = ReadWholeFile(sentFile);
    EXPECT_THAT(sent, HasSubstr("LOG AT " + directory.Path() + "a.log"));
    EXPECT_EQ(sent.find("/a/100 ") != sent.npos, filesOfServer != ownFiles) << "a line of that file";
    EXPECT_THAT(sent, Not(HasSubstr("b.log\r"))) << "the other one goes on with the columns of the first";
  }
}

TEST_F(ParsingServersTest, TakeTheNextFreePortAndTellIt) {
  // Neither server runs; that the first one holds the port is enough to send the second one to a
  // higher one.
  const ParsingServer first(ctx);
  const uint16_t port = first.GetAddress().port;
  SetNodeString(state.commandLine, "parsing_server_port", std::to_string(port));
  SetNodeString(state.volatileNode, "parsing_server_port_filename", "MyServerPort");
  const ParsingServer second(ctx);
  EXPECT_GT(second.GetAddress().port, port);
  EXPECT_EQ(ReadIpcFile("MyServerPort"), std::to_string(second.GetAddress().port) + "\n");
  EXPECT_EQ(ReadIpcFile("MyServerPort.done"), "DONE\n");
}

// The words of the talk, for feeders of any kind. Those who do not know the password get nothing.
TEST_F(ParsingServersTest, SpeakWithEverybodyWhoKnowsThePassword) {
  SetUpProfile({{"log.fields.date_time.type", "date_time"},
                {"log.fields.date_time.index", "1"},
                {"log.fields.page.type", "page"},
                {"log.fields.page.index", "2"},
                {"log.fields.size.index", "3"},
                {"log.fields.share.index", "4"},
                {"log.format.date_format", "seconds_since_jan1_1970"},
                {"log.format.time_format", "seconds_since_jan1_1970"},
                {"database.fields.date_time.suppress_bottom", "3"},
                {"database.fields.size.type", "int"},
                {"database.fields.page.suppress_bottom", "9"},
                {"database.fields.share.type", "float"}});
  const std::string log = directory + "a.log",
                    lines = "1709267106 /b -7 0.25\n1709267107 /a/ 8 x\n1709267108 /b 3000000000 1e300\nx\n";
  std::ofstream(log) << lines;
  // Set before the server starts, as its process would not see a later change.
  SetNodeString(state.preferences, "parsing_servers.password", "open sesame");
  const auto server = StartServer();
  auto connect = [&](std::string& challenge) {
    auto socket = ConnectUnixSocket(address, server->port);
    const std::string welcome = ReceiveOk(*socket);
    EXPECT_THAT(welcome, StartsWith("200 Korvane Parsing Server protocol v1.0 "));
    // The last word of the welcome is the server's challenge, from which the proofs of this
    // connection are made.
    challenge = welcome.substr(welcome.rfind(' ') + 1);
    return socket;
  };
  std::string countsOfLines;
  // Takes one cycle of answers: a line with the length at its eighth character and perhaps counts
  // behind it, then that many bytes. The server waits for the "200" lines in between, so leaving
  // one out would stall both sides.
  auto receiveData = [&](PISocket& socket) {
    const std::string line = ReceiveLine(socket);
    std::string data(atoi(line.c_str() + 7), '\0');
    countsOfLines = line.substr(std::min(line.find(' ', 7), line.size()));
    SendLine(socket, "200 Ready for parsed data");
    ReceiveBytes(socket, data.data(), data.size());
    SendLine(socket, "200 Parsed data received");
    EXPECT_EQ(ReceiveLine(socket), "200 Parse cycle complete");
    return data;
  };

  std::string challenge;
  // None of these shows a valid key: the first four bring none, and the last one is made without
  // the password. QUIT and LOG AT are obeyed below, but only after a LOG with the right key.
  for (const std::string& command :
       {std::string("QUIT"), std::string("LOG 5"), "LOG AT " + log, "\x1b[2J" + std::string(5000, 'x'),
        "LOG 5 " + WriteInfo({{"challenge", "x"}, {"key", Proofs("", "", "x").ofFeeder}})}) {
    auto stranger = connect(challenge);
    SendLine(*stranger, command);
    const std::string answer = ReceiveLine(*stranger);
    EXPECT_THAT(answer, StartsWith("500 ")) << command;
    EXPECT_TRUE(answer.size() < 1000 && !HasControlCharacter(answer)) << "as the server's terminal shows it";
  }

  // The info is part of a command and must stay on one line, so line feeds are written in another
  // way. Quotes, backslashes and what looks like an expression must come back as they were, not
  // evaluated.
  const std::string anything = "\\n\n\"$x {=now()=}\\";
  const std::string info = WriteInfo({{"pathname", anything}});
  EXPECT_EQ(std::ranges::count(info, '\n'), 0);
  EXPECT_EQ(GetNodeString(OwnedNode(ReadInfo(ctx, info)).get(), "pathname"), anything);

  // They send one letter of a command and then nothing. The server has to serve the feeder that
  // comes after them all the same.
  std::vector<std::unique_ptr<PISocket>> strangers;  // who take their time
  for (int i = 0; i < 20; i++) strangers.push_back(connect(challenge));
  for (const auto& stranger : strangers) stranger->WriteBytes("L");
  auto feeder = connect(challenge);
  // Each call of connect replaces challenge, so this has to follow the feeder's own connect. The
  // server answers with a proof too, which shows the feeder that it knows the password.
  const Proofs proofs("open sesame", challenge, "x");
  SendLine(*feeder, "LOG " + std::to_string(lines.size()) + " " +
                        WriteInfo({{"pathname", log}, {"challenge", "x"}, {"key", proofs.ofFeeder}}));
  EXPECT_EQ(ReceiveLine(*feeder), "200 Ok; waiting for log data " + proofs.ofServer);
  feeder->WriteBytes(lines);
  // Items are numbered from 1, the empty one, and the records refer to them: /b is 2 in the first
  // and third record. The values follow the order of the database fields, so size stands before
  // page. The share "x" becomes 0, and 3000000000 needs more than 32 bits.
  const std::string expected =
      "date_time\n1=\n2=01/Mar/2024 __:__:__\nitems end\n"
      "page\n1=\n2=/b\n3=/a/{default}\nitems end\n"
      "all itemnums end\n"
      "1709267106,2,-7,2,0.25\n1709267107,2,8,3,0\n1709267108,2,3000000000,2,1e+300\n"
      "records end\n";
  EXPECT_EQ(receiveData(*feeder), expected);
  // Four lines came in and three became records; the line "x" is the one left over.
  EXPECT_EQ(countsOfLines, " 4 3 1");

  SendLine(*feeder, "LOG AT " + log);
  // The numbers of the items start again with each cycle, so the same lines give the same data
  // when the server reads them itself.
  EXPECT_EQ(receiveData(*feeder), expected);
  SendLine(*feeder, "LOG AT /etc/passwd");
  EXPECT_THAT(ReceiveLine(*feeder), StartsWith("ERROR This parsing server may not read '/etc/passwd'"));
  // After the error a complete but empty cycle follows, so the feeder stays in step and can send
  // its next command.
  EXPECT_EQ(receiveData(*feeder), "date_time\nitems end\npage\nitems end\nall itemnums end\nrecords end\n");
  SendLine(*feeder, "GOODBYE");
  EXPECT_EQ(ReceiveLine(*feeder), "200 Goodbye");

  auto last = connect(challenge);
  // A cycle without log data, which serves to show the key. QUIT is then obeyed, while a stranger
  // got 500 for it.
  SendLine(*last, "LOG 0 " + WriteInfo({{"challenge", "x"}, {"key", Proofs("open sesame", challenge, "x").ofFeeder}}));
  ReceiveOk(*last);
  receiveData(*last);
  SendLine(*last, "QUIT");
  EXPECT_THAT(ReceiveLine(*last), StartsWith("200 Ok; quitting ["));
}
