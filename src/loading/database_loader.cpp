#include "loading/database_loader.h"

#include "base/file_trees.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "loading/log_reading.h"
#include "loading/parser_pool.h"
#include "logs/sources/seen_data.h"

DatabaseLoader::DatabaseLoader(RunContext& ctx, Profile& itsProfile, ReadMode mode)
    : profile(itsProfile), isUpdate(mode == ReadMode::New) {
  if (!isUpdate) return;
  database = std::make_unique<SQLDatabase>(ctx, profile, DatabaseFiles::ReadWrite);
  auto tellOf = [&](const std::string& names, const char* message) {
    if (!names.empty()) ReportWarning(ctx, message, {names, profile.GetName()});
  };
  tellOf(profile.GetDatabaseInfo().GetFieldsOfNextBuild(), "$lang_messages.MSG_FIELDS_OF_NEXT_BUILD");
  tellOf(profile.GetDatabaseInfo().GetGroupsOfNextBuild(), "$lang_messages.MSG_GROUPS_OF_NEXT_BUILD");
  if (database->IsOnServer()) upload = std::make_unique<RowUpload>(ctx, *database);
}

SQLDatabase& DatabaseLoader::GetDatabase(RunContext& ctx) {
  if (database) return *database;
  if (!newDatabase) {
    newDatabase = std::make_unique<NewDatabase>(ctx, profile);
    follower = std::make_unique<BuildFollower>(ctx, newDatabase->Get());
  }
  return newDatabase->Get();
}

void DatabaseLoader::Add(RunContext& ctx, const std::vector<EntryBlock>& blocks, size_t packer) {
  for (const EntryBlock& block : blocks) {
    if (!writer && block.numEntries == 0) continue;
    if (!writer) writer = std::make_unique<RowWriter>(GetDatabase(ctx));
    writer->Add(block, packer);
    if (follower) follower->ReachRow(writer->GetNumRowsInFile());
    if (upload) upload->ReachRow(writer->GetNumRowsInFile());
  }
}

void DatabaseLoader::RestoreCollectedEntries(LogEntries& entries) {
  if (isUpdate) entries.ReadCollectedEntries(profile.GetDatabaseInfo().ReadCollectedEntries());
}

SQLDatabase& DatabaseLoader::Finish(RunContext& ctx) {
  SQLDatabase& filled = GetDatabase(ctx);
  if (writer) writer->Finish();
  if (follower) follower->Finish();
  if (upload) upload->Finish(ctx, filled.GetNumRows());
  // Should the power fail soon, the log data of an update may be gone.
  if (isUpdate) FlushChangedFiles(profile.GetMainDirectory(), begin);
  DatabaseInfo& info = filled.GetProfile().GetDatabaseInfo();
  info.SaveCollectedEntries(collectedEntries);
  SetNodeBool(info.GetNode(), "initial_build_done", true);
  SaveSeenDataRecords(ctx, filled.GetProfile());
  writer.reset();  // and the memory that they needed
  follower.reset();
  if (newDatabase) {
    newDatabase->PutInPlace();
    newDatabase.reset();
    database = std::make_unique<SQLDatabase>(ctx, profile, DatabaseFiles::ReadWrite);
  }
  return *database;
}

void LoadingPacker::ReachSafePoint(RunContext& ctx) {
  loader.Add(ctx, TakeBlocks(), 0);
  EntryPacker::ReachSafePoint(ctx);
}

LineCounts ReadIntoDatabase(RunContext& ctx, Profile& profile, DatabaseLoader& loader, LogReading& reading,
                            bool& goesOn) {
  if (std::vector<ParsingPlace> places = ChooseDistributedParsing(ctx, profile); !places.empty()) {
    ParserPool pool(ctx, profile, loader, std::move(places));
    return reading.ReadRound(pool, goesOn);
  }
  LoadingPacker packer(loader);
  LogRun run(ctx, profile, packer);
  const LineCounts counts = reading.ReadRound(run, goesOn);
  loader.Add(ctx, packer.TakeBlocks(), 0);
  return counts;
}
