#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/compiled_condition.h"

// Finds the rows of a table that meet a condition, with the help of the table's indices. What the condition names is
// looked up once; after that a row costs some nanoseconds.
class RowFilter {
 public:
  RowFilter(const KSQLCondition& condition, Table& table);

  // The next rows that match, in their order: up to some thousand. Empty when there are no more; good until the next
  // call.
  const std::vector<rownum_t>& NextRows();

  // The number of rows that NextRows looks at: no fewer than match.
  rownum_t EstimateMatchCount() const;

 private:
  void TakeCandidates();

  Table& table;
  std::unique_ptr<CompiledCondition> condition;
  RowRanges ranges;                                 // no other rows can match
  size_t nextRange = 0;                             // what comes before it has been looked at
  std::optional<std::vector<rownum_t>> candidates;  // as `ranges`, which then is not used
  size_t nextCandidate = 0;
  std::vector<rownum_t> rows;
};

// For each row of the table, whether it meets the condition.
std::vector<bool> FindMatches(const KSQLCondition& condition, Table& table);
