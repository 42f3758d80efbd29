#include <sys/stat.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "app/main_core.h"
#include "app/process_setup.h"
#include "config/language.h"
#include "config/log_analysis_info.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/debug_output.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/hooks.h"
#include "foundation/installation.h"
#include "script/interp/evaluate.h"
#include "tasks/cleanup.h"
#include "tasks/periodic_tasks.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"
#include "web/cgi.h"
#include "web/request.h"
#include "web/web_state.h"

static void VerifyDefaultDataExistence(RunContext& ctx) {
  ExpandTemplate(ctx, "{=include('lib.verify_default_data_existence'); verify_default_data_existence();=}");
}

// "korvane debug ...": what would reach the console only with KORVANE_DEBUG goes to a file.
static void OpenDebugFile(RunContext& ctx) {
  auto file = std::make_unique<std::ofstream>((GetLogAnalysisInfoDirectory() + "LogAnalysisDebug.txt").c_str());
  *file << "Log Analysis debugging output:" << std::endl;
  ctx.debugStream = std::move(file);
}

static void SetUpContext(RunContext& ctx, const ProcessArguments& arguments) {
  if (!arguments.logAnalysisInfoDirectory.empty()) SetLogAnalysisInfoDirectory(arguments.logAnalysisInfoDirectory);
  LocateLogAnalysisInfo(ctx);
  if (arguments.debugFile) OpenDebugFile(ctx);
  ReadCgiEnvironment(ctx, arguments.noncgi);
  hooks.verifyDefaultData = VerifyDefaultDataExistence;
  ctx.processState.SetUpRoot(ctx);
  umask(0777 & ~PermissionsOption(ctx, "security.default_permissions"));

  if (const char* cookies = getenv("HTTP_COOKIE")) ParseRequestCookies(ctx, cookies);
  const WebState& web = ctx.State<WebState>();
  SetBuiltinScriptGlobals(ctx, web.requestHost, web.userAgent);
  SetNodeString(ctx, ctx.processState.internal, "starting_directory", arguments.startingDirectory.view());
}

// Where in which script the error arose, and how it got there. The place in the program is for the logs alone.
static void PrintScriptPosition(const RunContext& ctx) {
  int64_t start = ctx.errorTraceback.find("    Error occurred in Tivlex");
  if (start >= 0) fprintf(stderr, "%s\n", ctx.errorTraceback.c_str() + start);
}

int main(int argc, char** argv) {
  ProcessArguments arguments = TakeEarlyOptions(argc, argv);
  SetUpProcess(arguments);
  try {
    ProcessState state;
    RunContext ctx(state);
    SetUpContext(ctx, arguments);
    try {
      TranslateExceptions(ctx, [&] { mainCore(ctx, arguments); });
      DoPeriodicTasks(ctx, false);
      if (!getenv("KORVANE_NOCLEANUP")) Cleanup(ctx);
    } catch (const sstring& error) {
      if (!error.StartsWith(noErrorExit)) {
        ctx.State<TaskState>().progress.reset();  // its last line comes before the message
        fprintf(stderr, "#### %s\n", error.c_str());
        PrintScriptPosition(ctx);
        return 255;
      }
    }
    return 0;
  } catch (const sstring& error) {
    fprintf(stderr, "#### %s\n", error.c_str());
    return 255;
  }
}
