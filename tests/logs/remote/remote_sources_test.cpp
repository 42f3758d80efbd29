/*
 * Reads logs from real FTP, SFTP and HTTP servers, with and without TLS, and checks the texts, the
 * updates and the messages on failure. The fixture runs an SSH and a web server during each test;
 * FTP servers are started by the tests that need them, which also stop them to play a breakdown.
 * SetServer() turns a scheme into the settings of source 0 and SetPathname() names the file, after
 * which Read(), Build() or Update() fetches what was written to `directory`.
 */
#include <filesystem>
#include <optional>

#include "config/config_node.h"
#include "logs/compressed_files.h"
#include "logs/log_source_fixture.h"
#include "logs/remote/servers.h"
#include "script/interp/evaluate.h"
#include "support/error_of.h"
#include "support/shipped_data.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

namespace {

// The servers give what lies in `directory`; what they need themselves lies elsewhere.
class RemoteSourcesTest : public LogSourceTest {
 protected:
  RemoteSourcesTest() {
    Set("log.source.0.timeout", "60");
    AddShippedData(ctx, "language/english/lang_messages", state.currentLanguage);
    // With the server's key known from the start, only the test of the messages has to deal with
    // unknown keys.
    installation.Write("ssh_known_hosts", SshServer::GetKnownHost(servers));
  }

  void SetServer(const std::string& scheme) {
    static const std::map<std::string, std::pair<std::string, int>> types{
        {"ftp", {"ftp", 2121}},   {"ftps", {"ftp", 2121}},   {"sftp", {"sftp", 2022}},
        {"http", {"http", 2080}}, {"https", {"http", 2443}},
    };
    const auto& [type, port] = types.at(scheme);
    Set("log.source.0.type", type);
    Set("log.source.0.hostname", scheme + "://" + GetOwnAddress() + ":" + std::to_string(port));
    Set("log.source.0.username", type == "ftp" ? "anonymous" : "");
    Set("log.source.0.password", type == "ftp" ? "secret" : "");
  }
  void SetPathname(const std::string& path) { Set("log.source.0.pathname", path); }

  // Has to stand before the servers, which are built with it and must be gone before the folder
  // is.
  ScratchDirectory servers;
  const TestCertificate tls{servers};
  const SshServer ssh{servers};
  const WebServer web{servers, directory.Path(), tls};
};

}  // namespace

