/*
 * Takes one run from the words of the command line to the action they ask for. StartRunning parses
 * the words into the commandLine node, puts what it derives from them into volatileNode, and then
 * either shows a single page or runs one action between two log events. The helpers hand values on
 * through ctx.processState, so their order counts: options come first, then the name of the action
 * and the session id, and the action last.
 */
#include "app/start_running.h"

#include <unistd.h>

#include <cstdlib>
#include <ctime>
#include <filesystem>

#include "app/action_names.h"
#include "app/actions.h"
#include "app/command_line.h"
#include "app/configured_actions.h"
#include "app/foreign_data.h"
#include "app/matching_profiles.h"
#include "app/stale_reports.h"
#include "base/debug_output.h"
#include "base/errors.h"
#include "base/threads.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/options.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/web_text.h"
#include "database/database.h"
#include "script/interp/evaluate.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"
#include "web/display_page.h"
#include "web/run_web_server.h"

namespace {

void ReadOptions(RunContext& ctx, std::vector<std::string> words) {
  ConfigNodeParseCommandLine(ctx, std::move(words));
  // An unset variable is skipped, while one that is set but empty is still parsed.
  if (const char* more = getenv("KORVANE_EXTRA_OPTIONS")) {
    ConfigNodeParseCommandLine(ctx, more, "KORVANE_EXTRA_OPTIONS");
  }
}

// The id under which pages and reports keep what belongs to this run. It may name files.
void ChooseSessionId(RunContext& ctx) {
  sstring id = GetNodeString(ctx.processState.commandLine, "session_id");
  for (char c : id) {
    // Neither a slash nor a dot gets through: "a_1" passes, "../x" raises. The cast is needed
    // because isalnum is undefined for negative values of char.
    if (!isalnum(static_cast<unsigned char>(c)) && c != '_') throw PlainError("'" + id + "' is not a session id.");
  }
  // For a profile "web" at second 1700000000 this makes CL_web_1700000000; without a profile it is
  // CL_1700000000.
  if (id.empty()) {
    id = "CL_";
    if (ctx.processState.profile) id += sstring(ctx.processState.profile->GetName()) + "_";
    id += std::to_string(time(nullptr));
  }
  SetNodeString(ctx.processState.volatileNode, "session_id", id);
}

// The line that tells who is at work, where a person looks. Other programs get what they asked for alone.
void PrintBanner(RunContext& ctx) {
  std::ostream* out = GetDebugStream(Debug::Greeting);
  // A pipe or a file as standard output gets no banner, even if the stream for greetings is on.
  if (out && !PrintsTable(ctx) && isatty(STDOUT_FILENO)) {
    *out << ExpandText(ctx, "$lang_messages.BANNER_MESSAGE") << std::endl;
  }
}

// Pages may fail with data of another version, or lack something.
void TellOfForeignData() {
  const std::string note = DescribeForeignData();
  std::ostream* out = GetDebugStream(Debug::Background);
  if (out && !note.empty()) *out << "Attention: " << note << std::endl;
}

// The name of the action that the options ask for; a run without any options is the web server.
sstring GetRequestedAction(RunContext& ctx, const ProcessArguments& arguments) {
  ConfigNode* options = ctx.processState.commandLine;
  if (*GetNodeString(options, "generate_report")) {
    throw PlainError("GenerateReport() is deprecated; use -a generate_report_files");
  }
  // The words include the program's own name, so a size of 1 means that no options were given.
  // With web_server set, an action that is named as well is passed over.
  const bool isServer = arguments.words.size() == 1 || GetNodeBool(options, "web_server");
  const sstring action = isServer ? "web_server" : GetNodeString(options, "action");
  if (action.empty()) throw PlainError("No action specified (use -a, or -ws true for the web server)");
  return action;
}

// A job may have one that never did anything.
void CheckFilterUse(RunContext& ctx, const BuiltinAction& action) {
  // Only a run that a user started is refused; in others the filters are left unused. This relies
  // on StartRunning having set started_by_user before.
  const bool isGiven = !OptionText(ctx.processState.commandLine, "filters").empty();
  if (isGiven && !action.usesFilters && GetNodeBool(ctx.processState.volatileNode, "started_by_user")) {
    throw Error("$lang_messages.ERROR_ACTION_WITHOUT_FILTERS", {action.name});
  }
}

void RunAction(RunContext& ctx, const sstring& name) {
  if (const BuiltinAction* action = FindBuiltinAction(name)) {
    CheckFilterUse(ctx, *action);
    // The old reports go before the action runs, so they are gone even if it fails after it has
    // changed part of the database.
    if (action->change != DatabaseChange::None) DeleteStaleReports(GetCurrentProfile(ctx), action->change);
    action->run(ctx);
  } else if (ConfigNode* configured = FindConfiguredAction(ctx, name)) {
    RunConfiguredAction(ctx, configured);
  }
}

}  // namespace

void StartRunning(RunContext& ctx, const ProcessArguments& arguments) {
  ProcessState& state = ctx.processState;
  std::vector<std::string> words = ReadCommandLine(ctx, arguments);
  RunForMatchingProfiles(ctx, {words.begin(), words.end()});
  ReadOptions(ctx, words);
  SetNodeBool(state.volatileNode, "started_by_user", arguments.startedByUser);
  ExpandActionName(ctx);
  ChooseSessionId(ctx);

  outputSwitches.printsTable = PrintsTable(ctx);
  if (!arguments.subordinate) PrintBanner(ctx);
  EnableThreads();
  const std::string page = GetNodeString(state.commandLine, "display_page");
  // A page wins over an action: nothing below is reached, so such a run needs no action and writes
  // no task events.
  if (!page.empty()) return DisplayCgiPage(ctx, page);
  const sstring action = GetRequestedAction(ctx, arguments);
  // A subordinate server skips this block and gets to RunAction with the same name, web_server.
  if (action == "web_server" && !arguments.subordinate) {
    TellOfForeignData();
    SuperviseSubordinateServer(ctx, words);
  }
  // A value that is there already must stay: RunSchedulerTaskAction compares it with resumedJob to
  // choose between Resume and Run, and would otherwise start an interrupted job from its first
  // step.
  if (!state.volatileNode->HasSubnode("task_originator")) {
    SetNodeString(state.volatileNode, "task_originator", "command_line");
  }
  if (state.profile) GetTaskProgress(ctx);

  // One flag decides on both events, so that a BEGIN_TASK is not left out while its END_TASK is
  // written. If the action raises, END_TASK is not written.
  const bool isLogged = !(action == "start_parsing_server") && !(action == "execute_sql_query");
  if (isLogged) WriteTaskEvent(ctx, "BEGIN_TASK", action);
  RunAction(ctx, action);
  CheckNews(ctx);
  if (isLogged) WriteTaskEvent(ctx, "END_TASK", action);
}
