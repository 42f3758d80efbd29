/*
 * Creates and lists directories and holds the permissions that new ones get. The creating
 * functions build on MakeDirectory: CreateDirectoryRecursive climbs until a parent can be made,
 * and the functions for parents cut the last component off and hand it the rest. The permission
 * table is shared by the whole process, each entry being read and written atomically.
 */
#include "base/directories.h"

#include <dirent.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <memory>

#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/system_facts.h"

namespace {

// mkdir alone would take the bits of the umask away.
bool MakeDirectory(const sstring& path, unsigned permissions) {
  if (mkdir(path.c_str(), permissions) == 0) return chmod(path.c_str(), permissions) == 0;
  struct stat info;
  // An existing directory, or a link to one, is a success and keeps its permissions; a file of
  // that name is not.
  return errno == EEXIST && stat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode);
}

}  // namespace

sstring WithoutFinalSlash(const sstring& path) {
  return path.length() > 1 && path.ends_with('/') ? path.substr(0, path.length() - 1) : path;
}

std::string_view GetLastPathComponent(std::string_view path) {
  return path.substr(path.rfind('/') + 1);  // npos + 1 is 0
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

// In the order of the enumeration Permissions, whose values are the indices.
static std::atomic<unsigned> permissionBits[] = {0755, 0755, 0755, 0644};

void SetPermissions(Permissions of, unsigned bits) {
  permissionBits[static_cast<size_t>(of)] = bits;
}

unsigned GetPermissions(Permissions of) {
  return permissionBits[static_cast<size_t>(of)];
}

bool CreateDirectoryPath(const sstring& path, bool raiseOnFailure, unsigned permissions) {
  if (permissions == 0) permissions = GetPermissions(Permissions::Default);
  if (!path.empty() && MakeDirectory(WithoutFinalSlash(path), permissions)) return true;
  if (raiseOnFailure)
    throw Error("$lang_messages.ERROR_CREATE_DIRECTORY",
                {PathOfHiddenSibling(path), SystemErrorText(path.empty() ? ENOENT : errno)});
  return false;
}

void CreateDirectoryPath(const sstring& path) {
  CreateDirectoryPath(path, true, GetPermissions(Permissions::Installation));
}

void CreateDirectoryRecursive(const sstring& path, unsigned permissions) {
  sstring directory = WithoutFinalSlash(path);
  // With only /a there, /a/b/c fails at first, the call for /a/b succeeds, and the last line then
  // makes c or raises the error.
  if (CreateDirectoryPath(directory, false, permissions)) return;
  int64_t slash = directory.rfind('/');
  // No slash, or only one at the start, ends the climb.
  if (slash > 0) CreateDirectoryRecursive(directory.substr(0, slash), permissions);
  CreateDirectoryPath(directory, true, permissions);
}

void CreateParentDirectories(const sstring& path, unsigned permissions) {
  int64_t slash = path.rfind('/');
  if (slash <= 0) return;
  // Replaced here because 0 would stand for the default permissions further down.
  if (permissions == 0) permissions = GetPermissions(Permissions::DatabaseDirectory);
  CreateDirectoryRecursive(path.substr(0, slash), permissions);
}

void CreateParentDirectoriesIn(const sstring& directory, const sstring& path, unsigned permissions) {
  // For "x/y/file" this looks at x and then x/y, but not at the file. Going from the top matters:
  // once the link x is gone, x/y is no longer found, so nothing behind the link is removed.
  for (size_t slash = 0; (slash = path.find('/', slash)) != path.npos; slash++) {
    const sstring folder = directory + "/" + path.substr(0, slash);
    struct stat info;
    if (lstat(folder.c_str(), &info) == 0 && S_ISLNK(info.st_mode)) unlink(folder.c_str());
  }
  CreateParentDirectories(directory + "/" + path, permissions);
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
  // readdir gives no particular order.
  std::sort(names.begin(), names.end());
  return names;
}

std::vector<DirectoryEntry> ListDirectoryEntries(const sstring& directory) {
  std::vector<DirectoryEntry> entries;
  sstring prefix = NormalizeDirectoryPath(directory);
  for (sstring& name : ListDirectory(prefix)) {
    sstring path = prefix + name;
    struct stat info;
    // stat follows links, so one that leads nowhere is left out, as is an entry deleted since the
    // listing.
    if (stat(path.c_str(), &info) == 0) entries.push_back({std::move(name), std::move(path), S_ISDIR(info.st_mode)});
  }
  return entries;
}
