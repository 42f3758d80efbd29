#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "app/failed_run.h"
#include "app/folder_owner.h"
#include "app/foreign_data.h"
#include "app/help.h"
#include "app/process_start.h"
#include "app/start_running.h"
#include "app/update/file_exchange.h"
#include "base/debug_output.h"
#include "base/descriptor.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "base/processes.h"
#include "base/secrets.h"
#include "base/standard_output.h"
#include "base/system_facts.h"
#include "config/emergency_space.h"
#include "config/hooks.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/language.h"
#include "config/log_analysis_info.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/process_state.h"
#include "script/interp/evaluate.h"
#include "tasks/cleanup.h"
#include "tasks/periodic_tasks.h"
#include "tasks/running_update.h"
#include "tasks/safe_points.h"
#include "tasks/scheduler.h"
#include "web/cgi.h"
#include "web/page_worker.h"

static void VerifyDefaultDataExistence(RunContext& ctx) {
  ExpandText(ctx, "{=include('lib.verify_default_data_existence'); verify_default_data_existence();=}");
}

static void FindData(const sstring& given) {
  if (!given.empty() && !FileExists(given + "/command_line.cfg")) {
    throw PlainError("'" + given + "' is not a LogAnalysisInfo directory: there is no file command_line.cfg in it.");
  }
  SetLogAnalysisInfoDirectory(given);
  LocateLogAnalysisInfo();
  // Messages name its files to people who stand somewhere else.
  SetLogAnalysisInfoDirectory(std::filesystem::absolute(GetLogAnalysisInfoDirectory().c_str()).string());
}

// "korvane debug ...": what would reach the console only with KORVANE_DEBUG goes to a file.
static void OpenDebugFile(RunContext& ctx) {
  auto file = std::make_unique<std::ofstream>((GetLogAnalysisInfoDirectory() + "LogAnalysisDebug.txt").c_str());
  *file << "Log Analysis debugging output:" << std::endl;
  ctx.debugStream = std::move(file);
}

// Whether another version has taken this one's place since the process began. The link is what valgrind shows as the
// system does: the file behind it would be valgrind's own.
static bool IsProgramReplaced() {
  std::error_code ignored;
  const std::string program = std::filesystem::read_symlink("/proc/self/exe", ignored);
  return program.ends_with(" (deleted)") && FileExists(GetExecutablePathname());
}

// Waits while an update changes the program and its files, and undoes one that was interrupted. The process then starts
// again as the version that has stayed. Only the web server by which the update sees whether the new version works goes
// on.
static void AwaitUpdate(const ProcessArguments& arguments) {
  if (IsExchangeOpen()) {
    const bool isOfServer = arguments.subordinate || arguments.pageWorker;
    if (isOfServer && IsUpdateRunning()) return;
    const FileLock update(GetUpdateLockPath());
    if (IsExchangeOpen()) UndoInterruptedExchange();
    StartAgain();
  }
  if (IsProgramReplaced()) StartAgain();  // another process has undone the update meanwhile
}

static void SetUpContext(RunContext& ctx, const ProcessArguments& arguments) {
  FindData(arguments.logAnalysisInfoDirectory);
  TakePlaceOfOwner();
  AwaitUpdate(arguments);
  if (arguments.debugFile) OpenDebugFile(ctx);
  outputSwitches.carriesAnswer = processSwitches.cgiMode;
  hooks.verifyDefaultData = VerifyDefaultDataExistence;
  umask(0027);  // until the preferences are known: the first start makes them, and they hold passwords
  ctx.processState.SetUpRoot(ctx);
  ApplyPermissions(ctx);
  umask(0777 & ~GetPermissions(Permissions::Default));
  SetDebugCategories(OptionText(ctx.processState.commandLine, "verbose", "egbP"));

  SetBuiltinScriptGlobals(ctx);
  SetNodeString(ctx.processState.internal, "starting_directory", arguments.startingDirectory);
}

