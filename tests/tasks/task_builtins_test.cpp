/*
 * Runs script snippets through the fixture and compares their printed result with the state that
 * the C++ side has set up. Task records, progress files and the build summary are written first;
 * the script functions then copy them into volatile nodes, and the snippet joins the nodes' values
 * into one string. A test may call Run several times, since later snippets see the nodes and the
 * context left by earlier ones.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include "base/errors.h"
#include "base/files.h"
#include "base/threads.h"
#include "config/ipc_files.h"
#include "config/node_access.h"
#include "config/task_files.h"
#include "script/builtins_fixture.h"
#include "support/shipped_data.h"
#include "support/test_profile.h"
#include "tasks/database_writing.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

namespace {

class TaskBuiltins : public BuiltinsTest {};

TEST_F(TaskBuiltins, ScriptsSeeTasks) {
  const std::string id = std::to_string(getpid());
  // The name is set before RegisterTask, and the task's record then carries it.
  SetNodeString(ctx.processState.volatileNode, "authenticated_user", "ann");
  RegisterTask(ctx);
  EXPECT_EQ(
      Run("get_task_info('volatile.tasks'); volatile.tasks." + id + ".username . volatile.tasks." + id + ".active"),
      "anntrue");
  EXPECT_EQ(Run("current_task_id()"), id);
  {
    // The object marks the task as writing only while it lives, so the closing brace is part of
    // the test. Both snippets call get_task_info again to get fresh values.
    const DatabaseWriting writing(SetUpTestProfile(ctx, {}));
    EXPECT_EQ(Run("get_task_info('volatile.tasks'); volatile.tasks." + id + ".writing_db"), "true");
  }
  EXPECT_EQ(Run("get_task_info('volatile.tasks'); volatile.tasks." + id + ".writing_db"), "false");

  // The number in the file name is what a script passes to get_progress_info. Tasks 5 and 7 have a
  // file; task 6 has none, which gives exists = false and no error.
  WriteIpcFile("Task-5-Progress.cfg", "progress = { label = \"x\" step = { 0 = { \"value\" = 3 } } }");
  EXPECT_EQ(Run("get_progress_info(5, 'volatile.p'); volatile.p.label . volatile.p.step.0.value . volatile.p.exists"),
            "x3true");
  WriteIpcFile("Task-7-Progress.cfg", "progress = { error_message = \"full\" error_traceback = \"\" }");
  EXPECT_EQ(Run("get_progress_info(7, 'volatile.f'); volatile.f.error_message"), "full");
  EXPECT_EQ(Run("get_progress_info(6, 'volatile.q'); volatile.q.exists"), "false");
  EXPECT_FALSE(ctx.State<TaskState>().cleanTempFoldersAtEnd);
}

TEST_F(TaskBuiltins, ScriptsDriveTheProgressMeter) {
  // Takes no context, so the last line of the test has to switch it off again for the tests that
  // follow.
  EnableThreads();
  // Without a preceding set_progress_info the meter calls do nothing: they neither fail nor create
  // a progress object.
  Run("start_progress_meter_step('a'); set_progress_meter_position(1)");
  EXPECT_EQ(FindTaskProgress(ctx), nullptr);
  // Position 10 of a max_value of 40 in the only step gives 25.00 below. The position may also be
  // a string with decimals.
  Run("volatile.i.label = 'Work'; volatile.i.step.0.operation = 'a'; volatile.i.step.0.label = 'A';"
      "volatile.i.step.0.value = 0; volatile.i.step.0.max_value = 40; set_progress_info('volatile.i');"
      "start_progress_meter_step('a'); set_progress_meter_position('10.0'); set_progress_meter_description('b')");
  // With the pointer gone, the values read next cannot come from this object in memory.
  ctx.State<TaskState>().progress = nullptr;  // as when the run ends with an error
  Run("get_progress_info(current_task_id(), 'volatile.p')");
  EXPECT_EQ(Run("volatile.p.label . volatile.p.progress_meter_position . volatile.p.step.0.suboperation_description"),
            "Work25.00b");
  EnableThreads(false);
}

TEST_F(TaskBuiltins, ScriptsRunProgramsWithExactArguments) {
  const std::string file = installation + "out";
  // After -c and the command, sh takes the next argument as $0, here the output file, and the one
  // after it as $1. The two spaces, the quote, the dollar sign and the semicolon would not survive
  // a second parsing by a shell.
  Run("volatile.arguments.0 = '-c'; volatile.arguments.1 = 'printf %s \"$1\" > \"$0\"; exit 3';"
      "volatile.arguments.2 = '" +
      file + "'; volatile.arguments.3 = \"a  '$x;\";");
  // The result is the raw wait status, with the exit code in the high byte: 3 * 256 = 768.
  EXPECT_EQ(Run("exec('/bin/sh', 'volatile.arguments', true)"), "768");
  EXPECT_EQ(installation.Read("out"), "a  '$x;");
}

TEST_F(TaskBuiltins, TheSummaryOfABuildIsKept) {
  AddShippedData(ctx, "language/english/lang_admin", ctx.processState.currentLanguage);
  TaskState& state = ctx.State<TaskState>();
  state.logEntriesAccepted = 12;
  GetTaskProgress(ctx).AddLogLines(1234567);
  ReportBuildSummary(ctx, true, "");
  const std::string summary = state.lastOperationResult;
  EXPECT_THAT(summary, testing::EndsWith("Entries added: 12, from 1,234,567 lines (0 B)."));
  EXPECT_THAT(installation.Read("TaskLog"), testing::HasSubstr("\tRESULT\t"));
  ReportBuildSummary(ctx, false, "");
  EXPECT_EQ(Run("volatile.no_data_found"), "false");
  // No accepted entries is what turns no_data_found to true; with 12 it was false.
  state.logEntriesAccepted = 0;
  // Looks like script code on purpose: it has to reach the node literally, without being
  // evaluated.
  state.logSourceDescription = "from $x{=1=}";
  ReportBuildSummary(ctx, false, "");
  EXPECT_EQ(Run("volatile.no_data_found . volatile.LOG_SOURCE_DESCRIPTION"), "truefrom $x{=1=}");
  EndTaskProgress(ctx);
}

}  // namespace
