#include "tasks/database_writing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "config/node_access.h"
#include "foundation/errors.h"
#include "foundation/files.h"
#include "foundation/ipc_files.h"
#include "foundation/system_facts.h"
#include "foundation/threads.h"
#include "installation.h"
#include "support/error_of.h"
#include "tasks/task_progress.h"

namespace {

class DatabaseWriting : public testing::Test {
 protected:
  DatabaseWriting() {
    ctx.processState.profile = AddSubnode(ctx, ctx.processState.profiles, "site");
    std::filesystem::create_directory(database.c_str());
  }
  // Whether the operation fails in another process.
  bool IsRefused(const std::function<void()>& operation) {
    return WaitForProcess(StartProcess([&] { return ErrorOf(operation) == "no error" ? 0 : 1; })) != 0;
  }

  TestInstallation installation;
  RunContext& ctx = installation.ctx;
  const sstring database = installation.files + "database/";
};

TEST_F(DatabaseWriting, OneProcessWritesAndOthersAreTold) {
  EXPECT_FALSE(IsRefused([&] { CheckDatabaseWriteLock(ctx); }));
  const pid_t writer = StartProcess([&] {
    RegisterTask(ctx);
    LockDatabaseForWriting(ctx);
    LockDatabaseForWriting(ctx);
    CheckDatabaseWriteLock(ctx);  // its own lock is no obstacle
    MarkDatabaseBeingWritten(ctx, database);
    pause();
    return 0;
  });
  const sstring mark = "Task-" + std::to_string(writer) + "-WritingDB";
  WaitForIpcFile(ctx, mark);
  EXPECT_TRUE(IsRefused([&] { LockDatabaseForWriting(ctx); }));
  EXPECT_TRUE(IsRefused([&] { CheckDatabaseWriteLock(ctx); }));
  EXPECT_TRUE(IsRefused([&] { WaitForDatabaseReady(ctx, database); }));

  // A writer that was killed is gone at once, whatever it has left behind.
  kill(writer, SIGKILL);
  WaitForProcess(writer);
  EXPECT_FALSE(IsRefused([&] { LockDatabaseForWriting(ctx); }));
  EXPECT_FALSE(IsRefused([&] { WaitForDatabaseReady(ctx, database); }));
}

// The writer changes a file in two steps whenever no report reads it; a report that sees it half done has been let in
// at the wrong time.
TEST_F(DatabaseWriting, ReportsReadOnlyWhileTheWriterPauses) {
  SetNodeBool(ctx, ctx.processState.profile, "log.processing.real_time", true);
  SetNodeString(ctx, ctx.processState.profile, "output.progress_page_interval", "0.1");
  const std::string data = database.c_str() + std::string("data");
  const pid_t writer = StartProcess([&] {
    EnableThreads();
    processSwitches.background = true;
    GetTaskProgress(ctx).WatchForReports("site");
    LockDatabaseForWriting(ctx);
    std::ofstream(data) << "whole";
    MarkDatabaseBeingWritten(ctx, database);
    for (;;) {
      std::ofstream(data) << "half";
      sched_yield();
      std::ofstream(data) << "whole";
      if (IsReportWaiting()) LetReportsRead(ctx);
    }
    return 0;
  });
  WaitForIpcFile(ctx, "Task-" + std::to_string(writer) + "-WritingDB");
  std::vector<pid_t> reports;
  for (int i = 0; i < 8; i++) {
    reports.push_back(StartProcess([&] {
      for (int round = 0; round < 5; round++) {
        const auto lock = WaitForDatabaseReady(ctx, database);
        CheckDatabaseWriteLock(ctx);
        for (int look = 0; look < 20; look++) {
          if (!(ReadFileToString(ctx, data) == "whole")) return 1;
        }
      }
      return 0;
    }));
  }
  for (const pid_t report : reports) EXPECT_EQ(WaitForProcess(report), 0);
  kill(writer, SIGKILL);
  WaitForProcess(writer);
}

TEST_F(DatabaseWriting, AnErrorReachesWhoeverWaitsForTheTask) {
  SetNodeString(ctx, ctx.processState.commandLine, "action", "update_database");
  SetNodeInt(ctx, ctx.processState.volatileNode, "parent_pid", 7);
  RegisterTask(ctx);
  EXPECT_THROW(RaiseText(ctx, "No space in\n'/var/log'"), sstring);
  EXPECT_THAT(installation.files.Read("TaskLog"),
              testing::MatchesRegex("..../../..\t..:..:..\tERROR\tupdate_database\tsite\t.*_test.cpp\t[0-9]+\t"
                                    "\"No space in '/var/log'\"\t-\t\n"));
  const std::string message = "No space in\n'/var/log'";
  EXPECT_EQ(installation.files.Read("IPC/Task-" + std::to_string(getpid()) + "-ErrorMessage"), message + "\n");
  EXPECT_EQ(installation.files.Read("IPC/Task-7-ChildErrorMessage"), message);
  EXPECT_EQ(GetNodeString(ctx, ctx.processState.volatileNode, "error_message"), message);
}

}  // namespace
