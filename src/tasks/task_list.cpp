#include "tasks/task_list.h"

#include <optional>
#include <string>

#include "config/cfg_reader.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/file_trees.h"
#include "foundation/files.h"
#include "foundation/ipc_files.h"
#include "foundation/system_facts.h"
#include "tasks/cleanup.h"

namespace {

// Task files come and go at any time: one that is not there is simply missing.
std::optional<std::string> ReadTaskFile(RunContext& ctx, const sstring& path) {
  std::optional<std::string> text = ReadFileIfExists(ctx, path);
  if (text && text->ends_with('\n')) text->pop_back();
  return text;
}

void DescribeTask(RunContext& ctx, long id, ConfigNode* task) {
  static constexpr struct {
    const char* file;
    const char* name;
  } parts[] = {{"Config", "profile"},
               {"Username", "username"},
               {"ErrorMessage", "error_message"},
               {"ErrorTraceback", "error_traceback"},
               {"AutodetectingID", "autodetecting_id"},
               {"PID", "pid"},
               {"Status", "status"},
               {"ReportID", "report_id"}};
  const sstring prefix = GetTaskFilePathPrefix(id);
  for (const auto& [file, name] : parts) {
    if (const auto text = ReadTaskFile(ctx, prefix + file)) SetNodeString(ctx, task, name, *text);
  }
  if (FileExists(ctx, prefix + "Complete")) {
    SetNodeString(ctx, task, "status", "$lang_admin.task_manager.task_complete", TextKind::Template);
  }
  const bool isRunning = IsTaskRunning(ctx, id);
  SetNodeBool(ctx, task, "active", isRunning);
  SetNodeBool(ctx, task, "cancelling", isRunning && IpcFileExists(ctx, "Task-" + std::to_string(id) + ".cancel"));
}

// Task ids come from pages and become parts of file names.
sstring CheckTaskId(RunContext& ctx, std::string_view taskId) {
  if (taskId.empty() || !IsAllDigits(taskId)) {
    RaiseMessage(ctx, "$lang_messages.ERROR_INVALID_TASK_ID", {taskId});
  }
  return std::string(taskId);
}

}  // namespace

bool IsTaskRunning(RunContext& ctx, long taskId) {
  return CheckIpcFileLock(ctx, GetTaskFilePrefix(taskId) + "Lock");
}

void BuildTaskList(RunContext& ctx, ConfigNode* list) {
  CleanIPCDirectory(ctx);
  list->DeleteAllSubnodes(ctx);
  for (const sstring& name : ListDirectory(ctx, GetIpcFilePath(""))) {
    if (!name.starts_with("Task-") || !name.ends_with("-Lock")) continue;
    const long id = atol(name.c_str() + 5);
    DescribeTask(ctx, id, AddSubnode(ctx, list, std::to_string(id).c_str()));
  }
}

size_t CountRunningTasks(RunContext& ctx) {
  size_t count = 0;
  for (const std::string& name : ListDirectory(ctx, GetIpcFilePath(""))) {
    if (name.starts_with("Task-") && name.ends_with("-Lock") && CheckIpcFileLock(ctx, name)) count++;
  }
  return count;
}

void ReadTaskProgress(RunContext& ctx, std::string_view taskId, ConfigNode* result) {
  const auto text = ReadFileIfExists(ctx, GetIpcFilePath("Task-" + CheckTaskId(ctx, taskId) + "-Progress.cfg"));
  if (text) ParseConfigText(ctx, result, *text, "", CfgKind::AnyName);
  SetNodeBool(ctx, result, "exists", text.has_value());
}

void CancelTask(RunContext& ctx, std::string_view taskId) {
  const std::string id = CheckTaskId(ctx, taskId);
  if (IsTaskRunning(ctx, atol(id.c_str()))) WriteIpcFile(ctx, "Task-" + id + ".cancel", "CANCEL");
}
