#include "tasks/task_progress.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/debug_output.h"
#include "base/threads.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "tasks/task_state.h"

namespace {

// The action as its progress page calls it; anything without a text of its own is the making of a report.
void SetMajorTask(RunContext& ctx, ProgressSnapshot& shown) {
  const sstring action = GetActionName(ctx);
  ConfigNode* root = ctx.processState.root;
  ConfigNode* label =
      root && !action.empty() ? root->GetSubnodeByPath("lang_stats.progress.major_task." + action) : nullptr;
  shown.majorTask = label ? action : "view_statistics";
  shown.label = label ? GetShownText(label) : GetMessageText(ctx, "$lang_stats.progress.major_task.view_statistics");
}

std::chrono::milliseconds GetInterval(RunContext& ctx) {
  ConfigNode* option = FindOption(ctx, "output.progress_page_interval");
  const double seconds = option ? option->GetFloatValue() : 1;
  // Whoever looks at progress cannot see more than some changes a second.
  return std::chrono::milliseconds(static_cast<long>(std::clamp(seconds, 0.1, 3600.0) * 1000));
}

// Steps are started once more only to be counted while this is set.
bool IsOnlyCounting(RunContext& ctx) {
  return OptionBool(ctx.processState.volatileNode, "computing_progress_steps", false);
}

}  // namespace

TaskProgress::TaskProgress(RunContext& ctx) : interval(GetInterval(ctx)), subprocessNumber(GetSubprocessNumber(ctx)) {
  SetMajorTask(ctx, shown);
  shown.startTime = startTime;
  shown.showLogDetails = shown.majorTask == "build_database" || shown.majorTask == "update_database";
  RegisterTask(ctx);
  shown.taskId = ctx.taskId;
  if (ctx.taskId) progressFilePath = GetTaskFilePath(ctx.taskId, TaskFile::Progress);
  printsLine =
      !processSwitches.cgiMode && !processSwitches.background && IsDebugOn(Debug::Progress) && !PrintsTable(ctx);
  printsTime = IsDebugOn(Debug::Time);
  if (!getenv("NO_PROGRESS")) thread = StartThread([this] { ProgressThreadMain(); });
}

TaskProgress::~TaskProgress() {
  Stop();
}

void TaskProgress::Clear() {
  {
    std::lock_guard guard(mutex);
    shown.steps.FinishCurrent(time(nullptr));
  }
  Stop();
}

void TaskProgress::Stop() {
  if (!thread.joinable()) return;
  {
    std::lock_guard guard(mutex);
    stopping = true;
  }
  wake.notify_one();
  thread.join();
}

void TaskProgress::SetStepDescription(std::string_view text) {
  std::lock_guard guard(mutex);
  if (ProgressStep* step = shown.steps.Current()) step->description = text;
}

void TaskProgress::SetStepLabel(std::string_view text) {
  std::lock_guard guard(mutex);
  if (ProgressStep* step = shown.steps.Current()) step->label = text;
}

void TaskProgress::SetStepMaximum(double maximum) {
  std::lock_guard guard(mutex);
  if (ProgressStep* step = shown.steps.Current()) step->maximum = maximum;
}

void TaskProgress::SetStepDetails(ConfigNode* info) {
  std::vector<ProgressStep> steps;
  if (ConfigNode* list = info->FindSubnode("step")) {
    for (ConfigNode* node : list->Subnodes()) {
      // In .cfg text, "value" without quotes is the value of the group itself.
      ConfigNode* value = node->FindSubnode("value");
      steps.push_back({.name = GetNodeString(node, "operation"),
                       .label = GetNodeString(node, "label"),
                       .description = std::string(OptionText(node, "suboperation_description")),
                       .value = (value ? value : node)->GetFloatValue(),
                       .maximum = GetNodeFloat(node, "max_value")});
    }
  }
  const sstring label = std::string(OptionText(info, "label"));
  std::lock_guard guard(mutex);
  shown.majorTask = "internal";
  shown.label = label;
  shown.steps.Replace(std::move(steps));
}

