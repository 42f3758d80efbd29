/*
 * Takes packed log entries into a database in two stages: itemThread numbers the items that are
 * new, then hands the block to rowThread, which adds its rows. An update writes into the existing
 * database; a build fills a new one that Finish puts in place. ReadIntoDatabase feeds the loader
 * through a pool of parsers or a single packer, and Finish must follow the last Add.
 */
#include "loading/database_loader.h"

#include "base/file_trees.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "loading/log_reading.h"
#include "loading/parser_pool.h"
#include "logs/sources/seen_data.h"

DatabaseLoader::DatabaseLoader(Profile& itsProfile, ReadMode mode)
    : profile(itsProfile), isUpdate(mode == ReadMode::New) {
  if (!isUpdate) return;
  database = std::make_unique<SQLDatabase>(profile, DatabaseFiles::ReadWrite);
  auto tellOf = [&](const std::string& names, const char* message) {
    if (!names.empty()) ReportWarning(itsProfile.GetContext(), message, {names, profile.GetName()});
  };
  tellOf(profile.GetDatabaseInfo().GetFieldsOfNextBuild(), "$lang_messages.MSG_FIELDS_OF_NEXT_BUILD");
  tellOf(profile.GetDatabaseInfo().GetGroupsOfNextBuild(), "$lang_messages.MSG_GROUPS_OF_NEXT_BUILD");
  if (database->IsOnServer()) upload = std::make_unique<RowUpload>(*database);
}

// The new database is made at the first need and only for a build, since the constructor has
// already opened that of an update.
SQLDatabase& DatabaseLoader::GetDatabase() {
  if (database) return *database;
  if (!newDatabase) {
    newDatabase = std::make_unique<NewDatabase>(profile);
    follower = std::make_unique<BuildFollower>(newDatabase->Get());
  }
  return newDatabase->Get();
}

void DatabaseLoader::Add(std::vector<EntryBlock> blocks, size_t packer) {
  for (EntryBlock& entries : blocks) {
    // Empty blocks are skipped only until a writer exists; later ones go through both stages.
    if (!writer && entries.numEntries == 0) continue;
    if (!writer) writer = std::make_unique<RowWriter>(GetDatabase());
    // The block is shared because the row stage still needs it after the item stage has returned.
    itemThread.Do([this, packer, block = std::make_shared<const EntryBlock>(std::move(entries))] {
      RowWriter::ItemNumbers newItems = writer->NumberNewItems(*block);
      rowThread.Do([this, packer, block, newItems = std::move(newItems)] { AddRows(*block, newItems, packer); });
    });
  }
  if (writer) StoreReadLines(GetDatabase().GetProfile(), false);
}

void DatabaseLoader::AddRows(const EntryBlock& block, const RowWriter::ItemNumbers& newItems, size_t packer) {
  // The writer comes first, so that the row count told to follower and upload includes this block.
  writer->Add(block, newItems, packer);
  if (follower) follower->ReachRow(writer->GetNumRowsInFile());
  if (upload) upload->ReachRow(writer->GetNumRowsInFile());
}

void DatabaseLoader::RestoreCollectedEntries(LogEntries& entries) {
  if (isUpdate) entries.ReadCollectedEntries(profile.GetDatabaseInfo().ReadCollectedEntries());
}

SQLDatabase& DatabaseLoader::Finish() {
  SQLDatabase& filled = GetDatabase();
  // The order matters: tasks of itemThread queue work on rowThread, so rowThread may finish only
  // when no more can come.
  itemThread.Finish();
  rowThread.Finish();
  if (writer) writer->Finish();
  if (follower) follower->Finish();
  if (upload) upload->Finish(filled.GetNumRows());
  // Should the power fail soon, the log data of an update may be gone.
  StoreReadLines(filled.GetProfile(), true);
  constexpr time_t afterBuild = 60;  // after which the system has written it by itself
  if (isUpdate) FlushChangedFiles(profile.GetMainDirectory(), begin - afterBuild);
  DatabaseInfo& info = filled.GetProfile().GetDatabaseInfo();
  info.SaveCollectedEntries(collectedEntries);
  SetNodeBool(info.GetNode(), "initial_build_done", true);
  SaveSeenDataRecords(filled.GetProfile());
  // In a build, writer and follower were made on the new database, so they go before it does.
  writer.reset();  // and the memory that they needed
  follower.reset();
  if (newDatabase) {
    newDatabase->PutInPlace();
    newDatabase.reset();
    database = std::make_unique<SQLDatabase>(profile, DatabaseFiles::ReadWrite);
  }
  return *database;
}

void LoadingPacker::ReachSafePoint() {
  loader.Add(TakeBlocks(), 0);
  EntryPacker::ReachSafePoint();
}

LineCounts ReadIntoDatabase(Profile& profile, DatabaseLoader& loader, LogReading& reading, bool& goesOn) {
  if (std::vector<ParsingPlace> places = ChooseDistributedParsing(profile); !places.empty()) {
    ParserPool pool(profile, loader, std::move(places));
    return reading.ReadRound(pool, goesOn);
  }
  LoadingPacker packer(loader);
  LogRun run(profile, packer);
  const LineCounts counts = reading.ReadRound(run, goesOn);
  // Entries packed since the last safe point are still in the packer.
  loader.Add(packer.TakeBlocks(), 0);
  return counts;
}
