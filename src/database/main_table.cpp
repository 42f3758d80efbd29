/*
 * Derives the columns of the main table from the fields of the database. GetMainTableColumns sets
 * their order, kind and name, and GetMainTableSchema walks the same list to give each its storage
 * type, so the two cannot disagree on positions.
 */
#include "database/main_table.h"

#include <algorithm>

#include "config/database_fields.h"

namespace {

MainTableColumn::Kind GetKind(const DatabaseFieldDef& field) {
  switch (field.GetType()) {
    case DatabaseFieldType::Int:
      return MainTableColumn::Int;
    case DatabaseFieldType::Float:
      return MainTableColumn::Float;
    default:
      // Every type but the two number types is stored as the number of an item.
      return MainTableColumn::Item;
  }
}

// Queries write a name in quotes when it is a word of SQL, too. The table knows it without them.
std::string GetColumnName(RunContext& ctx, const DatabaseFieldDef& field) {
  std::string name = field.GetSQLColumnName(ctx);
  std::erase_if(name, [](char c) { return c == '"' || c == '`'; });
  return name;
}

// Numbers of the log may be large ones, such as the sizes of files. A field that counts has a 1 in each entry.
std::string GetIntegerType(const DatabaseFieldDef& field) {
  const std::string type = field.GetIntegerTypeName();
  // Only a plain "int" that counts nothing is widened; other type names pass unchanged.
  return type == "int" && !field.IsEntriesField() && !field.CountsValues() ? "int64" : type;
}

std::string GetColumnType(const MainTableColumn& column, const DatabaseFieldSet& fields) {
  switch (column.kind) {
    case MainTableColumn::LoadOrder:
    case MainTableColumn::DateTime:
      return "int64";
    case MainTableColumn::Item:
      return "database_itemnum";
    case MainTableColumn::Int:
      return GetIntegerType(fields.GetField(column.field));
    case MainTableColumn::Float:
      return "float";
  }
  return "";
}

}  // namespace

std::vector<MainTableColumn> GetMainTableColumns(RunContext& ctx, const DatabaseFieldSet& fields) {
  std::vector<MainTableColumn> columns = {{MainTableColumn::LoadOrder, -1, "loadorder"}};
  for (int i = 0; i < static_cast<int>(fields.GetNumFields()); i++) {
    // Skipped fields leave gaps, so a column's position says nothing about its field; use
    // MainTableColumn::field.
    if (fields.IsSessionField(i)) continue;
    // The time must come right before the day of the same field, as the import takes the time from
    // the column before.
    if (i == fields.Numbers().dateTime) columns.push_back({MainTableColumn::DateTime, i, "date_time"});
    columns.push_back({GetKind(fields.GetField(i)), i, GetColumnName(ctx, fields.GetField(i))});
  }
  return columns;
}

TableSchema GetMainTableSchema(RunContext& ctx, const DatabaseFieldSet& fields) {
  TableSchema schema;
  for (const MainTableColumn& column : GetMainTableColumns(ctx, fields)) {
    TableColumn& added = schema.emplace_back(TableColumn{.name = column.name});
    added.SetType(GetColumnType(column, fields));
    // The time column has the field number of the day behind it but holds seconds, so it names no
    // field for its items.
    bool holdsField = column.field != -1 && column.kind != MainTableColumn::DateTime;
    if (holdsField) added.itemsField = fields.GetField(column.field).GetName();
  }
  return schema;
}
