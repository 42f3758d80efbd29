/*
 * Builds the SQL by which a server returns log entries, either one by one or added up in groups.
 * The constructor makes all decisions: which columns are needed, what the server can filter itself
 * and whether adding up is possible. GetStatement then only joins the prepared parts for a range
 * of rows, so it can be called for one range after another. DoNotAddUp has an effect only on
 * statements made after it.
 */
#include "reports/entries_select.h"

#include <algorithm>

#include "config/database_fields.h"
#include "database/server/server_table.h"
#include "net/sql/sql_server.h"
#include "reports/entry_sieve.h"

using Kind = FilterCondition::Kind;

namespace {

// The columns that a filter compares.
struct ComparedColumns {
  // Goes down through all parts of a condition. The flags by field must have their full size
  // before, since they are set by index.
  void Add(const FilterCondition& filter) {
    if (filter.kind == Kind::IsRow) loadOrder = true;
    if (filter.kind == Kind::During) {
      time = true;
    } else if (filter.field != -1) {
      ofField[filter.field] = true;
    }
    for (const FilterCondition& part : filter.parts) Add(part);
  }
  bool Has(const MainTableColumn& column) const {
    if (column.kind == MainTableColumn::LoadOrder) return loadOrder;
    return column.kind == MainTableColumn::DateTime ? time : ofField[column.field];
  }

  std::vector<bool> ofField;
  bool time = false;
  bool loadOrder = false;
};

bool IsRead(const EntriesQuery& query, const MainTableColumn& column) {
  // Load order and time differ from entry to entry and would keep groups from forming, so neither
  // is read when entries may be added up.
  if (column.kind == MainTableColumn::LoadOrder) return !query.mayAddUp;
  if (column.kind == MainTableColumn::DateTime && query.mayAddUp) return false;
  return std::ranges::find(query.fields, column.field) != query.fields.end();
}

// How a column is added up; empty for one that tells entries apart.
std::string GetTotal(const MainTableColumn& column, const std::string& name, const DatabaseFieldSet& fields,
                     SQLServerType server) {
  // Only numbers can be added up. Those whose field has no aggregation are grouped by, like items.
  if (column.kind != MainTableColumn::Int && column.kind != MainTableColumn::Float) return "";
  switch (fields.GetField(column.field).GetAggregation()) {
    case Aggregation::None:
      return "";
    case Aggregation::IntMax:
    case Aggregation::Max:
      return "max(" + name + ")";
    case Aggregation::IntMin:
    case Aggregation::Min:
      return "min(" + name + ")";
    default:
      // This one would add up in as few bytes as the column has.
      const bool mayOverflow = server == SQLServerType::MSSQL && column.kind == MainTableColumn::Int;
      return mayOverflow ? "sum(cast(" + name + " as decimal(19)))" : "sum(" + name + ")";
  }
}

}  // namespace

EntriesSelect::EntriesSelect(const DatabaseFieldSet& fields, const SQLServer& server, const EntriesQuery& query)
    : addsUp(query.mayAddUp) {
  std::vector<MainTableColumn> all = GetMainTableColumns(fields);
  if (query.hasOwnTime) {
    // The check for -1 keeps columns that belong to no field, even if the log has no date field
    // and its number is -1 as well.
    std::erase_if(all, [&](auto& column) { return column.field != -1 && column.field == fields.Numbers().dateTime; });
  }
  ServerColumns names{.ofField = std::vector<std::string>(fields.GetNumFields()),
                      .longestList = server.type == SQLServerType::MySQL ? 20'000u : 1'000u};
  // Gives a reference, so that the same lambda first stores the names and later reads them.
  auto nameOf = [&names](const MainTableColumn& column) -> std::string& {
    if (column.kind == MainTableColumn::LoadOrder) return names.loadOrder;
    return column.kind == MainTableColumn::DateTime ? names.time : names.ofField[column.field];
  };
  // All columns get their names before the sieve is made, because a filter may compare columns
  // that the query doesn't read.
  for (const MainTableColumn& column : all) {
    const bool hasItems = column.kind == MainTableColumn::Item;
    nameOf(column) = server.QuoteName(GetServerColumnName(server, column.name, column.field, hasItems));
  }

  const EntrySieve sieve = MakeEntrySieve(query.filters, names);
  condition = sieve.condition;
  loadOrder = names.loadOrder;
  isFiltered = sieve.isExact;
  ComparedColumns compared{.ofField = std::vector<bool>(fields.GetNumFields())};
  for (const FilterCondition* filter : query.filters) {
    // If the server's condition is not exact, its rows have to be checked again, and for this the
    // compared columns must be in the result.
    if (!isFiltered) compared.Add(*filter);
  }
  for (const MainTableColumn& column : all) {
    const std::string total = GetTotal(column, nameOf(column), fields, server.type);
    const bool isOfOneEntry = column.kind == MainTableColumn::LoadOrder || column.kind == MainTableColumn::DateTime;
    // A sum can't be checked in place of its parts: entries with 3 and 5 would arrive as 8, and a
    // filter for more than 4 could no longer drop the first. Times and load order can't be
    // compared in a group either.
    if (compared.Has(column) && (!total.empty() || isOfOneEntry)) addsUp = false;
    if (!compared.Has(column) && !IsRead(query, column)) continue;
    columns.push_back(column);
    expressions.push_back({nameOf(column), total});
  }
}

std::string EntriesSelect::GetStatement(std::string_view mainTable, RowRange rows) const {
  std::string selected, groups;
  auto add = [](std::string& list, const std::string& text) { list += (list.empty() ? "" : ", ") + text; };
  for (auto& [name, total] : expressions) {
    const bool isTotal = addsUp && !total.empty();
    add(selected, isTotal ? total : name);
    if (!isTotal) add(groups, name);
  }
  if (addsUp) add(selected, "count(*)");

  // Rows count from 0 and their end is not included, while the load order counts from 1 and
  // "between" includes both ends. Rows 0 to 1000 thus become "between 1 and 1000".
  std::string statement = "select " + selected + " from " + std::string(mainTable) + " where " + loadOrder +
                          " between " + std::to_string(rows.first + 1) + " and " + std::to_string(rows.end);
  if (!condition.empty()) statement += " and " + condition;
  if (!addsUp) return statement + " order by " + loadOrder;
  // Without columns to group by, the server returns a single row of totals, even when no entry
  // matches; its count is then 0.
  return groups.empty() ? statement : statement + " group by " + groups;
}
