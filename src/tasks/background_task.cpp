#include "tasks/background_task.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <ctime>
#include <functional>
#include <utility>

#include "base/command_errors.h"
#include "base/files.h"
#include "base/processes.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/hooks.h"
#include "config/ipc_files.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "tasks/error_report.h"
#include "tasks/profile_outputs.h"
#include "tasks/safe_points.h"
#include "tasks/task_state.h"

namespace {

// An option whose name is a path stands in groups.
void AddOptions(ConfigNode* group, const std::string& path, std::vector<std::string>& arguments) {
  for (ConfigNode* option : group->Subnodes()) {
    const std::string name = path + std::string(option->GetName());
    if (option->GetSubnodeCount() > 0) {
      AddOptions(option, name + ".", arguments);
    } else {
      arguments.push_back(name);
      arguments.emplace_back(option->GetValueAsString());
    }
  }
}

std::vector<sstring> ComposeArguments(RunContext& ctx, const BackgroundTask& task) {
  std::vector<sstring> arguments;
  const auto add = [&](const char* name, const sstring& value) { arguments.insert(arguments.end(), {name, value}); };
  if (task.commandLine.empty()) {
    arguments.push_back("background");
    // First, so that the child can tell about anything that is wrong with the rest.
    if (task.foreground) add("-volatile.parent_pid", std::to_string(GetProcessId()));
    if (!task.profile.empty()) add("-p", task.profile);
    add("-a", task.action);
    add("-volatile.task_originator", task.originator);
    const auto inherit = [&](const char* name) {
      const std::string value(OptionText(ctx.processState.volatileNode, name));
      if (!value.empty()) arguments.insert(arguments.end(), {std::string("-volatile.") + name, value});
      return !value.empty();
    };
    inherit("visitor_address");
    inherit("authenticated_user");
    // Whoever waits for the run takes its mails, and tells himself of several runs together.
    if (task.foreground && inherit("waiting_mails") && task.isOneOfSeveral) add("-volatile.is_one_of_several", "true");
    if (!task.reportId.empty()) add("-volatile.update_report_id", task.reportId);
  }
  if (task.options) AddOptions(task.options, "", arguments);
  for (sstring& word : SplitArguments(task.extraArguments)) arguments.push_back(std::move(word));
  if (task.isOneOfSeveral) SeparateOutputs(ctx, std::span(arguments).subspan(1), task.profile);
  return arguments;
}

// A command that prints a log may pause before its end. One that goes on after a minute follows a log that has none:
// the reports show what has come, and nobody waits for the rest.
std::function<bool(long)> MakeEndOfPatience(const BackgroundTask& task) {
  if (task.action != "update_database" && task.action != "build_database") return {};
  const time_t begin = time(nullptr);
  return [begin](long id) {
    constexpr time_t patience = 60;
    return time(nullptr) - begin > patience && IsAwaitingLogLines(id);
  };
}

// Who is cancelled while he waits cancels that, too.
int RunUntilCancelled(const BackgroundTask& task, const sstring& program, const std::vector<sstring>& arguments,
                      CommandErrors* errors) {
  const bool isCommand = errors != nullptr;
  const std::function<bool(long)> isPatienceOver = MakeEndOfPatience(task);
  long process = 0;
  bool wasAskedToEnd = false;
  const auto isEnough = [&](long id) {
    process = id;
    if (isCommand) errors->PassOn();
    LookForTaskRequests(GetProcessId());
    if (!IsCancelRequested()) return isPatienceOver && isPatienceOver(id);
    if (!isCommand && !std::exchange(wasAskedToEnd, true)) {
      TryWriteIpcFile(GetTaskFileName(id, TaskFile::Cancel), "CANCEL");
    }
    return isCommand;
  };
  const int status = RunForegroundProcess(program, arguments, isEnough, isCommand,
                                          isCommand ? errors->GetDescriptor() : STDERR_FILENO);
  if (isCommand && IsCancelRequested()) EndProcessGroup(process);
  if (isCommand) errors->Finish();
  if (IsCancelRequested()) EndCancelledTask();
  return status;
}

int RunAndWait(RunContext& ctx, const BackgroundTask& task, const sstring& program,
               const std::vector<sstring>& arguments) {
  sstring& errorText = ctx.State<TaskState>().childErrorText;
  if (!task.commandLine.empty()) {
    CommandErrors errors;
    const int status = RunUntilCancelled(task, program, arguments, &errors);
    errorText = errors.GetLastLine();
    return status;
  }
  const std::string errorFile = GetTaskFileName(GetProcessId(), TaskFile::ChildErrorMessage);
  DeleteIpcFile(errorFile);
  const int status = RunUntilCancelled(task, program, arguments, nullptr);
  errorText = "";
  if (IpcFileExists(errorFile)) {
    errorText = ReadFileToString(GetIpcFilePath(errorFile), true);
  } else if (WIFEXITED(status) && WEXITSTATUS(status) == 127) {
    errorText = "Can't run " + program;
  }
  return status;
}

}  // namespace

long StartBackgroundTask(RunContext& ctx, const BackgroundTask& task) {
  sstring program = GetExecutablePathname();
  std::vector<sstring> arguments = ComposeArguments(ctx, task);
  if (!task.commandLine.empty()) {
    // The command is the user's own text; the words that follow reach it as they are.
    program = "/bin/sh";
    arguments.insert(arguments.begin(), {"-c", task.commandLine + (arguments.empty() ? "" : " \"$@\""), "sh"});
  }
  if (task.foreground) return RunAndWait(ctx, task, program, arguments);
  return SpawnBackgroundProcess(program, arguments, task.independent, task.isSilent);
}

bool IsAwaitingLogLines(long task) {
  return ReadFileIfExists(GetTaskFilePath(task, TaskFile::Status)).value_or("").starts_with("awaiting_log_lines");
}

std::vector<sstring> SplitArguments(std::string_view text) {
  std::vector<sstring> words;
  std::string word;
  char quote = 0;  // the one that is open
  const auto endWord = [&] {
    words.emplace_back(word);
    word.clear();
  };
  for (const char c : text) {
    if (quote ? c == quote : c == ' ') {
      if (quote || !word.empty()) endWord();
      quote = 0;
    } else if (!quote && (c == '"' || c == '\'' || c == '`')) {
      quote = c;
    } else {
      word += c;
    }
  }
  if (!word.empty()) endWord();
  return words;
}
