/*
 * Carries out the SELECT part of a query, into a new table or an existing one. The source is the
 * joined table; FindValues turns the selected columns into a list of values, and a new table gets
 * its header from that list. Value number i belongs to column i of the target throughout.
 * Selection then reads the matching rows in batches and either copies them or collects them into
 * groups. Sorting comes after that, and the limit is applied while copying or, where rows depend
 * on each other, at the very end.
 */
#include "tables/ksql/ksql_select.h"

#include <algorithm>
#include <charconv>

#include "config/node_access.h"
#include "config/process_state.h"
#include "fields/node_options.h"
#include "foundation/errors.h"
#include "tables/ksql/ksql_groups.h"
#include "tables/ksql/ksql_tables.h"
#include "tables/ksql/result_column.h"
#include "tables/ksql/row_filter.h"
#include "tables/table_info.h"
#include "tasks/task_progress.h"

namespace {

using Operator = KSQLAggregationOperator;

// --- What the result consists of

bool IsNumber(const sstring& text) {
  // True for digits only, so "-1" and "1.5" are taken for column names.
  return text.view().find_first_not_of("0123456789") == std::string_view::npos;
}

ResultValue FindValue(RunContext& ctx, Table& source, const KSQLSelectColumn& column) {
  ResultValue value;
  value.aggregationOperator = column.aggregationOperator;
  if (column.aggregationOperator == Operator::Avg) RaiseText(ctx, "AVG aggregation operator is not yet implemented");
  const sstring& name = column.column.columnName;
  // SELECT 5 gives the constant 5. A column whose name is a number can only be reached with its
  // table name in front.
  if (column.column.tableName.empty() && IsNumber(name)) {
    std::from_chars(name.c_str(), name.c_str() + name.length(), value.constant);
  } else {
    value.source = FindKSQLColumn(ctx, source, column.column);
  }
  return value;
}

std::vector<ResultValue> FindValues(RunContext& ctx, const KSQLQuery& query, Table& source) {
  std::vector<ResultValue> values;
  // Counts over column 0, which also lends its header node to the result. Other selected columns
  // are not looked at.
  if (query.countStar) return {{Operator::Count, 0}};
  for (const KSQLSelectColumn& column : query.selectColumns) values.push_back(FindValue(ctx, source, column));
  if (!query.selectAllColumns) return values;
  // The columns of * come behind the ones that are selected by name, whose positions MakeHeader
  // relies on.
  for (colnum_t col = 0; col < source.GetNumColumns(); col++) {
    TableColumnType type = source.GetColumnType(col);
    // The sum of items is 0.
    bool hasValue = !query.aggregated || type == tct_int || type == tct_float;
    values.push_back({query.aggregated ? Operator::Sum : Operator::None, hasValue ? col : noColumn});
  }
  return values;
}

// --- The columns of a new table

const char* GetTypeText(Table& source, const ResultValue& value, const char* givenType) {
  // Constants have no source column that could be asked for its type.
  if (value.source == noColumn) return givenType;
  if (GetResultType(source, value) == tct_set) return "set";
  bool addsUp = value.aggregationOperator == Operator::Sum || value.aggregationOperator == Operator::Count;
  // Sums and counts can outgrow the cells they come from, so an integer result is widened: a sum
  // over an "int" column becomes "int64". A column given as "float" stays one.
  bool isInt = GetResultType(source, value) == tct_int && std::string_view(givenType) != "float";
  return addsUp && isInt ? "int64" : givenType;
}

ConfigNode* MakeConstantColumn(RunContext& ctx) {
  ConfigNode* node = NewNode(ctx, nullptr, "constant");
  SetNodeString(ctx, node, "table_field_type", "int64");
  return node;
}

// Like the column of the source.
ConfigNode* CopyColumn(RunContext& ctx, Table& source, colnum_t col) {
  // A copy, because the changes below must not reach the header of the source table.
  ConfigNode* node = source.GetHeader()->GetSubnodeByNumber(ctx, col)->Clone(ctx);
  // The values come from the source, so the result must not number its rows by itself.
  RemoveSubnode(ctx, node, "auto_increment");
  SetNodeString(ctx, node, "table_field_name", source.GetColumnName(col));
  return node;
}

// An alias wins. Otherwise a plain column keeps its name, and an aggregated one shows the operator
// with the column in parentheses.
sstring GetResultName(const KSQLSelectColumn& column) {
  if (!column.asColumnName.empty()) return column.asColumnName;
  if (column.aggregationOperator == Operator::None) return column.column.columnName;
  return sstring(KSQLQuery::AggregationOperatorToString(column.aggregationOperator)) + "(" + column.column.columnName +
         ")";
}

ConfigNode* MakeHeader(RunContext& ctx, const KSQLQuery& query, Table& source, const std::vector<ResultValue>& values) {
  // Columns and values are paired by position, so their counts must agree. This is checked before
  // a node is made, so the error leaves nothing behind to free.
  if (!query.createColumns.empty() && query.createColumns.size() != values.size())
    RaiseMessage(ctx, "$lang_messages.ERROR_KSQL_COLUMN_COUNT",
                 {query.createTableName, std::to_string(query.createColumns.size()), std::to_string(values.size())});
  ConfigNode* header = NewNode(ctx, nullptr, "columns");
  for (size_t i = 0; i < values.size(); i++) {
    ConfigNode* node = nullptr;
    // Columns given in the query decide name and type. Otherwise both are derived from the source.
    if (!query.createColumns.empty()) {
      node = MakeKSQLColumnNode(ctx, query.createColumns[i]);
    } else {
      node = values[i].source == noColumn ? MakeConstantColumn(ctx) : CopyColumn(ctx, source, values[i].source);
      // Joined tables may have columns of one name.
      if (!query.selectAllColumns || source.IsJoin()) node->SetName(ctx, std::to_string(i));
      if (query.countStar) SetNodeString(ctx, node, "table_field_name", "count(*)");
      if (i < query.selectColumns.size())
        SetNodeString(ctx, node, "table_field_name", GetResultName(query.selectColumns[i]).view());
    }
    // Applies to given columns too: one declared as "int" becomes "int64" when it receives an
    // integer sum.
    SetNodeString(ctx, node, "table_field_type",
                  GetTypeText(source, values[i], OptionText(ctx, node, "table_field_type", "")));
    header->InsertSubnode(ctx, node);
  }
  return header;
}

// --- The rows

// Rows from `first` to the one before `end`, for results in which no row depends on another.
struct Range {
  uint64_t first = 0;
  uint64_t end = KSQLQuery::noLimit;
};

// LIMIT with first row 20 and 10 rows gives 20 to 30. The test subtracts instead of adding, so a
// huge count cannot wrap around and becomes an open end.
Range GetLimit(const KSQLQuery& query) {
  bool isOpen = query.limitNumRows > KSQLQuery::noLimit - query.limitFirstRow;
  return {query.limitFirstRow, isOpen ? KSQLQuery::noLimit : query.limitFirstRow + query.limitNumRows};
}

bool FormsGroups(const KSQLQuery& query) {
  return query.aggregated || !query.groupByColumns.empty();
}

class Selection {
 public:
  // Keeps references to the query, the source and the target, which must outlive it. The columns
  // are made in the order of the values, and WriteRows uses their index as the column number of
  // the target.
  Selection(RunContext& ctx, const KSQLQuery& query, Table& source, const std::vector<ResultValue>& values,
            LocalFileTable& target)
      : ctx(ctx), query(query), source(source), target(target) {
    for (colnum_t col = 0; col < values.size(); col++)
      columns.push_back(MakeResultColumn(ctx, values[col], &source, target, col));
  }

