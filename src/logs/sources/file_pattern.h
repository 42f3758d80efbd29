#pragma once

#include <string>
#include <string_view>

#include "base/regexp.h"

class ConfigNode;

// Which files an entry of "log.source" names by its pathname: one file, all files of a directory, or those whose
// names match a pattern, with "process_subdirectories" also further down.
struct FilePattern {
  FilePattern(ConfigNode* entry, std::string_view path);
  bool IsOneName() const;
  bool IsOneFile() const { return IsOneName() && !inSubdirectories && !inSeveralFolders; }
  bool Matches(const std::string& fileName) const {
    return matchesWholeName ? expression.MatchesWhole(fileName) : expression.Matches(fileName);
  }

  std::string directory;  // with a "/" at its end; empty when the path has none
  std::string name;       // a wildcard pattern or a regular expression
  bool isRegularExpression;
  bool inSubdirectories;
  bool inSeveralFolders = false;  // "*" and "?" stand for other characters in the directory, too

 private:
  Regexp expression;
  bool matchesWholeName;  // wildcards describe all of a name, regular expressions a part
};
