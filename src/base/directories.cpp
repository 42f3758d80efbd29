#include "base/directories.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <memory>

#include "base/errors.h"
#include "base/hooks.h"
#include "base/installation.h"
#include "base/system_facts.h"

namespace {

// mkdir alone would take the bits of the umask away.
bool MakeDirectory(const sstring& path, unsigned permissions) {
  if (mkdir(path.c_str(), permissions) == 0) return chmod(path.c_str(), permissions) == 0;
  struct stat info;
  return errno == EEXIST && stat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode);
}

}  // namespace

sstring WithoutFinalSlash(const sstring& path) {
  return path.length() > 1 && path.ends_with('/') ? path.substr(0, path.length() - 1) : path;
}

bool IsDirectory(const sstring& path) {
  struct stat info;
  return stat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode);
}

sstring NormalizeDirectoryPath(const sstring& path) {
  std::string normalized(TrimTrailingWhitespace(path));
  if (!normalized.ends_with('/') && IsDirectory(normalized)) normalized += '/';
  return normalized;
}

unsigned PermissionsOption(RunContext& ctx, const char* option, unsigned whenMissing) {
  if (!hooks.readOption) return whenMissing;
  for (const char* name : {option, "security.default_permissions"}) {
    const std::string text = hooks.readOption(ctx, name);
    if (text.find_first_not_of("01234567") != text.npos)
      throw PlainError("The option '" + std::string(name) + "' needs octal digits, such as 0750, not '" + text + "'");
    const unsigned permissions = strtoul(text.c_str(), nullptr, 8) & 07777;
    if (permissions != 0) return permissions;
  }
  return whenMissing;
}

bool CreateDirectoryPath(RunContext& ctx, const sstring& path, bool raiseOnFailure, unsigned permissions) {
  if (permissions == 0) permissions = PermissionsOption(ctx, "security.default_permissions");
  if (!path.empty() && MakeDirectory(WithoutFinalSlash(path), permissions)) return true;
  if (raiseOnFailure)
    throw Error("$lang_messages.ERROR_CREATE_DIRECTORY", {path, SystemErrorText(path.empty() ? ENOENT : errno)});
  return false;
}

void CreateDirectoryPath(RunContext& ctx, const sstring& path) {
  CreateDirectoryPath(ctx, path, true, PermissionsOption(ctx, "security.log_analysis_info_directory_permissions"));
}

std::string GetLockPath(RunContext& ctx, std::string_view name) {
  const std::string locks = GetLogAnalysisInfoDirectory() + "Locks";
  CreateDirectoryPath(ctx, locks);
  return locks + "/" + std::string(name) + ".lock";
}

void CreateDirectoryRecursive(RunContext& ctx, const sstring& path, unsigned permissions) {
  sstring directory = WithoutFinalSlash(path);
  if (CreateDirectoryPath(ctx, directory, false, permissions)) return;
  int64_t slash = directory.rfind('/');
  if (slash > 0) CreateDirectoryRecursive(ctx, directory.substr(0, slash), permissions);
  CreateDirectoryPath(ctx, directory, true, permissions);
}

void CreateParentDirectories(RunContext& ctx, const sstring& path, unsigned permissions) {
  int64_t slash = path.rfind('/');
  if (slash <= 0) return;
  if (permissions == 0) permissions = PermissionsOption(ctx, "security.database_directory_permissions");
  CreateDirectoryRecursive(ctx, path.substr(0, slash), permissions);
}

std::vector<sstring> ListDirectory(const sstring& directory, bool fullPath) {
  std::vector<sstring> names;
  std::unique_ptr<DIR, int (*)(DIR*)> handle(opendir(directory.c_str()), closedir);
  if (!handle) return names;
  sstring prefix = !fullPath ? sstring() : directory.ends_with('/') ? directory : directory + '/';
  while (const dirent* entry = readdir(handle.get())) {
    sstring name = entry->d_name;
    if (!(name == "." || name == "..")) names.push_back(prefix + name);
  }
  std::sort(names.begin(), names.end());
  return names;
}

std::vector<DirectoryEntry> ListDirectoryEntries(const sstring& directory) {
  std::vector<DirectoryEntry> entries;
  sstring prefix = NormalizeDirectoryPath(directory);
  for (sstring& name : ListDirectory(prefix)) {
    sstring path = prefix + name;
    struct stat info;
    if (stat(path.c_str(), &info) == 0) entries.push_back({std::move(name), std::move(path), S_ISDIR(info.st_mode)});
  }
  return entries;
}
