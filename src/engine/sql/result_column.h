#pragma once

#include <memory>
#include <span>

#include "engine/sql/ksql_query.h"
#include "engine/tables/local_file_table.h"

// A column of a query's result. It gathers the rows of the source into groups, each of which becomes one row.
class ResultColumn {
 public:
  virtual ~ResultColumn() = default;

  // Row rows[i] belongs to groups[i]. Groups appear in the order of their numbers.
  virtual void Add(std::span<const rownum_t> rows, std::span<const uint32_t> groups) = 0;
  // Writes the groups to rows of the target that exist already, and forgets them.
  virtual void Write(LocalFileTable& target, colnum_t col, rownum_t firstRow, uint32_t numGroups) = 0;
};

// What each row or group of a result has in a column.
struct ResultValue {
  KSQLAggregationOperator aggregationOperator = KSQLAggregationOperator::None;
  colnum_t source = noColumn;  // the column of the source, or noColumn for a constant and count(*)
  int64_t constant = 0;
};

// Set for sets, tct_float for floats, tct_int for all that is written as a whole number.
TableColumnType GetResultType(Table& source, const ResultValue& value);
// Raises when the value does not suit the column of the target.
std::unique_ptr<ResultColumn> MakeResultColumn(const ResultValue& value, Table& source, LocalFileTable& target,
                                               colnum_t col);
