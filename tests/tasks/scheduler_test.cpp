/*
 * Tests when jobs become due, which processes they start and what they wait for. The scheduler
 * gets times made up by the test, and a process it starts is a copy of this program that appends
 * its arguments to the file "calls", whose lines are then compared. The time of the last pass is
 * kept in memory and in IPC/LastSchedulerPass. A test that has made passes sets the one in memory
 * to 0 before it relies on the file.
 */
#include "tasks/scheduler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <sstream>
#include <thread>

#include "base/errors.h"
#include "base/file_lock.h"
#include "base/system_facts.h"
#include "config/cfg_reader.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/task_files.h"
#include "installation.h"
#include "support/error_of.h"
#include "tasks/background_task.h"
#include "tasks/jobs.h"
#include "tasks/task_state.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class Scheduler : public testing::Test {
 protected:
  Scheduler() {
    for (const std::string name : {"default_profile", "site1", "site10", "web"}) {
      installation.files.Write("profiles/" + name + ".cfg", name + " = { }\n");
    }
  }
  ConfigNode* Parse(const std::string& text) {
    ConfigNode* node = AddSubnode(ctx.processState.volatileNode, "entry");
    ParseConfigText(node, "entry = { " + text + " }", "entry");
    return node;
  }
  // How the processes were called that have been started, when there are so many.
  std::vector<std::string> WaitForCalls(size_t count) {
    std::vector<std::string> calls;
    // Processes write when they get to it, so the whole file is read anew every 10 ms, for at most
    // 30'000 * 10 ms = 5 minutes. After that the list comes back short and the caller's comparison
    // fails. Calls beyond the count are returned too if they are there in time.
    for (int i = 0; i < 30000 && calls.size() < count; i++) {
      SleepMilliseconds(10);
      calls.clear();
      std::istringstream lines(installation.files.Read("calls"));
      for (std::string line; std::getline(lines, line);) calls.push_back(line);
    }
    return calls;
  }

  TestInstallation installation;
  RunContext& ctx = installation.ctx;
};

TEST_F(Scheduler, EntriesAreDueInTheirMinute) {
  // tm counts months from 0, so 9 is October, the "10" of the entries, and weekdays from Sunday as
  // 0. The second time keeps the 15th and differs only in its weekday.
  tm tuesday = {.tm_min = 5, .tm_hour = 0, .tm_mday = 15, .tm_mon = 9, .tm_wday = 2};
  tm sunday = tuesday;
  sunday.tm_wday = 0;
  const struct {
    const char *month, *day, *hour, *minute;
    bool onTuesday, onSunday;
  } cases[] = {
      {"*", "*", "*", "*", true, true},         {"10", "15", "0", "5", true, true},
      {"10", "TuesDay", "0", "5", true, false}, {"9", "*", "*", "*", false, false},
      {"*", "14", "*", "*", false, false},      {"*", "*", "1", "*", false, false},
      {"*", "*", "*", "6", false, false},       {"", "*", "*", "*", false, false},
      {"*", "0", "*", "*", false, true},        {"*", "someday", "*", "*", false, true},
      {"*", "*", "", "*", true, true},
  };
  for (const auto& test : cases) {
    // The quotes let a value be empty. An empty month is never due here, whereas an empty hour
    // fits the hour 0 of both times. A word that names no weekday acts like "0", Sunday.
    const std::string text = std::string("month = \"") + test.month + "\" day = \"" + test.day + "\" hour = \"" +
                             test.hour + "\" minute = \"" + test.minute + "\"";
    ConfigNode* entry = Parse(text);
    EXPECT_EQ(IsDue(entry, tuesday), test.onTuesday) << text;
    EXPECT_EQ(IsDue(entry, sunday), test.onSunday) << text;
    SetNodeBool(entry, "disabled", true);
    EXPECT_FALSE(IsDue(entry, tuesday));
  }
}

