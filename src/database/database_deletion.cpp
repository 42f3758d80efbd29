#include "database/database_deletion.h"

#include "fields/database_info.h"
#include "foundation/directories.h"
#include "foundation/file_lock.h"
#include "foundation/file_trees.h"
#include "foundation/installation.h"

void DeleteProfileDatabase(RunContext& ctx) {
  sstring locks = GetLogAnalysisInfoDirectory() + "Locks";
  CreateDirectoryPath(ctx, locks);
  FileLock lock(ctx, locks + "/EraseDatabase.lock");
  MoveToDeleteMe(ctx, GetDatabaseMainDirectory(ctx));
  GetDatabaseInfo(ctx).Clear(ctx);
}
