#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "engine/tables/local_file_table.h"
#include "reports/report_fields.h"
#include "reports/resolved_filter.h"

class SQLDatabase;

// One session, without its reloads.
struct Session {
  struct Page {
    uint32_t item;
    int64_t time;      // seconds since 1970
    int64_t duration;  // until the next page; 0 for the last one
  };

  int64_t begin;
  uint32_t visitor;  // an item
  std::vector<Page> pages;

  int64_t GetDuration() const;
};

// Rows of a table in memory.
struct SomeRows {
  bool Contains(rownum_t row) const { return row >= first && row < end; }
  const char* Get(rownum_t row) const { return rows + (row - first) * rowSize; }

  const char* rows = nullptr;
  size_t rowSize = 0;
  rownum_t first = 0, end = 0;
};

// The sessions that a filter chooses. A session counts, with all its pages, when at least one of them passes; what the
// filter says of time means the begin of the session.
class ChosenSessions {
 public:
  ChosenSessions(SQLDatabase& database, ReportFields& fields, const FilterCondition& resolvedFilter);

  // So many threads take them at once, each with a number from 0 on. The row by which a session can be read again is
  // that of its first page.
  using TakeSession = std::function<void(size_t thread, const Session& session, rownum_t firstRow)>;
  void ForEach(size_t threads, const TakeSession& take) const;
  Session Read(rownum_t firstRow) const;
  // Sets the flags of its log entries, by their rows in the main table.
  void MarkEntries(rownum_t firstRow, std::vector<bool>& entries) const;

 private:
  void FindPassingRows(SQLDatabase& database, ReportFields& fields, const FilterCondition& filter);
  SomeRows GetAllRows() const { return {rows, rowSize, 0, table->GetNumRows()}; }
  bool ReadSession(const SomeRows& some, rownum_t firstRow, Session& session) const;
  // Adds the pages of the session that begins in this row. False when it goes on behind these rows.
  bool AddPages(const SomeRows& some, rownum_t row, std::vector<Session::Page>& pages, bool& passes) const;
  bool Begins(const char* row) const { return ReadIntCell(row, *entrances) == 1; }
  const char* GetRow(rownum_t row) const { return rows + row * rowSize; }

  std::unique_ptr<LocalFileTable> table;
  const char* rows;
  size_t rowSize;
  uint32_t highestPage, highestVisitor;  // items
  const TableColumn *loadOrder, *id, *sequence, *time, *page, *visitor, *duration, *entrances, *begin;
  RowRanges ranges = allRows;  // where all sessions are that can pass
  std::vector<char> passes;    // by row; empty when all do
};

// The rows of the main table that belong to the sessions which a condition of the kinds SessionContains and
// SessionStart asks for.
std::shared_ptr<const std::vector<bool>> FindSessionRows(SQLDatabase& database, ReportFields& fields,
                                                         const FilterCondition& condition);
