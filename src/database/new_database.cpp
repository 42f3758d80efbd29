#include "database/new_database.h"

#include "base/file_trees.h"
#include "base/files.h"
#include "base/side_thread.h"
#include "config/node_access.h"
#include "database/database.h"
#include "database/database_place.h"
#include "database/derived_tables.h"
#include "database/server/server_tables.h"

namespace {

std::string PreparePlace(Profile& profile) {
  SQLDatabase::CheckKind(profile);
  RequireOwnPlace(profile);
  ForgetDamagedInfo(profile);
  CheckServerIsFree(profile);
  return profile.GetMainDirectory();
}

}  // namespace

NewDatabase::NewDatabase(Profile& profile)
    : profile(profile),
      directory(PreparePlace(profile)),
      node(CopyProfileFor(profile, directory.GetPath())),
      newProfile(node.get()),
      database(SQLDatabase::Create(newProfile)) {
  PassServerTables(profile, newProfile);
}

NewDatabase::~NewDatabase() = default;

void NewDatabase::PutInPlace() {
  // The power may fail when the old one is gone. Most of the new one can reach the disk while the last tables are made.
  const bool hasOld = FileExists(profile.GetMainDirectory());
  SideThread flushing;
  if (hasOld) flushing.Do([this] { FlushChangedFiles(directory.GetPath(), 0); });
  UpdateDerivedTables(*database);
  database.reset();
  flushing.Finish();
  if (hasOld) FlushChangedFiles(directory.GetPath(), 0);
  StopIfCancelled();
  const FileLock noReaders = LockDerivedTables(profile);
  RequireOwnPlace(profile);  // another profile may have taken it meanwhile
  directory.PutInPlace("main");
  profile.GetDatabaseInfo().Refresh();
}
