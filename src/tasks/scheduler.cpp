#include "tasks/scheduler.h"

#include <strings.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <utility>

#include "base/errors.h"
#include "base/files.h"
#include "base/installation.h"
#include "base/ipc_files.h"
#include "base/processes.h"
#include "base/regexp.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "tasks/background_task.h"
#include "tasks/profile_outputs.h"
#include "tasks/task_log.h"
#include "tasks/task_state.h"

namespace {

bool Allows(const char* restriction, int value) {
  return std::string_view(restriction) == "*" || strtol(restriction, nullptr, 10) == value;
}

// A day of the month, or a weekday by its name. Anything else means Sunday.
bool AllowsDay(const char* restriction, const tm& localTime) {
  static constexpr std::array names = {"sunday", "monday", "tuesday", "wednesday", "thursday", "friday", "saturday"};
  if (std::string_view(restriction) == "*") return true;
  if (const long dayOfMonth = strtol(restriction, nullptr, 10)) return dayOfMonth == localTime.tm_mday;
  const auto name = std::ranges::find_if(names, [&](const char* day) { return strcasecmp(day, restriction) == 0; });
  return localTime.tm_wday == (name == names.end() ? 0 : name - names.begin());
}

std::vector<sstring> FindProfiles(RunContext& ctx, std::string_view wildcard) {
  const Regexp expression = CompileRegexp(ctx, WildcardToRegexp(wildcard, true));
  ConfigNode* profiles = ctx.processState.profiles;
  std::vector<sstring> names;
  for (ConfigNode* profile : profiles->Subnodes(ctx)) {
    const std::string_view name = profile->GetName();
    if (name != "default_profile" && expression.Matches(name)) names.emplace_back(name);
  }
  return names;
}

// The wildcard pattern of a profile option that selects several profiles: of "*" and "pattern:web*". "" for a name.
sstring GetProfilePattern(const sstring& profile) {
  constexpr std::string_view prefix = "pattern:";
  if (profile.starts_with(prefix)) return profile.substr(prefix.size());
  return profile.find_first_of("*?") == profile.npos ? "" : profile;
}

std::vector<sstring> GetProfilesOfAction(RunContext& ctx, ConfigNode* action) {
  const sstring profile = std::string(OptionText(ctx, action, "profile"));
  const bool isPattern = action->FindSubnode(ctx, "profile_is_pattern") != nullptr;
  const sstring pattern = isPattern ? profile : GetProfilePattern(profile);
  if (pattern.empty()) return {profile};
  ctx.processState.profiles->Unload(ctx);  // profiles may have been made since this process began
  return FindProfiles(ctx, pattern);
}

BackgroundTask DescribeAction(RunContext& ctx, ConfigNode* action) {
  BackgroundTask task{.action = GetNodeString(ctx, action, "type"),
                      .options = action->FindSubnode(ctx, "options"),
                      .extraArguments = std::string(OptionText(ctx, action, "extra_options")),
                      .originator = action->GetFullName(ctx),
                      .foreground = true,
                      .independent = true};
  if (task.extraArguments == "none") task.extraArguments = "";
  const sstring language = std::string(OptionText(ctx, action, "language"));
  if (!language.empty()) task.extraArguments += " command_line.language " + language + " ";
  return task;
}

void RunCommand(RunContext& ctx, ConfigNode* action, BackgroundTask task) {
  task.commandLine = GetNodeString(ctx, action, "command");
  if (const int status = StartBackgroundTask(ctx, task)) {
    const sstring text = "The command of " + task.originator + " failed (status " + std::to_string(status) + ")";
    WriteTaskLogLine(ctx, "ERROR", task.action, {}, {}, {}, text);
  }
}

void RunForProfile(RunContext& ctx, BackgroundTask task, const sstring& profile, ConfigNode* results) {
  task.profile = profile;
  const int status = StartBackgroundTask(ctx, task);
  if (!results) return;
  ConfigNode* result = AddSubnode(ctx, results, profile.empty() ? "noprofile" : profile.c_str());
  SetNodeInt(ctx, result, "retval", status);
  const sstring& error = ctx.State<TaskState>().childErrorText;
  if (!error.empty()) SetNodeString(ctx, result, "error_message", error);
}

}  // namespace

bool IsDue(RunContext& ctx, ConfigNode* entry, const tm& localTime) {
  return !GetNodeBool(ctx, entry, "disabled") && Allows(GetNodeString(ctx, entry, "month"), localTime.tm_mon + 1) &&
         AllowsDay(GetNodeString(ctx, entry, "day"), localTime) &&
         Allows(GetNodeString(ctx, entry, "hour"), localTime.tm_hour) &&
         Allows(GetNodeString(ctx, entry, "minute"), localTime.tm_min);
}

