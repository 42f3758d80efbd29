#pragma once

#include <string>
#include <vector>

#include "engine/tables/table_schema.h"

class DatabaseFieldSet;

// A row of the main table is a log entry. Its columns:
//
//   loadorder         int64             the number of the row, from 1
//   date_time         int64             seconds since 1970 by the clock of the log; where a field has date and time
//   bottomleveldate   database_itemnum  the item of that field
//   page, hits, ...                     every other field: an item, a number, or the item that a unique field counts
//
// Fields of sessions have no column here.
struct MainTableColumn {
  enum Kind { LoadOrder, DateTime, Item, Int, Float };

  Kind kind;
  int field;  // of the database; -1 for the load order
  std::string name;
};
// In the order of the columns.
std::vector<MainTableColumn> GetMainTableColumns(const DatabaseFieldSet& fields);
TableSchema GetMainTableSchema(const DatabaseFieldSet& fields);
