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
  NoIndexUsers(RunContext& ctx, const std::string& directory) : lock(FileLock::LockLater, GetIndexLockPath(directory)) {
    if (FileExists(directory)) lock.Acquire(ctx);
  }
  FileLock lock;
};

}  // namespace

void CheckTableFileName(RunContext& ctx, std::string_view name) {
  if (name.empty() || name[0] == '.' || name.find('/') != name.npos || name.find('\0') != name.npos)
    throw Error("$lang_messages.ERROR_NOT_A_FILE_NAME", {name});
}

std::string GetTableDirectory(RunContext& ctx, const DatabaseFiles& database, std::string_view name) {
  CheckTableFileName(ctx, name);
  return database.GetDirectory() + "Tables/" + ToLowerASCII(std::string(name));
}

std::string GetIndexLockPath(const std::string& tableDirectory) {
  return tableDirectory + "/index.lock";
}

void RemoveTableDirectory(RunContext& ctx, const std::string& directory) {
  NoIndexUsers noIndexUsers(ctx, directory);
  MoveToDeleteMe(ctx, directory);
}

void ReplaceTableDirectory(RunContext& ctx, const std::string& directory, const std::string& newDirectory) {
  NoIndexUsers noIndexUsers(ctx, directory);
  // Works when there is no older table.
  if (rename(newDirectory.c_str(), directory.c_str()) == 0) return;
  if (renameat2(AT_FDCWD, newDirectory.c_str(), AT_FDCWD, directory.c_str(), RENAME_EXCHANGE) == 0)
    return MoveToDeleteMe(ctx, newDirectory);
  // The file system cannot exchange two directories, or the older table has just been dropped.
  MoveToDeleteMe(ctx, directory);
  RenameFileRetry(ctx, newDirectory, directory);
}