  void CopyRows(Range range) {
    uint64_t matches = 0;  // before the rows at hand
    std::vector<uint32_t> groups;
    ForEachMatch([&](std::span<const rownum_t> rows) {
      // Cuts the batch down to the part inside the range. With range 20 to 30 and batches of 16,
      // the first batch gives 16 to 16, which is empty, and the second gives 4 to 14, which is
      // matches 20 to 29.
      uint64_t first = std::clamp(range.first, matches, matches + rows.size()) - matches;
      // The lower bound is the start just found, so the end never comes before it and the length
      // cannot wrap around.
      uint64_t end = std::clamp(range.end, matches + first, matches + rows.size()) - matches;
      matches += rows.size();
      rows = rows.subspan(first, end - first);
      groups.resize(rows.size());
      // Each row is a group of its own. The numbers start at 0 again in every batch, so a batch is
      // written before the next one is added.
      for (uint32_t i = 0; i < groups.size(); i++) groups[i] = i;
      for (auto& column : columns) column->Add(ctx, rows, groups);
      WriteRows(static_cast<uint32_t>(rows.size()));
      // Stops reading the source once the range is filled.
      return matches < range.end;
    });
  }

  // Any later row may still add to the first group, so nothing is written before all matches are
  // read.
  void FormGroups() {
    std::vector<colnum_t> keys;
    for (const KSQLColumn& column : query.groupByColumns) keys.push_back(FindKSQLColumn(ctx, source, column));
    KSQLGroups groups(source, keys);
    ForEachMatch([&](std::span<const rownum_t> rows) {
      // Has one group number for each entry of rows, in the same order; the columns add up by it.
      std::span<const uint32_t> groupOfRow = groups.FindGroups(ctx, rows);
      for (auto& column : columns) column->Add(ctx, rows, groupOfRow);
      return true;
    });
    WriteRows(groups.GetNumGroups());
  }

