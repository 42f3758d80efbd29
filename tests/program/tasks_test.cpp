// Tasks that run on their own: scheduled, watched, cancelled and killed.

#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "program/program_test.h"

using testing::HasSubstr;
using testing::Not;

namespace {

class TasksTest : public ProgramTest {
 protected:
  // Everything in an entry of the schedule but its actions, for one that is always due.
  const std::string always = " disabled = false month = * day = * hour = * minute = * ";

  // Does what ends a task, and waits for the end of its process.
  void EndTask(const std::string& id, const std::function<void()>& end) {
    // The id of a task is that of its process. The descriptor is opened before `end` runs, so that
    // the wait is for this very process even if its number is given away again; poll finds it
    // readable once the process has ended.
    pollfd process = {static_cast<int>(syscall(SYS_pidfd_open, std::stoi(id), 0)), POLLIN, 0};
    end();
    EXPECT_EQ(poll(&process, 1, 300'000), 1) << "task " << id << " goes on";
    close(process.fd);
  }
  size_t Count(const std::string& path, const std::string& text) {
    // A file that is not there yet counts as empty, so that WaitFor can ask from the start.
    const std::string contents = Exists(path) ? ReadFile(path) : "";
    size_t count = 0;
    for (size_t at = contents.find(text); at != contents.npos; at = contents.find(text, at + 1)) count++;
    return count;
  }
};

TEST_F(TasksTest, DueEntriesRunAndHidePasswords) {
  // The pattern web* fits two of the three profiles, so note_mail must not appear.
  for (const char* name : {"web_one", "web_two", "mail"}) AddProfile(name);
  AddAction("note", "write_file('" + logAnalysisInfo + "note_' . internal.profile_name, 'x')");
  WriteFile("schedule.cfg", "schedule = { broken = { } first = {" + always +
                                "actions = { 0 = { type = note profile = pattern:web* "
                                "options = { preferences.email.smtp_password = x1secretx1 } }"
                                " 1 = { type = run_command command = \"echo --password x1secretx1 >> " +
                                logAnalysisInfo + "Output\" } } } }");
  const RunResult result = Run({"-scheduler"}, {"KORVANE_MESSAGE_LOGGING=1"});
  EXPECT_EQ(result.status, 255);
  EXPECT_THAT(result.errors, HasSubstr("The job 'broken' never runs"));
  EXPECT_EQ(result.output, "") << "cron would mail it";
  // The scheduler may return before its tasks are done, so the files are looked at only after this
  // line.
  ASSERT_TRUE(WaitFor([&] { return Count("TaskLog", "END_TASK\trun_scheduler_task") == 1; }));
  EXPECT_TRUE(Exists("note_web_one") && Exists("note_web_two") && !Exists("note_mail"));
  EXPECT_EQ(ReadFile("Output"), "--password x1secretx1\n");
  for (const std::string& file : Files()) {
    // These two have to hold the password: one is the test's own input, the other what the command
    // was told to write.
    if (file == "schedule.cfg" || file == "Output") continue;
    EXPECT_THAT(ReadFile(file), Not(HasSubstr("x1secretx1"))) << file;
  }
}

TEST_F(TasksTest, AFailedChildTellsItsParentWhy) {
  WriteFile(
      "schedule.cfg",
      "schedule = { job = { actions = { a = { type = build_database profile = nosuch } b = { type = list_profiles "
      "} } } }");
  // The results lie under the name of the action, then under the profile, or `noprofile` where the
  // action has none. Action b still runs after a has failed, and gives 0.
  AddAction("run",
            "node r = run_task('schedule.job'); @r{'a'}{'nosuch'}{'error_message'} . @r{'b'}{'noprofile'}{'retval'}");
  const RunResult result = Run({"-a", "run"});
  EXPECT_EQ(result.status, 0);
  EXPECT_THAT(result.output, testing::ContainsRegex("unknown profile 'nosuch'.*0"));
}

TEST_F(TasksTest, ARunningTaskIsSeenAndCancelledAndMissedWhenItIsKilled) {
  AddProfile("site");
  // 300,000 steps of a millisecond or more take at least five minutes, so the task is still at
  // work when the test ends it.
  AddAction("work", "int i; for (i = 0; i < 300000; i++) (set_progress_meter_position(i); sleep_milliseconds(1))");
  WriteFile("schedule.cfg", "schedule = { job = {" + always + "actions = { 0 = { type = work profile = site } } } }");
  const auto start = [&] {
    // Compares with the count from before, since the log keeps the lines of earlier tasks.
    const size_t before = Count("TaskLog", "BEGIN_TASK\twork");
    std::filesystem::remove(logAnalysisInfo + "IPC/LastSchedulerPass");  // as if a new minute had begun
    Run({"-scheduler"});
    EXPECT_TRUE(WaitFor([&] { return Count("TaskLog", "BEGIN_TASK\twork") > before; }));
  };
  // The id of the task that works for the profile, if there is one.
  const std::string findTask =
      "get_task_info('volatile.tasks'); node t; string id; foreach t 'volatile.tasks' "
      "(if (@t{'active'} and ?(t . '.profile') and @t{'profile'} eq 'site') then id = node_name(t)); id";
  start();
  const std::string cancelled = Evaluate(findTask);
  ASSERT_NE(cancelled, "");
  EXPECT_EQ(Evaluate("get_progress_info(" + cancelled + ", 'volatile.p'); volatile.p.task_id"), cancelled);
  EndTask(cancelled, [&] { Evaluate("cancel_task(" + cancelled + ")"); });
  EXPECT_THAT(ReadFile("TaskLog"),
              testing::ContainsRegex("ERROR\twork\tsite\t[^\n]*The task was cancelled before it was done\\."));
  EXPECT_EQ(Evaluate(findTask), "");

  start();
  const std::string killed = Evaluate(findTask);
  ASSERT_NE(killed, "");
  // SIGKILL leaves the task no chance to log its end, so the list of tasks has to notice by itself
  // that the process is gone.
  EndTask(killed, [&] { kill(std::stoi(killed), SIGKILL); });
  EXPECT_EQ(Evaluate(findTask), "");
  // Neither the cancelled task nor the killed one has come to its regular end.
  EXPECT_EQ(Count("TaskLog", "END_TASK\twork"), 0u);
}

TEST_F(TasksTest, ACancelledJobCancelsItsStep) {
  AddProfile("site");
  AddAction("work", "int i; for (i = 0; i < 300000; i++) (set_progress_meter_position(i); sleep_milliseconds(1))");
  WriteFile("schedule.cfg", "schedule = { job = {" + always + "actions = { 0 = { type = work profile = site } } } }");
  Run({"-scheduler"});
  ASSERT_TRUE(WaitFor([&] { return Count("TaskLog", "BEGIN_TASK\twork") == 1; }));
  // Cancels the process of the job, not that of its action, whose end then shows in the log below.
  Evaluate("get_job_outcome('job', 'volatile.outcome'); cancel_task(volatile.outcome.task_id)");
  ASSERT_TRUE(WaitFor([&] { return Count("JobOutcomes/job.outcome.cfg", "state = \"cancelled\"") == 1; }));
  EXPECT_THAT(ReadFile("TaskLog"), testing::ContainsRegex("ERROR\twork\tsite\t[^\n]*The task was cancelled"));
}

TEST_F(TasksTest, WhatACommandLeavesRunningGoesOnWithoutTheJob) {
  // The command leaves a shell behind that waits for `go`, made only after the job has returned.
  // Its last `echo` runs only if the one to standard error worked, so `after` also shows that this
  // stream can still be written.
  WriteFile("schedule.cfg",
            "schedule = { job = { actions = { 0 = { type = run_command command = \"cd " + logAnalysisInfo +
                "; (until [ -e go ]; do sleep 0.1; done; echo on >&2 && echo > after) >/dev/null &\" } } } }");
  Output({"-a", "run_scheduler_task", "-tnn", "job"});
  WriteFile("go", "");
  EXPECT_TRUE(WaitFor([&] { return Exists("after"); }));
}

TEST_F(TasksTest, AJobWhoseCommandNeverEndsRunsOnceUntilItIsCancelled) {
  // The shell writes its process number to `started`, one line for each run, then hangs in a
  // pipeline for ten minutes.
  WriteFile("schedule.cfg",
            "schedule = { hang = {" + always + "actions = { 0 = { type = run_command command = \"echo $$ >> " +
                logAnalysisInfo + "started; sleep 600 | sleep 601\" } 1 = { type = run_command command = \"touch " +
                logAnalysisInfo + "after\" } } } other = {" + always +
                "actions = { 0 = { type = run_command command = \"touch " + logAnalysisInfo + "other\" } } } }");
  Run({"-scheduler"});
  ASSERT_TRUE(WaitFor([&] { return Count("started", "\n") == 1 && Exists("other"); }));
  const RunResult second = Run({"-a", "run_scheduler_task", "-tnn", "hang"});
  EXPECT_EQ(second.status, 255);
  EXPECT_THAT(second.errors, HasSubstr("its last run still goes on"));

  const std::string outcome = "get_job_outcome('hang', 'volatile.outcome'); volatile.outcome.";
  // Evaluate prints the `true` of get_job_outcome right before the state.
  ASSERT_EQ(Evaluate(outcome + "state"), "truerunning");
  Evaluate(outcome + "state; cancel_task(volatile.outcome.task_id)");
  EXPECT_TRUE(WaitFor([&] { return Evaluate(outcome + "state") == "truecancelled"; }));
  // The shell's number is also that of its process group. Signal 0 only asks, and fails when no
  // process is left in the group, neither the shell nor its two sleeps.
  const pid_t group = std::stoi(ReadFile("started"));
  EXPECT_TRUE(WaitFor([&] { return kill(-group, 0) != 0; })) << "what the command has started goes on";
  EXPECT_EQ(Count("started", "\n"), 1u);
  EXPECT_FALSE(Exists("after"));
}

}  // namespace
