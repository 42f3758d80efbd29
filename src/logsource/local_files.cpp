#include "logsource/local_files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <set>
#include <utility>

#include "config/node_access.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/files.h"
#include "foundation/regexp.h"
#include "foundation/system_facts.h"
#include "script/interp/evaluate.h"

namespace {

class FileSearch {
 public:
  FileSearch(RunContext& ctx, ConfigNode* entry);
  std::vector<sstring> Run();

 private:
  bool Matches(const sstring& name) const {
    return wholeName ? expression.MatchesWhole(name.view()) : expression.Matches(name.view());
  }
  void Search(const sstring& path);

  RunContext& ctx;
  sstring directory;
  sstring pattern;
  Regexp expression;
  bool wholeName;  // wildcards describe all of a name, regular expressions a part
  bool inSubdirectories;
  std::set<std::pair<dev_t, ino_t>> searched;  // links may lead in a circle
  std::vector<sstring> found;
};

bool IsSet(RunContext& ctx, ConfigNode* entry, std::string_view option) {
  ConfigNode* node = entry->FindSubnode(ctx, option);
  return node && node->GetBoolValue(ctx);
}

FileSearch::FileSearch(RunContext& ctx, ConfigNode* entry) : ctx(ctx) {
  sstring path = GetNodeString(ctx, entry, "pathname");
  if (path.Contains("{=")) path = ExpandText(ctx, path.view());  // names that hold the date
  if (IsDirectory(ctx, path) && !path.EndsWith('/')) path += '/';
  int64_t nameStart = path.RFind('/') + 1;
  directory = nameStart > 0 ? path.substr(0, nameStart) : "./";
  pattern = path.substr(nameStart);
  if (pattern.empty()) pattern = "*";

  inSubdirectories = IsSet(ctx, entry, "process_subdirectories");
  wholeName = !IsSet(ctx, entry, "pattern_is_regular_expression");
  if (!wholeName) expression = Regexp(pattern.view());
  if (!expression.IsValid()) {  // "*.log" is no regular expression, but clear enough
    wholeName = true;
    expression = CompileRegexp(ctx, WildcardToRegexp(pattern.view(), false));
  }
}

std::vector<sstring> FileSearch::Run() {
  // One file may be readable in a directory that is not.
  bool isOneFile = wholeName && !inSubdirectories && !pattern.Contains('*') && !pattern.Contains('?');
  if (!isOneFile) {
    Search(directory);
  } else if (FileExists(ctx, directory + pattern)) {
    found.push_back(directory + pattern);
  }
  return std::move(found);
}

void FileSearch::Search(const sstring& path) {
  struct stat status {};
  if (stat(path.c_str(), &status) != 0 || access(path.c_str(), R_OK | X_OK) != 0) {
    if (GetOptionBool(ctx, "log.processing.allow_empty_log_source", false)) return;
    RaiseMessage(ctx, "$lang_messages.ERROR_READ_DIR_CONTENTS", {path, SystemErrorText(errno)});
  }
  if (!searched.emplace(status.st_dev, status.st_ino).second) return;

  std::vector<sstring> here;
  for (const DirectoryEntry& entry : ListDirectoryEntries(ctx, path)) {
    if (!entry.isDirectory) {
      if (Matches(entry.name)) here.push_back(entry.path);
    } else if (inSubdirectories) {
      Search(entry.path);
    }
  }
  found.insert(found.end(), here.begin(), here.end());
}

}  // namespace

std::vector<sstring> FindLocalLogFiles(RunContext& ctx, ConfigNode* entry) {
  return FileSearch(ctx, entry).Run();
}
