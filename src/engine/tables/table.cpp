#include "engine/tables/table.h"

#include <algorithm>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/sstring.h"
#include "config/cfg_writer.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "engine/items/database_files.h"
#include "engine/items/integer_lists.h"
#include "engine/tables/table_directory.h"
#include "engine/tables/unique_index.h"

namespace {

struct TypeText {
  const char* text;
  TableColumnType type;
  uint32_t bytes;
};
// The first text of each type is its name.
constexpr TypeText typeTexts[] = {
    {"int", tct_int, 4},   {"float", tct_float, 8}, {"database_itemnum", tct_database_itemnum, 4},
    {"set", tct_set, 4},   {"int64", tct_int, 8},   {"custom_itemnum", tct_custom_itemnum, 4},
    {"int32", tct_int, 4}, {"int16", tct_int, 2},   {"int8", tct_int, 1},
};

bool ResolvesItemnums(RunContext& ctx) {
  ConfigNode* option = ctx.processState.commandLine->FindSubnode(ctx, "resolve_sql_itemnums");
  return option && option->GetBoolValue(ctx);
}

[[noreturn]] void RaiseNoField(const char* operation, colnum_t col) {
  throw PlainError(std::string("Internal: Table::") + operation + "(); columnDbfieldnums[" + std::to_string(col) +
                   "]: -1");
}

}  // namespace

Table::Table(RunContext& ctx, DatabaseFiles& database, std::string_view name, ConfigNode* header)
    : database(database), name(name), header(ctx, header), resolveItemnums(ResolvesItemnums(ctx)) {
  this->name = ToLowerASCII(this->name);
  ReadDescription(ctx);
}

Table::~Table() = default;

void Table::ReadDescription(RunContext& ctx) {
  for (ConfigNode* node : header->Subnodes(ctx)) {
    TableColumn& column = columns.emplace_back();
    column.tableFieldName = OptionText(ctx, node, "table_field_name", "");
    column.tableName = OptionText(ctx, node, "table_name", "");
    column.tableAlias = OptionText(ctx, node, "table_alias", "");
    column.name = column.tableFieldName.empty() ? std::string(node->GetName()) : column.tableFieldName;
    column.autoIncrement = OptionBool(ctx, node, "auto_increment", false);
    std::string_view fieldName = OptionText(ctx, node, "field_name", "_none");
    column.dbfieldnum = database.FindField(OptionText(ctx, node, "database_field_name", fieldName));
    ReadColumnType(ctx, node, column);
  }
}

void Table::ReadColumnType(RunContext& ctx, ConfigNode* node, TableColumn& column) {
  ConfigNode* type = node->FindSubnode(ctx, "table_field_type");
  if (!type) throw PlainError("Detected old-style header: " + ToConfigText(ctx, header.get()));
  std::string_view text = type->GetText(ctx);
  auto found =
      std::find_if(std::begin(typeTexts), std::end(typeTexts), [&](auto& entry) { return entry.text == text; });
  if (found == std::end(typeTexts))
    throw PlainError("Unknown table_field_type: '" + std::string(text) + "' in " + name);
  column.type = found->type;
  column.integerBytes = found->bytes;
  if (column.type != tct_int) return;

  if (text == "int" && OptionBool(ctx, node, "table_field_integer_is_big_endian", false))
    throw PlainError("Error in table " + name + "; endian of column " + column.name +
                     " does not match native machine endian.  This table must have been created on a different "
                     "hardware platform, and cannot be used on this one.  Rebuild the database to fix this.");
  SetNodeInt(ctx, node, "table_field_integer_bytes", column.integerBytes);
  SetNodeBool(ctx, node, "table_field_integer_is_big_endian", false);
}

colnum_t Table::GetColumnNumber(RunContext& ctx, std::string_view wanted) {
  colnum_t col = 0;
  for (ConfigNode* node : header->Subnodes(ctx)) {
    std::string_view nodeName = node->GetName();
    if (nodeName == wanted || OptionText(ctx, node, "field_name", "") == wanted ||
        OptionText(ctx, node, "table_field_name", "") == wanted)
      return col;
    size_t colon = nodeName.find(':');
    if (colon != nodeName.npos && nodeName.substr(colon + 1) == wanted) return col;
    col++;
  }
  return noColumn;
}

const TableColumn& Table::RequireColumn(RunContext& ctx, std::string_view wanted) {
  const colnum_t col = GetColumnNumber(ctx, wanted);
  if (col == noColumn) RaiseDamaged();
  return columns[col];
}

void Table::RaiseDamaged() const {
  throw Error("$lang_messages.ERROR_TABLE_DAMAGED", {name});
}

void Table::GetIntCells(RunContext& ctx, std::span<const rownum_t> rows, colnum_t col, int64_t* values) {
  for (rownum_t row : rows) *values++ = GetIntCell(ctx, row, col);
}

void Table::GetFloatCells(RunContext& ctx, std::span<const rownum_t> rows, colnum_t col, double* values) {
  for (rownum_t row : rows) *values++ = GetFloatCell(ctx, row, col);
}

