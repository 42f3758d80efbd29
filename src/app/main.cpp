#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "app/main_core.h"
#include "app/process_setup.h"
#include "config/locate_installation.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/debug_output.h"
#include "foundation/errors.h"
#include "tasks/cleanup.h"
#include "tasks/periodic_tasks.h"
#include "web/cgi.h"

static void Run(RunContext& ctx, const ProcessArguments& arguments) {
  LocateLogAnalysisInfo(ctx);
  ctx.processState.SetUpRoot(ctx);
  umask(0777 & ~GetPermissions(ctx, "security.default_permissions"));
  ReadCgiEnvironment(ctx, arguments.noncgi);

  mainCore(ctx, arguments);

  DoPeriodicTasks(ctx, false);
  if (!getenv("KORVANE_NOCLEANUP")) Cleanup(ctx);
}

int main(int argc, char** argv) {
  ProcessArguments arguments = TakeEarlyOptions(argc, argv);
  SetUpProcess(arguments);
  try {
    ProcessState state;
    RunContext ctx(state);
    try {
      Run(ctx, arguments);
    } catch (const sstring& error) {
      if (!error.StartsWith(noErrorExit)) throw;
    }
    LogToMessagesFile("reached end of main()");
    return 0;
  } catch (const sstring& error) {
    fprintf(stderr, "#### %s\n", error.c_str());
    return 255;
  }
}