 private:
  // Until `use` returns false.
  template <class Use>
  void ForEachMatch(Use use) {
    RowFilter filter(ctx, query.whereCondition, source);
    TaskProgress* progress = IsMainQuery() ? FindTaskProgress(ctx) : nullptr;
    if (progress) progress->SetStepMaximum(static_cast<double>(source.GetNumRows()));
    for (;;) {
      const std::vector<rownum_t>& rows = filter.NextRows(ctx);
      // An empty batch marks the end of the source and is not passed on.
      if (rows.empty() || !use(rows)) break;
      // The position is a row number of the source, not a count of matches, so the meter also
      // advances over rows that the filter skips.
      if (progress) progress->SetPosition(static_cast<double>(rows.back()));
    }
  }

  // The one for which the user waits; the small ones before and after it do not move the progress meter.
  bool IsMainQuery() const {
    return OptionBool(ctx, ctx.processState.internal, "this_is_main_query", false) ||
           OptionBool(ctx, ctx.processState.volatileNode, "this_is_main_query", false);
  }

  // Appends behind the rows that are there, which may come from earlier batches or from before an
  // INSERT. The rows are added first, because each column then fills its cells for all of them in
  // one go.
  void WriteRows(uint32_t count) {
    rownum_t firstRow = target.GetNumRows();
    for (uint32_t i = 0; i < count; i++) target.AddRow(ctx);
    for (colnum_t col = 0; col < columns.size(); col++) columns[col]->Write(ctx, target, col, firstRow, count);
  }