TEST_F(Scheduler, DueEntriesStartOnceAlsoAfterABrokenOne) {
  const std::string always = "disabled = false month = * day = * hour = * minute = * ";
  installation.files.Write("schedule.cfg", "schedule = { broken = { disabled = false month = * } off = { " + always +
                                               " disabled = true } first = { " + always + " } second = { " + always +
                                               " } }");
  // 1'728'950'700 is a multiple of 60, so the three times lie in one minute: the first makes a
  // pass, the others return nothing.
  for (const time_t second : {0, 30, 59}) {
    EXPECT_EQ(RunScheduler(ctx, 1'728'950'700 + second), second == 0 ? "$lang_messages.ERROR_JOB_WITHOUT_TIME" : "");
  }
  const std::string outcome = installation.files.Read("JobOutcomes/broken.outcome.cfg");
  EXPECT_THAT(outcome, HasSubstr("ERROR_JOB_WITHOUT_TIME"));
  ctx.State<TaskState>().lastSchedulerPass = 0;  // as in a server that starts again
  RunScheduler(ctx, 1'728'950'759);
  // Still one call for each job, although the memory was cleared within the same minute: the time
  // on disk remains. The processes run side by side, so their order is open.
  EXPECT_THAT(WaitForCalls(2),
              testing::UnorderedElementsAre(
                  "background|-a|run_scheduler_task|-volatile.task_originator|run_scheduler_task|tnn|first",
                  "background|-a|run_scheduler_task|-volatile.task_originator|run_scheduler_task|tnn|second"));
}

// Sets the time zone of the whole process while it exists. tzset makes the C library read TZ again
// after each change.
class ScopedTimeZone {
 public:
  explicit ScopedTimeZone(const char* name) {
    setenv("TZ", name, 1);
    tzset();
  }
  ~ScopedTimeZone() {
    unsetenv("TZ");
    tzset();
  }
};

// Passes between two times, and how often each job runs: 2:00 is left out in spring and comes twice in autumn.
TEST_F(Scheduler, WhatWasDueSinceTheLastPassRunsOnce) {
  // One hour ahead of UTC, with summer time from the last Sunday of March at 2:00 to the last
  // Sunday of October at 3:00. Spelled out like this, it needs no time zone database.
  const ScopedTimeZone berlin("CET-1CEST,M3.5.0,M10.5.0/3");
  installation.files.Write("schedule.cfg",
                           "schedule = { night = { disabled = false month = * day = * hour = 2 minute = 0 }"
                           " hourly = { disabled = false month = * day = * hour = * minute = 0 } }");
  constexpr time_t spring = 1'711'846'800, autumn = 1'729'987'200;  // 2:00 CET and 2:00 CEST
  // In the first case hours begin at 0, 3'600 and 7'200 seconds after the mark, so "hourly" runs 3
  // times, and "night" once though no clock showed 2:00. In the second a single pass, at 79'400,
  // makes up for all that was missed with one run each. The fourth starts behind the first 2:00 of
  // autumn, and the second 2:00 brings no other night run.
  const struct {
    time_t from, to, step;
    size_t nights, hours;
  } cases[] = {
      {spring - 600, spring + 7'200, 60, 1, 3},       // awake
      {spring - 600, spring + 86'400, 80'000, 1, 1},  // asleep
      {autumn - 600, autumn + 7'200, 60, 1, 3},
      {autumn + 60, autumn + 3'600, 3'540, 0, 1},
      {autumn + 86'400, autumn + 30 * 86'400, 29 * 86'400, 1, 1},
  };
  // The file "calls" grows through all cases, so the expected numbers are sums as well.
  size_t nights = 0, hours = 0;
  for (const auto& test : cases) {
    ctx.State<TaskState>().lastSchedulerPass = 0;
    installation.files.Write("IPC/LastSchedulerPass", std::to_string(test.from) + "\n");
    // The time in the file counts as a pass already made, so the first one here comes a step
    // later.
    for (time_t now = test.from + test.step; now <= test.to; now += test.step) RunScheduler(ctx, now);
    nights += test.nights;
    hours += test.hours;
    const auto calls = WaitForCalls(nights + hours);
    const auto count = [&](const char* job) {
      return std::ranges::count_if(calls, [&](const std::string& call) { return call.ends_with(job); });
    };
    EXPECT_EQ(count("night"), nights) << test.from;
    EXPECT_EQ(count("hourly"), hours) << test.from;
  }
}

// Else no job runs until that time has come.
TEST_F(Scheduler, AClockThatWasInTheFutureHoldsBackNothing) {
  constexpr time_t due = 1'728'957'600;  // 2:00
  installation.files.Write("schedule.cfg", "schedule = { night = { month = * day = * hour = 2 minute = 0 } }");
  installation.files.Write("IPC/LastSchedulerPass", std::to_string(due + 365 * 86'400) + "\n");
  RunScheduler(ctx, due);
  EXPECT_EQ(WaitForCalls(1).size(), 1u);
}

TEST_F(Scheduler, AnInterruptedJobStartsAgainWithTheServer) {
  // February has no 31st, so these entries start only if the scheduler takes them up again.
  const std::string never = "month = 2 day = 31 hour = 0 minute = 0";
  installation.files.Write("schedule.cfg", "schedule = { a = { " + never + " } b = { " + never + " } c = { " + never +
                                               " disabled = true } d = { " + never + " } }");
  for (const char* job : {"a", "b", "c"}) {
    installation.files.Write("JobOutcomes/" + std::string(job) + ".outcome.cfg",
                             "outcome = { state = running task_id = 7 }");
  }
  // The lock shows that b is still at work. As c is disabled and d has no outcome, only a is left
  // to start again, and just once in three passes.
  const FileLock stillRuns(GetJobLockPath("b"));
  for (const time_t minute : {0, 1, 2}) RunScheduler(ctx, 1'728'957'600 + 60 * minute);
  // Gives the wait below a second call to end on, started after whatever the passes before have
  // started.
  installation.files.Write("schedule.cfg", "schedule = { last = { month = * day = * hour = * minute = * } }");
  RunScheduler(ctx, 1'728'957'600 + 180);
  EXPECT_THAT(WaitForCalls(2), testing::UnorderedElementsAre(HasSubstr("|resumed_job|tnn|a"), HasSubstr("tnn|last")));
}

TEST_F(Scheduler, WhatWasDueWhileTheFileWasDamagedRunsLater) {
  constexpr time_t due = 1'728'957'600;  // 2:00
  const std::string job = "schedule = { night = { month = * day = * hour = 2 minute = 0 }";
  installation.files.Write("schedule.cfg", job);
  installation.files.Write("IPC/LastSchedulerPass", std::to_string(due - 60) + "\n");
  EXPECT_NE(ErrorOf([&] { RunScheduler(ctx, due); }), "no error");
  EXPECT_EQ(RunScheduler(ctx, due + 1), "") << "once a minute is enough";
  installation.files.Write("schedule.cfg", job + " }");
  // The failed pass did not count as the last one, so the job that was due an hour ago is made up
  // for.
  RunScheduler(ctx, due + 3'600);
  EXPECT_EQ(WaitForCalls(1).size(), 1u);
}

TEST_F(Scheduler, AnEntryRunsItsActionsForEachProfile) {
  // The pattern "site?" fits site1 but not site10, and "broken" has no type. The option "status"
  // has no dash, so it is only recorded and the process still ends with 0.
  ConfigNode* entry = Parse(
      "actions = {"
      " all = { type = update_database profile = * extra_options = none }"
      " some = { type = build_database profile = pattern:site? language = german options = { status = 3 } }"
      " broken = { profile = web }"
      " none = { type = list_profiles extra_options = \"-x 'a b'\" }"
      " command = { type = run_command command = \"printf '%s|' > " +
      installation.files.Path() + "printed\" extra_options = \"'a b' $HOME\" } }");
  ConfigNode* results = AddSubnode(ctx.processState.volatileNode, "results");
  EXPECT_EQ(RunScheduledTask(ctx, entry, results).size(), 1u) << "the broken one";
  const std::string pid = "background|-volatile.parent_pid|" + std::to_string(getpid());
  const std::string origin = "|-volatile.task_originator|volatile.entry.actions.";
  // The order is fixed, as one process ends before the next one starts. Options become pairs of
  // words behind the origin, and the quoted 'a b' stays one word.
  EXPECT_THAT(WaitForCalls(5),
              ElementsAre(pid + "|-p|site1|-a|update_database" + origin + "all",
                          pid + "|-p|site10|-a|update_database" + origin + "all",
                          pid + "|-p|web|-a|update_database" + origin + "all",
                          pid + "|-p|site1|-a|build_database" + origin + "some|status|3|command_line.language|german",
                          pid + "|-a|list_profiles" + origin + "none|-x|a b"));
  EXPECT_EQ(GetNodeInt(results, "some.site1.retval"), 0);
  // An action without a profile keeps its result under "noprofile"; a command leaves none.
  EXPECT_TRUE(results->HasSubnode("none.noprofile"));
  EXPECT_EQ(results->GetSubnodeByPath("command")->GetSubnodeCount(), 0u);
  // The extra words reach the shell quoted: 'a b' is one argument, and $HOME is not replaced.
  EXPECT_EQ(installation.files.Read("printed"), "a b|$HOME|");
  EXPECT_THAT(installation.files.Read("TaskLog"), HasSubstr("\tRUN_SCHEDULED_TASK\tbuild_database\tpattern:site?\t-"));
}

// An update that has waited in vain for another one has not failed.
TEST_F(Scheduler, AnUpdateByOthersIsEnough) {
  // Holding this lock makes task 7 look alive, so the outcome below counts as an update that is
  // still going on.
  const FileLock lock(GetTaskFilePath(7, TaskFile::Lock));
  installation.files.Write("Databases/site1/outcome.cfg",
                           "outcome = { action = update_database state = running task_id = 7 }");
  ConfigNode* entry =
      Parse("actions = { 0 = { type = update_database profile = site1 extra_options = \"-status 3\" } }");
  EXPECT_TRUE(RunScheduledTask(ctx, entry, nullptr).empty());
  // An update that ended after this action began makes up for its failure; one that ended a minute
  // before does not.
  for (const time_t ended : {time(nullptr) + 60, time(nullptr) - 60}) {
    installation.files.Write(
        "Databases/site1/outcome.cfg",
        "outcome = { action = update_database state = done ended = " + std::to_string(ended) + " }");
    EXPECT_EQ(RunScheduledTask(ctx, entry, nullptr).empty(), ended > time(nullptr));
  }
}

// Else a report that is mailed next lacks what the other one is just adding.
TEST_F(Scheduler, TheNextStepWaitsForTheUpdateOfAnotherJob) {
  installation.files.Write("Databases/web/outcome.cfg",
                           "outcome = { action = update_database state = running task_id = 7 }");
  auto lock = std::make_unique<FileLock>(GetTaskFilePath(7, TaskFile::Lock));
  std::thread other([&] {
    SleepMilliseconds(300);
    // Written before the lock goes, because the action that waits for the lock needs the file
    // right after.
    installation.files.Write("updated", "");
    lock.reset();
  });
  // The second action fails unless the file exists, so an empty result proves the wait.
  ConfigNode* entry =
      Parse("actions = { 0 = { type = update_database profile = web } 1 = { type = run_command command = \"test -e " +
            installation.files.Path() + "updated\" } }");
  EXPECT_TRUE(RunScheduledTask(ctx, entry, nullptr).empty());
  other.join();
}

// Else it mails the numbers of a later profile of that name to those who got them before.
TEST_F(Scheduler, AProfileThatIsDeletedLeavesItsJobs) {
  installation.files.Write("schedule.cfg", R"(schedule = {
    all = { actions = { 0 = { profile = "*" } 1 = { profile = web } 2 = { type = run_command } } }
    mine = { actions = { 0 = { profile = web } 1 = { profile = web } } }
    other = { actions = { 0 = { profile = site1 } } } })");
  // Both actions of "mine" are for web: the job keeps them but is switched off. "all" loses just
  // the one for web and stays on with "*" and the command.
  TakeProfileFromJobs(ctx, "web");
  const OwnedNode schedule(NewNode(ctx, nullptr, "schedule"));
  ReadConfigFromString(schedule.get(), installation.files.Read("schedule.cfg"), "schedule.cfg");
  const auto describe = [&](const char* job) {
    ConfigNode* node = schedule->FindSubnode(job);
    return std::to_string(node->FindSubnode("actions")->GetSubnodeCount()) +
           (OptionBool(node, "disabled", false) ? " off" : " on");
  };
  EXPECT_EQ(describe("all") + ", " + describe("mine") + ", " + describe("other"), "2 on, 2 off, 1 on");
}

// Else the report that is mailed next lacks what the others got this night.
TEST_F(Scheduler, MergedProfilesComeBehindTheOthers) {
  // It merges web, so it comes behind web in spite of its name. The profile that cannot be parsed
  // is still listed, in the order of names.
  installation.files.Write("profiles/all.cfg", "all = { database.meta.subprofiles.0.profile = web }");
  installation.files.Write("profiles/damaged.cfg", "damaged = {");
  const OwnedNode action(NewNode(ctx, nullptr, "action"));
  SetNodeString(action.get(), "profile", "*");
  EXPECT_THAT(GetProfilesOfAction(ctx, action.get()), ElementsAre("damaged", "site1", "site10", "web", "all"));
}

TEST(BackgroundTask, WordsAreSplitAtBlanksOutsideQuotes) {
  // Blanks in a row split once, and one at the start makes no empty word. Inside one kind of
  // quotes another is plain text.
  EXPECT_THAT(SplitArguments("a  b"), ElementsAre("a", "b"));
  EXPECT_THAT(SplitArguments(" a 'b c' \"it's\" `d`"), ElementsAre("a", "b c", "it's", "d"));
  // Quotes with nothing in them still make a word, and text that touches a quoted part belongs to
  // the same word.
  EXPECT_THAT(SplitArguments("'' x=\"a b\"c"), ElementsAre("", "x=a b", "c"));
}

}  // namespace