void ReloadScheduleIfChanged(RunContext& ctx) {
  struct stat info;
  const sstring path = GetLogAnalysisInfoDirectory() + "schedule.cfg";
  if (stat(path.c_str(), &info) != 0) return;
  timespec& loaded = ctx.State<TaskState>().scheduleTime;
  if (loaded.tv_sec == info.st_mtim.tv_sec && loaded.tv_nsec == info.st_mtim.tv_nsec) return;
  loaded = info.st_mtim;
  // The node may have been made before there was a file.
  ProcessState& state = ctx.processState;
  state.root->DeleteSubnode(ctx, state.schedule);
  state.schedule = state.root->GetSubnodeByPath(ctx, "schedule", IfMissing::Create);
}

void StartScheduleEntry(RunContext& ctx, ConfigNode* entry) {
  const OwnedNode options(ctx, NewStringNode(ctx, ""));
  AddSubnode(ctx, options.get(), "tnn", entry->GetName());
  StartBackgroundTask(ctx, {.action = "run_scheduler_task",
                            .options = options.get(),
                            .originator = "run_scheduler_task",
                            .independent = true});
}

// True once in each minute. A file tells other processes, such as a server that starts again.
static bool IsNewMinute(RunContext& ctx, const tm& localTime) {
  constexpr const char* file = "LastSchedulerPass";
  char minute[20];
  strftime(minute, sizeof minute, "%Y-%m-%d %H:%M", &localTime);
  if (std::exchange(ctx.State<TaskState>().lastSchedulerPass, minute) == minute) return false;
  if (ReadFileIfExists(ctx, GetIpcFilePath(file)) == std::string(minute) + "\n") return false;
  try {
    WriteIpcFile(ctx, file, minute);
  } catch (const Error&) {
    // A full disk keeps no job from its time.
  }
  return true;
}

void RunScheduler(RunContext& ctx, const tm& localTime) {
  if (!IsNewMinute(ctx, localTime)) return;
  ReloadScheduleIfChanged(ctx);
  for (ConfigNode* entry : ctx.processState.schedule->Subnodes(ctx)) {
    try {
      if (IsDue(ctx, entry, localTime)) StartScheduleEntry(ctx, entry);
    } catch (const Error& error) {
      *ctx.outputStream << "#### Schedule entry '" << entry->GetName() << "' was passed over: " << error.message
                        << '\n';
    }
  }
}

void RunScheduledTask(RunContext& ctx, ConfigNode* entry, ConfigNode* results) {
  ConfigNode* actions = entry->GetSubnodeByPath(ctx, "actions", IfMissing::Raise);
  for (ConfigNode* action : actions->Subnodes(ctx)) {
    ConfigNode* actionResults = results ? AddSubnode(ctx, results, action->GetName()) : nullptr;
    BackgroundTask task = DescribeAction(ctx, action);
    WriteTaskLogLine(ctx, "RUN_SCHEDULED_TASK", task.action, OptionText(ctx, action, "profile"));
    if (task.action == "run_command") {
      RunCommand(ctx, action, task);
      continue;
    }
    const std::vector<sstring> profiles = GetProfilesOfAction(ctx, action);
    task.isOneOfSeveral = profiles.size() > 1;
    for (const sstring& profile : profiles) RunForProfile(ctx, task, profile, actionResults);
  }
}

void RunSchedulerTaskAction(RunContext& ctx) {
  const sstring name = std::string(OptionText(ctx, ctx.processState.commandLine, "task_node_name"));
  if (name.empty()) RaiseText(ctx, "You must specify the task node name with -tnn");
  for (ConfigNode* entry : ctx.processState.schedule->Subnodes(ctx)) {
    // A name may hold dots, it is no path.
    if (name == entry->GetName()) return RunScheduledTask(ctx, entry, nullptr);
  }
  RaiseText(ctx, "The schedule has no entry '" + name + "'");
}

void RunForMatchingProfiles(RunContext& ctx, const std::vector<sstring>& arguments) {
  size_t position = 0;
  for (size_t i = 1; i < arguments.size(); i++) {
    if (arguments[i - 1] == "-p" && !GetProfilePattern(arguments[i]).empty()) position = i;
  }
  if (position == 0) return;
  std::string failed;
  const std::vector<sstring> profiles = FindProfiles(ctx, GetProfilePattern(arguments[position]));
  for (const sstring& profile : profiles) {
    std::vector<sstring> forProfile = arguments;
    forProfile[position] = profile;
    if (profiles.size() > 1) SeparateOutputs(ctx, forProfile, profile);
    const int status = RunForegroundProcess(ctx, GetExecutablePathname(), forProfile);
    // Any other failure the run itself has told.
    if (WIFSIGNALED(status)) {
      fprintf(stderr, "#### The run for the profile '%s' was ended by signal %d.\n", profile.c_str(), WTERMSIG(status));
    }
    if (status != 0) failed += (failed.empty() ? "" : ", ") + std::string(profile);
  }
  if (!failed.empty()) RaiseMessage(ctx, "$lang_messages.ERROR_PROFILES_FAILED", {failed});
  throw EndOfRun();
}
