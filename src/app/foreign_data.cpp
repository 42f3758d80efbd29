/*
 * Looks in checksums.cfg for the build that the program expects, and returns advice if the file
 * names another.
 */
#include "app/foreign_data.h"

#include "base/files.h"
#include "config/installation.h"
#include "tasks/error_report.h"

std::string DescribeForeignData() {
  const std::string data = GetLogAnalysisInfoDirectory();
  std::string text;
  Attempt([&] { text = ReadFileIfExists(data + "checksums.cfg").value_or(""); });  // which scripts/install-data writes
  // A missing or empty file gives no advice.
  if (data.empty() || text.empty() || Contains(text, "build = \"" + std::string(dataBuild) + "\"")) return "";
  return "the data in " + data +
         " belongs to another build of the program: bring it up to date with scripts/install-data " + data;
}
