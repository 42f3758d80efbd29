#include "app/process_start.h"

#include <fcntl.h>
#include <malloc.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iostream>

#include "base/processes.h"
#include "base/standard_output.h"
#include "base/system_facts.h"
#include "config/installation.h"

namespace {

// A leading word counts only in its turn: "subordinate debug" sets both, after "debug" a "subordinate" is an
// ordinary argument.
void TakeLeadingWord(std::vector<sstring>& words, const char* word, bool& flag) {
  if (words.size() < 2 || !(words[1] == word)) return;
  flag = true;
  words.erase(words.begin() + 1);
}

void TakeOptionsWithValue(ProcessArguments& arguments) {
  std::vector<sstring>& words = arguments.words;
  for (size_t i = 1; i + 1 < words.size();) {
    const sstring& value = words[i + 1];
    if (words[i] == "-laid") {
      arguments.logAnalysisInfoDirectory = value;
    } else if (words[i] == "-mpi") {
      arguments.masterProcessId = std::strtol(value.c_str(), nullptr, 10);
    } else {
      i++;
      continue;
    }
    words.erase(words.begin() + i, words.begin() + i + 2);
  }
}

// The variables have a second name from an edition of the program under another brand.
const char* GetSwitch(const char* name) {
  std::string variable = std::string("KORVANE_") + name;
  if (const char* value = getenv(variable.c_str())) return value;
  variable = std::string("TFREPORT_") + name;
  const char* value = getenv(variable.c_str());
  return value ? value : "";
}

void ReadSwitches() {
  processSwitches.messageLogging = std::strcmp(GetSwitch("MESSAGE_LOGGING"), "1") == 0;
  processSwitches.debug = std::strcmp(GetSwitch("DEBUG"), "1") == 0;
  processSwitches.parsingDebug = *GetSwitch("PARSING_DEBUG") != '\0';
  processSwitches.configParsingDebug = getenv("KORVANE_CONFIG_PARSING_DEBUG") != nullptr;
}

// A file that took the place of a closed standard stream would get what is printed.
void OpenStandardStreams() {
  for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);
  }
}

// Whether the present folder has data that root or this user has put there: other users may write into some folders,
// and the scripts in their data would run.
bool HasOwnData() {
  bool isFound = false;
  for (const char* name : {"LogAnalysisInfo", "KorvaneInfo", "LogAnalysisInfoDirLoc"}) {
    struct stat info;
    if (lstat(name, &info) != 0) continue;
    if (info.st_uid != 0 && info.st_uid != geteuid()) {
      std::cerr << "#### WARNING: " << name
                << " in the current directory belongs to another user. Only -laid uses it.\n";
      return false;
    }
    isFound = true;
  }
  return isFound;
}

// The data lies beside the program, whatever directory the user is in.
void EnterProgramDirectory(const ProcessArguments& arguments) {
  if (getenv("KORVANE_KEEP_WD")) return;
  std::error_code ignored;
  const std::filesystem::path program = arguments.words[0].c_str();
  const std::filesystem::path directory = std::filesystem::path(GetExecutablePathname().c_str()).parent_path();
  const bool hasData = std::filesystem::exists(directory / "LogAnalysisInfo", ignored);
  if (program.has_parent_path()) {  // it may be a link
    std::filesystem::current_path(program.parent_path(), ignored);
    // In the folder of the source lies data, too, but without profiles.
    if (!hasData || std::filesystem::exists("LogAnalysisInfo/profiles", ignored)) return;
  } else if (!hasData && (!arguments.logAnalysisInfoDirectory.empty() || HasOwnData())) {
    return;
  }
  std::filesystem::current_path(directory, ignored);
}

// Large blocks go back to the system as soon as they are free. Otherwise the C library raises this limit, and each
// thread of a long build keeps what it needed at some time. It then keeps no more than 128 KB of smaller ones either,
// unless it is told to: each piece of a log would get its memory anew.
void ReturnLargeBlocksAtOnce() {
  constexpr int largeBlock = 4 << 20;
  mallopt(M_MMAP_THRESHOLD, largeBlock);
  mallopt(M_TRIM_THRESHOLD, 2 * largeBlock);
}

}  // namespace

ProcessArguments TakeEarlyOptions(std::vector<sstring> words) {
  ProcessArguments arguments;
  arguments.words = std::move(words);
  if (arguments.words.empty()) arguments.words.push_back("korvane");

  TakeLeadingWord(arguments.words, "subordinate", arguments.subordinate);
  TakeLeadingWord(arguments.words, "debug", arguments.debugFile);
  TakeLeadingWord(arguments.words, "background", arguments.background);
  bool isNoCgiProgram = false;  // crontabs may say so; it is told by the environment alone
  TakeLeadingWord(arguments.words, "noncgi", isNoCgiProgram);
  TakeLeadingWord(arguments.words, "page_worker", arguments.pageWorker);
  TakeOptionsWithValue(arguments);
  return arguments;
}

void SetUpProcess(ProcessArguments& arguments) {
  ReturnLargeBlocksAtOnce();
  RaiseOpenFileLimit();  // each column of a database has files of its own
  OpenStandardStreams();
  SetUpStandardStreams();
  InstallProcessSignalHandlers();
  ReadSwitches();
  processSwitches.background = arguments.background;

  std::error_code ignored;
  arguments.startingDirectory = std::filesystem::current_path(ignored).string();
  if (!arguments.logAnalysisInfoDirectory.empty()) {
    const std::string given(arguments.logAnalysisInfoDirectory);
    if (std::filesystem::exists(given, ignored)) {
      arguments.logAnalysisInfoDirectory = std::filesystem::absolute(given, ignored).string();
    }
  }
  EnterProgramDirectory(arguments);

  // Every process that this one starts inherits the marks.
  arguments.startedByUser = !getenv("KORVANE_CHILD");
  setenv("KORVANE_CHILD", "1", 1);
}
