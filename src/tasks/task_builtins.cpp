// Built-ins with which scripts see and steer tasks, drive the progress meter, write messages and run programs.

#include <csignal>
#include <cstdlib>
#include <iostream>
#include <string>

#include "base/errors.h"
#include "base/files.h"
#include "base/processes.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/language.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/rights.h"
#include "script/interp/builtin.h"
#include "tasks/jobs.h"
#include "tasks/safe_points.h"
#include "tasks/scheduler.h"
#include "tasks/task_list.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

namespace {

// --- Tasks

Value CurrentTaskId(Call&) {
  return static_cast<int32_t>(GetProcessId());
}

Value GetTaskInfo(Call& call) {
  BuildTaskList(call.NodeToFill(0));
  return {};
}

Value GetProgressInfo(Call& call) {
  call.ctx.State<TaskState>().cleanTempFoldersAtEnd = false;
  const std::string_view taskId = call.Text(0);
  ReadTaskProgress(taskId, call.NodeToFill(1));
  return {};
}

Value CountRunningTasks(Call&) {
  return static_cast<int32_t>(::CountRunningTasks());
}

Value CancelTask(Call& call) {
  RequireChangeAllowed(call.ctx);
  ::CancelTask(call.Text(0));
  return {};
}

// Until the job has noted its begin, or has ended without one: the page that follows shows how it goes.
void AwaitBegin(RunContext& ctx, std::string_view job, long process) {
  const OwnedNode outcome(NewNode(ctx, nullptr, "outcome"));
  constexpr int mostLooks = 100;
  for (int looks = 0; looks < mostLooks && kill(static_cast<pid_t>(process), 0) == 0; looks++) {
    if (ReadJobOutcome(job, outcome.get()) && OptionInt(outcome.get(), "task_id", 0) == process) return;
    SleepMilliseconds(20);
  }
}

Value StartJob(Call& call) {
  RunContext& ctx = call.ctx;
  const std::string name(call.Text(0));
  RequireChangeAllowed(ctx);
  ConfigNode* entry = ctx.processState.schedule->FindSubnode(name);
  if (!entry) RaiseGone(ctx, Error("$lang_messages.ERROR_NO_SUCH_JOB", {name}));
  AwaitBegin(ctx, name, StartScheduleEntry(ctx, entry));
  return {};
}

// The results live as long as the context: the script gets a reference to them.
Value RunTask(Call& call) {
  ConfigNode* entry = call.Node(0);
  RequireChangeAllowed(call.ctx);
  ConfigNode* results = NewStringNode(call.ctx, "");
  RunScheduledTask(call.ctx, entry, results);
  return results;
}

// --- The progress meter of the task that runs the script. A script that reports where it is can be cancelled there.

Value SetProgressInfo(Call& call) {
  ConfigNode* info = call.Node(0);
  GetTaskProgress(call.ctx).SetStepDetails(info);
  return {};
}

Value SetDescription(Call& call) {
  const std::string_view description = call.Text(0);
  GetTaskProgress(call.ctx).SetStepDescription(description);
  return {};
}

Value SetMaximum(Call& call) {
  const double maximum = call.Float(0);
  if (TaskProgress* progress = FindTaskProgress(call.ctx)) progress->SetStepMaximum(maximum);
  return {};
}

Value SetPosition(Call& call) {
  const double position = call.Float(0);
  StopIfCancelled();
  if (TaskProgress* progress = FindTaskProgress(call.ctx)) progress->SetPosition(position);
  return {};
}

Value StartStep(Call& call) {
  StartProgressStep(call.ctx, std::string(call.Text(0)).c_str(), 0);
  return {};
}

Value FinishStep(Call& call) {
  FinishProgressStep(call.ctx, std::string(call.Text(0)).c_str());
  return {};
}

Value Sleep(Call& call) {
  const int32_t milliseconds = call.Int(0);
  StopIfCancelled();
  if (milliseconds > 0) SleepMilliseconds(milliseconds);
  return {};
}

// --- Messages

Value DebugMessage(Call& call) {
  const std::string_view message = call.Text(0);
  if (!processSwitches.cgiMode) *call.ctx.debugStream << message;
  return {};
}

Value Echo(Call& call) {
  std::cout << call.Text(0) << std::endl;
  return {};
}

// A message that the script spells out may hold references, "$lang_messages.ERROR_X". One that was computed may hold
// anything, and is shown as it stands.
Value RaiseFromScript(Call& call) {
  const std::string message(call.Text(0));
  if (message.starts_with("No error -- exit")) throw EndOfRun();
  throw PlainError(call.Constant(0) ? GetMessageText(call.ctx, message) : message);
}

// --- The process

Value Exec(Call& call) {
  sstring program = std::string(call.Text(0));
  std::vector<sstring> arguments;
  for (ConfigNode* argument : call.Node(1)->Subnodes()) arguments.push_back(argument->GetValueAsString());
  const bool wait = call.Bool(2);
  if (program.empty()) program = GetExecutablePathname();
  if (wait) return RunForegroundProcess(program, arguments);
  return static_cast<int32_t>(SpawnBackgroundProcess(program, arguments));
}

Value SetActiveProfile(Call& call) {
  const std::string name(call.Text(0));
  RequireProfileAllowed(call.ctx, name);
  SetCurrentProfile(call.ctx, call.ctx.processState.profiles->GetSubnodeByPath(name, IfMissing::Raise));
  return {};
}

const BuiltinFamily taskBuiltins{
    {"current_task_id", CurrentTaskId},
    {"get_task_info", GetTaskInfo},
    {"count_running_tasks", CountRunningTasks},
    {"get_progress_info", GetProgressInfo},
    {"cancel_task", CancelTask},
    {"run_task", RunTask},
    {"start_job", StartJob},
    {"set_progress_info", SetProgressInfo},
    {"set_progress_meter_description", SetDescription},
    {"set_progress_meter_maximum", SetMaximum},
    {"set_progress_meter_position", SetPosition},
    {"start_progress_meter_step", StartStep},
    {"finish_progress_meter_step", FinishStep},
    {"sleep_milliseconds", Sleep},
    {"debug_message", DebugMessage},
    {"echo", Echo},
    {"error", RaiseFromScript},
    {"exec", Exec},
    {"set_active_profile", SetActiveProfile},
};

}  // namespace
