#include "app/start_running.h"

#include <ctime>

#include "app/action_names.h"
#include "app/actions.h"
#include "app/command_line_options.h"
#include "app/configured_actions.h"
#include "app/stale_reports.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/debug_output.h"
#include "foundation/errors.h"
#include "foundation/threads.h"
#include "script/interp/evaluate.h"
#include "web/web_state.h"

namespace {

// The id under which pages and reports keep what belongs to this run. It may name files.
void ChooseSessionId(RunContext& ctx) {
  sstring id = GetNodeString(ctx, ctx.processState.commandLine, "session_id");
  for (char c : id.view()) {
    if (!isalnum(static_cast<unsigned char>(c)) && c != '_') id = "";
  }
  if (id.empty()) {
    id = "CL_";
    if (ctx.processState.profile) id += sstring(ctx.processState.profile->GetName()) + "_";
    id += std::to_string(time(nullptr));
  }
  SetNodeString(ctx, ctx.processState.volatileNode, "session_id", id.view());
}

// The line that tells who is at work. Tables go to other programs and stay without it.
void PrintBanner(RunContext& ctx, bool subordinate) {
  const sstring action = GetNodeString(ctx, ctx.processState.commandLine, "action");
  if (subordinate || action == "export_csv_table" || action == "ect") return;
  if (std::ostream* out = GetDebugStream(ctx, DebugCategory('g'))) {
    *out << EvaluateToTempString(ctx, "$lang_messages.BANNER_MESSAGE") << std::endl;
  }
}

void RunAction(RunContext& ctx, const sstring& name) {
  if (const BuiltinAction* action = FindBuiltinAction(name.view())) {
    if (action->change != DatabaseChange::None) RequireProfile(ctx);
    DeleteStaleReports(ctx, action->change);
    action->run(ctx);
  } else if (ConfigNode* configured = FindConfiguredAction(ctx, name.view())) {
    RunConfiguredAction(ctx, configured);
  } else {
    RaiseText(ctx, "No action specified (use -a)");
  }
}

}  // namespace

void StartRunning(RunContext& ctx, const ProcessArguments& arguments) {
  ProcessState& state = ctx.processState;
  ProcessCommandLineArguments(ctx, arguments.words, arguments.startedByUser);
  ChooseSessionId(ctx);
  PrintBanner(ctx, arguments.subordinate);
  EnableThreads();
  ExpandActionName(ctx);

  const sstring action = GetNodeString(ctx, state.commandLine, "action");
  if (!state.volatileNode->HasSubnode(ctx, "task_originator")) {
    SetNodeString(ctx, state.volatileNode, "task_originator", "command_line");
  }
  RunAction(ctx, action);
}
