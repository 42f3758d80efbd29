#include "logsource/local_files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>

#include "config/node_access.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/regexp.h"
#include "foundation/system_facts.h"
#include "script/interp/evaluate.h"

LocalFilePattern::LocalFilePattern(RunContext& ctx, ConfigNode* entry)
    : isRegularExpression(OptionBool(ctx, entry, "pattern_is_regular_expression", false)),
      inSubdirectories(OptionBool(ctx, entry, "process_subdirectories", false)) {
  sstring path = GetNodeString(ctx, entry, "pathname");
  if (Contains(path, "{=")) path = ExpandText(ctx, path);  // names that hold the date
  if (IsDirectory(ctx, path) && !path.ends_with('/')) path += '/';
  int64_t nameStart = path.rfind('/') + 1;
  directory = nameStart > 0 ? path.substr(0, nameStart) : "./";
  name = path.substr(nameStart);
  if (name.empty()) {
    name = "*";
    isRegularExpression = false;
  }
}

bool LocalFilePattern::IsOneFile() const {
  return !isRegularExpression && !inSubdirectories && !Contains(name, '*') && !Contains(name, '?');
}

namespace {

class FileSearch {
 public:
  FileSearch(RunContext& ctx, const LocalFilePattern& pattern, bool newestFirst)
      : ctx(ctx), inSubdirectories(pattern.inSubdirectories), newestFirst(newestFirst) {
    if (pattern.isRegularExpression) expression = Regexp(pattern.name);
    wholeName = !expression.IsValid();  // "*.log" is no regular expression, but clear enough
    if (wholeName) expression = CompileRegexp(ctx, WildcardToRegexp(pattern.name, false));
  }

  void Search(const sstring& directory);
  // A pipe is read only when it is asked for by name: it may have nothing to give for ever.
  static void Add(std::vector<LocalFile>& files, const sstring& path, bool namedAlone) {
    struct stat status {};
    if (stat(path.c_str(), &status) != 0 || !(namedAlone || S_ISREG(status.st_mode))) return;
    files.push_back({path, static_cast<uint64_t>(status.st_size), status.st_mtime});
  }

  std::vector<LocalFile> found;

 private:
  bool Matches(const sstring& name) const {
    return wholeName ? expression.MatchesWhole(name) : expression.Matches(name);
  }

  RunContext& ctx;
  const bool inSubdirectories;
  const bool newestFirst;
  Regexp expression;
  bool wholeName;                              // wildcards describe all of a name, regular expressions a part
  std::set<std::pair<dev_t, ino_t>> searched;  // links may lead in a circle
};

void FileSearch::Search(const sstring& directory) {
  struct stat status {};
  if (stat(directory.c_str(), &status) != 0 || access(directory.c_str(), R_OK | X_OK) != 0) {
    int error = errno;
    if (GetOptionBool(ctx, "log.processing.allow_empty_log_source", false)) return;
    RaiseMessage(ctx, "$lang_messages.ERROR_READ_DIR_CONTENTS", {directory, SystemErrorText(error)});
  }
  if (!searched.emplace(status.st_dev, status.st_ino).second) return;

  std::vector<LocalFile> here;
  for (const DirectoryEntry& entry : ListDirectoryEntries(ctx, directory)) {
    if (!entry.isDirectory) {
      if (Matches(entry.name)) Add(here, entry.path, false);
    } else if (inSubdirectories) {
      Search(entry.path);
    }
  }
  if (newestFirst) {
    std::stable_sort(here.begin(), here.end(),
                     [](const LocalFile& a, const LocalFile& b) { return a.modified > b.modified; });
  }
  found.insert(found.end(), here.begin(), here.end());
}

}  // namespace

std::vector<LocalFile> FindLocalFiles(RunContext& ctx, const LocalFilePattern& pattern, bool newestFirst) {
  FileSearch search(ctx, pattern, newestFirst);
  if (pattern.IsOneFile()) {  // it may be readable in a directory that is not
    FileSearch::Add(search.found, pattern.directory + pattern.name, true);
  } else {
    search.Search(pattern.directory);
  }
  return std::move(search.found);
}