  RunContext& ctx;
  const KSQLQuery& query;
  Table& source;
  LocalFileTable& target;
  std::vector<std::unique_ptr<ResultColumn>> columns;
};

void SortRows(RunContext& ctx, const KSQLQuery& query, LocalFileTable& target) {
  std::vector<SortKey> keys;
  for (const KSQLOrderBy& entry : query.orderBy) {
    SortKey key;
    // Looked up in the result and not in the source, without the table name, so only a column of
    // the result can be sorted by.
    key.column = target.GetColumnNumber(ctx, entry.column.columnName.view());
    if (key.column == noColumn) key.column = FindKSQLColumn(ctx, target, {"", entry.column.columnName});
    key.type = entry.itemnum ? SortType::Integer : SortType::Natural;
    key.ascending = !entry.descending;
    keys.push_back(key);
  }
  if (!keys.empty()) target.Sort(ctx, keys);
}

void WriteResult(RunContext& ctx, const KSQLQuery& query, Table& source, const std::vector<ResultValue>& values,
                 LocalFileTable& target) {
  const Range limit = GetLimit(query);
  // Grouping and sorting need all matches, so the limit can only cut the finished rows. A plain
  // copy applies it while reading and can stop early.
  const bool limitsAtEnd = FormsGroups(query) || !query.orderBy.empty();
  Selection selection(ctx, query, source, values, target);
  if (FormsGroups(query)) {
    selection.FormGroups();
  } else {
    selection.CopyRows(limitsAtEnd ? Range() : limit);
  }
  SortRows(ctx, query, target);
  // Counts rows from the start of the target, which is right only if the target was empty before.
  // SelectIntoTable therefore refuses this case.
  if (limitsAtEnd && query.limitNumRows != KSQLQuery::noLimit)
    target.KeepRows(ctx, [&](rownum_t row) { return row >= limit.first && row < limit.end; });
}

// Its rows would change while they are read.
void RequireOtherTable(RunContext& ctx, const KSQLQuery& query, const sstring& name) {
  bool isSource = name == query.selectFromTableName;
  for (const KSQLJoin& join : query.joins) isSource |= name == join.joinTableName;
  if (isSource) RaiseMessage(ctx, "$lang_messages.ERROR_KSQL_READS_ITS_TARGET", {name});
}

}  // namespace

// The node belongs to the caller, which inserts it into a header.
ConfigNode* MakeKSQLColumnNode(RunContext& ctx, const KSQLCreateColumn& column) {
  ConfigNode* node = NewNode(ctx, nullptr, column.columnName.view());
  SetNodeString(ctx, node, "field_name", column.columnName.view());
  SetNodeString(ctx, node, "table_field_type", column.columnType.view());
  if (column.autoIncrement) SetNodeBool(ctx, node, "auto_increment", true);
  return node;
}

std::unique_ptr<LocalFileTable> SelectIntoNewTable(RunContext& ctx, const KSQLQuery& query, const sstring& name,
                                                   bool dropOnClose) {
  // Checked before the source is opened and before a table of this name is made.
  RequireOtherTable(ctx, query, name);
  std::unique_ptr<Table> source = GetJoinedTable(ctx, query);
  std::vector<ResultValue> values = FindValues(ctx, query, *source);
  ScopedNode header(ctx, MakeHeader(ctx, query, *source, values));
  std::unique_ptr<LocalFileTable> target = NewLocalFileTable(ctx, header.get(), name);
  // Set before the rows are written, so that it already holds if writing them raises an error.
  target->SetDropOnClose(dropOnClose);
  WriteResult(ctx, query, *source, values, *target);
  return target;
}

void SelectIntoTable(RunContext& ctx, const KSQLQuery& query, LocalFileTable& target) {
  RequireOtherTable(ctx, query, target.GetName());
  std::unique_ptr<Table> source = GetJoinedTable(ctx, query);
  std::vector<ResultValue> values = FindValues(ctx, query, *source);
  // Values go to the columns of the target by position; names and types are not compared here.
  if (values.size() != target.GetNumColumns())
    RaiseMessage(ctx, "$lang_messages.ERROR_KSQL_COLUMN_COUNT",
                 {target.GetName(), std::to_string(target.GetNumColumns()), std::to_string(values.size())});
  // Cutting at the end would count the rows that the target already had. A limit on a plain copy
  // is fine, as it applies to the matches.
  if (query.limitNumRows != KSQLQuery::noLimit && (FormsGroups(query) || !query.orderBy.empty()))
    RaiseMessage(ctx, "$lang_messages.ERROR_KSQL_LIMIT_OF_INSERT");
  WriteResult(ctx, query, *source, values, target);
}
