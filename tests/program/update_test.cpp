/*
 * Updates an installation from signed releases and checks that it ends up wholly new or unchanged,
 * with people's own edits kept. The fixture copies the program and the sources into the test
 * directory, makes a key pair and serves releases over HTTPS from `site`. A test calls Release to
 * publish and Update to install, then compares files, versions and the running server by
 * ReadInstallation, GetVersion and ExpectServer. The old and the new version are the same program
 * with the version text replaced in its bytes. Some tests run the scripts install-data or
 * make-release directly.
 */
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <sstream>

#include "base/descriptor.h"
#include "base/sstring.h"
#include "logs/remote/servers.h"
#include "paths.h"
#include "program/program_test.h"
#include "program/running_server.h"
#include "support/full_disk.h"

namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// A file that is not there gives an empty text. The searches in /proc need that, as processes
// vanish while they run.
std::string ReadText(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

void WriteText(const std::string& path, const std::string& text) {
  fs::create_directories(fs::path(path).parent_path());
  std::ofstream(path, std::ios::binary) << text;
}

// An installation of its own, and a copy of the sources of which the releases are made.
class UpdateTest : public ProgramTest {
 protected:
  // The members below are set before this body runs, so `version` and the programs made from it
  // still come from the program that ProgramTest has chosen. Only then does `program` become the
  // copy that updates may replace.
  UpdateTest() {
    program = directory + "korvane/korvane";
    fs::create_directories(directory + "korvane");
    fs::copy_file(KORVANE_INSTALLATION "/korvane", program);
    RunCommand(KORVANE_SOURCE "/scripts/install-data " + logAnalysisInfo);
    fs::create_directories(source);
    for (const std::string part : {"scripts", "LogAnalysisInfo"}) {
      fs::copy(KORVANE_SOURCE "/" + part, source + part, fs::copy_options::recursive);
    }
    RunCommand("openssl genpkey -algorithm ed25519 -out " + directory + "key");
    // The public key is the second line of the PEM file, between its head and its foot: 60
    // characters of base64 for an Ed25519 key.
    RunCommand("openssl pkey -in " + directory + "key -pubout | sed -n 2p >" + directory + "key.pub");
    Output({"-a", "list_profiles"});  // the first start makes the preferences
    SetPreference("update_server", "https://" + GetOwnAddress() + ":2443");
    const std::string key = ReadText(directory + "key.pub");
    SetPreference("update_key", key.substr(0, key.find('\n')));
  }

  // That of this program, or one that many releases lie between.
  std::string GetVersion(int difference = 0) {
    // The output is "Korvane ", the version and a line end. Only the first digit changes: 2.5.1
    // with 1 would give 3.5.1, with -1 it would give 1.5.1. It must stay one digit, so that the
    // length stays the same.
    std::string version = Output({"--version"}).substr(std::strlen("Korvane "));
    version.pop_back();
    version[0] = static_cast<char>(version[0] + difference);
    return version;
  }
  // This program with another version.
  std::string MakeProgram(const std::string& other) {
    std::string text = ReadText(KORVANE_INSTALLATION "/korvane");
    // Texts of equal length leave all offsets in the program as they were. `other` must differ
    // from `version`, or the search would find the same place for ever.
    for (size_t at = 0; (at = text.find(version, at)) != text.npos;) text.replace(at, version.size(), other);
    return text;
  }
  // Makes a release of the sources.
  void Release(const std::string& text, const std::string& key = "key") {
    const std::string build = source + "build/korvane/";
    WriteText(build + "korvane", text);
    fs::permissions(build + "korvane", fs::perms::owner_all);
    RunCommand(source + "scripts/install-data " + build + "LogAnalysisInfo");
    WriteText(source + "scripts/build", "#!/bin/sh\n");  // has made it already
    // make-release refuses a version that is already published, so an earlier release of the same
    // number goes first. Any text but `oldProgram` counts as the new version.
    fs::remove_all(GetReleasedPath("", text == oldProgram ? oldVersion : newVersion));
    RunCommand(source + "scripts/make-release " + directory + key + " " + site);
  }
  std::string GetReleasedPath(const std::string& path) { return GetReleasedPath(path, newVersion); }
  std::string GetReleasedPath(const std::string& path, std::string ofVersion) {
    // A version 2.5.1 would lie in the folder 2_5_1.
    std::ranges::replace(ofVersion, '.', '_');
    return site + "/download/korvane/" + ofVersion + "/" + path;
  }

  RunResult Update(const std::vector<std::string>& options = {}) {
    std::vector<std::string> arguments = {"-a", "update_installation"};
    arguments.insert(arguments.end(), options.begin(), options.end());
    return Run(arguments);
  }

  // All files of the installation but those by which its processes talk.
  std::map<std::string, std::string> ReadInstallation() {
    std::map<std::string, std::string> files;
    for (const std::string& path : Files()) {
      if (!path.starts_with("IPC/") && !path.starts_with("Locks/") && path != "TaskLog") files[path] = ReadFile(path);
    }
    // Takes whatever lies beside the program too, so that a leftover such as korvane.new makes two
    // results differ.
    for (const auto& entry : fs::directory_iterator(directory + "korvane"))
      files[entry.path()] = ReadText(entry.path());
    return files;
  }

  // In the end the process that its user has started is this version, and so is the one that answers.
  void ExpectServer(RunningServer& server, const std::string& expected) {
    std::string answer;
    const auto isThere = [&] {
      // The port can change with a restart, so it is learned anew for each try.
      server.WaitForAddress();
      answer = Browser(server.port).Get("/").Header("Server");
      std::error_code notThere;
      // Compares the files themselves, not their names: a process that still runs a replaced
      // program has another file behind its `exe`. The error code turns a missing file into false
      // instead of an exception.
      const bool isInstalled = fs::equivalent("/proc/" + std::to_string(server.process) + "/exe", program, notThere);
      return isInstalled && answer == "Korvane/" + expected;
    };
    EXPECT_TRUE(WaitFor(isThere)) << answer << " answers, not " << expected;
  }

  // The order matters: the programs are made from the versions, and the web server needs `site`
  // and the certificate before it.
  const std::string version = GetVersion(), oldVersion = GetVersion(-1), newVersion = GetVersion(1);
  const std::string oldProgram = MakeProgram(oldVersion), newProgram = MakeProgram(newVersion);
  const std::string source = directory + "source/", site = directory + "site";
  ScratchDirectory servers;
  const TestCertificate tls{servers};
  const WebServer web{servers, site, tls};
};

}  // namespace

