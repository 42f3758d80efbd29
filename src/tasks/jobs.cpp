#include "tasks/jobs.h"

#include <sys/wait.h>

#include <limits>
#include <string_view>
#include <utility>

#include "base/errors.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/profile_pattern.h"
#include "tasks/background_task.h"
#include "tasks/database_outcome.h"
#include "tasks/safe_points.h"
#include "tasks/task_log.h"
#include "tasks/task_state.h"

std::vector<sstring> GetProfilesOfAction(RunContext& ctx, ConfigNode* action) {
  const sstring profile = std::string(OptionText(action, "profile"));
  sstring pattern = GetProfilePattern(profile);
  if (pattern.empty() && action->FindSubnode("profile_is_pattern")) pattern = profile;
  if (pattern.empty()) return {profile};
  ctx.processState.profiles->Unload();  // profiles may have been made since this process began
  return FindProfiles(ctx, pattern);
}

namespace {

BackgroundTask DescribeAction(ConfigNode* action) {
  BackgroundTask task{.action = GetNodeString(action, "type"),
                      .options = action->FindSubnode("options"),
                      .extraArguments = std::string(OptionText(action, "extra_options")),
                      .originator = action->GetFullName(),
                      .foreground = true,
                      .independent = true};
  if (task.extraArguments == "none") task.extraArguments = "";
  const sstring language = std::string(OptionText(action, "language"));
  if (!language.empty()) task.extraArguments += " command_line.language " + language + " ";
  return task;
}

std::string DescribeMissingProfile(RunContext& ctx, std::string_view name) {
  return GetMessageText(ctx, "$lang_messages.ERROR_NO_PROFILE_FITS", {name});
}

std::string DescribeStatus(int status) {
  if (WIFSIGNALED(status)) return "signal " + std::to_string(WTERMSIG(status));
  return "exit status " + std::to_string(WEXITSTATUS(status));
}

// Why the command failed; "" when it did not.
std::string RunCommand(RunContext& ctx, ConfigNode* action, BackgroundTask task) {
  task.commandLine = GetNodeString(action, "command");
  const int status = StartBackgroundTask(ctx, task);
  if (status == 0) return "";
  const std::string reason = GetMessageText(ctx, "$lang_messages.ERROR_JOB_COMMAND_FAILED", {DescribeStatus(status)});
  WriteTaskLogLine("ERROR", task.action, {}, {}, {}, task.originator + ": " + reason);
  return reason;
}

// Whether `outcome` tells of a build or an update of the profile: the last one, which may still run.
bool ReadUpdate(RunContext& ctx, const sstring& profile, ConfigNode* outcome) {
  try {
    ConfigNode* node = ctx.processState.profiles->FindSubnode(profile);
    if (!node || !ReadOutcome(GetProfile(node).GetDatabaseDirectory(), outcome)) return false;
    const std::string_view action = OptionText(outcome, "action");
    return action == "update_database" || action == "build_database";
  } catch (const Error&) {  // the update itself says what is wrong with the profile
    return false;
  }
}

// Whether another update than this one runs, or was done since this one began: what it reads is not read twice.
constexpr time_t notBegun = std::numeric_limits<time_t>::max();
bool IsUpdatedByAnother(RunContext& ctx, const BackgroundTask& update, time_t begin) {
  const OwnedNode outcome(NewNode(ctx, nullptr, "outcome"));
  if (!ReadUpdate(ctx, update.profile, outcome.get())) return false;
  const std::string_view state = OptionText(outcome.get(), "state");
  const bool isDone = state == "done" && OptionText(outcome.get(), "originator") != update.originator &&
                      static_cast<time_t>(outcome->FindSubnode("ended")->GetUint64Value()) >= begin;
  return state == "running" || isDone;
}

// One that follows a log without an end goes on for ever.
void AwaitOtherUpdate(RunContext& ctx, const sstring& profile) {
  for (;;) {
    const OwnedNode outcome(NewNode(ctx, nullptr, "outcome"));
    if (!ReadUpdate(ctx, profile, outcome.get()) || OptionText(outcome.get(), "state") != "running") return;
    if (IsAwaitingLogLines(OptionInt(outcome.get(), "task_id", 0))) return;
    LookForTaskRequests(GetProcessId());
    StopIfCancelled();
    SleepMilliseconds(500);
  }
}

// The same for an action of the program.
std::string RunForProfile(RunContext& ctx, BackgroundTask task, const sstring& profile, ConfigNode* results) {
  const bool isUpdate = task.action == "update_database";
  task.profile = profile;
  if (isUpdate && IsUpdatedByAnother(ctx, task, notBegun)) return "";
  const time_t begin = time(nullptr);
  const int status = StartBackgroundTask(ctx, task);
  const sstring& error = ctx.State<TaskState>().childErrorText;
  if (results) {
    ConfigNode* result = AddSubnode(results, profile.empty() ? "noprofile" : profile.c_str());
    SetNodeInt(result, "retval", status);
    if (!error.empty()) SetNodeString(result, "error_message", error);
  }
  if (status == 0 || (isUpdate && IsUpdatedByAnother(ctx, task, begin))) return "";  // jobs may begin together
  if (!profile.empty() && !ctx.processState.profiles->FindSubnode(profile)) return DescribeMissingProfile(ctx, profile);
  ConfigNode* label = ctx.processState.root->GetSubnodeByPath("lang_stats.progress.major_task." + task.action);
  return GetMessageText(ctx, "$lang_messages.ERROR_JOB_STEP_FAILED",
                        {(profile.empty() ? "" : profile + ": ") + (label ? GetShownText(label) : task.action),
                         error.empty() ? "(" + DescribeStatus(status) + ")" : error});
}

void RunStep(RunContext& ctx, ConfigNode* action, bool isLast, ConfigNode* results, std::vector<FailedStep>& failed) {
  const auto note = [&](const sstring& profile, std::string reason) {
    if (!reason.empty()) failed.push_back({profile, std::move(reason)});
  };
  if (!action->HasSubnode("type")) throw Error("$lang_messages.ERROR_JOB_STEP_WITHOUT_TYPE", {action->GetName()});
  BackgroundTask task = DescribeAction(action);
  const std::string_view named = OptionText(action, "profile");
  WriteTaskLogLine("RUN_SCHEDULED_TASK", task.action, named);
  if (task.action == "run_command") return note("", RunCommand(ctx, action, task));
  const std::vector<sstring> profiles = GetProfilesOfAction(ctx, action);
  task.isOneOfSeveral = profiles.size() > 1;
  if (profiles.empty() && named != "*") note("", DescribeMissingProfile(ctx, GetProfilePattern(std::string(named))));
  for (const sstring& profile : profiles) note(profile, RunForProfile(ctx, task, profile, results));
  // The next step may mail what another job is just adding.
  if (task.action != "update_database" || isLast) return;
  for (const sstring& profile : profiles) AwaitOtherUpdate(ctx, profile);
}

}  // namespace

std::vector<FailedStep> RunScheduledTask(RunContext& ctx, ConfigNode* entry, ConfigNode* results) {
  std::vector<FailedStep> failed;
  const std::vector<ConfigNode*>& actions = entry->GetSubnodeByPath("actions", IfMissing::Raise)->Subnodes();
  for (ConfigNode* action : actions) {
    try {
      RunStep(ctx, action, action == actions.back(), results ? AddSubnode(results, action->GetName()) : nullptr,
              failed);
    } catch (const Error& error) {  // the others run all the same
      failed.push_back({"", GetErrorText(ctx, error)});
    }
  }
  return failed;
}

std::string GetJobOutcomePlace(std::string_view job) {
  return GetLogAnalysisInfoDirectory() + "JobOutcomes/" + ReplaceAll(job, "/", "%2F") + ".";
}
