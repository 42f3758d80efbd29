/*
 * Builds tables from a list of columns by writing each one into a header node, which is what
 * NewLocalFileTable takes. OpenToContinue reopens such a table at a row count that the caller
 * knows to be good.
 */
#include "database/new_table.h"

#include "config/node_access.h"

std::unique_ptr<LocalFileTable> NewTable(RunContext& ctx, DatabaseFiles& files, std::string_view name,
                                         const std::vector<NewColumn>& columns) {
  ScopedNode header(ctx, NewNode(ctx, nullptr, "header"));
  for (const NewColumn& column : columns) {
    ConfigNode* node = AddSubnode(ctx, header.get(), column.name);
    SetNodeString(ctx, node, "table_field_type", column.type);
    if (column.databaseField.empty()) continue;
    SetNodeString(ctx, node, "field_name", column.databaseField);
    SetNodeString(ctx, node, "database_field_name", column.databaseField);
  }
  return NewLocalFileTable(ctx, files, header.get(), name);
}

std::unique_ptr<LocalFileTable> OpenToContinue(RunContext& ctx, DatabaseFiles& files, std::string_view name,
                                               rownum_t numRows) {
  // A table with fewer rows than asked cannot be continued, so the caller gets null; surplus rows
  // are cut, for example 120 down to 100.
  if (!Table::TableExists(ctx, files, name)) return nullptr;
  auto table = OpenLocalFileTable(ctx, files, name, false);
  if (table->GetNumRows() < numRows) return nullptr;
  table->CutRows(ctx, numRows);
  return table;
}
