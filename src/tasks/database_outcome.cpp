/*
 * Keeps a small config text for each kind of operation that says how its last run went.
 * RunWithOutcome writes it as running before the operation and again with the final state
 * afterwards, the second time only if the file still carries the same task id. ReadOutcome gives a
 * stored "running" back as "interrupted" when the task is gone, but leaves the file alone. Places
 * are path prefixes to which "outcome.cfg" is appended, so a directory needs its closing slash.
 */
#include "tasks/database_outcome.h"

#include <cstdlib>
#include <ctime>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/emergency_space.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "tasks/background_task.h"
#include "tasks/safe_points.h"
#include "tasks/task_list.h"
#include "tasks/task_state.h"

namespace {

// Pages show the text in one piece, where the lines of a script that could not be read would not be understood.
std::string_view WithoutExcerpt(std::string_view message) {
  // Without the marker, find gives npos and the whole message is returned. The result is a view
  // into the argument, which has to outlive it.
  return message.substr(0, message.find(":\n\n---"));
}

void Write(const std::string& directory, ConfigNode* outcome) {
  const std::string path = directory + "outcome.cfg";
  CreateParentDirectories(path);
  WriteInEmergency([&] { WriteStringToFile(ToConfigText(outcome), path); });
}

// A job that only waits for its mails may have begun anew meanwhile: then the newer outcome stays.
bool IsLastOutcome(const std::string& directory, ConfigNode* outcome) {
  const std::string path = directory + "outcome.cfg";
  const OwnedNode last(NewNode(outcome->GetContext(), nullptr, "outcome"));
  // A missing file is read as empty text, which holds no task_id that could match. So an outcome
  // that was deleted during the run is not written anew at its end.
  ReadConfigFromString(last.get(), ReadFileIfExists(path).value_or(""), path);
  return OptionText(last.get(), "task_id") == OptionText(outcome, "task_id");
}

void WriteEnd(const std::string& directory, ConfigNode* outcome, std::string_view state, std::string_view text) {
  SetNodeInt(outcome, "ended", time(nullptr));
  SetNodeString(outcome, "state", state);
  SetNodeString(outcome, "text", text);
  const TaskState& task = outcome->GetContext().State<TaskState>();
  // The measure is the usable lines: with 100 of them, 10 unreadable ones are not enough (100 >
  // 100 is false), but 11 are. Multiplying instead of dividing also covers a log without usable
  // lines, where one unreadable line suffices.
  if (task.unreadableLogLines * 10 > task.usableLogLines) SetNodeBool(outcome, "lacks_lines", true);
  Write(directory, outcome);
}

// After a restart of the machine another task may have the same id.
bool IsStillRunning(ConfigNode* outcome) {
  // The task with this id must have started no later than the outcome began. For begun =
  // 1709539272 a start at 1709539270 fits, while one at 1709600000 belongs to a later task. A
  // missing start time counts as 0, and so as fitting.
  const long task = OptionInt(outcome, "task_id", 0);
  if (!IsTaskRunning(task)) return false;
  const std::string taskStart = ReadFileIfExists(GetTaskFilePath(task, TaskFile::StartTime)).value_or("");
  const std::string begun(OptionText(outcome, "begun"));
  return strtoll(taskStart.c_str(), nullptr, 10) <= strtoll(begun.c_str(), nullptr, 10);
}

// The caller owns the node. It starts as "running" with an end of 0, and WriteEnd later replaces
// these two and the text.
ConfigNode* NewOutcome(RunContext& ctx, std::string_view action, std::string_view originator, long task) {
  ConfigNode* outcome = NewNode(ctx, nullptr, "outcome");
  SetNodeString(outcome, "action", action);
  SetNodeString(outcome, "originator", originator);
  SetNodeString(outcome, "user", OptionText(ctx.processState.volatileNode, "authenticated_user"));
  SetNodeInt(outcome, "task_id", task);
  SetNodeInt(outcome, "begun", time(nullptr));
  SetNodeInt(outcome, "ended", 0);
  SetNodeString(outcome, "state", "running");
  SetNodeString(outcome, "text", "");
  return outcome;
}

}  // namespace

std::string GetOutcomePlace(const std::string& databaseDirectory, std::string_view action) {
  if (action == removalOfEntries) return databaseDirectory + "removal.";
  if (action == sendingOfWaitingMail) return databaseDirectory + "mail.";
  // Other actions share the plain directory, so a build and an update replace each other's
  // outcome.
  return databaseDirectory;
}

void RunWithOutcome(RunContext& ctx, const std::string& directory, const std::function<void()>& operation) {
  const std::string_view originator = OptionText(ctx.processState.volatileNode, "task_originator");
  // Without a task id the process id is noted, so that IsStillRunning has something to look for.
  const long task = ctx.taskId != 0 ? ctx.taskId : GetProcessId();
  const OwnedNode outcome(NewOutcome(ctx, GetActionName(ctx), originator, task));
  Write(directory, outcome.get());
  const auto writeEnd = [&](std::string_view state, std::string_view text) {
    if (IsLastOutcome(directory, outcome.get())) WriteEnd(directory, outcome.get(), state, text);
  };
  // For use while an exception is on its way: an Error from writing must not take the place of the
  // one that is thrown on.
  const auto tryToWriteEnd = [&](std::string_view state, std::string_view text) {
    try {
      writeEnd(state, text);
    } catch (const Error&) {  // on a full disk this fails as well
    }
  };
  try {
    operation();
  } catch (const EndOfRun&) {
    tryToWriteEnd("cancelled", "");
    throw;
  } catch (const Error& error) {
    ctx.State<TaskState>().lastOperationResult = GetErrorText(ctx, error);
    ctx.State<TaskState>().operationFailed = true;
    tryToWriteEnd("failed", WithoutExcerpt(GetErrorText(ctx, error)));
    throw;
  }
  // This stands outside the try block, so an Error from writing reaches the caller and is not
  // noted as a failure of the operation.
  writeEnd("done", ctx.State<TaskState>().lastOperationResult);
}

void NoteFailedStart(RunContext& ctx, const std::string& directory, const BackgroundTask& started, long task,
                     std::string_view reason) {
  const OwnedNode outcome(NewOutcome(ctx, started.action, started.originator, task));
  // Here the last outcome is replaced without asking IsLastOutcome, since this task has not
  // written one that could be compared.
  WriteEnd(directory, outcome.get(), reason.empty() ? "interrupted" : "failed", WithoutExcerpt(reason));
}

void DeleteOutcomes(const std::string& databaseDirectory) {
  // "update_database" stands for whatever is kept in the plain directory.
  for (const char* action : {"update_database", removalOfEntries, sendingOfWaitingMail}) {
    DeleteFileRetry(GetOutcomePlace(databaseDirectory, action) + "outcome.cfg");
  }
}

bool ReadOutcome(const std::string& directory, ConfigNode* outcome) {
  const std::string path = directory + "outcome.cfg";
  const std::optional<std::string> text = ReadFileIfExists(path);
  if (!text) return false;
  ReadConfigFromString(outcome, *text, path);
  if (OptionText(outcome, "state") == "running" && !IsStillRunning(outcome)) {
    SetNodeString(outcome, "state", "interrupted");
  }
  return true;
}
