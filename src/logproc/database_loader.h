#pragma once

#include <memory>

#include "logproc/entry_packer.h"
#include "logproc/row_writer.h"

// Puts the entries of a log-processing run into the main table of a profile's database.
class DatabaseLoader : public EntryPacker {
 public:
  // With ReadMode::All the database is made anew, as soon as there is an entry: until then the old one stays.
  DatabaseLoader(RunContext& ctx, Profile& profile, ReadMode mode);

  void ReachSafePoint(RunContext& ctx) override;
  // After the last entry: from now on the new rows count, and the log data that they came from is known.
  SQLDatabase& Finish(RunContext& ctx);

 private:
  void WriteRows(RunContext& ctx);
  SQLDatabase& GetDatabase(RunContext& ctx);

  Profile& profile;
  std::unique_ptr<SQLDatabase> database;  // null until a new one is needed
  std::unique_ptr<RowWriter> writer;      // null until there are rows
};
