#include "tasks/database_outcome.h"

#include <ctime>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/task_files.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "tasks/safe_points.h"
#include "tasks/task_list.h"
#include "tasks/task_state.h"

namespace {

// Pages show the text in one piece, where the lines of a script that could not be read would not be understood.
std::string_view WithoutExcerpt(std::string_view message) {
  return message.substr(0, message.find(":\n\n---"));
}

void Write(RunContext& ctx, const std::string& directory, ConfigNode* outcome) {
  const std::string path = directory + "outcome.cfg";
  CreateParentDirectories(ctx, path);
  WriteStringToFile(ctx, ToConfigText(ctx, outcome), path);
}

void WriteEnd(RunContext& ctx, const std::string& directory, ConfigNode* outcome, std::string_view state,
              std::string_view text) {
  SetNodeInt(ctx, outcome, "ended", time(nullptr));
  SetNodeString(ctx, outcome, "state", state);
  SetNodeString(ctx, outcome, "text", text);
  Write(ctx, directory, outcome);
}

}  // namespace

void RunWithOutcome(RunContext& ctx, const std::string& directory, const std::function<void()>& operation) {
  const ProcessState& state = ctx.processState;
  OwnedNode outcome(ctx, NewNode(ctx, nullptr, "outcome"));
  SetNodeString(ctx, outcome.get(), "action", GetActionName(ctx));
  SetNodeString(ctx, outcome.get(), "originator", OptionText(ctx, state.volatileNode, "task_originator"));
  SetNodeString(ctx, outcome.get(), "user", OptionText(ctx, state.volatileNode, "authenticated_user"));
  SetNodeInt(ctx, outcome.get(), "task_id", ctx.taskId);
  SetNodeInt(ctx, outcome.get(), "begun", time(nullptr));
  SetNodeInt(ctx, outcome.get(), "ended", 0);
  SetNodeString(ctx, outcome.get(), "state", "running");
  SetNodeString(ctx, outcome.get(), "text", "");
  Write(ctx, directory, outcome.get());
  const auto writeEnd = [&](std::string_view state, std::string_view text) {
    try {
      WriteEnd(ctx, directory, outcome.get(), state, text);
    } catch (const Error&) {  // on a full disk this fails as well
    }
  };
  try {
    operation();
  } catch (const EndOfRun&) {
    writeEnd("cancelled", "");
    throw;
  } catch (const Error& error) {
    ctx.State<TaskState>().lastOperationResult = GetErrorText(ctx, error);
    ctx.State<TaskState>().operationFailed = true;
    writeEnd("failed", WithoutExcerpt(GetErrorText(ctx, error)));
    throw;
  }
  WriteEnd(ctx, directory, outcome.get(), "done", ctx.State<TaskState>().lastOperationResult);
}

bool ReadOutcome(RunContext& ctx, const std::string& directory, ConfigNode* outcome) {
  const std::string path = directory + "outcome.cfg";
  const std::optional<std::string> text = ReadFileIfExists(ctx, path);
  if (!text) return false;
  ReadConfigFromString(ctx, outcome, *text, path);
  const bool isRunning = OptionText(ctx, outcome, "state") == "running";
  if (isRunning && !IsTaskRunning(ctx, OptionInt(ctx, outcome, "task_id", 0)))
    SetNodeString(ctx, outcome, "state", "interrupted");
  return true;
}
