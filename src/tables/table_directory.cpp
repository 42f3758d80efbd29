#include "tables/table_directory.h"

#include <fcntl.h>

#include <cerrno>
#include <cstdio>

#include "fields/database_info.h"
#include "foundation/errors.h"
#include "foundation/file_lock.h"
#include "foundation/file_trees.h"
#include "foundation/files.h"
#include "foundation/system_facts.h"

namespace {

// Waits for those who use the indices now.
struct NoIndexUsers {
  NoIndexUsers(RunContext& ctx, const sstring& directory) : lock(GetIndexLockPath(directory)) {
    if (FileExists(ctx, directory)) lock.Acquire(ctx);
  }
  FileLock lock;
};

}  // namespace

void CheckTableFileName(RunContext& ctx, std::string_view name) {
  if (name.empty() || name[0] == '.' || name.find('/') != name.npos || name.find('\0') != name.npos)
    RaiseMessage(ctx, "$lang_messages.ERROR_NOT_A_FILE_NAME", {name});
}

sstring GetTableDirectory(RunContext& ctx, const sstring& name) {
  CheckTableFileName(ctx, name.view());
  return GetDatabaseMainDirectory(ctx) + "Tables/" + sstring(name).ToLowerASCII();
}

sstring GetIndexLockPath(const sstring& tableDirectory) {
  return tableDirectory + "/index.lock";
}

void RemoveTableDirectory(RunContext& ctx, const sstring& directory) {
  NoIndexUsers noIndexUsers(ctx, directory);
  MoveToDeleteMe(ctx, directory);
}

void ReplaceTableDirectory(RunContext& ctx, const sstring& directory, const sstring& newDirectory) {
  NoIndexUsers noIndexUsers(ctx, directory);
  if (renameat2(AT_FDCWD, newDirectory.c_str(), AT_FDCWD, directory.c_str(), RENAME_EXCHANGE) == 0)
    return MoveToDeleteMe(ctx, newDirectory);
  // There is no older table, or the file system cannot exchange two directories.
  MoveToDeleteMe(ctx, directory);
  if (rename(newDirectory.c_str(), directory.c_str()) != 0)
    RaiseMessage(ctx, "$lang_messages.ERROR_RENAME_FILE", {newDirectory, directory, SystemErrorText(errno)});
}
