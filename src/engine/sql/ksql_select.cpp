/*
 * Runs the "select" part of a query and puts its rows into a table, new or existing. The joined
 * source is opened, the values of the result are worked out, and a filter hands out matching rows
 * in batches, which the result columns take in and then write to the target. Without groups each
 * batch is written at once; with groups the writing waits until a pass over the rows is complete.
 * Sorting follows when all rows are written, and a limit is applied last, except in a plain
 * select, which can stop reading early.
 */
#include "engine/sql/ksql_select.h"

#include <algorithm>

#include "base/errors.h"
#include "engine/items/database_files.h"
#include "engine/sql/ksql_groups.h"
#include "engine/sql/ksql_tables.h"
#include "engine/sql/result_header.h"
#include "engine/sql/row_filter.h"
#include "engine/tables/join_table.h"
#include "engine/tables/row_rate.h"

namespace {

// The range includes its first row and excludes its end: "limit 11, 10" skips 10 rows and gives 10
// to 20. The test subtracts because the sum could wrap around: with 10 rows to skip and no limit,
// noLimit is more than noLimit - 10, so the end stays open.
RowRange GetLimit(const KSQLQuery& query) {
  bool isOpen = query.limitNumRows > KSQLQuery::noLimit - query.limitFirstRow;
  return {query.limitFirstRow, isOpen ? KSQLQuery::noLimit : query.limitFirstRow + query.limitNumRows};
}

// An aggregate without "group by" forms groups too, with an empty list of keys.
bool FormsGroups(const KSQLQuery& query) {
  return query.aggregated || !query.groupByColumns.empty();
}

// One bit for each row of the source, allocated at the first Add, so a query whose groups all fit
// pays nothing for it. The count must equal the number of set flags, because FormGroups repeats
// until it is 0.
class RowsToReadAgain {
 public:
  explicit RowsToReadAgain(rownum_t rowCount) : rowCount(rowCount) {}

  bool IsEmpty() const { return count == 0; }
  // The row must be below rowCount and not be waiting already; adding it twice would count it
  // twice, while TakeAll subtracts it once.
  void Add(rownum_t row) {
    if (flags.empty()) flags.resize(rowCount);
    flags[row] = true;
    count++;
  }
  // Hands them out in their order, some at once. Those that are added again meanwhile stay.
  template <class Take>
  void TakeAll(Take take) {
    constexpr size_t rowsAtOnce = 1024;
    std::vector<rownum_t> rows;
    for (rownum_t row = 0; row < flags.size(); row++) {
      if (flags[row]) rows.push_back(row);
      // A batch is full at 1024 rows, or ends with the last flag: 2500 waiting rows come as 1024,
      // 1024 and 452.
      bool isEnough = rows.size() == rowsAtOnce || (row + 1 == flags.size() && !rows.empty());
      if (!isEnough) continue;
      // The flags are cleared before the call because `take` may add the same rows again; clearing
      // them afterwards would lose those rows. The loop has already passed them, so they wait for
      // the next TakeAll.
      for (rownum_t taken : rows) flags[taken] = false;
      count -= rows.size();
      take(rows);
      rows.clear();
    }
  }

 private:
  const rownum_t rowCount;
  std::vector<bool> flags;
  rownum_t count = 0;
};

// Carries one query from source to target. It keeps references, so the query, source, values and
// target must outlive it. Call either CopyRows or FormGroups, and SortRows after that.
class Selection {
 public:
  Selection(const KSQLQuery& query, Table& source, const std::vector<ResultValue>& values, LocalFileTable& target)
      : query(query), source(source), values(values), target(target) {
    for (colnum_t col = 0; col < values.size(); col++)
      columns.push_back(MakeResultColumn(values[col], source, target, col));
    // The names in "order by" are resolved before a row is read, so an unknown one raises early.
    // The last member of a key is true for ascending, hence the negation.
    for (const KSQLOrderBy& entry : query.orderBy)
      sortKeys.push_back(
          {FindResultColumn(entry.column), entry.itemnum ? SortType::Integer : SortType::Natural, !entry.descending});
  }

