/*
 * Checks how tasks that write to a database shut each other out and what they leave behind.
 * Writers that compete run in child processes, because one must hold the lock against another and
 * one gets killed. What became of them is then read from the outcome kept for the database and,
 * for errors, from the log and the message files.
 */
#include "tasks/database_writing.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/task_files.h"
#include "installation.h"
#include "support/error_of.h"
#include "support/wait_for.h"
#include "tasks/database_outcome.h"
#include "tasks/error_report.h"
#include "tasks/task_log.h"

namespace {

class DatabaseWriting : public testing::Test {
 protected:
  DatabaseWriting() {
    ctx.processState.profile = AddSubnode(ctx.processState.profiles, "site");
    std::filesystem::create_directory(database.c_str());
  }
  // Whether a task that a page starts now cannot write.
  bool IsRefused() {
    // The child sets the switch for itself alone and ends with 0 if it got the lock. The lock goes
    // with the process, so a call does not hinder later ones.
    return WaitForProcess(StartProcess([&] {
             processSwitches.background = true;
             return ErrorOf([&] { LockDatabaseForWriting(GetCurrentProfile(ctx)); }) == "no error" ? 0 : 1;
           })) != 0;
  }

  TestInstallation installation;
  RunContext& ctx = installation.ctx;
  const sstring database = installation.files + "database/";
};

TEST_F(DatabaseWriting, IsDoneByOneProcessAtATime) {
  EXPECT_FALSE(IsRefused());
  const pid_t writer = StartProcess([&] {
    RegisterTask(ctx);
    LockDatabaseForWriting(GetCurrentProfile(ctx));
    // Keeps the operation going, and the lock with it, until the test kills the process.
    RunWithOutcome(ctx, database, [] { pause(); });
    return 0;
  });
  OwnedNode outcome(NewNode(ctx, nullptr, "outcome"));
  // The outcome appears only after the lock was taken, so from here on the writer surely holds it.
  EXPECT_TRUE(WaitFor([&] { return ReadOutcome(database, outcome.get()); }));
  EXPECT_STREQ(GetNodeString(outcome.get(), "state"), "running");
  EXPECT_TRUE(IsRefused());

  // A command waits for its turn. A writer that was killed is gone at once.
  const std::string waits = installation.files + "waits";
  const pid_t command = StartProcess([&] {
    // What the command prints while it waits goes to a file, where the test can see it.
    dup2(open(waits.c_str(), O_WRONLY | O_CREAT, 0600), STDOUT_FILENO);
    SetDebugCategories("P");
    return ErrorOf([&] { LockDatabaseForWriting(GetCurrentProfile(ctx)); }) == "no error" ? 0 : 1;
  });
  // The writer is killed only once the command has begun to wait, else the command might find the
  // lock free and prove nothing.
  EXPECT_TRUE(WaitFor([&] { return !ReadFileIfExists(waits).value_or("").empty(); }));
  kill(writer, SIGKILL);
  WaitForProcess(writer);
  EXPECT_EQ(WaitForProcess(command), 0);
  EXPECT_TRUE(ReadOutcome(database, outcome.get()));
  // The killed writer had no chance to record this itself.
  EXPECT_STREQ(GetNodeString(outcome.get(), "state"), "interrupted");
}

TEST_F(DatabaseWriting, LeavesItsOutcome) {
  struct Case {
    std::function<void()> operation;
    const char *state, *text;
  } cases[] = {
      {[&] { SetOperationResult(ctx, "$x {=1=} \"quoted\""); }, "done", "$x {=1=} \"quoted\""},
      {[&] { throw PlainError("No space"); }, "failed", "No space"},
      {[&] {
         taskRequests.cancel = true;
         StopIfCancelled();
       },
       "cancelled", ""},
  };
  SetNodeString(ctx.processState.commandLine, "action", "update_database");
  for (const Case& c : cases) {
    ErrorOf([&] { RunWithOutcome(ctx, database, c.operation); });
    // The flag is global and would cancel the operations that follow.
    taskRequests.cancel = false;
    OwnedNode outcome(NewNode(ctx, nullptr, "outcome"));
    ASSERT_TRUE(ReadOutcome(database, outcome.get()));
    EXPECT_STREQ(GetNodeString(outcome.get(), "action"), "update_database");
    EXPECT_STREQ(GetNodeString(outcome.get(), "state"), c.state);
    EXPECT_STREQ(GetNodeString(outcome.get(), "text"), c.text);
  }
}

TEST_F(DatabaseWriting, AnErrorReachesWhoeverWaitsForTheTask) {
  SetNodeString(ctx.processState.commandLine, "action", "update_database");
  SetNodeInt(ctx.processState.volatileNode, "parent_pid", 7);
  RegisterTask(ctx);
  ReportError(ctx, Error("No space in\n'/var/\x1b[2Jlog'"));  // a name that clears the screen
  // An entry has to stay one line: the line break becomes a blank, and the escape character is
  // spelled out as \x1b. The message files below keep the text as it was.
  EXPECT_THAT(installation.files.Read("TaskLog"),
              testing::MatchesRegex("..../../..\t..:..:..\tERROR\tupdate_database\tsite\t.*_test.cpp\t[0-9]+\t"
                                    "\"No space in '/var/[\\]x1b[[]2Jlog'\"\t-\t\n"));
  const std::string message = "No space in\n'/var/\x1b[2Jlog'";
  EXPECT_EQ(installation.files.Read("IPC/Task-" + std::to_string(getpid()) + "-ErrorMessage"), message + "\n");
  // 7 is the parent set above. Its file gets the message without the line break that ends the
  // task's own.
  EXPECT_EQ(installation.files.Read("IPC/Task-7-ChildErrorMessage"), message);
  EXPECT_EQ(GetNodeString(ctx.processState.volatileNode, "error_message"), message);
}

}  // namespace