std::string Table::GetCellValueAsString(RunContext& ctx, rownum_t row, colnum_t col) {
  const TableColumn& column = columns[col];
  if (column.type == tct_float) {
    double value = GetFloatCell(ctx, row, col);
    if (value == nullFloat) return "NULL";
    char text[40];
    return {text, static_cast<size_t>(snprintf(text, sizeof text, "%.16g", value))};
  }
  int64_t value = GetIntCell(ctx, row, col);
  if (value == nullInt) return "NULL";
  const char* item = nullptr;
  if (resolveItemnums && column.type == tct_custom_itemnum) {
    item = value > 0 ? GetColumnItemNums(ctx, col).GetItemFromNum(static_cast<uint32_t>(value)) : "";
  } else if (resolveItemnums && column.type == tct_database_itemnum) {
    if (column.dbfieldnum == -1) RaiseNoField("GetCellValueAsString", col);
    item = value > 0 ? database.GetItems(ctx, column.dbfieldnum).GetItemFromNum(static_cast<uint32_t>(value)) : "";
  } else {
    return std::to_string(value);
  }
  return item ? item : "";
}

void Table::SetCellValueAsString(RunContext& ctx, rownum_t row, colnum_t col, std::string_view text) {
  const TableColumn& column = columns[col];
  std::string attempt = "Attempt to set value of cell (" + std::to_string(row) + ", " + std::to_string(col) +
                        ") in table " + name + " to the string value '" + std::string(text) + "', but it is an ";
  switch (column.type) {
    case tct_int:
      throw PlainError(attempt + "integer column");
    case tct_float:
      throw PlainError(attempt + "float column");
    case tct_database_itemnum: {
      if (column.dbfieldnum == -1) RaiseNoField("SetCellValueAsString", col);
      uint32_t itemnum = database.GetItems(ctx, column.dbfieldnum).GetNumFromItem(ctx, text, true);
      if (itemnum == 0)
        throw PlainError(attempt + "read-only database, and that value does not exist in the " +
                         database.GetField(column.dbfieldnum).name + " itemnum table of the database");
      return SetIntCell(ctx, row, col, itemnum);
    }
    case tct_custom_itemnum:
      return SetIntCell(ctx, row, col, GetColumnItemNums(ctx, col).GetNumFromItem(ctx, text, true));
    case tct_set:
      throw PlainError("Internal Error: Unknown table column type 4 in SetCellValueAsString()");
  }
}

void Table::Dump(RunContext& ctx, std::ostream* out) {
  if (!out) out = &OutputStream();
  *out << "==== DUMPING TABLE '" << name << "' (" << numRows << " rows):\n  Columns: ";
  for (colnum_t col = 0; col < GetNumColumns(); col++)
    *out << (col ? ", " : "") << TableColumnTypeToString(columns[col].type) << ' ' << columns[col].name;
  *out << std::endl;
  for (rownum_t row = 0; row < numRows; row++) {
    for (colnum_t col = 0; col < GetNumColumns(); col++) {
      *out << (col ? ", " : "  [");
      if (columns[col].type == tct_float) {
        *out << GetFloatCell(ctx, row, col);
      } else if (columns[col].type == tct_set) {
        *out << "{set#" << GetSetCellListNum(ctx, row, col) << ";size=" << GetIntCell(ctx, row, col) << '}';
      } else {
        *out << GetIntCell(ctx, row, col);
      }
    }
    *out << "]\n";
  }
  *out << "==== END DUMP OF '" << name << "'" << std::endl;
}

bool Table::TablesEqual(RunContext& ctx, Table& other) {
  auto sameType = [](const TableColumn& a, const TableColumn& b) { return a.type == b.type; };
  if (numRows != other.numRows ||
      !std::equal(columns.begin(), columns.end(), other.columns.begin(), other.columns.end(), sameType))
    return false;
  for (rownum_t row = 0; row < numRows; row++) {
    for (colnum_t col = 0; col < GetNumColumns(); col++) {
      if (GetCellValueAsString(ctx, row, col) != other.GetCellValueAsString(ctx, row, col)) return false;
    }
  }
  return true;
}

const char* Table::TableColumnTypeToString(TableColumnType type) {
  return std::ranges::find(typeTexts, type, &TypeText::type)->text;
}

void Table::RaiseReadOnly(const char* what) {
  throw PlainError(std::string("Attempt to ") + what + " read-only " + GetKind());
}
void Table::SetIntCell(RunContext&, rownum_t, colnum_t, int64_t) {
  RaiseReadOnly("set integer cell in");
}
void Table::SetFloatCell(RunContext&, rownum_t, colnum_t, double) {
  RaiseReadOnly("set float cell in");
}
void Table::AddSetValue(RunContext&, rownum_t, colnum_t, int32_t) {
  RaiseReadOnly("add set value to cell in");
}
void Table::MergeSetCell(RunContext&, rownum_t, colnum_t, Table&, rownum_t, colnum_t) {
  RaiseReadOnly("merge set into cell of");
}
void Table::Clear(RunContext&) {
  RaiseReadOnly("clear");
}
void Table::Sort(RunContext&, const std::vector<SortKey>&) {
  RaiseReadOnly("sort");
}
std::unique_ptr<UniqueIndex> Table::GetUniqueIndex(RunContext&, colnum_t) {
  throw PlainError("Table::GetUniqueIndex is not implemented for non-local tables");
}

bool Table::TableExists(const DatabaseFiles& database, std::string_view name) {
  return FileExists(GetTableDirectory(database, name) + "/data.tbl");
}

void Table::DropTable(const DatabaseFiles& database, std::string_view name, bool mustExist) {
  std::string directory = GetTableDirectory(database, name);
  if (FileExists(directory)) {
    RemoveTableDirectory(directory);
  } else if (mustExist) {
    throw PlainError("Trying to drop table " + std::string(name) + ", but it doesn't exist");
  }
}
