/*
 * Keeps the process switches and the data directory, which gets a closing slash so that names can
 * be appended directly.
 */
#include "foundation/installation.h"

ProcessSwitches processSwitches;

static sstring logAnalysisInfoDirectory;

const sstring& GetLogAnalysisInfoDirectory() {
  return logAnalysisInfoDirectory;
}

void SetLogAnalysisInfoDirectory(const sstring& path) {
  logAnalysisInfoDirectory = path;
  if (!path.empty() && !path.ends_with('/')) logAnalysisInfoDirectory += '/';
}
