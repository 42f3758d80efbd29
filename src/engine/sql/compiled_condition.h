#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/ksql_condition.h"
#include "engine/tables/row_ranges.h"

// A condition in which names have become columns and texts the numbers of items. It belongs to a table.
class CompiledCondition {
 public:
  explicit CompiledCondition(Table& table) : table(table) {}
  virtual ~CompiledCondition() = default;

  // Removes the rows that do not match. They stand in ascending order, before and after.
  virtual void Filter(std::vector<rownum_t>& rows) = 0;

  // Asks the indices for the rows that can match, in ascending order; others cannot. Nothing when no index helps.
  virtual std::optional<std::vector<rownum_t>> FindRows() { return {}; }
  // No rows outside of these ranges match.
  virtual RowRanges FindRanges() { return allRows; }

 protected:
  Table& table;
};

// Raises when the table has no such column, or when a value does not suit its column. A set stands for the number of
// its values.
std::unique_ptr<CompiledCondition> CompileCondition(const KSQLCondition& condition, Table& table);
