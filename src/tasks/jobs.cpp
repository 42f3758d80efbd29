/*
 * Runs the actions of a job one after another, with a started task for each profile, and gathers
 * the reasons of failures instead of stopping at the first. RunScheduledTask leads through
 * RunScheduledAction and RunAction to RunForProfile or RunCommand, and an empty result means
 * success. An update that fails because another one is at work on the same database counts as
 * done, and later actions wait for that other one. The remaining functions derive the paths of a
 * job's outcome and locks from its name, tell its state from them, and edit the schedule.
 */
#include "tasks/jobs.h"

#include <sys/wait.h>

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "base/errors.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/profile_pattern.h"
#include "config/task_files.h"
#include "tasks/background_task.h"
#include "tasks/database_outcome.h"
#include "tasks/safe_points.h"
#include "tasks/task_log.h"
#include "tasks/task_state.h"

std::vector<sstring> GetProfilesOfAction(RunContext& ctx, ConfigNode* action) {
  const sstring profile = std::string(OptionText(action, "profile"));
  sstring pattern = GetProfilePattern(profile);
  // The mere presence of profile_is_pattern makes the name a pattern, whatever its value. A plain
  // name is returned unchecked, even an empty one, so that an action without a profile still runs
  // once.
  if (pattern.empty() && action->FindSubnode("profile_is_pattern")) pattern = profile;
  if (pattern.empty()) return {profile};
  ctx.processState.profiles->Unload();  // profiles may have been made since this process began
  return FindProfiles(ctx, pattern);
}

