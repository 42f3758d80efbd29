#include "tasks/task_log.h"

#include <algorithm>
#include <ctime>

#include "base/debug_output.h"
#include "base/growing_logs.h"
#include "base/system_facts.h"
#include "base/terminal_text.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/web_text.h"
#include "tasks/task_state.h"

namespace {

std::string ComposeLine(std::initializer_list<std::string_view> fields) {
  const tm local = GetLocalTime();
  char date[40];
  strftime(date, sizeof date, "%Y/%m/%d\t%H:%M:%S\t", &local);
  std::string line = date;
  for (const std::string_view field : fields) {
    std::string text = field.empty() ? "-" : QuoteCommandLineArgument(field);
    // An event has one line, whatever a message holds.
    std::replace_if(
        text.begin(), text.end(), [](char c) { return c == '\n' || c == '\r' || c == '\t'; }, ' ');
    line += text + '\t';
  }
  return line;
}

}  // namespace

void WriteTaskLogLine(std::string_view event, std::string_view value2, std::string_view value3, std::string_view value4,
                      std::string_view value5, std::string_view value6, std::string_view value7) {
  if (GetLogAnalysisInfoDirectory().empty()) return;
  const std::string line = ComposeLine({event, value2, value3, value4, value5, value6, value7});
  // Messages name files, and whoever looks at them here does so in a terminal.
  AppendLogLine(GetLogAnalysisInfoDirectory() + "TaskLog", TerminalText().Show(line + '\n'));
  LogToMessagesFile(line);
}

void WriteTaskEvent(RunContext& ctx, std::string_view event, std::string_view action, std::string_view result) {
  ConfigNode* volatileNode = ctx.processState.volatileNode;
  WriteTaskLogLine(event, action, GetProfileName(ctx), OptionText(volatileNode, "visitor_address"),
                   OptionText(volatileNode, "authenticated_user"), {}, result);
}

void SetOperationResult(RunContext& ctx, const std::string& result) {
  TaskState& state = ctx.State<TaskState>();
  state.lastOperationResult = result;
  WriteTaskEvent(ctx, "RESULT", GetActionName(ctx), result);
}
