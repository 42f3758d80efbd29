#include "logs/sources/local_files.h"

#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>

#include "base/directories.h"
#include "base/errors.h"
#include "base/system_facts.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"
#include "net/server_address.h"

FilePattern GetLocalFilePattern(ConfigNode* entry) {
  std::string path = GetPathname(entry);
  if (IsDirectory(path) && !path.ends_with('/')) path += '/';
  FilePattern pattern(entry, path);
  if (pattern.directory.empty()) pattern.directory = "./";
  pattern.inSeveralFolders =
      pattern.directory.find_first_of("*?") != std::string::npos && !IsDirectory(pattern.directory);
  return pattern;
}

namespace {

class FileSearch {
 public:
  FileSearch(RunContext& ctx, const FilePattern& pattern, bool mayBeUnreadable)
      : ctx(ctx), pattern(pattern), mayBeUnreadable(mayBeUnreadable) {}

  // A folder in the folder that cannot be read does not keep the others from being read.
  void Search(const std::string& directory, bool isInFolder = false);
  // A file that is found by several ways, as "current.log -> access.log", counts once, under its own name.
  std::vector<ListedFile> TakeFiles();

 private:
  struct Found {
    ListedFile file;
    bool isLink;
    std::pair<dev_t, ino_t> identity;
  };

  RunContext& ctx;
  const FilePattern& pattern;
  const bool mayBeUnreadable;  // a directory that cannot be read has no files
  std::vector<Found> found;
  std::string endless;  // the names of these files
};

// Files such as /proc/kmsg have no length and no end: whoever reads them waits for ever.
bool IsEndless(const std::string& path, const struct stat& status) {
  struct statfs system {};
  return status.st_size == 0 && statfs(path.c_str(), &system) == 0 &&
         (system.f_type == PROC_SUPER_MAGIC || system.f_type == SYSFS_MAGIC);
}

// The folders below this one whose names fit. "*" and "?" mean what they mean in names of files; hidden folders have to
// be named.
std::vector<std::string> FindFoldersIn(const std::string& folder, const std::string& name) {
  if (name.find_first_of("*?") == name.npos) {
    if (name.empty() || IsDirectory(folder + name)) return {folder + name + "/"};
    return {};
  }
  const Regexp expression = CompileRegexp(WildcardToRegexp(name, false));
  std::vector<std::string> found;
  for (const DirectoryEntry& entry : ListDirectoryEntries(folder.empty() ? "./" : folder)) {
    const bool isHidden = entry.name.starts_with('.') && !name.starts_with('.');
    if (entry.isDirectory && !isHidden && expression.MatchesWhole(entry.name))
      found.push_back(folder + entry.name + "/");
  }
  return found;
}

std::vector<std::string> FindFolders(const FilePattern& pattern) {
  if (!pattern.inSeveralFolders) return {pattern.directory};
  std::vector<std::string> folders = {""};
  for (size_t start = 0, end; (end = pattern.directory.find('/', start)) != std::string::npos; start = end + 1) {
    std::vector<std::string> below;
    for (const std::string& folder : folders) {
      const auto found = FindFoldersIn(folder, pattern.directory.substr(start, end - start));
      below.insert(below.end(), found.begin(), found.end());
    }
    folders = std::move(below);
  }
  return folders;
}

ListedFile Describe(const std::string& path, const struct stat& status) {
  return {path, static_cast<uint64_t>(status.st_size),
          status.st_mtim.tv_sec * int64_t{1'000'000'000} + status.st_mtim.tv_nsec};
}

void FileSearch::Search(const std::string& directory, bool isInFolder) {
  if (access(directory.c_str(), R_OK | X_OK) != 0) {
    int error = errno;
    if (mayBeUnreadable) return;
    constexpr const char* message = "$lang_messages.ERROR_READ_DIR_CONTENTS";
    if (!isInFolder) RaiseIfClosed(directory, error);
    if (!isInFolder) throw Error(message, {directory, SystemErrorText(error)});
    return ReportMissingLogData(ctx, message, {directory, SystemErrorText(error)});
  }
  for (const DirectoryEntry& entry : ListDirectoryEntries(directory)) {
    if (entry.isDirectory ? !pattern.inSubdirectories : !pattern.Matches(entry.name)) continue;
    struct stat own {
    }, status{};
    if (lstat(entry.path.c_str(), &own) != 0 || stat(entry.path.c_str(), &status) != 0) continue;
    const bool isLink = S_ISLNK(own.st_mode);
    if (entry.isDirectory) {
      if (!isLink) Search(entry.path, true);
    } else if (S_ISREG(status.st_mode) && IsEndless(entry.path, status)) {
      constexpr size_t longestText = 500;
      if (endless.size() < longestText) endless += (endless.empty() ? "" : ", ") + entry.path;
    } else if (S_ISREG(status.st_mode)) {
      found.push_back({Describe(entry.path, status), isLink, {status.st_dev, status.st_ino}});
    }
  }
}

std::vector<ListedFile> FileSearch::TakeFiles() {
  if (!endless.empty()) ReportLogChange(ctx, "$lang_messages.MSG_ENDLESS_FILES", {endless});
  std::stable_partition(found.begin(), found.end(), [](const Found& one) { return !one.isLink; });
  std::set<std::pair<dev_t, ino_t>> taken;
  std::vector<ListedFile> files;
  for (Found& one : found) {
    if (taken.insert(one.identity).second) files.push_back(std::move(one.file));
  }
  return files;
}

}  // namespace

void RaiseIfClosed(const std::string& path, int error) {
  if (error != EACCES) return;
  throw Error("$lang_messages.ERROR_LOG_CLOSED", {path, GetCurrentUserName()});
}

std::vector<ListedFile> FindLocalFiles(RunContext& ctx, const FilePattern& pattern, bool mayBeUnreadable) {
  if (!pattern.IsOneFile()) {
    FileSearch search(ctx, pattern, mayBeUnreadable);
    for (const std::string& folder : FindFolders(pattern)) search.Search(folder, pattern.inSeveralFolders);
    return search.TakeFiles();
  }
  // It may be readable in a directory that is not, or be a pipe. A page that waited for one might never come.
  const std::string path = pattern.directory + pattern.name;
  struct stat status {};
  if (stat(path.c_str(), &status) != 0) {
    if (!mayBeUnreadable) RaiseIfClosed(path, errno);
    return {};
  }
  if (!S_ISREG(status.st_mode) && ctx.processState.servesVisitor) return {};
  return {Describe(path, status)};
}