namespace {

constexpr std::string_view runCommand = "run_command";  // an action that only jobs know

// The full name of the action becomes the originator in the outcome. IsUpdatedByAnother relies on
// it to tell this action's own updates from others.
BackgroundTask DescribeAction(ConfigNode* action) {
  BackgroundTask task{.action = GetNodeString(action, "type"),
                      .options = action->FindSubnode("options"),
                      .extraArguments = std::string(OptionText(action, "extra_options")),
                      .originator = action->GetFullName(),
                      .foreground = true,
                      .independent = true};
  if (task.extraArguments == "none") task.extraArguments = "";
  const sstring language = std::string(OptionText(action, "language"));
  // The spaces on both sides keep these words apart from options before and after them.
  if (!language.empty()) task.extraArguments += " command_line.language " + language + " ";
  return task;
}

std::string DescribeMissingProfile(RunContext& ctx, std::string_view name) {
  return GetMessageText(ctx, "$lang_messages.ERROR_NO_PROFILE_FITS", {name});
}

// Takes a status as wait gives it, not an exit code. On Linux an exit with 2 arrives as 512 and
// gives "exit status 2", while a killed process arrives as 9 and gives "signal 9".
std::string DescribeStatus(int status) {
  if (WIFSIGNALED(status)) return "signal " + std::to_string(WTERMSIG(status));
  return "exit status " + std::to_string(WEXITSTATUS(status));
}

// A command runs once and for no profile, so its failed step has an empty one. The task is a copy,
// and the command line set here does not reach the caller.
std::vector<FailedStep> RunCommand(RunContext& ctx, ConfigNode* action, BackgroundTask task) {
  task.commandLine = GetNodeString(action, "command");
  const int status = StartBackgroundTask(ctx, task);
  if (status == 0) return {};
  std::string reason = GetMessageText(ctx, "$lang_messages.ERROR_JOB_COMMAND_FAILED", {DescribeStatus(status)});
  if (const sstring& error = ctx.State<TaskState>().childErrorText; !error.empty()) reason += " " + error;
  WriteTaskLogLine("ERROR", task.action, {}, {}, {}, task.originator + ": " + reason);
  return {{"", reason}};
}

// Whether `outcome` tells of a build or an update of the profile: the last one, which may still run.
bool ReadUpdate(RunContext& ctx, const sstring& profile, ConfigNode* outcome) {
  try {
    ConfigNode* node = ctx.processState.profiles->FindSubnode(profile);
    if (!node || !ReadOutcome(GetProfile(node).GetDatabaseDirectory(), outcome)) return false;
    // Other actions may have left their outcome in the same place. Then the node is filled all the
    // same, but the answer is false.
    const std::string_view action = OptionText(outcome, "action");
    return action == "update_database" || action == "build_database";
  } catch (const Error&) {  // the update itself says what is wrong with the profile
    return false;
  }
}

bool IsDoneSince(ConfigNode* outcome, time_t begin) {
  // The state is tested first, so "ended" is read only from an outcome that is done. An end in the
  // same second as `begin` counts as since then.
  return OptionText(outcome, "state") == "done" &&
         static_cast<time_t>(outcome->FindSubnode("ended")->GetUint64Value()) >= begin;
}

// Whether another update than this one runs, or was done since this one began.
bool IsUpdatedByAnother(RunContext& ctx, const BackgroundTask& update, time_t begin) {
  const OwnedNode outcome(NewNode(ctx, nullptr, "outcome"));
  if (!ReadUpdate(ctx, update.profile, outcome.get())) return false;
  const bool isOther = OptionText(outcome.get(), "originator") != update.originator;
  // Whoever started it, a running update is another one, because this is asked after the own task
  // has ended. A finished one needs a different originator, or an earlier run of this very action
  // could pass for it.
  return OptionText(outcome.get(), "state") == "running" || (isOther && IsDoneSince(outcome.get(), begin));
}

// One that follows a log without an end goes on for ever.
void AwaitOtherUpdate(RunContext& ctx, const sstring& profile) {
  // A process that dies does not hold up the job: ReadOutcome then says "interrupted" instead of
  // "running", and the loop ends. Each round fills a new node, so nothing of the last reading
  // remains.
  for (;;) {
    const OwnedNode outcome(NewNode(ctx, nullptr, "outcome"));
    if (!ReadUpdate(ctx, profile, outcome.get()) || OptionText(outcome.get(), "state") != "running") return;
    if (IsAwaitingLogLines(OptionInt(outcome.get(), "task_id", 0))) return;
    // The job itself can be cancelled while it waits here for somebody else's work.
    LookForTaskRequests(GetProcessId());
    StopIfCancelled();
    SleepMilliseconds(500);
  }
}

std::string DescribeFailedRun(RunContext& ctx, const std::string& action, const sstring& profile,
                              const std::string& reason) {
  // For a profile "shop" the message gets "shop: " and the label of the action. An action without
  // a label appears under its own name.
  ConfigNode* label = ctx.processState.root->GetSubnodeByPath("lang_stats.progress.major_task." + action);
  return GetMessageText(ctx, "$lang_messages.ERROR_JOB_STEP_FAILED",
                        {(profile.empty() ? "" : profile + ": ") + (label ? GetShownText(label) : action), reason});
}

// Returns why the action has failed for the profile; "" when it has not.
std::string RunForProfile(RunContext& ctx, BackgroundTask task, const sstring& profile, ConfigNode* results) {
  const bool isUpdate = task.action == "update_database";
  task.profile = profile;
  // Taken before the start, so that an update by somebody else that ends while this task waits for
  // the lock is counted.
  const time_t begin = time(nullptr);
  const int status = StartBackgroundTask(ctx, task);
  const sstring& error = ctx.State<TaskState>().childErrorText;
  if (results) {
    // An action without a profile needs some name for its result as well.
    ConfigNode* result = AddSubnode(results, profile.empty() ? "noprofile" : profile.c_str());
    SetNodeInt(result, "retval", status);
    if (!error.empty()) SetNodeString(result, "error_message", error);
  }
  // It has waited in vain for one that takes long, or follows a log without an end.
  if (status == 0 || (isUpdate && IsUpdatedByAnother(ctx, task, begin))) return "";
  // Looked up only after a failure, where a missing profile explains more than the exit status
  // does.
  if (!profile.empty() && !ctx.processState.profiles->FindSubnode(profile)) return DescribeMissingProfile(ctx, profile);
  return DescribeFailedRun(ctx, task.action, profile, error.empty() ? "(" + DescribeStatus(status) + ")" : error);
}

std::vector<FailedStep> RunAction(RunContext& ctx, ConfigNode* action, bool isLast, ConfigNode* results) {
  BackgroundTask task = DescribeAction(action);
  const std::string_view named = OptionText(action, "profile");
  WriteTaskLogLine("RUN_SCHEDULED_TASK", task.action, named);
  if (task.action == runCommand) return RunCommand(ctx, action, task);
  const std::vector<sstring> profiles = GetProfilesOfAction(ctx, action);
  task.isOneOfSeveral = profiles.size() > 1;
  // A "*" that fits nothing is no failure, as there may be no profiles yet. Any other pattern
  // without a fit is reported.
  if (profiles.empty() && named != "*") return {{"", DescribeMissingProfile(ctx, GetProfilePattern(sstring(named)))}};
  std::vector<FailedStep> failed;
  for (const sstring& profile : profiles) {
    // A failure is noted and the next profile still gets its turn.
    const std::string reason = RunForProfile(ctx, task, profile, results);
    if (!reason.empty()) failed.push_back({profile, reason});
  }
  // What still runs here was started by others, as the own tasks have ended. The next action could
  // otherwise work on a database that is half updated; after the last action nothing depends on
  // it.
  if (task.action == "update_database" && !isLast) {
    for (const sstring& profile : profiles) AwaitOtherUpdate(ctx, profile);
  }
  return failed;
}

}  // namespace

