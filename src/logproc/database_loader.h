#pragma once

#include <vector>

#include "database/database.h"
#include "database/main_table.h"
#include "logproc/log_run.h"

// Puts the entries of a log-processing run into the main table of a database, behind the rows that count.
class DatabaseLoader : public EntrySink {
 public:
  DatabaseLoader(RunContext& ctx, SQLDatabase& database);

  void Add(RunContext& ctx, LogEntry& entry) override;
  // After the last entry: from now on the new rows count, and the log data that they came from is known.
  void Finish(RunContext& ctx);

 private:
  uint32_t AddItem(RunContext& ctx, int field, const std::string& item);

  SQLDatabase& database;
  const DatabaseFieldSet& fields;
  std::unique_ptr<LocalFileTable> table;
  std::vector<MainTableColumn> columns;
  SQLDatabase::Extent extent;
};