static bool IsHelpWord(const sstring& word) {
  static constexpr std::string_view helpWords[] = {"--help", "-help", "-h", "--usage", "-usage", "-?", "/?"};
  return std::ranges::find(helpWords, word) != std::end(helpWords);
}

static bool IsVersionWord(std::string_view word) {
  return word == "--version" || word == "-version";
}

// Other processes and updates read there which version is installed.
static void PublishVersion(RunContext& ctx) {
  const std::string version = ExpandText(ctx, "$lang_messages.COMPLETE_VERSION");
  if (ReadIpcFile("Version") != version + "\n") TryWriteIpcFile("Version", version);
}

// What the process is: the help, the scheduler, the answer to a web request, or one run of an action.
static void mainCore(RunContext& ctx, const ProcessArguments& arguments) {
  const bool hasOneArgument = arguments.words.size() == 2;
  if (hasOneArgument && IsHelpWord(arguments.words[1])) {
    PrintHelp(ctx);
    throw EndOfRun();
  }

  if (hasOneArgument && IsVersionWord(arguments.words[1])) {
    puts(ExpandText(ctx, "$lang_messages.COMPLETE_VERSION").c_str());
    throw EndOfRun();
  }

  const long master = arguments.masterProcessId;
  if (master != 0 && IsMasterProcessAlive(master)) SetMasterProcessId(master);
  LogToMessagesFile("Process started; masterpid=" + std::to_string(GetMasterProcessId()));
  LogToMessagesFile("CL options:" + std::string(DescribeArguments(arguments.words)));
  if (MayWriteInstallation()) {
    KeepEmergencySpace();
    PublishVersion(ctx);
  }

  if (hasOneArgument && arguments.words[1] == "-scheduler") {
    // The jobs inherit this: cron mails whatever they print. Their errors are enough.
    dup2(Descriptor(open("/dev/null", O_WRONLY | O_CLOEXEC)).Get(), STDOUT_FILENO);
    const std::string broken = RunScheduler(ctx, time(nullptr));
    if (!broken.empty()) throw PlainError(broken);
  } else if (arguments.pageWorker) {
    RunPageWorker();
  } else if (processSwitches.cgiMode) {
    AnswerCgiRequest(ctx);
  } else {
    StartRunning(ctx, arguments);
    LogToMessagesFile("StartRunning() completed");
  }
}

static void Run(RunContext& ctx, const ProcessArguments& arguments) {
  mainCore(ctx, arguments);
  FlushStandardOutput();
  LogToMessagesFile("mainCore() completed");
  if (MayWriteInstallation()) DoPeriodicTasks(ctx, false);
  LogToMessagesFile("DoPeriodicTasks() completed");
  if (!getenv("KORVANE_NOCLEANUP")) Cleanup(ctx);
  LogToMessagesFile("Cleanup() completed");
}

// What may be the reason for any error.
static std::string NoteForeignInstallation() {
  const std::string note = DescribeForeignData();
  return DescribeForeignOwner() + (note.empty() ? "" : "; " + note);
}

int main(int argc, char** argv) {
  std::vector<sstring> words = TakeArguments(argc, argv);
  processSwitches.cgiMode = TakeCgiMark();
  if (processSwitches.cgiMode) words.resize(1);  // a visitor may have written the others
  ProcessArguments arguments = TakeEarlyOptions(std::move(words));
  SetUpProcess(arguments);
  ProcessState state;
  RunContext ctx(state);
  try {
    WithErrorNote(NoteForeignInstallation, [&] {
      SetUpContext(ctx, arguments);
      TranslateExceptions([&] { Run(ctx, arguments); });
    });
  } catch (const CancelledRun&) {
    ReportFailedRun(ctx, Error("$lang_messages.ERROR_CANCELLED"));
    return 255;
  } catch (const EndOfRun&) {
  } catch (const Error& error) {
    ReportFailedRun(ctx, error);
    return 255;
  }
  return 0;
}