std::string JoinReasons(RunContext& ctx, const std::vector<FailedStep>& failed) {
  // Of 12 reasons ten are joined and the closing message gets "2". With exactly 10 there is no
  // such message, and without failures the text is empty.
  constexpr size_t most = 10;
  std::string reasons;
  for (size_t i = 0; i < std::min(most, failed.size()); i++) reasons += (i == 0 ? "" : " ") + failed[i].reason;
  if (failed.size() <= most) return reasons;
  const std::string others = std::to_string(failed.size() - most);
  return reasons + " " + GetMessageText(ctx, "$lang_messages.MSG_MORE_REASONS", {others});
}

std::vector<FailedStep> RunScheduledAction(RunContext& ctx, ConfigNode* action, bool isLast, ConfigNode* results) {
  // An Error becomes a failed step without a profile, so that RunScheduledTask can go on with the
  // next action.
  try {
    if (!action->HasSubnode("type")) throw Error("$lang_messages.ERROR_JOB_STEP_WITHOUT_TYPE", {action->GetName()});
    return RunAction(ctx, action, isLast, results);
  } catch (const Error& error) {
    return {{"", GetErrorText(ctx, error)}};
  }
}

std::vector<FailedStep> RunScheduledTask(RunContext& ctx, ConfigNode* entry, ConfigNode* results) {
  std::vector<FailedStep> failed;
  // An entry without "actions" raises here, outside the handler in RunScheduledAction, so the
  // caller receives the error.
  const std::vector<ConfigNode*>& actions = entry->GetSubnodeByPath("actions", IfMissing::Raise)->Subnodes();
  for (ConfigNode* action : actions) {
    ConfigNode* itsResults = results ? AddSubnode(results, action->GetName()) : nullptr;
    // The last action is recognized by its pointer, which is unique in the list. Without actions
    // the loop is not entered, and back() is not called.
    std::ranges::move(RunScheduledAction(ctx, action, action == actions.back(), itsResults),
                      std::back_inserter(failed));
  }
  return failed;
}

std::vector<FailedStep> DescribeInterruptedAction(RunContext& ctx, ConfigNode* action, time_t begin) {
  const std::string type(OptionText(action, "type"));
  const std::string reason = GetMessageText(ctx, "$lang_messages.ERROR_JOB_INTERRUPTED");
  std::vector<FailedStep> failed;
  for (const sstring& profile : GetProfilesOfAction(ctx, action)) {
    const OwnedNode outcome(NewNode(ctx, nullptr, "outcome"));
    // Only an update can prove by its outcome that it was finished before the interruption. If two
    // of three profiles were updated since `begin`, one is reported; for other types all are.
    const bool isUpdated =
        type == "update_database" && ReadUpdate(ctx, profile, outcome.get()) && IsDoneSince(outcome.get(), begin);
    if (!isUpdated) failed.push_back({profile, DescribeFailedRun(ctx, type, profile, reason)});
  }
  return failed;
}

