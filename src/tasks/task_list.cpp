#include "tasks/task_list.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "config/cfg_reader.h"
#include "config/config_node.h"
#include "config/ipc_files.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "tasks/cleanup.h"
#include "tasks/periodic_tasks.h"

namespace {

// Task files come and go at any time: one that is not there is simply missing.
std::optional<std::string> ReadTaskFile(long id, TaskFile file) {
  std::optional<std::string> text = ReadIpcFile(GetTaskFileName(id, file));
  if (text && text->ends_with('\n')) text->pop_back();
  return text;
}

void DescribeTask(long id, ConfigNode* task) {
  static constexpr struct {
    TaskFile file;
    const char* name;
  } parts[] = {{TaskFile::Profile, "profile"},
               {TaskFile::Username, "username"},
               {TaskFile::ErrorMessage, "error_message"},
               {TaskFile::ErrorTraceback, "error_traceback"},
               {TaskFile::WritingDB, "writing_db"},
               {TaskFile::AutodetectingId, "autodetecting_id"},
               {TaskFile::Pid, "pid"},
               {TaskFile::Status, "status"},
               {TaskFile::ReportId, "report_id"}};
  for (const auto& [file, name] : parts) {
    if (const auto text = ReadTaskFile(id, file)) SetNodeString(task, name, *text);
  }
  if (FileExists(GetTaskFilePath(id, TaskFile::Complete))) {
    SetNodeString(task, "status", "$lang_admin.task_manager.task_complete", TextKind::Template);
  }
  const bool isRunning = IsTaskRunning(id);
  SetNodeBool(task, "active", isRunning);
  SetNodeBool(task, "cancelling", isRunning && FileExists(GetTaskFilePath(id, TaskFile::Cancel)));
}

// Task ids come from pages and become parts of file names.
long ReadTaskId(std::string_view taskId) {
  if (taskId.empty() || !IsAllDigits(taskId)) {
    throw Error("$lang_messages.ERROR_INVALID_TASK_ID", {taskId});
  }
  return atol(std::string(taskId).c_str());
}

// Those that run, and those that have ended a short time ago.
std::vector<long> ListTasks() {
  std::vector<long> tasks;
  for (const std::string& name : ListDirectory(GetIpcFilePath(""))) {
    if (!name.ends_with("-Lock")) continue;  // most are what ended tasks have left
    const long id = GetTaskOfFile(name);
    if (id != 0 && name == GetTaskFileName(id, TaskFile::Lock)) tasks.push_back(id);
  }
  return tasks;
}

}  // namespace

void BuildTaskList(ConfigNode* list) {
  CleanIPCDirectory();
  list->DeleteAllSubnodes();
  for (long id : ListTasks()) DescribeTask(id, AddSubnode(list, std::to_string(id).c_str()));
}

size_t CountRunningTasks() {
  return std::ranges::count_if(ListTasks(), [&](long id) { return IsTaskRunning(id); });
}

void ReadTaskProgress(std::string_view taskId, ConfigNode* result) {
  const auto text = ReadTaskFile(ReadTaskId(taskId), TaskFile::Progress);
  if (text) ParseConfigText(result, *text, "", CfgKind::AnyName);
  SetNodeBool(result, "exists", text.has_value());
}

void CancelTask(std::string_view taskId) {
  const long id = ReadTaskId(taskId);
  const bool isRunning = IsTaskRunning(id) || IsMasterProcessAlive(id);
  if (isRunning) WriteIpcFile(GetTaskFileName(id, TaskFile::Cancel), "CANCEL");
}
