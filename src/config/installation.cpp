/*
 * Keeps the directory of the installation and builds paths from it. SetLogAnalysisInfoDirectory
 * also points the trash folder and the message log there; it reads the switch messageLogging,
 * which therefore has to be set before it is called.
 */
#include "config/installation.h"

#include <unistd.h>

#include "base/debug_output.h"
#include "base/directories.h"
#include "base/file_trees.h"

ProcessSwitches processSwitches;

static sstring logAnalysisInfoDirectory;

const sstring& GetLogAnalysisInfoDirectory() {
  return logAnalysisInfoDirectory;
}

void SetLogAnalysisInfoDirectory(const sstring& path) {
  logAnalysisInfoDirectory = path;
  // Callers append names directly, so the slash is ensured here. An empty path stays empty, or it
  // would become the root directory.
  if (!path.empty() && !path.ends_with('/')) logAnalysisInfoDirectory += '/';
  SetTrashFolder(path.empty() ? "" : logAnalysisInfoDirectory + "TemporaryFiles/DeleteMe");
  outputSwitches.messageLog = processSwitches.messageLogging ? logAnalysisInfoDirectory + "Messages.log" : "";
}

std::string GetLockPath(std::string_view name) {
  const std::string locks = GetLogAnalysisInfoDirectory() + "Locks";
  CreateDirectoryPath(locks);
  return locks + "/" + std::string(name) + ".lock";
}

std::string GetSettingsLockPath(std::string_view profile) {
  return GetLockPath("settings_" + std::string(profile));
}

std::string GetTalkbackDirectory(std::string_view profile) {
  return logAnalysisInfoDirectory + "talkback/profiles/" + std::string(profile) + "/";
}

bool MayWriteInstallation() {
  const std::string taskFiles = logAnalysisInfoDirectory + "IPC";
  const bool isUsed = access(taskFiles.c_str(), F_OK) == 0;  // since the first start
  // Before the IPC directory exists, the right to create it in the installation's directory
  // decides.
  return access((isUsed ? taskFiles : logAnalysisInfoDirectory).c_str(), W_OK) == 0;
}