TEST_F(RemoteSourcesTest, EveryServerGivesTheSameFiles) {
  const std::string log = MakeLines("a", 200'000);
  directory.Write("logs/a.log", log);
  directory.Write("logs/b b.log", "b\n");
  directory.Write("logs/sub/c.log", "c\n");
  WriteGzip(directory + "logs/d.gz", {log});
  WriteZip(directory + "logs/e.zip", {{"1", "e1\n"}, {"2", log}});
  std::filesystem::create_symlink("a.log", directory + "logs/current.log");
  // Both links match `*.log` but add nothing to the result: `current.log` leads to a file that is
  // read anyway, and `sub.log` to a folder. The expected texts therefore contain `log` and "c\n"
  // only once.
  std::filesystem::create_symlink("sub", directory + "logs/sub.log");

  struct Case {
    std::string path;
    bool inSubdirectories;
    std::vector<std::string> files;
  };
  const Case cases[] = {
      {"logs/*.log", false, {log, "b\n"}}, {"logs/*.log", true, {log, "b\n", "c\n"}},
      {"logs/a.log", false, {log}},        {"logs/current.log", false, {log}},
      {"logs/b b.log", false, {"b\n"}},    {"logs/sub", false, {"c\n"}},
      {"logs/sub", true, {"c\n"}},         {"logs/c.log", true, {"c\n"}},
      {"logs/d.gz", false, {log}},         {"logs/e.zip", false, {log, "e1\n"}},
  };
  for (const std::string name : {"ftp", "ftp active", "ftps", "ftps active", "sftp", "http", "https"}) {
    // Made anew in each round, so the old server has left port 2121 before the next one starts
    // with other options.
    std::optional<FtpServer> ftp;
    if (name.starts_with("ftp")) {
      ftp.emplace(servers, directory.Path(), name.starts_with("ftps") ? FtpServer::UseTLS(tls) : "");
    }
    // "ftp active" becomes "ftp"; a name without a space stays whole, as find() then returns npos.
    SetServer(name.substr(0, name.find(' ')));
    Set("log.source.0.use_passive", name.ends_with("active") ? "false" : "true");
    for (const Case& c : cases) {
      // HTTP has no listing of folders, so it gets only the cases that name one file. `logs/c.log`
      // is not among them, because it has to be searched for in the subfolders.
      const bool isOneFile = !c.inSubdirectories && c.path.find('*') == std::string::npos && c.path != "logs/sub";
      if (name.starts_with("http") && !isOneFile) continue;
      for (const std::string& start : {std::string(), directory.Path()}) {
        if (name != "ftp" && start.empty()) continue;  // here other servers show the whole disk
        SetPathname((name.starts_with("http") ? "" : start) + c.path);
        Set("log.source.0.process_subdirectories", c.inSubdirectories ? "true" : "false");
        auto files = Read();
        // Servers may list files in different orders, so the texts are sorted, and the cases above
        // hold them in that order.
        std::sort(files.begin(), files.end());
        // Compares within EXPECT_TRUE and shows 300 characters at most, since a matcher would
        // print 200,000 lines on a failure.
        EXPECT_TRUE(files == c.files) << name << " " << c.path << ": " << files.size() << " "
                                      << (files.empty() ? "" : files[0].substr(0, 300));
      }
    }
  }
}

TEST_F(RemoteSourcesTest, ScriptsSeeTheFolderOfASource) {
  directory.Write("logs/a.log", "12345");
  directory.Write("logs/sub/b.log", "");
  const FtpServer ftp(servers, directory.Path());
  for (const char* scheme : {"ftp", "sftp"}) {
    SetServer(scheme);
    // A pattern, a folder with a slash and one without must all give the same list. The pattern
    // does not hide the folder `sub`.
    for (const char* path : {"logs/*.log", "logs/", "logs"}) {
      SetPathname(directory + path);
      std::string list;
      GetCompiledCode(ctx, "get_log_source_directory_contents('profiles.test.log.source.0', 'volatile.files')");
      for (ConfigNode* file : state.volatileNode->FindSubnode("files")->Subnodes()) {
        for (const char* value : {"label", "pathname", "type"}) list += std::string(GetNodeString(file, value)) + " ";
        if (!GetNodeBool(file, "is_directory")) list += GetNodeString(file, "file_size");
      }
      // "5sub" is the size of `a.log` followed directly by the next label, as no space is added
      // behind a size. `sub/b.log` is missing because the list does not go into subfolders.
      EXPECT_EQ(list, "a.log " + directory.Path() + "logs/a.log file 5sub " + directory.Path() + "logs/sub directory ")
          << scheme << " " << path;
    }
  }
}

TEST_F(RemoteSourcesTest, UpdatesGoOnWhereTheLastRunStopped) {
  const FtpServer ftp(servers, directory.Path());
  const std::string big = MakeLines("big", 300'000);
  for (const std::string scheme : {"ftp", "sftp", "http"}) {
    SetServer(scheme);
    // The pattern also matches `a.log.1`, the name after the rotation below. HTTP cannot list
    // files and gets a fixed name.
    SetPathname(scheme == "http" ? "/a.log" : directory + "a.log*");
    // "hal" is a line without an end: it is held back now and comes complete as "half" with the
    // update.
    directory.Write("a.log", big + "hal");
    EXPECT_TRUE(Build() == std::vector{big}) << scheme;
    EXPECT_THAT(Update(), ElementsAre());
    Append("a.log", "f\nmore\n");
    EXPECT_THAT(Update(), ElementsAre("half\nmore\n")) << scheme;
    if (scheme == "http") continue;

    std::filesystem::rename(directory + "a.log", directory + "a.log.1");
    directory.Write("a.log", "new\n");
    // The renamed file is recognised by its content, so only the new `a.log` is read.
    EXPECT_THAT(Update(), ElementsAre("new\n")) << scheme;
    // Otherwise the next scheme would find this file as well when it builds its database.
    std::filesystem::remove(directory + "a.log.1");
  }
}

TEST_F(RemoteSourcesTest, AServerThatIsDownKeepsNobodyElseWaiting) {
  directory.Write("remote.log", "remote\n");
  directory.Write("local.log", "local\n");
  std::optional<FtpServer> ftp;
  ftp.emplace(servers, directory.Path());
  SetServer("ftp");
  SetPathname("remote.log");
  Set("log.source.1.type", "local");
  Set("log.source.1.pathname", directory + "local.log");
  EXPECT_THAT(Build(), ElementsAre("remote\n", "local\n"));

  // Stops the server, so that connections to its port are refused.
  ftp.reset();
  Append("remote.log", "more\n");
  Append("local.log", "more of local\n");
  // An update takes what it can get and leaves the other source to CheckMissingLogSources(), while
  // reading with ReadMode::Once fails as a whole.
  EXPECT_THAT(Update(), ElementsAre("more of local\n"));
  EXPECT_THAT(ErrorOf([&] { CheckMissingLogSources(ctx); }), HasSubstr("port 2121 of '" + GetOwnAddress()));
  EXPECT_THAT(Read(ReadMode::Once), ElementsAre(HasSubstr("Connection refused")));
  ftp.emplace(servers, directory.Path());
  // Only the remote line is left, as the local one was counted in the update before.
  EXPECT_THAT(Update(), ElementsAre("more\n"));
  EXPECT_EQ(ErrorOf([&] { CheckMissingLogSources(ctx); }), "no error");
  ftp.reset();
  EXPECT_THAT(Build(), ElementsAre(HasSubstr("Connection refused"))) << "a new database needs all of them";
}

TEST_F(RemoteSourcesTest, SaysWhyAServerGivesNothing) {
  directory.Write("a.log", "text\n");
  directory.Write("private/a.log", "secret text\n");
  const std::string path = directory + "a.log";
  // Besides the expected reason, each message must name the server and must not show the password.
  // Those used here all contain "secret", even the wrong ones.
  auto expect = [&](const std::string& scheme, const std::string& pathname, const std::string& message) {
    SetPathname(pathname);
    EXPECT_THAT(Read(), ElementsAre(AllOf(HasSubstr(message), HasSubstr(GetOwnAddress()), Not(HasSubstr("secret")))))
        << scheme << " " << pathname;
  };
  std::optional<FtpServer> ftp;
  ftp.emplace(servers, directory.Path(), "anon_world_readable_only=YES\n");
  SetServer("ftp");
  expect("ftp", "*.log", "failed to open directory");
  expect("ftp", "missing.log", "no log file");
  expect("ftp", "missing/*.log", "550");
  Set("log.source.0.password", "wrong_secret");
  expect("ftp", path, "530");
  // This server runs without TLS, so the scheme alone makes the login fail; SetServer() has also
  // replaced the wrong password.
  SetServer("ftps");
  expect("ftps", path, "530");

  ftp.reset();
  ftp.emplace(servers, directory.Path(), FtpServer::UseTLS(tls));
  SetServer("ftp");
  expect("ftp", path, "write ftps://");
  SetServer("ftps");
  // An empty list of authorities, with which the certificate of the test servers cannot be
  // verified.
  setenv("SSL_CERT_FILE", "/dev/null", 1);
  expect("ftps", path, "self-signed certificate");
  SetServer("https");
  expect("https", "/a.log", "self-signed certificate");
  // The variable is valid for the whole process, so it has to be set back before other connections
  // use TLS.
  setenv("SSL_CERT_FILE", tls.certificate.c_str(), 1);

  SetServer("http");
  expect("http", "/missing.log", "no log file");
  expect("http", "/private/a.log", "401");
  expect("http", "/", "a web page");
  expect("http", "/*.log", "do not list");
  Set("log.source.0.username", "reader");
  Set("log.source.0.password", "secret");
  SetPathname("/private/a.log");
  // Does not go through `expect`, which refuses any text with "secret" in it.
  EXPECT_THAT(Read(), ElementsAre("secret text\n"));

  SetServer("sftp");
  expect("sftp", directory + "missing.log", "no log file");
  expect("sftp", directory + "missing/*.log", "No such file");
  installation.Write("ssh_known_hosts", "");
  expect("sftp", path, "is unknown");
  const std::string message = Read()[0];
  // The fingerprint has 50 characters: 7 for "SHA256:" and 43 for the 32 bytes of the hash in
  // Base64 without padding. The added space checks that one copied along by mistake does no harm.
  Set("log.source.0.host_key", message.substr(message.find("SHA256:"), 50) + " ");
  SetPathname(path);
  EXPECT_THAT(Read(), ElementsAre("text\n")) << "the server has the key that somebody has confirmed";
  Set("log.source.0.host_key", "SHA256:another");
  expect("sftp", path, "another key");
  // Without this setting the file of known hosts decides again, which now gets a key that is not
  // the server's.
  Set("log.source.0.host_key", "");
  installation.Write("ssh_known_hosts", SshServer::GetKnownHost(servers, "user_key"));
  expect("sftp", path, "another key");
  installation.Write("ssh_known_hosts", SshServer::GetKnownHost(servers));
  Set("log.source.0.password", "wrong_secret");
  expect("sftp", path, "does not accept the password");
  // With no password only SSH keys are left to try, hence the different message.
  Set("log.source.0.password", "");
  Set("log.source.0.username", "no_such_user");
  expect("sftp", path, "accepts no SSH key");
}

TEST_F(RemoteSourcesTest, ABrokenConnectionCostsNothing) {
  const FtpServer ftp(servers, directory.Path());
  const std::string log = MakeLines("line", 1'500'000);  // more than fits into the buffers between two programs
  directory.Write("a.log", log);
  SetPathname(directory + "a.log");
  // Keeps the wait short after SIGSTOP, when the client can notice the break only by the silence.
  Set("log.source.0.timeout", "4");
  for (const std::string scheme : {"ftp", "sftp"}) {
    SetServer(scheme);
    // SIGKILL ends the server's side of the connection at once, while SIGSTOP leaves it open but
    // silent. In both cases the reader must connect again and go on without a gap or a repetition.
    for (int signal : {SIGKILL, SIGSTOP}) {
      auto source = CreateSources(ReadMode::Once);
      LogDataReader reader(*source);
      ASSERT_TRUE(reader.NextFile());
      // One byte more than the log, so that the last Read() still has room and returns 0 because
      // of the end of the file, and any surplus byte would show.
      std::string text(log.size() + 1, '\0');
      // Reads only a part, so that the transfer is still running when the signal comes.
      size_t done = reader.Read(text.data(), 100'000);
      (scheme == "ftp" ? ftp.process : ssh.process).SignalConnections(signal);
      while (size_t n = reader.Read(text.data() + done, text.size() - done)) done += n;
      text.resize(done);
      EXPECT_TRUE(text == log) << scheme << " " << signal << " " << done;
      EXPECT_TRUE(source->IsComplete());
    }
  }
}

TEST_F(RemoteSourcesTest, TheNextRunReadsWhatIsMissing) {
  std::optional<FtpServer> ftp;
  ftp.emplace(servers, directory.Path());
  const std::string log = MakeLines("line", 1'500'000);
  directory.Write("a.log", log);
  SetServer("ftp");
  SetPathname("a.log");
  Set("log.source.0.timeout", "4");

  auto source = CreateSources(ReadMode::All);
  LogDataReader reader(*source);
  ASSERT_TRUE(reader.NextFile());
  std::string text(log.size(), '\0');
  size_t done = reader.Read(text.data(), 100'000);
  // This time the server stays away, so the loop ends with what had arrived before.
  ftp.reset();
  while (size_t n = reader.Read(text.data() + done, text.size() - done)) done += n;
  EXPECT_THAT(FindMissingData(), HasSubstr("left to the next update"));
  ASSERT_TRUE(reader.LeavesLastLine());
  const size_t lines = text.rfind('\n', done - 1) + 1;
  reader.MarkProcessed(done - lines);
  EXPECT_FALSE(reader.NextFile());
  // Stores how far the log was processed; the update below starts from there.
  SaveSeenDataRecords(GetCurrentProfile(ctx));

  ftp.emplace(servers, directory.Path());
  // The rest begins with the cut line in full, so no line is lost or counted twice.
  EXPECT_TRUE(Update() == std::vector{log.substr(lines)});
}