static std::string GetFileName(std::string_view job) {
  // A slash would lead into a subdirectory: "web/daily" becomes "web%2Fdaily".
  return ReplaceAll(job, "/", "%2F");
}

std::string GetJobOutcomePlace(std::string_view job) {
  // The closing dot makes this a prefix: the job "daily" gets "daily.outcome.cfg" and, from
  // GetJobLockPath, "daily.lock".
  return GetLogAnalysisInfoDirectory() + "JobOutcomes/" + GetFileName(job) + ".";
}

std::string GetJobLockPath(std::string_view job) {
  return GetJobOutcomePlace(job) + "lock";
}

std::string GetJobRunLockPath(std::string_view job, long process) {
  // With the process id in its name, each run has a lock of its own, such as
  // "Job-daily-48211.lock", beside the one that all runs of the job share.
  return GetIpcFilePath("Job-" + GetFileName(job) + "-" + std::to_string(process) + ".lock");
}

bool ReadJobOutcome(std::string_view job, ConfigNode* outcome) {
  // Goes round at most twice. "interrupted" is not believed at once: a held lock shows that the
  // run is alive, and without one the outcome is read a second time before it counts.
  for (bool isCertain = false; ReadOutcome(GetJobOutcomePlace(job), outcome); isCertain = true) {
    const long process = OptionInt(outcome, "task_id", 0);
    if (OptionText(outcome, "state") != "interrupted") return true;
    const bool isRunning = FileLock::SeemsLocked(GetJobLockPath(job));
    if (isRunning || FileLock::SeemsLocked(GetJobRunLockPath(job, process))) {
      const bool isCancelled = FileExists(GetTaskFilePath(process, TaskFile::Cancel));
      // A request to cancel comes before the rest. Otherwise the job's lock means that it runs,
      // and the lock of the run alone that only its mails are left.
      SetNodeString(outcome, "state", isCancelled ? "cancelling" : isRunning ? "running" : "mailing");
      return true;
    }
    if (isCertain) return true;  // else it may have noted its end meanwhile
  }
  return false;
}

const std::vector<ConfigNode*>& ReadSchedule(RunContext& ctx) {
  ctx.processState.schedule = ReadGroupAgain(ctx, "schedule");
  return ctx.processState.schedule->Subnodes();
}

void TakeProfileFromJobs(RunContext& ctx, std::string_view profile) {
  // Held from before the schedule is read until after it is saved. A change that another process
  // made in between under this lock would be lost otherwise.
  const FileLock lock(GetLockPath("schedule"));
  bool isChanged = false;
  for (ConfigNode* job : ReadSchedule(ctx)) {
    ConfigNode* actions = job->FindSubnode("actions");
    // A copy of the pointers, because DeleteSubnode changes the list of the node itself. An action
    // stays when its profile is given by a pattern, as only the exact name is compared.
    std::vector<ConfigNode*> doomed = actions ? actions->Subnodes() : std::vector<ConfigNode*>();
    std::erase_if(doomed, [&](ConfigNode* action) { return OptionText(action, "profile") != profile; });
    if (doomed.empty()) continue;
    isChanged = true;
    // A job that would lose its last action is disabled and keeps its actions. With one of three
    // concerned, just that one is deleted and the job goes on.
    if (doomed.size() == actions->GetSubnodeCount()) {
      SetNodeBool(job, "disabled", true);
    } else {
      for (ConfigNode* action : doomed) actions->DeleteSubnode(action);
    }
  }
  // Without a change the file is not touched.
  if (isChanged) ctx.processState.schedule->SaveToFile();
}