TEST_F(UpdateTest, InstallsASignedReleaseAndKeepsWhatPeopleHaveChanged) {
  WriteText(source + "LogAnalysisInfo/log_formats/added.cfg", "added = { }\n");
  fs::remove(source + "LogAnalysisInfo/log_formats/xferlog.cfg");
  for (const std::string file : {"log_formats/squid.cfg", "worms.cfg", "default/preferences.cfg"}) {
    WriteText(source + "LogAnalysisInfo/" + file, ReadText(source + "LogAnalysisInfo/" + file) + "# new\n");
  }
  Release(newProgram);
  const std::string changed = ReadFile("log_formats/squid.cfg") + "# mine\n";
  // Changed on both sides: the person's text stays, and the new one is put beside it as
  // squid.cfg.new.
  WriteFile("log_formats/squid.cfg", changed);
  WriteFile("log_formats/own.cfg", "own = { }\n");
  WriteFile("log_formats/csv.cfg", ReadFile("log_formats/csv.cfg") + "# mine\n");  // is the same in the new version
  const std::string preferences = ReadFile("preferences.cfg");

  RunningServer server(logAnalysisInfo, {}, {program, "-laid"});
  const RunResult run = Update();
  EXPECT_EQ(run.status, 0) << run.errors;
  EXPECT_EQ(run.errors, "");
  EXPECT_THAT(run.output,
              AllOf(HasSubstr("Version " + newVersion + " is installed."), HasSubstr("log_formats/squid.cfg")));
  // Nobody had changed worms.cfg, so it is replaced without a word.
  EXPECT_THAT(run.output, Not(HasSubstr("worms.cfg")));

  // Asks the installed copy, while `newVersion` was worked out before the update.
  EXPECT_EQ(GetVersion(), newVersion);
  EXPECT_EQ(ReadFile("log_formats/squid.cfg"), changed);
  EXPECT_THAT(ReadFile("log_formats/squid.cfg.new"), testing::EndsWith("# new\n"));
  EXPECT_THAT(ReadFile("worms.cfg"), testing::EndsWith("# new\n"));
  EXPECT_TRUE(Exists("log_formats/added.cfg") && Exists("log_formats/own.cfg"));
  EXPECT_FALSE(Exists("log_formats/xferlog.cfg") || Exists("log_formats/csv.cfg.new"));
  EXPECT_EQ(ReadFile("preferences.cfg"), preferences);
  EXPECT_FALSE(Exists("update") || fs::exists(program + ".old"));

  const std::string newest = Output({"-a", "ui"});
  EXPECT_EQ(newest, "Version " + newVersion + " is the newest one.\n");
  ExpectServer(server, newVersion);
  EXPECT_EQ(server.End(SIGTERM), 0);
}