  void CopyRows(RowRange range) {
    uint64_t matches = 0;  // before the rows at hand
    std::vector<uint32_t> groups;
    ForEachMatch([&](std::span<const rownum_t> rows) {
      // Cuts the batch to the part inside the range. With the range 10 to 20 and batches of 8, the
      // first gives nothing, the second its rows 2 to 7, the third its rows 0 to 3: 10 in all. The
      // end is clamped to no less than the first, so the length cannot become negative.
      uint64_t first = std::clamp(range.first, matches, matches + rows.size()) - matches;
      uint64_t end = std::clamp(range.end, matches + first, matches + rows.size()) - matches;
      matches += rows.size();
      rows = rows.subspan(first, end - first);
      groups.resize(rows.size());
      // Each row is a group of its own here, so the same result columns serve with and without
      // groups.
      for (uint32_t i = 0; i < groups.size(); i++) groups[i] = i;
      for (auto& column : columns) column->Add(rows, groups);
      WriteRows(static_cast<uint32_t>(rows.size()));
      return matches < range.end;
    });
  }

  // When there are more groups than may be in memory, the rows of the others wait, and are read again when the first
  // ones have been written. So the groups keep the order in which they appear.
  void FormGroups(uint32_t groupsAtOnce) {
    std::vector<colnum_t> keys;
    for (const KSQLColumn& column : query.groupByColumns) keys.push_back(FindKSQLColumn(source, column));
    if (groupsAtOnce == 0) groupsAtOnce = ChooseGroupsAtOnce(keys);
    RowsToReadAgain later(source.GetNumRows());
    bool isFirstPart = true;
    do {
      // A pass forms its own set of groups. With room for 2 and the keys a, b, c, a, c, the first
      // pass writes a and b while both rows of c wait; the second writes c.
      KSQLGroups groups(source, keys, groupsAtOnce);
      std::vector<rownum_t> kept;
      auto add = [&](std::span<const rownum_t> rows) {
        std::span<uint32_t> groupOfRow = groups.FindGroups(rows);
        if (groups.IsFull()) {
          kept.clear();
          for (size_t i = 0; i < rows.size(); i++) {
            if (groupOfRow[i] == KSQLGroups::noGroup) {
              later.Add(rows[i]);
            } else {
              // Closes the gaps in place, so that groupOfRow again matches the kept rows: rows 5,
              // 6, 7 with groups 0, none, 1 become rows 5, 7 with groups 0, 1. The place written
              // is never ahead of the one read.
              groupOfRow[kept.size()] = groupOfRow[i];
              kept.push_back(rows[i]);
            }
          }
          rows = kept;
        }
        for (auto& column : columns) column->Add(rows, groupOfRow.first(rows.size()));
        return true;
      };
      // Rows that wait have passed the filter already, so later passes take them directly and do
      // not test the condition again.
      std::exchange(isFirstPart, false) ? ForEachMatch(add) : later.TakeAll(add);
      WriteRows(groups.GetNumGroups());
    } while (!later.IsEmpty());
  }

  void SortRows() {
    if (!sortKeys.empty()) target.Sort(sortKeys);
  }

 private:
  // They take about 100 bytes each, and those of one column of texts a quarter. With more of them for a larger table no
  // row is read more than eight times.
  uint32_t ChooseGroupsAtOnce(const std::vector<colnum_t>& keys) const {
    // That is 2,097,152 groups, so a smaller table needs one pass. For 40 million rows it is 5
    // million groups, or 20 million when the key is a single column of texts.
    constexpr rownum_t fewest = 2 << 20;
    const bool areTexts = keys.size() == 1 && source.GetColumn(keys[0]).HoldsItems();
    return static_cast<uint32_t>(std::max(fewest, source.GetNumRows() / (areTexts ? 2 : 8)));
  }

  // Until `use` returns false.
  template <class Use>
  void ForEachMatch(Use use) {
    // An empty batch marks the end of the source. Progress is told as the row number in the
    // source, not as the number of matches.
    RowFilter filter(query.whereCondition, source);
    RowRate rate("Query", 0, source.GetNumRows(), source.GetDatabase().GetSettings().lastRowOfQuery,
                 "exit_query_after_rows");
    for (;;) {
      const std::vector<rownum_t>& rows = filter.NextRows();
      if (rows.empty() || !use(rows)) break;
      rate.Reach(rows.back());
    }
  }

  void WriteRows(uint32_t count) {
    // The rows are appended, so batches and passes follow one another; the old row count has to be
    // taken before AddRows changes it.
    rownum_t firstRow = target.GetNumRows();
    target.AddRows(count);
    for (colnum_t col = 0; col < columns.size(); col++) columns[col]->Write(target, col, firstRow, count);
  }

