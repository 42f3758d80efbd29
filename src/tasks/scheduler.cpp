#include "tasks/scheduler.h"

#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <ctime>
#include <utility>
#include <vector>

#include "base/errors.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "tasks/background_task.h"
#include "tasks/database_outcome.h"
#include "tasks/jobs.h"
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

}  // namespace

bool IsDue(ConfigNode* entry, const tm& localTime) {
  const auto get = [&](const char* part) {
    ConfigNode* restriction = entry->FindSubnode(part);
    if (!restriction) throw Error("$lang_messages.ERROR_JOB_WITHOUT_TIME", {entry->GetName(), part});
    return restriction->GetValueAsString();
  };
  const sstring month = get("month"), day = get("day"), hour = get("hour"), minute = get("minute");
  return !OptionBool(entry, "disabled", false) && Allows(month.c_str(), localTime.tm_mon + 1) &&
         AllowsDay(day.c_str(), localTime) && Allows(hour.c_str(), localTime.tm_hour) &&
         Allows(minute.c_str(), localTime.tm_min);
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
  state.root->DeleteSubnode(state.schedule);
  state.schedule = state.root->GetSubnodeByPath("schedule", IfMissing::Create);
}

long StartScheduleEntry(RunContext& ctx, ConfigNode* entry, const char* originator) {
  const OwnedNode options(NewStringNode(ctx, ""));
  AddSubnode(options.get(), "tnn", entry->GetName());
  return StartBackgroundTask(
      ctx, {.action = "run_scheduler_task", .options = options.get(), .originator = originator, .independent = true});
}

namespace {

constexpr time_t minute = 60;
constexpr time_t hour = 60 * minute;
constexpr time_t year = 366 * 24 * hour;

tm ToLocalTime(time_t time) {
  tm local;
  localtime_r(&time, &local);
  return local;
}

// What the clock shows, as a number that can be compared: where summer time begins or ends, it jumps.
time_t GetShownTime(time_t time) {
  return time + ToLocalTime(time).tm_gmtoff;
}

// In autumn an hour, in some countries half of one, comes twice.
bool IsShownAgain(time_t time) {
  return GetShownTime(time - hour) >= GetShownTime(time) || GetShownTime(time - hour / 2) >= GetShownTime(time);
}

// An entry with an hour of its own runs once, whatever the clock does: after the hour that is left out in spring, and
// in the first of the two in autumn.
bool IsDueAt(ConfigNode* entry, time_t time) {
  const bool isForEachHour = OptionText(entry, "hour") == "*";
  if (IsDue(entry, ToLocalTime(time))) return isForEachHour || !IsShownAgain(time);
  if (isForEachHour) return false;
  for (time_t shown = GetShownTime(time - minute) + minute; shown < GetShownTime(time); shown += minute) {
    tm leftOut;
    gmtime_r(&shown, &leftOut);
    if (IsDue(entry, leftOut)) return true;
  }
  return false;
}

// Returns the minute of the last pass, and makes this one the last. A file tells other processes, such as a server that
// starts again.
time_t BeginPass(RunContext& ctx, time_t thisMinute) {
  constexpr const char* file = "LastSchedulerPass";
  time_t last = std::exchange(ctx.State<TaskState>().lastSchedulerPass, thisMinute);
  if (last == thisMinute) return last;
  const std::string noted = ReadIpcFile(file).value_or("");
  // Earlier versions have written a date.
  if (!Contains(noted, '-')) last = std::max<time_t>(last, strtoll(noted.c_str(), nullptr, 10));
  // Nobody knows what was due before the first pass, or while the clock was wrong.
  if (last == 0 || last > thisMinute + hour) last = thisMinute - minute;
  if (last >= thisMinute) return last;
  TryWriteIpcFile(file, std::to_string(thisMinute));
  return std::max(last, thisMinute - year);
}

bool IsInterrupted(RunContext& ctx, ConfigNode* entry) {
  const OwnedNode outcome(NewNode(ctx, nullptr, "outcome"));
  return !OptionBool(entry, "disabled", false) && ReadJobOutcome(entry->GetName(), outcome.get()) &&
         OptionText(outcome.get(), "state") == "interrupted";
}

// People look there for how the job has ended the last time. Once is enough: the next pass is in a minute.
void NoteBrokenEntry(RunContext& ctx, ConfigNode* entry, const std::string& reason) {
  const std::string place = GetJobOutcomePlace(entry->GetName());
  const OwnedNode last(NewNode(ctx, nullptr, "outcome"));
  if (ReadOutcome(place, last.get()) && OptionText(last.get(), "text") == reason) return;
  const BackgroundTask job{.action = "run_scheduler_task", .originator = "run_scheduler_task"};
  NoteFailedStart(ctx, place, job, GetProcessId(), reason);
  WriteTaskLogLine("ERROR", job.action, {}, {}, {}, reason);
}

}  // namespace

std::string RunScheduler(RunContext& ctx, time_t now) {
  const time_t thisMinute = now - now % minute;
  if (std::exchange(ctx.State<TaskState>().lastLookAtSchedule, thisMinute) == thisMinute) return "";
  // Raises when the file is damaged: what is due then starts when somebody has mended it.
  ReloadScheduleIfChanged(ctx);
  const std::vector<ConfigNode*>& entries = ctx.processState.schedule->Subnodes();
  const bool isFirstPass = ctx.State<TaskState>().lastSchedulerPass == 0;
  const time_t last = BeginPass(ctx, thisMinute);
  std::string broken;
  for (ConfigNode* entry : entries) {
    try {
      time_t time = last + minute;
      while (time <= thisMinute && !IsDueAt(entry, time)) time += minute;
      if (time <= thisMinute) {
        StartScheduleEntry(ctx, entry);
      } else if (isFirstPass && IsInterrupted(ctx, entry)) {
        StartScheduleEntry(ctx, entry, resumedJob);
      }
    } catch (const Error& error) {
      const std::string reason = GetErrorText(ctx, error);
      broken += (broken.empty() ? "" : " ") + reason;
      NoteBrokenEntry(ctx, entry, reason);
    }
  }
  return broken;
}

ConfigNode* GetRequestedJob(RunContext& ctx) {
  const sstring name = std::string(OptionText(ctx.processState.commandLine, "task_node_name"));
  if (name.empty()) throw PlainError("You must specify the task node name with -tnn");
  for (ConfigNode* entry : ctx.processState.schedule->Subnodes()) {
    // A name may hold dots, it is no path.
    if (name == entry->GetName()) return entry;
  }
  throw PlainError("The schedule has no entry '" + name + "'");
}
