#pragma once

#include <string>
#include <vector>

#include "logsource/file_log_source.h"

class ConfigNode;
class RunContext;

// Which files of this machine an entry of type "local" in "log.source" names: one file, all files of a directory, or
// those whose names match a pattern, with "process_subdirectories" also further down.
struct LocalFilePattern {
  LocalFilePattern(RunContext& ctx, ConfigNode* entry);
  bool IsOneFile() const;

  sstring directory;  // with a "/" at its end
  sstring name;       // a wildcard pattern or a regular expression
  bool isRegularExpression;
  bool inSubdirectories;
};

// A directory that cannot be read raises, or has no files where that is allowed.
std::vector<ListedFile> FindLocalFiles(RunContext& ctx, const LocalFilePattern& pattern, bool mayBeUnreadable);