  // The column of the result that "order by" means: it was given this name, or comes from the column of this name, or
  // is called so in the answer, as "sum(hits)".
  colnum_t FindResultColumn(const KSQLColumn& wanted) {
    auto getNumber = [](const auto& entries, auto found) {
      return found == entries.end() ? noColumn : static_cast<colnum_t>(found - entries.begin());
    };
    colnum_t col = noColumn;
    // A name given with "as" has no table, so "x.hits" skips this step. Such names win over source
    // columns: in "select b as a, a as c ... order by a" the first column is meant.
    if (wanted.tableName.empty()) {
      const auto& selected = query.selectColumns;
      col = getNumber(selected, std::ranges::find(selected, wanted.columnName, &KSQLSelectColumn::asColumnName));
    }
    if (col == noColumn) {
      const colnum_t from = FindColumnNumFromTableAliasAndFieldName(source, wanted.tableName, wanted.columnName);
      // Aggregates are passed over, so "hits" does not mean sum(hits) here. The test for noColumn
      // keeps a name that the source lacks from matching a value without a source column.
      col = getNumber(values, std::ranges::find_if(values, [from](const ResultValue& value) {
                        return value.source == from && from != noColumn &&
                               value.aggregationOperator == KSQLAggregationOperator::None;
                      }));
    }
    if (col == noColumn) col = FindColumnNumFromTableAliasAndFieldName(target, wanted.tableName, wanted.columnName);
    if (col == noColumn) throw Error("$lang_messages.ERROR_KSQL_ORDER_OF_UNSELECTED_COLUMN", {wanted.ToText()});
    return col;
  }

  const KSQLQuery& query;
  Table& source;
  const std::vector<ResultValue>& values;
  LocalFileTable& target;
  std::vector<std::unique_ptr<ResultColumn>> columns;
  std::vector<SortKey> sortKeys;
};

void WriteResult(const KSQLQuery& query, Table& source, const std::vector<ResultValue>& values, LocalFileTable& target,
                 uint32_t groupsAtOnce = 0) {
  const RowRange limit = GetLimit(query);
  // Which rows a limit keeps is known only after grouping and sorting, so in these cases all rows
  // are written first and the surplus is removed.
  const bool limitsAtEnd = FormsGroups(query) || !query.orderBy.empty();
  Selection selection(query, source, values, target);
  if (FormsGroups(query)) {
    selection.FormGroups(groupsAtOnce);
  } else {
    selection.CopyRows(limitsAtEnd ? RowRange() : limit);
  }
  target.GetIndices().RequireUniqueValues();  // an order brings the new rows among the others for good
  selection.SortRows();
  if (limitsAtEnd && query.limitNumRows != KSQLQuery::noLimit)
    target.KeepRows([&](rownum_t row) { return row >= limit.first && row < limit.end; });
}

// Its rows would change while they are read.
void RequireOtherTable(const KSQLQuery& query, const std::string& name) {
  bool isSource = name == query.selectFromTableName;
  for (const KSQLJoin& join : query.joins) isSource |= name == join.joinTableName;
  if (isSource) throw Error("$lang_messages.ERROR_KSQL_READS_ITS_TARGET", {name});
}

}  // namespace

std::unique_ptr<LocalFileTable> SelectIntoNewTable(DatabaseFiles& database, const KSQLQuery& query,
                                                   const std::string& name, bool isTemporary, uint32_t groupsAtOnce) {
  // This check, and the search for tables and columns, come before the new table is made, so a
  // wrong name raises while nothing has been created yet.
  RequireOtherTable(query, name);
  std::unique_ptr<Table> source = GetJoinedTable(database, query);
  std::vector<ResultValue> values = FindResultValues(query, *source);
  std::unique_ptr<LocalFileTable> target = NewLocalFileTable(database, MakeResultSchema(query, *source, values), name);
  target->SetDropOnClose(isTemporary);
  WriteResult(query, *source, values, *target, groupsAtOnce);
  return target;
}

void SelectIntoTable(const KSQLQuery& query, LocalFileTable& target) {
  RequireOtherTable(query, target.GetName());
  std::unique_ptr<Table> source = GetJoinedTable(target.GetDatabase(), query);
  std::vector<ResultValue> values = FindResultValues(query, *source);
  // Values go to columns by position, so the counts must agree; this is checked before a row is
  // added.
  if (values.size() != target.GetNumColumns())
    throw Error("$lang_messages.ERROR_KSQL_COLUMN_COUNT",
                {target.GetName(), std::to_string(target.GetNumColumns()), std::to_string(values.size())});
  // Such a limit is applied to row numbers of the whole target, which would count and remove rows
  // that were there before. A limit on a plain select works while copying and is allowed.
  if (query.limitNumRows != KSQLQuery::noLimit && (FormsGroups(query) || !query.orderBy.empty()))
    throw Error("$lang_messages.ERROR_KSQL_LIMIT_OF_INSERT");
  WriteResult(query, *source, values, target);
}
