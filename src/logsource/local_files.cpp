/*
 * Splits the pathname of a log source entry into a directory and a name pattern, and lists the
 * files that fit. A pattern for one file needs a single stat; everything else goes through a
 * FileSearch, which first walks the directories and then removes repeated files. TakeFiles moves
 * the findings out, so it belongs after the whole search.
 */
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

LocalFilePattern::LocalFilePattern(RunContext& ctx, ConfigNode* entry)
    : isRegularExpression(OptionBool(ctx, entry, "pattern_is_regular_expression", false)),
      inSubdirectories(OptionBool(ctx, entry, "process_subdirectories", false)) {
  ConfigNode* pathname = entry->GetSubnodeByPath(ctx, "pathname", IfMissing::Raise);
  const bool holdsDate = Contains(pathname->GetText(ctx), "{=");
  std::string path = holdsDate ? GetShownText(ctx, pathname) : std::string(pathname->GetText(ctx));
  if (IsDirectory(ctx, path) && !path.ends_with('/')) path += '/';
  int64_t nameStart = path.rfind('/') + 1;
  directory = nameStart > 0 ? path.substr(0, nameStart) : "./";
  name = path.substr(nameStart);
  // A path that ends with a slash stands for all files of the directory. The "*" is a wildcard,
  // whatever the entry says about its pattern.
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
  FileSearch(RunContext& ctx, const LocalFilePattern& pattern, bool mayBeUnreadable)
      : ctx(ctx), inSubdirectories(pattern.inSubdirectories), mayBeUnreadable(mayBeUnreadable) {
    // The expression stays invalid both for a wildcard pattern and for a regular expression that
    // cannot be compiled, so both are handled as wildcards below.
    if (pattern.isRegularExpression) expression = Regexp(pattern.name);
    wholeName = !expression.IsValid();  // "*.log" is no regular expression, but clear enough
    if (wholeName) expression = CompileRegexp(ctx, WildcardToRegexp(pattern.name, false));
  }

  void Search(const std::string& directory);
  // A file that is found by several ways, as "current.log -> access.log", counts once, under its own name.
  std::vector<ListedFile> TakeFiles();

 private:
  struct Found {
    ListedFile file;
    bool isLink;
    std::pair<dev_t, ino_t> identity;
  };

  bool Matches(const std::string& name) const {
    return wholeName ? expression.MatchesWhole(name) : expression.Matches(name);
  }

  RunContext& ctx;
  const bool inSubdirectories;
  const bool mayBeUnreadable;  // a directory that cannot be read has no files
  Regexp expression;
  bool wholeName;  // wildcards describe all of a name, regular expressions a part
  std::vector<Found> found;
};

// The time is one number of nanoseconds: 5 seconds and 20 nanoseconds give 5000000020. Files
// changed within the same second can still be put in order.
ListedFile Describe(const std::string& path, const struct stat& status) {
  return {path, static_cast<uint64_t>(status.st_size),
          status.st_mtim.tv_sec * int64_t{1'000'000'000} + status.st_mtim.tv_nsec};
}

void FileSearch::Search(const std::string& directory) {
  if (access(directory.c_str(), R_OK | X_OK) != 0) {
    int error = errno;
    if (mayBeUnreadable) return;
    RaiseMessage(ctx, "$lang_messages.ERROR_READ_DIR_CONTENTS", {directory, SystemErrorText(error)});
  }
  for (const DirectoryEntry& entry : ListDirectoryEntries(ctx, directory)) {
    // The pattern is for file names only; directories are entered whatever they are called.
    if (entry.isDirectory ? !inSubdirectories : !Matches(entry.name)) continue;
    struct stat own {
    }, status{};
    // lstat tells whether the entry itself is a link, stat describes what it leads to. Entries
    // that have vanished and links to nothing are left out.
    if (lstat(entry.path.c_str(), &own) != 0 || stat(entry.path.c_str(), &status) != 0) continue;
    const bool isLink = S_ISLNK(own.st_mode);
    if (entry.isDirectory) {
      // A link to a directory is not followed, as it could lead back up and send the search round
      // in circles.
      if (!isLink) Search(entry.path);
    } else if (S_ISREG(status.st_mode)) {
      found.push_back({Describe(entry.path, status), isLink, {status.st_dev, status.st_ino}});
    }
  }
}

std::vector<ListedFile> FileSearch::TakeFiles() {
  // Files under their own names come first, so the set below keeps them and drops the links to
  // them. If only links to a file were found, the first of them stays.
  std::stable_partition(found.begin(), found.end(), [](const Found& one) { return !one.isLink; });
  std::set<std::pair<dev_t, ino_t>> taken;
  std::vector<ListedFile> files;
  for (Found& one : found) {
    if (taken.insert(one.identity).second) files.push_back(std::move(one.file));
  }
  return files;
}

}  // namespace

std::vector<ListedFile> FindLocalFiles(RunContext& ctx, const LocalFilePattern& pattern, bool mayBeUnreadable) {
  if (!pattern.IsOneFile()) {
    FileSearch search(ctx, pattern, mayBeUnreadable);
    search.Search(pattern.directory);
    return search.TakeFiles();
  }
  // It may be readable in a directory that is not, or be a pipe, which may have nothing to give for ever.
  const std::string path = pattern.directory + pattern.name;
  struct stat status {};
  // A missing file gives an empty list, and the caller decides whether that is an error.
  if (stat(path.c_str(), &status) != 0) return {};
  return {Describe(path, status)};
}
