/*
 * Tests how a task tells of its progress and how it is stopped. The first tests work on values in
 * memory: steps are declared and begun, a snapshot of them is formatted, and the text is parsed
 * again as a reader would do it. The Reporting tests use real task files, a thread and child
 * processes, whose exit status tells the result. They change global switches, which their fixture
 * puts back.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/errors.h"
#include "base/system_facts.h"
#include "base/threads.h"
#include "config/cfg_reader.h"
#include "config/config_node.h"
#include "config/ipc_files.h"
#include "config/node_access.h"
#include "config/task_files.h"
#include "installation.h"
#include "support/wait_for.h"
#include "tasks/error_report.h"
#include "tasks/progress_file.h"
#include "tasks/safe_points.h"
#include "tasks/task_list.h"
#include "tasks/task_progress.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

constexpr time_t start = 1'000'000;

// One word per step, each followed by a blank: "*" for the current one, "+" for one whose end lies
// after its start. A step that ends in the second it began thus gets no mark.
std::string Describe(ProgressSteps& steps) {
  std::string text;
  for (const ProgressStep& step : steps.All()) {
    text += &step == steps.Current() ? "*" : step.endTime > step.startTime ? "+" : "";
    text += step.name;
    text += ' ';
  }
  return text;
}

TEST(ProgressSteps, TheListFollowsTheTask) {
  const struct {
    std::vector<const char*> declared, begun;
    const char* expected;  // "+" has ended, "*" is current
  } cases[] = {
      {{"a", "b", "c"}, {"b", "c"}, "a +b *c "},
      {{"a", "b"}, {"a", "x"}, "+a *x b "},
      {{"a", "b"}, {"x"}, "*x a b "},
      {{"a", "b", "a", "b"}, {"a", "b", "a"}, "+a +b *a b "},  // each run of an operation has an entry of its own
      {{}, {"a", "b", "a"}, "*a +b a "},
  };
  for (const auto& test : cases) {
    ProgressSteps steps;
    for (const char* name : test.declared) steps.Define(name, "");
    if (!test.declared.empty()) steps.SetDefined();
    time_t now = start;
    // Each step begins a second later, so that the one before it has a length. With a, b, c
    // declared and b, c begun, b lasts from 1'000'000 to 1'000'001, c is current and a was never
    // begun: "a +b *c ".
    for (const char* name : test.begun) steps.Begin(name, "", 10, now++);
    EXPECT_EQ(Describe(steps), test.expected);
  }
}

class ProgressFile : public testing::Test {
 protected:
  // The first step took 90 of the 100 seconds. The second is at 50 of 200: 25% in 10 seconds, so
  // the other 150 need 30 more at 5 a second. The third has not begun.
  ProgressFile() {
    snapshot.startTime = start;
    snapshot.now = start + 100;
    for (const char* name : {"reading_log_data", "second", "third"}) snapshot.steps.Define(name, "The label");
    snapshot.steps.SetDefined();
    snapshot.steps.Begin("reading_log_data", "", 10, start);
    snapshot.steps.Begin("second", "", 200, start + 90);
    snapshot.steps.Current()->value = 50;
  }
  // The file as the pages read it.
  ConfigNode* Read() {
    ConfigNode* node = AddSubnode(ctx.processState.root, "progress");
    ParseConfigText(node, FormatProgressFile(snapshot), "progress");
    return node;
  }

  TestInstallation installation;
  RunContext& ctx = installation.ctx;
  ProgressSnapshot snapshot;
};

TEST_F(ProgressFile, TellsHowFarTheTaskIs) {
  ConfigNode* progress = Read();
  // The steps do not weigh alike in the meter: their plain mean would be (100 + 25 + 0) / 3 =
  // 41.67, not 82.50.
  const std::pair<const char*, const char*> expected[] = {
      {"progress_meter_position", "82.50"}, {"number_of_steps", "3"},        {"current_step", "1"},
      {"step.0.percent_complete", "100.0"}, {"step.0.time_elapsed", "90"},   {"step.1.value", "50"},
      {"step.1.percent_complete", "25.00"}, {"step.1.time_remaining", "30"}, {"step.2.percent_complete", "0.0"},
  };
  for (const auto& [path, value] : expected) EXPECT_STREQ(GetNodeString(progress, path), value) << path;

  snapshot.steps = {};
  progress = Read();
  EXPECT_STREQ(GetNodeString(progress, "progress_meter_position"), "0.00");
  EXPECT_STREQ(GetNodeString(progress, "step.0.label"), "none");
}

TEST_F(ProgressFile, IsReadableWhateverTheTextsHold) {
  for (const char* text : {"\"quoted\"", "C:\\logs\\", "two\nlines", "} # step", "{", "it's", "", "# ` ;", "\\\""}) {
    snapshot.label = snapshot.errorMessage = snapshot.errorTraceback = text;
    snapshot.hasError = true;
    snapshot.steps.Current()->description = snapshot.steps.Current()->label = text;
    ConfigNode* progress = Read();
    for (const char* path :
         {"label", "error_message", "error_traceback", "step.1.label", "step.1.suboperation_description"}) {
      EXPECT_STREQ(GetNodeString(progress, path), text) << path;
    }
    // A text that broke out of its quotes would damage what comes after it, so the next step is
    // read too.
    EXPECT_STREQ(GetNodeString(progress, "step.2.label"), "The label");
  }
}

TEST_F(ProgressFile, ShowsLogDataWhereItIsRead) {
  EXPECT_EQ(Read()->GetSubnodeByPath("details")->GetSubnodeCount(), 0u);
  snapshot.showLogDetails = true;
  // More than 32 bits can hold, which end at 4'294'967'295.
  snapshot.logLines = 5'000'000'000;
  snapshot.logBytes = 1000;
  ConfigNode* details = Read()->GetSubnodeByPath("details");
  EXPECT_EQ(details->GetSubnodeCount(), 8u);  // nothing was downloaded
  EXPECT_STREQ(GetNodeString(details, "log_lines_processed.value"), "5000000000");
  // 1000 bytes in the 100 seconds since the task began, not in the 90 that the reading step took.
  EXPECT_STREQ(GetNodeString(details, "average_log_bytes_per_second.value"), "10");
}

TEST_F(ProgressFile, TheTerminalLineFillsItsWidth) {
  const std::string line = FormatProgressLine(snapshot, 79);
  EXPECT_EQ(line.size(), 79u);
  EXPECT_THAT(line, StartsWith("The label "));
  // The bar has 20 places, and 82.5% of them are 16.5: 16 full ones and a half one, shown as "-".
  // The 100 seconds so far read as 1:40.
  EXPECT_THAT(line, HasSubstr(" [################-   ] 82.50%  00:01:40E "));

  // A description takes the place of the label. When it is too long, its middle is left out and
  // both ends stay.
  snapshot.steps.Current()->description = "/var/log/a/very/long/path/to/some/log/file.log";
  EXPECT_THAT(FormatProgressLine(snapshot, 79), StartsWith("/var/log/a/very/...some/log/file.log  ["));
  // The escape character becomes "?", so that a file name cannot steer the terminal.
  snapshot.steps.Current()->description = "\x1b[2Jlog";
  EXPECT_THAT(FormatProgressLine(snapshot, 79), StartsWith("?[2Jlog "));
  EXPECT_EQ(FormatProgressLine(snapshot, 200).size(), 200u);
}

class Reporting : public testing::Test {
 protected:
  Reporting() {
    EnableThreads();
    processSwitches.background = true;  // no progress lines among those of the tests
  }
  ~Reporting() override {
    processSwitches.background = false;
    EnableThreads(false);
    taskRequests.cancel = false;
  }

  TestInstallation installation;
  RunContext& ctx = installation.ctx;
};

TEST_F(Reporting, AnErrorStandsInTheFileWhenItIsRaised) {
  GetTaskProgress(ctx);
  DefineProgressSteps(ctx, {"a", "b"});
  StartProgressStep(ctx, "a", 10);
  const std::string file = "IPC/Task-" + std::to_string(getpid()) + "-Progress.cfg";
  // Whoever looks in between finds a whole file.
  std::atomic<bool> done = false;
  std::thread reader([&] {
    while (!done) {
      const std::string text = installation.files.Read(file);
      EXPECT_TRUE(text.empty() || text.ends_with("} # progress\n")) << text;
    }
  });
  for (int i = 0; i < 200; i++) {
    // Up to 199 * 50 = 9'950 quotes, so the file changes its length from write to write and a
    // half-written one would show.
    const std::string message = "Error " + std::to_string(i) + std::string(i * 50, '"');
    ReportError(ctx, Error(message));
    EXPECT_THAT(installation.files.Read(file), HasSubstr("Error " + std::to_string(i)));
  }
  done = true;
  reader.join();
}

TEST_F(Reporting, ACancelledTaskEndsAtItsNextSafePoint) {
  const pid_t task = StartProcess([&] {
    GetTaskProgress(ctx);
    try {
      for (;; SleepMilliseconds(1)) StopIfCancelled();
    } catch (const EndOfRun&) {
      return 0;
    }
  });
  const std::string id = std::to_string(task);
  // CancelTask leaves no request for a task that does not run, as the end of this test shows, so
  // the task must have registered first.
  EXPECT_TRUE(WaitFor([&] { return IsTaskRunning(task); }));
  CancelTask(id);
  EXPECT_EQ(WaitForProcess(task), 0);
  EXPECT_FALSE(installation.Exists("IPC/Task-" + id + ".cancel"));
  CancelTask(id);  // the task is gone
  EXPECT_FALSE(installation.Exists("IPC/Task-" + id + ".cancel"));
  // The id becomes part of a file name, and this one would lead out of the directory.
  EXPECT_THROW(CancelTask("../1"), Error);
}

TEST_F(Reporting, ATaskThatLosesItsMasterFinishesWhatItWrites) {
  const pid_t task = StartProcess([&] {
    // A process that has ended and been waited for gives the id of a master that is gone.
    const pid_t master = StartProcess([] { return 0; });
    WaitForProcess(master);
    GetTaskProgress(ctx);
    NoForcedEnd writing;
    SetMasterProcessId(master);
    // Waits inside the protected writing until the request is noticed. _exit skips the
    // destructors, so 7 can only come from within it.
    _exit(WaitFor(IsCancelRequested) ? 7 : 0);
    return 0;
  });
  EXPECT_EQ(WEXITSTATUS(WaitForProcess(task)), 7);
}

TEST_F(Reporting, TheEndSignalWaitsForWhatIsBeingWritten) {
  const pid_t task = StartProcess([&] {
    HoldBackEndSignal();
    {
      const NoForcedEnd writing;
      raise(SIGTERM);
      if (!IsEndSignalHeldBack(getpid())) return 1;
    }
    if (IsEndSignalHeldBack(getpid())) return 2;
    raise(SIGTERM);
    return 3;
  });
  // The raw wait status: a process killed by a signal gives the number of the signal, while a
  // return of 3 would give 3 * 256 = 768.
  EXPECT_EQ(WaitForProcess(task), SIGTERM);
}

}  // namespace
