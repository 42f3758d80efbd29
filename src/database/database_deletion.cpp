#include "database/database_deletion.h"

#include "database/server/server_tables.h"
#include "fields/profile.h"
#include "foundation/directories.h"
#include "foundation/file_lock.h"
#include "foundation/file_trees.h"
#include "foundation/installation.h"

void DeleteProfileDatabase(RunContext& ctx, Profile& profile) {
  sstring locks = GetLogAnalysisInfoDirectory() + "Locks";
  CreateDirectoryPath(ctx, locks);
  FileLock lock(ctx, locks + "/EraseDatabase.lock");
  DropServerTables(ctx, profile);
  MoveToDeleteMe(ctx, profile.GetMainDirectory(ctx));
  profile.GetDatabaseInfo().Clear(ctx);
}
