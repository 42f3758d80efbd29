#include "app/main_core.h"

#include <algorithm>

#include "app/help.h"
#include "app/start_running.h"
#include "foundation/debug_output.h"
#include "foundation/errors.h"
#include "foundation/files.h"
#include "foundation/installation.h"
#include "foundation/ipc_files.h"
#include "foundation/secrets.h"
#include "foundation/system_facts.h"
#include "script/interp/evaluate.h"
#include "tasks/periodic_tasks.h"
#include "tasks/scheduler.h"
#include "web/cgi.h"
#include "web/page_worker.h"

namespace {

bool IsHelpWord(const sstring& word) {
  static constexpr std::string_view helpWords[] = {"--help", "-help", "--usage", "-usage", "-?", "/?"};
  return std::ranges::find(helpWords, word) != std::end(helpWords);
}

// When the disk is full, this file is deleted, so that the error can still be written down.
void KeepEmergencySpace(RunContext& ctx) {
  const sstring path = GetLogAnalysisInfoDirectory() + "EmergencySpace";
  if (FileExists(ctx, path)) return;
  try {
    WriteStringToFile(ctx, std::string(10'000, '#'), path);
  } catch (const Error&) {
    // The disk is still full, and much can be done all the same.
  }
}

// Other processes and updates read there which version is installed.
void PublishVersion(RunContext& ctx) {
  const std::string version = ExpandText(ctx, "$lang_messages.COMPLETE_VERSION");
  if (ReadFileIfExists(ctx, GetIpcFilePath("Version")) != version + "\n") WriteIpcFile(ctx, "Version", version);
}

}  // namespace

void mainCore(RunContext& ctx, const ProcessArguments& arguments) {
  const bool hasOneArgument = arguments.words.size() == 2;
  if (hasOneArgument && IsHelpWord(arguments.words[1])) {
    PrintHelp(ctx);
    throw EndOfRun();
  }

  const long master = arguments.masterProcessId;
  if (master != 0 && IsMasterProcessAlive(ctx, master)) SetMasterProcessId(master);
  LogToMessagesFile("Process started; masterpid=" + std::to_string(GetMasterProcessId()));
  LogToMessagesFile("CL options:" + std::string(DescribeArguments(arguments.words)));
  KeepEmergencySpace(ctx);
  PublishVersion(ctx);

  if (hasOneArgument && arguments.words[1] == "-scheduler") {
    RunScheduler(ctx, GetLocalTime());
  } else if (arguments.pageWorker) {
    RunPageWorker();
  } else if (processSwitches.cgiMode) {
    AnswerCgiRequest(ctx);
  } else {
    StartRunning(ctx, arguments);
    LogToMessagesFile("StartRunning() completed");
  }
}