TEST_F(UpdateTest, RunsFromTheScheduleOfTheServerThatItReplaces) {
  Release(newProgram);
  WriteFile("schedule.cfg",
            "schedule = { job = { disabled = false month = * day = * hour = * minute = * actions = { "
            "0 = { type = update_installation } "
            "1 = { type = run_command command = \"until [ -e " +
                directory + "end ]; do sleep 0.01; done\" } } } }");
  RunningServer server(logAnalysisInfo, {}, {program, "-laid"});
  // The update is the first step of the job, so the second still waits for `end` when the new
  // server answers.
  ExpectServer(server, newVersion);
  // The new version knows nothing of the job that the old one has started, but has to collect its process.
  WriteText(directory + "end", "");
  EXPECT_TRUE(WaitFor([&] { return server.Processes("run_scheduler_task").empty(); }));
  const auto hasEndedChild = [&] {
    // In the stat file of a process the state comes right before the parent's number: " Z 4711 "
    // would be a child of process 4711 that has ended but was not collected.
    const std::string state = " Z " + std::to_string(server.process) + " ";
    return std::ranges::any_of(fs::directory_iterator("/proc"), [&](const fs::directory_entry& entry) {
      return Contains(ReadText(entry.path() / "stat"), state);
    });
  };
  // Gives the server up to 300 times 10 ms, 3 seconds, to collect it.
  for (int i = 0; i < 300 && hasEndedChild(); i++) usleep(10'000);
  EXPECT_FALSE(hasEndedChild());
}

TEST_F(UpdateTest, ChangesNothingWhenTheReleaseIsNotGood) {
  RunCommand("openssl genpkey -algorithm ed25519 -out " + directory + "other_key");
  const auto flip = [](const std::string& path) {
    std::string text = ReadText(path);
    // Changes one bit and keeps the size, so only the contents can tell.
    text[text.size() / 2] ^= 1;
    WriteText(path, text);
  };
  const std::string list = "LogAnalysisInfo/checksums.cfg";
  const struct {
    const char* name;
    std::function<void()> spoil;
    const std::string message;
  } cases[] = {
      {"a byte of a file", [&] { flip(GetReleasedPath("LogAnalysisInfo/worms.cfg")); }, "worms.cfg' is missing, or"},
      {"a byte of the program", [&] { flip(GetReleasedPath("korvane_x86_64_linux")); }, "_linux' is missing, or"},
      {"a byte of the list", [&] { flip(GetReleasedPath(list)); }, "was not signed with the key"},
      {"another key", [&] { Release(newProgram, "other_key"); }, "was not signed with the key"},
      {"a list without signature", [&] { fs::remove(GetReleasedPath(list + ".sig")); }, "was not signed with the key"},
      {"an older version", [&] { Release(oldProgram); },
       "version " + oldVersion + ", which is older than this one (" + version + ")"},
      {"an older list under a new name",
       [&] {
         Release(oldProgram);
         Release(newProgram);
         // The old list comes with its own valid signature, so only the version in it gives it
         // away.
         for (const std::string ending : {"", ".sig"}) {
           fs::copy_file(GetReleasedPath(list + ending, oldVersion), GetReleasedPath(list + ending),
                         fs::copy_options::overwrite_existing);
         }
       },
       "no signed list of version " + newVersion + ", but one of version " + oldVersion},
      {"a program that runs only where it was made",
       [&] {
         // This script gives the version only where its path holds "build", so the release can be
         // made, while the downloaded copy fails with 127.
         Release("#!/bin/sh\ncase $0 in *build*) echo " + newVersion + ";; *) echo no library; exit 127;; esac\n");
       },
       "does not run here: no library"},
  };
  // Differs from the installed file, so that an update that went through would show.
  WriteText(source + "LogAnalysisInfo/worms.cfg", "worms = { }\n");
  const auto before = ReadInstallation();
  for (const auto& test : cases) {
    // Makes good what the case before has spoilt.
    Release(newProgram);
    test.spoil();
    const RunResult run = Update();
    EXPECT_EQ(run.status, 255) << test.name;
    EXPECT_THAT(run.errors, HasSubstr(test.message)) << test.name;
    // With EXPECT_EQ a failure would print whole programs.
    EXPECT_TRUE(ReadInstallation() == before) << test.name;
  }
}

TEST_F(UpdateTest, ChangesNothingWhereItCannotBeDone) {
  Release(newProgram);
  const auto before = ReadInstallation();
  {
    const FullDisk disk(1'000'000);
    EXPECT_THAT(Update().errors, HasSubstr("korvane.new"));
  }
  EXPECT_THAT(Update({"-update_arch", "sparc"}).errors, HasSubstr("(sparc)"));
  if (chown((directory + "korvane").c_str(), 12345, -1) == 0) {  // only root can
    EXPECT_THAT(Update().errors, AllOf(HasSubstr("korvane' belongs to the user '12345'"),
                                       HasSubstr("After it: sudo chown 12345: " + directory + "korvane " + program)));
  }
  EXPECT_TRUE(ReadInstallation() == before);
  // Comes after the comparison, since it changes preferences.cfg itself.
  SetPreference("update_server", "");
  const RunResult run = Update();
  EXPECT_EQ(run.status, 255);
  EXPECT_THAT(run.errors, HasSubstr("No update server is known"));
}

TEST_F(UpdateTest, ComesBackToTheOldVersionWhenTheServerDoesNot) {
  // The brace stays open, so the new server fails on this file, though the program itself is good.
  WriteText(source + "LogAnalysisInfo/option_info.cfg", "option_info = {");
  Release(newProgram);
  RunningServer server(logAnalysisInfo, {}, {program, "-laid"});
  const std::string before = ReadFile("option_info.cfg");
  const RunResult run = Update();
  EXPECT_EQ(run.status, 255);
  EXPECT_THAT(run.errors, HasSubstr("its web server did not answer. Version " + version + " is back."));
  EXPECT_EQ(ReadFile("option_info.cfg"), before);
  ExpectServer(server, version);
}

// It has asked the server to end, and is gone before that has ended.
TEST_F(UpdateTest, BringsTheServerBackWhenItGivesUp) {
  RunningServer server(logAnalysisInfo, {}, {program, "-laid"});
  const pid_t subordinate = server.Processes("subordinate").at(0);
  const std::string place = "/proc/" + std::to_string(subordinate);
  // A stopped process cannot act on SIGTERM, so the signal stays pending until SIGCONT below.
  kill(subordinate, SIGSTOP);
  {
    // Stands in for an update: it holds the lock and has made IPC/Updating. At the end of the
    // block the descriptor closes and frees the lock, as the death of an update would, while the
    // file stays.
    const Descriptor update(open((logAnalysisInfo + "Locks/update_phase.lock").c_str(), O_RDWR | O_CREAT, 0600));
    flock(update.Get(), LOCK_EX);
    WriteFile("IPC/Updating", "");
    // Signal n is bit n - 1 of this mask: 15, SIGTERM, is 1 << 14, hexadecimal 4000. The whole
    // mask has to match, so no other signal may be pending.
    const auto hasToEnd = [&] { return Contains(ReadText(place + "/status"), "ShdPnd:\t0000000000004000"); };
    EXPECT_TRUE(WaitFor(hasToEnd)) << "SIGTERM waits";
  }
  kill(subordinate, SIGCONT);
  EXPECT_TRUE(WaitFor([&] { return !fs::exists(place); }));
  ExpectServer(server, version);
  EXPECT_EQ(server.End(SIGTERM), 0);
}

TEST_F(UpdateTest, LeavesAWholeVersionWhenItIsKilled) {
  WriteText(source + "LogAnalysisInfo/worms.cfg", "worms = { }\n");
  Release(newProgram);
  RunningServer server(logAnalysisInfo, {}, {program, "-laid"});
  const pid_t update = StartProcess(
      [&] { return execl(program.c_str(), program.c_str(), "-laid", logAnalysisInfo.c_str(), "-a", "ui", nullptr); });
  // Does not sleep, so as to catch the update soon after it has begun to make changes. Ends also
  // when the update is over before that is seen.
  while (!Exists("update/changes") && waitpid(update, nullptr, WNOHANG) == 0) {
  }
  kill(update, SIGKILL);
  Output({"--version"});  // undoes what was interrupted, or a process of the server just has
  const bool isNew = GetVersion() == newVersion;
  // Either version may be there, but program and data have to be of the same one.
  EXPECT_EQ(ReadFile("worms.cfg") == "worms = { }\n", isNew);
  ExpectServer(server, isNew ? newVersion : version);
}

// Whoever builds the program upgrades by this script, and each build runs it.
TEST_F(UpdateTest, ABuildKeepsWhatPeopleHaveChanged) {
  const auto change = [&](const std::string& path, const std::string& line) {
    WriteText(source + "LogAnalysisInfo/" + path, ReadText(source + "LogAnalysisInfo/" + path) + line);
  };
  const auto install = [&] {
    RunCommand(source + "scripts/install-data " + logAnalysisInfo + " >" + directory + "told");
    return ReadText(directory + "told");
  };
  const std::string mine = ReadFile("log_formats/squid.cfg") + "# mine\n";
  WriteFile("log_formats/squid.cfg", mine);
  // Differs from its source too, but that source never changes in this test, so there is nothing
  // to tell about it.
  WriteFile("log_formats/csv.cfg", mine);
  WriteFile("spiders.cfg", ReadFile("default/spiders.cfg"));
  EXPECT_EQ(install(), "");

  // The second round shows that a further change in the sources is told again and replaces the
  // earlier squid.cfg.new.
  for (const std::string line : {"# 2\n", "# 3\n"}) {
    for (const char* path : {"log_formats/squid.cfg", "worms.cfg", "default/spiders.cfg"}) change(path, line);
    EXPECT_THAT(install(), AllOf(HasSubstr("squid.cfg stays as you have changed it"), Not(HasSubstr("csv.cfg"))));
    EXPECT_EQ(install(), "") << "it was said";
    EXPECT_EQ(ReadFile("log_formats/squid.cfg"), mine);
    EXPECT_EQ(ReadFile("log_formats/csv.cfg"), mine);
    EXPECT_THAT(ReadFile("log_formats/squid.cfg.new"), testing::EndsWith(line));
    EXPECT_THAT(ReadFile("worms.cfg"), testing::EndsWith(line));
    EXPECT_FALSE(Exists("spiders.cfg")) << "the program makes the copy anew";
  }
}

// Links of the owner would lead root astray, who installs for him.
TEST_F(UpdateTest, RootInstallsDataAsItsOwner) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can be somebody else";
  constexpr uid_t owner = 12345;
  const std::string data = directory + "data/", precious = directory + "precious/";
  for (const std::string& folder : {data, precious}) fs::create_directory(folder);
  // The owner has to pass through this directory to reach his data.
  fs::permissions(directory, fs::perms::others_exec, fs::perm_options::add);
  chown(data.c_str(), owner, owner);
  fs::create_directory_symlink(precious, data + "templates");
  // `true` hides the status of the script: what counts here is that nothing was written through
  // the link.
  RunCommand(source + "scripts/install-data " + data + " 2>" + directory + "told; true");
  EXPECT_TRUE(fs::is_empty(precious));
  fs::remove(data + "templates");
  RunCommand(source + "scripts/install-data " + data);
  for (const char* path : {"profiles", "templates/index.cfv", "checksums.cfg"}) {
    struct stat info {};
    EXPECT_EQ(stat((data + path).c_str(), &info), 0) << path;
    EXPECT_EQ(info.st_uid, owner) << path;
  }
}

TEST_F(UpdateTest, ReplacesNoPublishedRelease) {
  Release(newProgram);
  const std::string signature = ReadText(GetReleasedPath("LogAnalysisInfo/checksums.cfg.sig"));
  const std::string again = source + "scripts/make-release " + directory + "key " + site + " 2>" + directory + "told";
  EXPECT_NE(std::system(again.c_str()), 0);
  EXPECT_THAT(ReadText(directory + "told"), HasSubstr("has version " + newVersion + " already"));
  EXPECT_EQ(ReadText(GetReleasedPath("LogAnalysisInfo/checksums.cfg.sig")), signature);
  // Frees the version, so that the next run fails for the missing key alone.
  fs::remove_all(GetReleasedPath(""));
  EXPECT_NE(std::system((source + "scripts/make-release " + directory + "no_key " + site + " 2>&1").c_str()), 0);
  // A release that fails may leave nothing half made among the published ones.
  EXPECT_TRUE(fs::is_empty(site + "/download/korvane"));
}
