#include "engine/tables/table_directory.h"

#include <fcntl.h>

#include <cstdio>

#include "base/errors.h"
#include "base/file_lock.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "base/sstring.h"
#include "engine/items/database_files.h"

namespace {

// Waits for those who use the indices now.
struct NoIndexUsers {
  NoIndexUsers(const std::string& directory) : lock(FileLock::LockLater, GetIndexLockPath(directory)) {
    if (FileExists(directory)) lock.Acquire();
  }
  FileLock lock;
};

}  // namespace

void CheckTableFileName(std::string_view name) {
  if (name.empty() || name[0] == '.' || name.find('/') != name.npos || name.find('\0') != name.npos)
    throw Error("$lang_messages.ERROR_NOT_A_FILE_NAME", {name});
}

std::string GetTableDirectory(const DatabaseFiles& database, std::string_view name) {
  CheckTableFileName(name);
  return database.GetDirectory() + "Tables/" + ToLowerASCII(std::string(name));
}

std::string GetIndexLockPath(const std::string& tableDirectory) {
  return tableDirectory + "/index.lock";
}

void RemoveTableDirectory(const std::string& directory) {
  NoIndexUsers noIndexUsers(directory);
  MoveToDeleteMe(directory);
}

void ReplaceTableDirectory(const std::string& directory, const std::string& newDirectory) {
  NoIndexUsers noIndexUsers(directory);
  // Works when there is no older table.
  if (rename(newDirectory.c_str(), directory.c_str()) == 0) return;
  if (renameat2(AT_FDCWD, newDirectory.c_str(), AT_FDCWD, directory.c_str(), RENAME_EXCHANGE) == 0)
    return MoveToDeleteMe(newDirectory);
  // The file system cannot exchange two directories, or the older table has just been dropped.
  MoveToDeleteMe(directory);
  RenameFileRetry(newDirectory, directory);
}
