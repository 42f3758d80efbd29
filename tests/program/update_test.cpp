#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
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
    RunCommand("openssl pkey -in " + directory + "key -pubout | sed -n 2p >" + directory + "key.pub");
    Output({"-a", "list_profiles"});  // the first start makes the preferences
    SetPreference("update_server", "https://" + GetOwnAddress() + ":2443");
    const std::string key = ReadText(directory + "key.pub");
    SetPreference("update_key", key.substr(0, key.find('\n')));
  }

  // This program with another version.
  static std::string MakeProgram(const std::string& version) {
    std::string text = ReadText(KORVANE_INSTALLATION "/korvane");
    const std::string own = "8.1.1.1";
    for (size_t at = 0; (at = text.find(own, at)) != text.npos;) text.replace(at, own.size(), version);
    return text;
  }
  // Makes a release of the sources.
  void Release(const std::string& text, const std::string& key = "key") {
    const std::string build = source + "build/korvane/";
    WriteText(build + "korvane", text);
    fs::permissions(build + "korvane", fs::perms::owner_all);
    RunCommand(source + "scripts/install-data " + build + "LogAnalysisInfo");
    RunCommand(source + "scripts/make-release " + directory + key + " " + site);
  }
  std::string GetReleasedPath(const std::string& path) { return site + "/download/korvane/8_1_1_2/" + path; }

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
    for (const auto& entry : fs::directory_iterator(directory + "korvane"))
      files[entry.path()] = ReadText(entry.path());
    return files;
  }

  // In the end the process that its user has started is this version, and so is the one that answers.
  void ExpectServer(RunningServer& server, const std::string& version) {
    std::string answer;
    for (int i = 0; i < 10'000; i++) {
      server.WaitForAddress();
      answer = Browser(server.port).Get("/").Header("Server");
      std::error_code notThere;
      const bool isInstalled = fs::equivalent("/proc/" + std::to_string(server.process) + "/exe", program, notThere);
      if (isInstalled && answer == "Korvane/" + version) return;
      usleep(10'000);
    }
    ADD_FAILURE() << answer << " answers, not " << version;
  }

  const std::string oldProgram = MakeProgram("8.1.1.0"), newProgram = MakeProgram("8.1.1.2");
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
  WriteFile("log_formats/squid.cfg", changed);
  WriteFile("log_formats/own.cfg", "own = { }\n");
  WriteFile("log_formats/csv.cfg", ReadFile("log_formats/csv.cfg") + "# mine\n");  // is the same in the new version
  const std::string preferences = ReadFile("preferences.cfg");

  RunningServer server(logAnalysisInfo, {}, {program, "-laid"});
  const RunResult run = Update();
  EXPECT_EQ(run.status, 0) << run.errors;
  EXPECT_EQ(run.errors, "");
  EXPECT_THAT(run.output, AllOf(HasSubstr("Version 8.1.1.2 is installed."), HasSubstr("log_formats/squid.cfg")));
  EXPECT_THAT(run.output, Not(HasSubstr("worms.cfg")));

  EXPECT_EQ(Output({"--version"}), "Korvane 8.1.1.2\n");
  EXPECT_EQ(ReadFile("log_formats/squid.cfg"), changed);
  EXPECT_THAT(ReadFile("log_formats/squid.cfg.new"), testing::EndsWith("# new\n"));
  EXPECT_THAT(ReadFile("worms.cfg"), testing::EndsWith("# new\n"));
  EXPECT_TRUE(Exists("log_formats/added.cfg") && Exists("log_formats/own.cfg"));
  EXPECT_FALSE(Exists("log_formats/xferlog.cfg") || Exists("log_formats/csv.cfg.new"));
  EXPECT_EQ(ReadFile("preferences.cfg"), preferences);
  EXPECT_FALSE(Exists("update") || fs::exists(program + ".old"));

  const std::string newest = Output({"-a", "ui"});
  EXPECT_EQ(newest, "Version 8.1.1.2 is the newest one.\n");
  ExpectServer(server, "8.1.1.2");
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
  ExpectServer(server, "8.1.1.2");
  // The new version knows nothing of the job that the old one has started, but has to collect its process.
  WriteText(directory + "end", "");
  while (!server.Processes("run_scheduler_task").empty()) usleep(10'000);
  const auto hasEndedChild = [&] {
    const std::string state = " Z " + std::to_string(server.process) + " ";
    return std::ranges::any_of(fs::directory_iterator("/proc"), [&](const fs::directory_entry& entry) {
      return Contains(ReadText(entry.path() / "stat"), state);
    });
  };
  for (int i = 0; i < 300 && hasEndedChild(); i++) usleep(10'000);
  EXPECT_FALSE(hasEndedChild());
}

TEST_F(UpdateTest, ChangesNothingWhenTheReleaseIsNotGood) {
  RunCommand("openssl genpkey -algorithm ed25519 -out " + directory + "other_key");
  const auto flip = [](const std::string& path) {
    std::string text = ReadText(path);
    text[text.size() / 2] ^= 1;
    WriteText(path, text);
  };
  const std::string list = "LogAnalysisInfo/checksums.cfg";
  const struct {
    const char* name;
    std::function<void()> spoil;
    const char* message;
  } cases[] = {
      {"a byte of a file", [&] { flip(GetReleasedPath("LogAnalysisInfo/worms.cfg")); }, "worms.cfg' is missing, or"},
      {"a byte of the program", [&] { flip(GetReleasedPath("korvane_x86_64_linux")); }, "_linux' is missing, or"},
      {"a byte of the list", [&] { flip(GetReleasedPath(list)); }, "was not signed with the key"},
      {"another key", [&] { Release(newProgram, "other_key"); }, "was not signed with the key"},
      {"a list without signature", [&] { fs::remove(GetReleasedPath(list + ".sig")); }, "was not signed with the key"},
      {"an older version", [&] { Release(oldProgram); }, "version 8.1.1.0, which is older than this one (8.1.1.1)"},
      {"an older list under a new name",
       [&] {
         Release(oldProgram);
         Release(newProgram);
         for (const std::string ending : {"", ".sig"}) {
           fs::copy_file(site + "/download/korvane/8_1_1_0/" + list + ending, GetReleasedPath(list + ending),
                         fs::copy_options::overwrite_existing);
         }
       },
       "no signed list of version 8.1.1.2, but one of version 8.1.1.0"},
      {"a program that runs only where it was made",
       [&] { Release("#!/bin/sh\ncase $0 in *build*) echo 8.1.1.2;; *) echo no library; exit 127;; esac\n"); },
       "does not run here: no library"},
  };
  WriteText(source + "LogAnalysisInfo/worms.cfg", "worms = { }\n");
  const auto before = ReadInstallation();
  for (const auto& test : cases) {
    Release(newProgram);
    test.spoil();
    const RunResult run = Update();
    EXPECT_EQ(run.status, 255) << test.name;
    EXPECT_THAT(run.errors, HasSubstr(test.message)) << test.name;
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
  if (chown((directory + "korvane").c_str(), 12345, -1) == 0) {  // only root can
    EXPECT_THAT(Update().errors, HasSubstr("korvane' belongs to the user '12345'"));
  }
  EXPECT_TRUE(ReadInstallation() == before);
  SetPreference("update_server", "");
  const RunResult run = Update();
  EXPECT_EQ(run.status, 255);
  EXPECT_THAT(run.errors, HasSubstr("No update server is known"));
}

TEST_F(UpdateTest, ComesBackToTheOldVersionWhenTheServerDoesNot) {
  WriteText(source + "LogAnalysisInfo/option_info.cfg", "option_info = {");
  Release(newProgram);
  RunningServer server(logAnalysisInfo, {}, {program, "-laid"});
  const std::string before = ReadFile("option_info.cfg");
  const RunResult run = Update();
  EXPECT_EQ(run.status, 255);
  EXPECT_THAT(run.errors, HasSubstr("its web server did not answer. Version 8.1.1.1 is back."));
  EXPECT_EQ(ReadFile("option_info.cfg"), before);
  ExpectServer(server, "8.1.1.1");
}

// It has asked the server to end, and is gone before that has ended.
TEST_F(UpdateTest, BringsTheServerBackWhenItGivesUp) {
  RunningServer server(logAnalysisInfo, {}, {program, "-laid"});
  const pid_t subordinate = server.Processes("subordinate").at(0);
  const std::string place = "/proc/" + std::to_string(subordinate);
  kill(subordinate, SIGSTOP);
  {
    const Descriptor update(open((logAnalysisInfo + "Locks/update_phase.lock").c_str(), O_RDWR | O_CREAT, 0600));
    flock(update.Get(), LOCK_EX);
    WriteFile("IPC/Updating", "");
    while (!Contains(ReadText(place + "/status"), "ShdPnd:\t0000000000004000")) usleep(10'000);  // SIGTERM waits
  }
  kill(subordinate, SIGCONT);
  while (fs::exists(place)) usleep(10'000);
  ExpectServer(server, "8.1.1.1");
  EXPECT_EQ(server.End(SIGTERM), 0);
}

TEST_F(UpdateTest, LeavesAWholeVersionWhenItIsKilled) {
  WriteText(source + "LogAnalysisInfo/worms.cfg", "worms = { }\n");
  Release(newProgram);
  RunningServer server(logAnalysisInfo, {}, {program, "-laid"});
  const pid_t update = StartProcess(
      [&] { return execl(program.c_str(), program.c_str(), "-laid", logAnalysisInfo.c_str(), "-a", "ui", nullptr); });
  while (!Exists("update/changes") && waitpid(update, nullptr, WNOHANG) == 0) {
  }
  kill(update, SIGKILL);
  Output({"--version"});  // undoes what was interrupted, or a process of the server just has
  const bool isNew = Output({"--version"}) == "Korvane 8.1.1.2\n";
  EXPECT_EQ(ReadFile("worms.cfg") == "worms = { }\n", isNew);
  ExpectServer(server, isNew ? "8.1.1.2" : "8.1.1.1");
}
