#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/side_thread.h"
#include "database/build_follower.h"
#include "database/new_database.h"
#include "database/server/row_upload.h"
#include "loading/entry_packer.h"
#include "loading/line_counts.h"
#include "loading/row_writer.h"
#include "logs/entries/log_entries.h"
#include "logs/sources/log_source.h"

class LogReading;

// Puts the entries of a log-processing run into the main table of a profile's database. Their items get numbers in one
// thread and their rows are written in another, while the caller goes on.
class DatabaseLoader {
 public:
  // With ReadMode::All a new database is made, and the old one stays until Finish.
  DatabaseLoader(Profile& profile, ReadMode mode);

  // The blocks of a packer must come in their order. An error in those before may be thrown here.
  void Add(std::vector<EntryBlock> blocks, size_t packer);
  // The entries that the log has begun and not ended yet, for the next update.
  void RestoreCollectedEntries(LogEntries& entries);
  void KeepCollectedEntries(const LogEntries& entries) { collectedEntries = entries.WriteCollectedEntries(); }
  // After the last entry: from now on the new rows count, and the log data that they came from is known.
  SQLDatabase& Finish();
  SQLDatabase& GetDatabase();

 private:
  void AddRows(const EntryBlock& block, const RowWriter::ItemNumbers& newItems, size_t packer);

  Profile& profile;
  const bool isUpdate;
  const time_t begin = time(nullptr);
  std::unique_ptr<NewDatabase> newDatabase;  // of a build, until it is in place; null before the first entry
  std::unique_ptr<SQLDatabase> database;     // null until then
  std::unique_ptr<RowWriter> writer;         // null until there are rows
  std::unique_ptr<BuildFollower> follower;   // null for an update
  std::unique_ptr<RowUpload> upload;         // null for own tables and for a build
  std::string collectedEntries;

  // The last members: they use the others, and itemThread gives its jobs to rowThread.
  SideThread rowThread, itemThread;
};

// The only packer of a loader.
class LoadingPacker : public EntryPacker {
 public:
  explicit LoadingPacker(DatabaseLoader& loader) : loader(loader) {}
  void RestoreCollectedEntries(LogEntries& entries) override { loader.RestoreCollectedEntries(entries); }
  void KeepCollectedEntries(const LogEntries& entries) override { loader.KeepCollectedEntries(entries); }
  void ReachSafePoint() override;

 private:
  DatabaseLoader& loader;
};

// Reads a round of the log data of the profile and gives it to the loader: on as many processors as its lines and
// options allow.
LineCounts ReadIntoDatabase(Profile& profile, DatabaseLoader& loader, LogReading& reading, bool& goesOn);
