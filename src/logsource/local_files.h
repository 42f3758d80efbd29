#pragma once

#include <ctime>
#include <vector>

#include "foundation/sstring.h"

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

struct LocalFile {
  sstring path;
  uint64_t size;
  time_t modified;
};
// In the order of their names, or the newest ones first; files in subdirectories come before those above them.
std::vector<LocalFile> FindLocalFiles(RunContext& ctx, const LocalFilePattern& pattern, bool newestFirst);
