#pragma once

#include <memory>
#include <vector>

#include "engine/tables/local_file_table.h"
#include "reports/resolved_filter.h"

class SQLDatabase;

// What a query needs of the log entries.
struct EntriesQuery {
  std::vector<const FilterCondition*> filters;  // resolved; entries that none of them lets through may be missing
  std::vector<int> fields;                      // of the database: those that it reads, beside what its filters compare

  // A row may stand for several entries that are alike in their items: the numbers of these are added up, or the
  // greatest or least is kept, as the fields say. Otherwise a row has the load order of its entry, and also the time
  // where the query reads the field with date and time.
  bool mayAddUp = false;
  // The filters look at another time than that of the entries, which only the caller knows.
  bool hasOwnTime = false;
};

// Log entries as rows of a table, in the order in which they were loaded: the main table itself, or what the server
// that has its rows gives for the query.
struct QueriedEntries {
  // Null when all rows meet the filter, which is one of the query.
  RowConditionPtr MakeCondition(const FilterCondition& filter) const {
    return areFiltered ? nullptr : CompileFilter(filter, columns);
  }

  colnum_t GetNumber(const TableColumn& column) const { return static_cast<colnum_t>(&column - &table->GetColumn(0)); }

  std::shared_ptr<LocalFileTable> table;
  RowRanges ranges = allRows;               // where all entries are that a filter lets through
  FilteredColumns columns;                  // those that the query reads
  const TableColumn* entryCount = nullptr;  // how many entries a row stands for; null: one
  bool areFiltered = false;  // only rows that meet the only filter are here, maybe without what it compares
};

QueriedEntries OpenEntries(SQLDatabase& database, const EntriesQuery& query);
// All of them, with all columns.
QueriedEntries OpenAllEntries(SQLDatabase& database);