void TaskProgress::ShowLogDetails() {
  std::lock_guard guard(mutex);
  shown.showLogDetails = true;
}

void TaskProgress::PostMessageAndWait(const sstring& message, const sstring& traceback) {
  std::unique_lock lock(mutex);
  shown.hasError = true;
  shown.errorMessage = message;
  shown.errorTraceback = traceback;
  if (!thread.joinable()) return;
  WriteAtOnce();
  written.wait_for(lock, std::chrono::seconds(5), [this] { return writesDone == writesWanted; });
}

void TaskProgress::WriteAtOnce() {
  writesWanted++;
  wake.notify_one();
}

TaskProgress* FindTaskProgress(RunContext& ctx) {
  return ctx.State<TaskState>().progress.get();
}

TaskProgress& GetTaskProgress(RunContext& ctx) {
  std::unique_ptr<TaskProgress>& progress = ctx.State<TaskState>().progress;
  if (!progress) progress = std::make_unique<TaskProgress>(ctx);
  return *progress;
}

void EndTaskProgress(RunContext& ctx) {
  std::unique_ptr<TaskProgress>& progress = ctx.State<TaskState>().progress;
  if (progress) progress->Clear();
  progress.reset();
}

sstring GetProgressStepLabel(RunContext& ctx, const char* name) {
  // "reading_log_data__part_2" is the third run of "reading_log_data".
  const sstring step = name;
  const int64_t marker = step.find("__part_");
  ConfigNode* root = ctx.processState.root;
  const sstring path = "lang_stats.progress.step." + (marker < 0 ? step : step.substr(0, marker));
  ConfigNode* label = root ? root->GetSubnodeByPath(path) : nullptr;
  if (!label) return "unknown";
  sstring text = label->GetValueAsString();
  if (marker >= 0) text += " (" + std::to_string(strtol(name + marker + 7, nullptr, 10) + 1) + ")";
  return text;
}

void DefineProgressSteps(RunContext& ctx, const std::vector<sstring>& names) {
  TaskProgress* progress = FindTaskProgress(ctx);
  if (!progress) return;
  for (const sstring& name : names) {
    const sstring label = GetProgressStepLabel(ctx, name.c_str());
    std::lock_guard guard(progress->mutex);
    progress->shown.steps.Define(name, label);
  }
  std::lock_guard guard(progress->mutex);
  progress->shown.steps.SetDefined();
}

void StartProgressStep(RunContext& ctx, const char* name, double maximum) {
  TaskProgress* progress = FindTaskProgress(ctx);
  if (!progress || IsOnlyCounting(ctx)) return;
  const sstring label = GetProgressStepLabel(ctx, name);
  {
    std::lock_guard guard(progress->mutex);
    progress->shown.steps.Begin(name, label, maximum, time(nullptr));
    progress->SetPosition(0);
  }
  if (!ctx.taskId) return;
  WriteTaskFile(ctx, TaskFile::Status, name);
  WriteTaskUser(ctx);
}

void FinishProgressStep(RunContext& ctx, const char* name) {
  TaskProgress* progress = FindTaskProgress(ctx);
  if (!progress || IsOnlyCounting(ctx)) return;
  sstring current;
  {
    std::lock_guard guard(progress->mutex);
    if (ProgressStep* step = progress->shown.steps.Current()) current = step->name;
    progress->shown.steps.FinishCurrent(time(nullptr));
  }
  if (current == name) return;
  std::ostream& out = OutputStream();
  out << "#### PROGRESS SEQUENCE WARNING: Attempting to finish process with type '" << name;
  if (current.empty()) {
    out << "' when no step is active\n";
  } else {
    out << "' when type '" << current << "' is active\n### AUTOMATICALLY REMEDIED; FINISHING ACTUAL CURRENT STEP\n";
  }
}
