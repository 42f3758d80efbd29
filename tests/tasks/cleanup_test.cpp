/*
 * Tests the clean-up of an installation on disk: files get a made-up age, a clean-up runs, and
 * what is left is compared with what should be. One test covers the age limits, one the links that
 * lead elsewhere, and one lets cleaners and short-lived tasks run against each other. These are
 * processes of their own, which share the installation through the file system.
 */
#include "tasks/cleanup.h"

#include <gtest/gtest.h>

#include "base/file_lock.h"
#include "base/system_facts.h"
#include "config/ipc_files.h"
#include "config/node_access.h"
#include "config/task_files.h"
#include "installation.h"
#include "tasks/task_list.h"

namespace {

constexpr long minute = 60, hour = 3600, day = 86'400;

class CleanUp : public testing::Test {
 protected:
  // The markers hold back a clean-up that follows another too soon, so they go first and each call
  // does the full work.
  void Clean() {
    for (const char* marker : {"LastCleanup", "LastIPCCleanup"}) DeleteIpcFile(marker);
    CleanTemporaryDirectories(ctx);
    EmptyTrash(minute);
  }

  TestInstallation installation;
  RunContext& ctx = installation.ctx;
};

TEST_F(CleanUp, OldFilesGoAndTheRestStays) {
  // Several ages stand just on either side of a limit: 9 and 11 minutes for the dotted files in
  // profiles, 23 and 25 hours for exports.
  const struct {
    const char* name;
    long age;
    bool stays;
  } files[] = {
      {"TemporaryFiles/old", 3 * hour, false},
      {"TemporaryFiles/young", hour, true},
      {"TemporaryFiles/tree/old/file", 3 * hour, false},
      {"TemporaryFiles/samples/old", 3 * hour, false},
      {"TemporaryFiles/samples/young", hour, true},
      {"TemporaryFiles/Task999999999/file", 3 * hour, false},
      {"TempLogs/access.log", 3 * hour, false},
      {"WebServerRoot/csv_export/site/report.csv", 25 * hour, false},
      {"WebServerRoot/csv_export/report.csv", 23 * hour, true},
      {"WebServerRoot/styles.css", 90 * day, true},
      {"sessions_cache/1", 2 * day, false},
      {"TemporaryFiles/DeleteMe/database/table", 0, false},
      {"TemporaryFiles/DeleteMe/8_2_0/table", 0, true},
      {"Databases/site/.outcome.cfg.4711-0", 11 * minute, false},
      {"profiles/site.cfg", 900 * day, true},
      {"profiles/.site.cfg.4711-0", 11 * minute, false},
      {"profiles/.site.cfg.4711-1", 9 * minute, true},
      {"profiles/.note-2", 900 * day, true},
      // Task 7 crashed an hour ago, task 8 long ago, and task 9 a moment ago.
      {"IPC/Task-7-Lock", hour, false},
      {"IPC/Task-7-StartTime", hour, false},
      {"IPC/Task-7-Progress.cfg", hour, false},
      {"IPC/Task-7-ErrorMessage", 5 * minute, true},
      {"IPC/Task-8-Status", 11 * minute, false},
      {"IPC/Task-8-StartTime", 29 * day, true},
      {"IPC/Task-8.cancel", 11 * minute, false},
      {"IPC/Task-9-Lock", 50, true},
      {"IPC/Task-9-StartTime", hour, true},
      {"IPC/Task-Result_1_2_3", 11 * minute, false},
      {"IPC/Task-Result_1_2_4", 9 * minute, true},
      {"IPC/.Task-7-Status.7-0", 11 * minute, false},
      {"IPC/MasterProcessLock.7", 11 * minute, false},
      {"IPC/URL", 900 * day, true},
      {"IPC/LastSchedulerPass", 900 * day, true},
      {"IPC/GeneratingReport_1_2", 31 * day, false},
      {"IPC/Killed", 29 * day, true},
  };
  for (const auto& file : files) installation.WriteOldFile(file.name, file.age);
  // Making a file renews the time of its directory, so directories get their age after all files
  // are written. The old directory "samples" still holds a young file, which must not go with it.
  for (const char* directory : {"TemporaryFiles/tree/old", "TemporaryFiles/tree", "TemporaryFiles/samples",
                                "TemporaryFiles/Task999999999", "WebServerRoot/csv_export/site"}) {
    installation.SetAge(directory, 2 * day);
  }
  // The table in it was written just now, so it goes because of the age of its directory.
  installation.SetAge("TemporaryFiles/DeleteMe/database", minute);
  // 7200 seconds are 2 hours, between the young files of 1 hour and the old ones of 3.
  SetNodeString(ctx.processState.preferences, "miscellaneous.temporary_files_lifespan", "7200");
  Clean();
  for (const auto& file : files) EXPECT_EQ(installation.Exists(file.name), file.stays) << file.name;
  EXPECT_FALSE(installation.Exists("TemporaryFiles/tree"));
  EXPECT_FALSE(installation.Exists("WebServerRoot/csv_export/site"));

  // Only once a minute.
  installation.WriteOldFile("TemporaryFiles/old", 3 * hour);
  // Called directly, because Clean would delete the marker that this is about.
  CleanTemporaryDirectories(ctx);
  EXPECT_TRUE(installation.Exists("TemporaryFiles/old"));
}

TEST_F(CleanUp, NoLinkLeadsOutOfTheInstallation) {
  const ScratchDirectory elsewhere;
  std::filesystem::create_directory(elsewhere + "IPC");
  for (const char* name : {"file", "IPC/Task-7-Status"}) {
    elsewhere.Write(name, "precious");
    // One second after the epoch, so old that a clean-up which followed a link would delete them.
    const timespec old[2] = {{1, 0}, {1, 0}};
    utimensat(AT_FDCWD, (elsewhere + name).c_str(), old, 0);
  }
  installation.WriteOldFile("TemporaryFiles/kept", 1);
  for (const char* link : {"TemporaryFiles/link", "TempLogs", "sessions_cache", "TemporaryFiles/DeleteMe"}) {
    std::filesystem::create_directory_symlink(elsewhere.Path(), installation.files + link);
    // Sets the time of the link itself, as SetAge does not follow links. The link is thus old
    // enough to go, while its target keeps its own time.
    installation.SetAge(link, 90 * day);
  }
  Clean();
  EXPECT_EQ(elsewhere.Read("file"), "precious");
  EXPECT_FALSE(std::filesystem::is_symlink(installation.files + "TemporaryFiles/link"));
}

// A task that has been at work for a month, as far as its files tell. Returns 0 when nobody disturbed it.
int LiveThroughCleaning(TestInstallation& installation, int milliseconds) {
  RunContext& ctx = installation.ctx;
  RegisterTask(ctx);
  const std::string id = std::to_string(ctx.taskId);
  const std::string files[] = {"IPC/Task-" + id + "-Lock", "IPC/Task-" + id + "-StartTime", "IPC/Task-" + id + "-PID",
                               "TemporaryFiles/index_2_" + id + "_1", "TemporaryFiles/Task" + id + "/file"};
  for (const std::string& file : files) {
    // The first file is the lock that comes from registering. It only gets an age and is not
    // written anew, as the task holds it.
    if (file != files[0]) installation.WriteOldFile(file, 40 * day);
    installation.SetAge(file, 40 * day);
  }
  installation.SetAge("TemporaryFiles/Task" + id, 40 * day);
  // Looks about once a millisecond for as long as the task lives. 1 stands for a task that no
  // longer counts as running, 2 for a lost file.
  for (int i = 0; i < milliseconds; i++) {
    if (!IsTaskRunning(ctx.taskId)) return 1;
    for (const std::string& file : files) {
      if (!installation.Exists(file)) return 2;
    }
    SleepMilliseconds(1);
  }
  return 0;
}

TEST_F(CleanUp, DisturbsNoTaskWhileManyStartAndEnd) {
  std::vector<pid_t> cleaners;
  for (int i = 0; i < 3; i++) {
    cleaners.push_back(StartProcess([&] {
      for (;;) Clean();
      return 0;
    }));
  }
  std::vector<pid_t> tasks;
  for (int i = 0; i < 200; i++) {
    tasks.push_back(StartProcess([&] { return LiveThroughCleaning(installation, i % 20); }));
    // At most 12 tasks run at a time. They live for 0 to 19 rounds, so that they start and end at
    // different moments of a clean-up.
    if (tasks.size() >= 12) {
      EXPECT_EQ(WaitForProcess(tasks.front()), 0);
      tasks.erase(tasks.begin());
    }
  }
  for (const pid_t task : tasks) EXPECT_EQ(WaitForProcess(task), 0);
  for (const pid_t cleaner : cleaners) {
    kill(cleaner, SIGKILL);
    WaitForProcess(cleaner);
  }
  // What the dead left, cleaners too, goes with a later clean-up.
  for (const auto& file : std::filesystem::directory_iterator(installation.files + "IPC")) {
    // 40 days lie beyond the longest stay of a task's file in the table above, where a start time
    // of 29 days is kept.
    installation.SetAge("IPC/" + file.path().filename().string(), 40 * day);
  }
  Clean();
  for (const auto& file : std::filesystem::directory_iterator(installation.files + "IPC")) {
    EXPECT_FALSE(file.path().filename().string().starts_with("Task-")) << file.path();
  }
}

}  // namespace
