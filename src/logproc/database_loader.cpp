/*
 * Turns the packed blocks of entries into database rows at each safe point and once more in
 * Finish, making the writer with the first block.
 */
#include "logproc/database_loader.h"

#include "config/node_access.h"
#include "logsource/seen_data.h"

DatabaseLoader::DatabaseLoader(RunContext& ctx, Profile& itsProfile, ReadMode mode) : profile(itsProfile) {
  if (mode == ReadMode::New) database = std::make_unique<SQLDatabase>(ctx, profile, DatabaseFiles::ReadWrite);
}

SQLDatabase& DatabaseLoader::GetDatabase(RunContext& ctx) {
  if (!database) database = SQLDatabase::Create(ctx, profile);
  return *database;
}

void DatabaseLoader::WriteRows(RunContext& ctx) {
  for (const EntryBlock& block : TakeBlocks()) {
    if (!writer) writer = std::make_unique<RowWriter>(ctx, GetDatabase(ctx));
    writer->Add(ctx, block, 0);
  }
}

void DatabaseLoader::ReachSafePoint(RunContext& ctx) {
  WriteRows(ctx);
  EntryPacker::ReachSafePoint(ctx);
}

SQLDatabase& DatabaseLoader::Finish(RunContext& ctx) {
  WriteRows(ctx);
  if (writer) writer->Finish(ctx);
  // When no rows came and no database was opened, it is created here, so the run still ends with
  // one.
  SQLDatabase& finished = GetDatabase(ctx);
  SetNodeBool(ctx, profile.GetDatabaseInfo().GetNode(ctx), "initial_build_done", true);
  // Comes last: a failure while the rows are written must not leave their log data recorded as
  // known.
  SaveSeenDataRecords(ctx);
  return finished;
}
