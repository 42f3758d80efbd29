/*
 * Splits a path at its last "/" into folder and name, and turns wildcards and regular expressions
 * alike into one compiled expression for Matches.
 */
#include "logs/sources/file_pattern.h"

#include "base/sstring.h"
#include "config/node_access.h"

FilePattern::FilePattern(ConfigNode* entry, std::string_view path)
    : directory(path.substr(0, path.rfind('/') + 1)),
      name(path.substr(directory.size())),
      isRegularExpression(!name.empty() && OptionBool(entry, "pattern_is_regular_expression", false)),
      inSubdirectories(OptionBool(entry, "process_subdirectories", false)) {
  // A path that ends in "/" stands for the files in that folder: "/logs/" becomes "/logs/" and
  // "*".
  if (name.empty()) name = "*";
  if (isRegularExpression) expression = Regexp(name);
  matchesWholeName = !expression.IsValid();  // "*.log" is no regular expression, but clear enough
  if (matchesWholeName) expression = CompileRegexp(WildcardToRegexp(name, false));
}

bool FilePattern::IsOneName() const {
  return !isRegularExpression && !Contains(name, '*') && !Contains(name, '?');
}
