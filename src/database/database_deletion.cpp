#include "database/database_deletion.h"

#include "base/directories.h"
#include "base/file_lock.h"
#include "base/file_trees.h"
#include "base/installation.h"
#include "config/profile.h"
#include "database/server/server_tables.h"

void DeleteProfileDatabase(RunContext& ctx, Profile& profile) {
  sstring locks = GetLogAnalysisInfoDirectory() + "Locks";
  CreateDirectoryPath(ctx, locks);
  FileLock lock(ctx, locks + "/EraseDatabase.lock");
  DropServerTables(ctx, profile);
  MoveToDeleteMe(ctx, profile.GetMainDirectory(ctx));
  profile.GetDatabaseInfo().Clear(ctx);
}
