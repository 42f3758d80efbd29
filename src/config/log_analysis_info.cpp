/*
 * Settles once which directory holds the data of the installation. LocateLogAnalysisInfo leaves a
 * known directory alone; otherwise it takes what FindDirectory returns, or the default name when
 * that is empty, and stores it for the rest of the program. The relative names make the result
 * depend on the working directory at the time of the call.
 */
#include "config/log_analysis_info.h"

#include <unistd.h>

#include "base/debug_output.h"
#include "base/directories.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "config/installation.h"
#include "config/run_context.h"

namespace {

constexpr const char* defaultDirectory = "LogAnalysisInfo";

// What the first location file that exists points to, or "".
sstring ReadLocationFile() {
  constexpr int64_t longestPath = 1000;
  for (const char* file : {"LogAnalysisInfoDirLoc", "/etc/korvane/LogAnalysisInfoDirLoc"}) {
    // The first readable file decides alone, whatever it contains; the second is then not looked
    // at.
    if (access(file, R_OK) == 0) return NormalizeDirectoryPath(ReadFileToString(file).substr(0, longestPath).c_str());
  }
  return "";
}

sstring FindDirectory() {
  // The name in earlier versions
  if (!FileExists(defaultDirectory) && FileExists("KorvaneInfo")) RenameFileRetry("KorvaneInfo", defaultDirectory);
  // A directory that cannot be written to is a template that somebody else maintains.
  if (access(defaultDirectory, W_OK | X_OK) == 0) return defaultDirectory;
  sstring location = ReadLocationFile();
  if (!location.empty()) return location;
  for (const char* path : {"/etc/korvane/LogAnalysisInfo", "/var/korvane/LogAnalysisInfo"}) {
    if (FileExists(path)) return path;
  }
  return "";
}

}  // namespace

void LocateLogAnalysisInfo() {
  if (!GetLogAnalysisInfoDirectory().empty()) return;
  sstring directory = FindDirectory();
  if (directory.empty()) {
    // The run goes on with the default name after the warning, so a directory is set in every
    // case.
    directory = defaultDirectory;
    if (!FileExists(directory))
      OutputStream() << "#### WARNING: No LogAnalysisInfo directory found in current directory; this directory must "
                        "be present!"
                     << std::endl;
  }
  SetLogAnalysisInfoDirectory(directory);
}
