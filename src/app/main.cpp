#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "app/failed_run.h"
#include "app/main_core.h"
#include "app/process_setup.h"
#include "config/language.h"
#include "config/log_analysis_info.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/debug_output.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/files.h"
#include "foundation/hooks.h"
#include "foundation/installation.h"
#include "foundation/processes.h"
#include "foundation/standard_output.h"
#include "script/interp/evaluate.h"
#include "tasks/cleanup.h"
#include "tasks/periodic_tasks.h"
#include "web/cgi.h"

static void VerifyDefaultDataExistence(RunContext& ctx) {
  ExpandText(ctx, "{=include('lib.verify_default_data_existence'); verify_default_data_existence();=}");
}

static void FindData(RunContext& ctx, const sstring& given) {
  if (!given.empty() && !FileExists(ctx, given + "/command_line.cfg")) {
    RaiseText(ctx, "'" + given + "' is not a LogAnalysisInfo directory: there is no file command_line.cfg in it.");
  }
  SetLogAnalysisInfoDirectory(given);
  LocateLogAnalysisInfo(ctx);
  // Messages name its files to people who stand somewhere else.
  SetLogAnalysisInfoDirectory(std::filesystem::absolute(GetLogAnalysisInfoDirectory().c_str()).string());
}

// "korvane debug ...": what would reach the console only with KORVANE_DEBUG goes to a file.
static void OpenDebugFile(RunContext& ctx) {
  auto file = std::make_unique<std::ofstream>((GetLogAnalysisInfoDirectory() + "LogAnalysisDebug.txt").c_str());
  *file << "Log Analysis debugging output:" << std::endl;
  ctx.debugStream = std::move(file);
}

static void SetUpContext(RunContext& ctx, const ProcessArguments& arguments) {
  FindData(ctx, arguments.logAnalysisInfoDirectory);
  if (arguments.debugFile) OpenDebugFile(ctx);
  processSwitches.cgiMode = HasCgiRequest() && !arguments.noncgi && !arguments.pageWorker && !getenv("KORVANE_NONCGI");
  ctx.printToConsole = !processSwitches.cgiMode;
  hooks.verifyDefaultData = VerifyDefaultDataExistence;
  umask(0027);  // until the preferences are known: the first start makes them, and they hold passwords
  ctx.processState.SetUpRoot(ctx);
  umask(0777 & ~PermissionsOption(ctx, "security.default_permissions"));

  SetBuiltinScriptGlobals(ctx);
  SetNodeString(ctx, ctx.processState.internal, "starting_directory", arguments.startingDirectory);
}

static void Run(RunContext& ctx, const ProcessArguments& arguments) {
  mainCore(ctx, arguments);
  FlushStandardOutput(ctx);
  LogToMessagesFile("mainCore() completed");
  DoPeriodicTasks(ctx, false);
  LogToMessagesFile("DoPeriodicTasks() completed");
  if (!getenv("KORVANE_NOCLEANUP")) Cleanup(ctx);
  LogToMessagesFile("Cleanup() completed");
}

int main(int argc, char** argv) {
  ProcessArguments arguments = TakeEarlyOptions(TakeArguments(argc, argv));
  SetUpProcess(arguments);
  ProcessState state;
  RunContext ctx(state);
  try {
    SetUpContext(ctx, arguments);
    TranslateExceptions(ctx, [&] { Run(ctx, arguments); });
  } catch (const EndOfRun&) {
  } catch (const Error& error) {
    ReportFailedRun(ctx, error);
    return 255;
  }
  return 0;
}
