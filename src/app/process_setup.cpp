#include "app/process_setup.h"

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "foundation/installation.h"
#include "foundation/processes.h"

namespace {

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

// The data lies beside the program, whatever directory the user is in.
void EnterProgramDirectory(const sstring& program) {
  int64_t slash = program.RFind('/');
  if (slash < 0 || getenv("KORVANE_KEEP_WD")) return;
  const sstring directory = program.substr(0, slash + 1);
  if (chdir(directory.c_str()) != 0) return;  // the program was found there, so this is no place to complain
}

}  // namespace

void SetUpProcess(ProcessArguments& arguments) {
  InstallProcessSignalHandlers();
  ReadSwitches();
  processSwitches.background = arguments.background;

  std::error_code ignored;
  arguments.startingDirectory = std::filesystem::current_path(ignored).string();
  if (!arguments.logAnalysisInfoDirectory.empty()) {
    const std::string given(arguments.logAnalysisInfoDirectory.view());
    if (std::filesystem::exists(given, ignored)) {
      arguments.logAnalysisInfoDirectory = std::filesystem::absolute(given, ignored).string();
    }
  }
  EnterProgramDirectory(arguments.words[0]);

  // Every process that this one starts inherits the mark.
  arguments.startedByUser = !getenv("KORVANE_CHILD");
  setenv("KORVANE_CHILD", "1", 1);
}
