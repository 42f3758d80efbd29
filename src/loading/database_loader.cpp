#include "loading/database_loader.h"

#include "base/file_trees.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "database/derived_tables.h"
#include "database/server/table_copies.h"
#include "loading/log_reading.h"
#include "loading/parser_pool.h"
#include "logs/sources/seen_data.h"

DatabaseLoader::DatabaseLoader(RunContext& ctx, Profile& itsProfile, ReadMode mode)
    : profile(itsProfile), isUpdate(mode == ReadMode::New) {
  if (!isUpdate) return;
  database = std::make_unique<SQLDatabase>(ctx, profile, DatabaseFiles::ReadWrite);
  if (database->IsOnServer()) upload = std::make_unique<RowUpload>(ctx, *database);
}

SQLDatabase& DatabaseLoader::GetDatabase(RunContext& ctx) {
  if (!database) {
    database = SQLDatabase::Create(ctx, profile);
    follower = std::make_unique<BuildFollower>(ctx, *database);
    if (database->IsOnServer()) upload = std::make_unique<RowUpload>(ctx, *database);
  }
  return *database;
}

void DatabaseLoader::Add(RunContext& ctx, const std::vector<EntryBlock>& blocks, size_t packer) {
  for (const EntryBlock& block : blocks) {
    if (!writer && block.numEntries == 0) continue;
    if (!writer) writer = std::make_unique<RowWriter>(ctx, GetDatabase(ctx));
    writer->Add(ctx, block, packer);
    if (follower) follower->ReachRow(writer->GetNumRowsInFile());
    if (upload) upload->ReachRow(ctx, writer->GetNumRowsInFile());
  }
}

void DatabaseLoader::RestoreCollectedEntries(RunContext& ctx, LogEntries& entries) {
  if (isUpdate) entries.ReadCollectedEntries(profile.GetDatabaseInfo().ReadCollectedEntries(ctx));
}

// Nobody reads a database that is being built. So its other tables are made, and sent, while the server still takes
// rows of the main table.
void DatabaseLoader::FinishUpload(RunContext& ctx) {
  if (!isUpdate) {
    upload->ReachRow(ctx, database->GetNumRows());
    profile.GetDatabaseInfo().Write(ctx);
    UpdateDerivedTables(ctx, *database);
    UpdateTableCopies(ctx, *database);
  }
  upload->Finish(ctx, database->GetNumRows());
}

SQLDatabase& DatabaseLoader::Finish(RunContext& ctx) {
  if (writer) writer->Finish(ctx);
  if (follower) follower->Finish();
  SQLDatabase& finished = GetDatabase(ctx);
  if (upload) FinishUpload(ctx);
  // Should the power fail soon, a new database can be built again, but the log data of an update may be gone.
  if (isUpdate) FlushChangedFiles(ctx, profile.GetMainDirectory(ctx), begin);
  profile.GetDatabaseInfo().SaveCollectedEntries(ctx, collectedEntries);
  SetNodeBool(ctx, profile.GetDatabaseInfo().GetNode(ctx), "initial_build_done", true);
  SaveSeenDataRecords(ctx, profile);
  writer.reset();  // and the memory that they needed
  follower.reset();
  return finished;
}

void LoadingPacker::ReachSafePoint(RunContext& ctx) {
  loader.Add(ctx, TakeBlocks(), 0);
  EntryPacker::ReachSafePoint(ctx);
}

LineCounts ReadIntoDatabase(RunContext& ctx, Profile& profile, DatabaseLoader& loader, ReadMode mode) {
  if (std::vector<ParsingPlace> places = ChooseDistributedParsing(ctx, profile); !places.empty()) {
    ParserPool pool(ctx, profile, loader, std::move(places));
    return ReadAllLogSources(ctx, profile, pool, mode);
  }
  LoadingPacker packer(loader);
  LineCounts counts = ReadAllLogSources(ctx, profile, packer, mode);
  loader.Add(ctx, packer.TakeBlocks(), 0);
  return counts;
}
