#include "database/table_access.h"

#include <algorithm>
#include <cerrno>

#include "base/errors.h"
#include "base/system_facts.h"
#include "config/node_access.h"
#include "tasks/safe_points.h"

std::unique_ptr<LocalFileTable> NewTable(RunContext& ctx, DatabaseFiles& files, std::string_view name,
                                         const std::vector<NewColumn>& columns) {
  OwnedNode header(ctx, NewNode(ctx, nullptr, "header"));
  for (const NewColumn& column : columns) {
    ConfigNode* node = AddSubnode(ctx, header.get(), column.name);
    SetNodeString(ctx, node, "table_field_type", column.type);
    if (column.databaseField.empty()) continue;
    SetNodeString(ctx, node, "field_name", column.databaseField);
    SetNodeString(ctx, node, "database_field_name", column.databaseField);
  }
  return NewLocalFileTable(ctx, files, header.get(), name);
}

bool HasRows(RunContext& ctx, DatabaseFiles& files, std::string_view name, rownum_t numRows) {
  if (!Table::TableExists(files, name)) return false;
  try {
    return OpenLocalFileTable(ctx, files, name, true)->GetNumRows() >= numRows;
  } catch (const Error&) {
    return false;  // its description is missing or damaged
  }
}

std::unique_ptr<LocalFileTable> OpenToContinue(RunContext& ctx, DatabaseFiles& files, std::string_view name,
                                               rownum_t numRows) {
  if (!HasRows(ctx, files, name, numRows)) return nullptr;
  auto table = OpenLocalFileTable(ctx, files, name, false);
  table->CutRows(ctx, numRows);
  return table;
}

void ForEachBlock(RunContext& ctx, const LocalFileTable& table, RowRange range, const RowBlockBody& body) {
  constexpr rownum_t rowsAtOnce = 2048;
  std::vector<char> buffer;
  const rownum_t end = std::min(range.end, table.GetNumRows());
  for (rownum_t first = range.first; first < end; first += rowsAtOnce) {
    StopIfCancelled(ctx);
    const size_t count = std::min(rowsAtOnce, end - first);
    const char* rows = table.ReadRows(first, count, buffer);
    if (!rows) throw Error("$lang_messages.ERROR_READING_MAPPED_FILE", {table.GetName(), SystemErrorText(errno)});
    body(rows, first, count);
  }
}
