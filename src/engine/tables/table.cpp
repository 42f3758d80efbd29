/*
 * Holds what tables have in common whatever stores their rows: finding columns, translating
 * between cells and texts, comparing, and dropping by name. Cells are reached through the virtual
 * GetIntCell, GetFloatCell and SetIntCell, so the text methods work for every kind of table. The
 * changing methods here just raise, and a table that can be changed overrides them. Items come
 * from the column itself or from a database field, which the constructor looks up once for each
 * column.
 */
#include "engine/tables/table.h"

#include <algorithm>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/sstring.h"
#include "engine/items/database_files.h"
#include "engine/items/file_sums.h"
#include "engine/items/integer_lists.h"
#include "engine/tables/table_directory.h"
#include "engine/tables/unique_index.h"

namespace {

[[noreturn]] void RaiseNoField(const char* operation, colnum_t col) {
  throw PlainError(std::string("Internal: Table::") + operation + "(); columnDbfieldnums[" + std::to_string(col) +
                   "]: -1");
}

// Whose texts the numbers in a column stand for: those of a field, or of the column alone. Empty when it does not say.
std::string GetOwnerOfTexts(const DatabaseFiles& database, const TableColumn& column) {
  if (column.type == tct_custom_itemnum) return column.tableName + ":" + column.name;
  // The field is not in the database, so the name in the schema is all there is, and it may be
  // empty.
  if (column.dbfieldnum == -1) return column.itemsField;
  // A field can use the items of another one. Going to that field makes two such columns have the
  // same owner.
  return database.GetField(database.GetField(column.dbfieldnum).fieldOfItems).name;
}

}  // namespace

Table::Table(DatabaseFiles& database, std::string_view name, TableSchema schema)
    : database(database), name(ToLowerASCII(name)), columns(std::move(schema)) {
  for (TableColumn& column : columns)
    column.dbfieldnum = database.FindField(column.itemsField.empty() ? column.field : column.itemsField);
}

Table::~Table() = default;

// The first column that fits in any way wins, so an earlier column with a fitting field goes
// before a later one with that very name. A key "pages:url" is also found as "url".
colnum_t Table::GetColumnNumber(std::string_view wanted) const {
  const auto isWanted = [&](const TableColumn& column) {
    const std::string_view key = column.GetKey();
    const size_t colon = key.find(':');
    return key == wanted || column.name == wanted || column.field == wanted ||
           (colon != key.npos && key.substr(colon + 1) == wanted);
  };
  const auto found = std::ranges::find_if(columns, isWanted);
  return found == columns.end() ? noColumn : static_cast<colnum_t>(found - columns.begin());
}

void Table::RequireSameMeaning(const DatabaseFiles& database, const TableColumn& a, const TableColumn& b) {
  // Two columns of plain numbers always fit, whatever fields they name.
  if (!a.HoldsItems() && !b.HoldsItems()) return;
  const std::string ownerOfA = GetOwnerOfTexts(database, a), ownerOfB = GetOwnerOfTexts(database, b);
  const auto mayHoldNumbersOfTexts = [](const TableColumn& column) {
    return column.HoldsItems() || (column.type == tct_int && column.integerBytes == 4);
  };
  // An unknown owner gets the benefit of the doubt; only two known and different ones are refused.
  const bool mayBeSame = ownerOfA == ownerOfB || ownerOfA.empty() || ownerOfB.empty();
  // A four-byte integer column without a field passes beside a column of items, but one of eight
  // bytes does not, even if the owner is the same.
  if (!mayBeSame || !mayHoldNumbersOfTexts(a) || !mayHoldNumbersOfTexts(b))
    throw Error("$lang_messages.ERROR_KSQL_OTHER_TEXTS", {a.name, b.name});
}

const TableColumn& Table::RequireColumn(std::string_view wanted) const {
  const colnum_t col = GetColumnNumber(wanted);
  if (col == noColumn) RaiseDamaged();
  return columns[col];
}

void Table::RaiseDamaged(std::string_view name) {
  constexpr std::string_view message = "$lang_messages.ERROR_TABLE_DAMAGED";
  // The name is compared as it is given. Through the method without arguments it is in small
  // letters already, as the constructor made it so.
  if (name == "main_table") throw Error(message, {name});
  throw DamagedFile(message, {name});
}

// Works for every table, at the price of a virtual call for each row. `values` must have room for
// as many numbers as there are rows, and gets them in the order of `rows`, which need not be
// sorted.
void Table::GetIntCells(std::span<const rownum_t> rows, colnum_t col, int64_t* values) {
  for (rownum_t row : rows) *values++ = GetIntCell(row, col);
}

void Table::GetFloatCells(std::span<const rownum_t> rows, colnum_t col, double* values) {
  for (rownum_t row : rows) *values++ = GetFloatCell(row, col);
}

ItemNums* Table::FindItems(colnum_t col) {
  const TableColumn& column = columns[col];
  // Comes before the check of the field, because a column with items of its own needs none.
  if (column.type == tct_custom_itemnum) return &GetColumnItemNums(col);
  const bool hasField = column.type == tct_database_itemnum && column.dbfieldnum != -1;
  return hasField ? &database.GetItems(column.dbfieldnum) : nullptr;
}

std::string Table::GetCellText(rownum_t row, colnum_t col, ItemsAs itemsAs) {
  const TableColumn& column = columns[col];
  if (column.type == tct_float) {
    double value = GetFloatCell(row, col);
    if (value == nullFloat) return "NULL";
    char text[40];
    // 16 digits show 0.1 as "0.1", where 17 would give 0.10000000000000001. TablesEqual compares
    // these texts, so it takes doubles as equal when they differ only behind the 16th digit.
    return {text, static_cast<size_t>(snprintf(text, sizeof text, "%.16g", value))};
  }
  int64_t value = GetIntCell(row, col);
  if (value == nullInt) return "NULL";
  if (itemsAs == ItemsAs::Numbers || !column.HoldsItems()) return std::to_string(value);
  ItemNums* items = FindItems(col);
  if (!items) RaiseNoField("GetCellText", col);
  // Item numbers begin at 1. For 0, and for a number without an item, the text is empty, not
  // "NULL".
  const char* item = value > 0 ? items->GetItemFromNum(static_cast<uint32_t>(value)) : nullptr;
  return item ? item : "";
}

void Table::SetCellText(rownum_t row, colnum_t col, std::string_view text) {
  const TableColumn& column = columns[col];
  // The beginning of several messages below, each of which adds what kind of column it is.
  std::string attempt = "Attempt to set value of cell (" + std::to_string(row) + ", " + std::to_string(col) +
                        ") in table " + name + " to the string value '" + std::string(text) + "', but it is an ";
  switch (column.type) {
    case tct_int:
      throw PlainError(attempt + "integer column");
    case tct_float:
      throw PlainError(attempt + "float column");
    case tct_database_itemnum: {
      if (column.dbfieldnum == -1) RaiseNoField("SetCellText", col);
      uint32_t itemnum = database.GetItems(column.dbfieldnum).GetNumFromItem(text, true);
      // 0 means that the text was neither found nor added, so there is no number to store.
      if (itemnum == 0)
        throw PlainError(attempt + "read-only database, and that value does not exist in the " +
                         database.GetField(column.dbfieldnum).name + " itemnum table of the database");
      return SetIntCell(row, col, itemnum);
    }
    case tct_custom_itemnum:
      return SetIntCell(row, col, GetColumnItemNums(col).GetNumFromItem(text, true));
    case tct_set:
      throw PlainError("Internal Error: Unknown table column type 4 in SetCellText()");
  }
}

bool Table::TablesEqual(Table& other) {
  // Names of columns don't matter, but their number and the order of their types do. This must
  // come first: the loop below uses row and column numbers of this table for the other one too.
  if (numRows != other.numRows ||
      !std::ranges::equal(columns, other.columns, {}, &TableColumn::type, &TableColumn::type)) {
    return false;
  }
  for (rownum_t row = 0; row < numRows; row++) {
    for (colnum_t col = 0; col < GetNumColumns(); col++) {
      // Texts are compared since the same item may have different numbers in the two tables. The
      // first difference ends the search.
      if (GetCellText(row, col, ItemsAs::Texts) != other.GetCellText(row, col, ItemsAs::Texts)) return false;
    }
  }
  return true;
}

// GetKind is virtual, so the message names the kind of table that refused, though it is raised
// here.
void Table::RaiseReadOnly(const char* what) {
  throw PlainError(std::string("Attempt to ") + what + " read-only " + GetKind());
}
void Table::SetIntCell(rownum_t, colnum_t, int64_t) {
  RaiseReadOnly("set integer cell in");
}
void Table::SetFloatCell(rownum_t, colnum_t, double) {
  RaiseReadOnly("set float cell in");
}
void Table::AddSetValue(rownum_t, colnum_t, int32_t) {
  RaiseReadOnly("add set value to cell in");
}
void Table::MergeSetCell(rownum_t, colnum_t, Table&, rownum_t, colnum_t) {
  RaiseReadOnly("merge set into cell of");
}
void Table::Clear() {
  RaiseReadOnly("clear");
}
void Table::Sort(const std::vector<SortKey>&) {
  RaiseReadOnly("sort");
}
// Other than the changes above, this is refused for lack of an index, not because the table is
// read-only.
std::unique_ptr<UniqueIndex> Table::GetUniqueIndex(colnum_t) {
  throw PlainError("Table::GetUniqueIndex is not implemented for non-local tables");
}

bool Table::TableExists(const DatabaseFiles& database, std::string_view name) {
  // The file with the rows decides, not the directory: a directory without data.tbl is no table
  // here, yet DropTable removes it.
  return FileExists(GetTableDirectory(database, name) + "/data.tbl");
}

void Table::DropTable(const DatabaseFiles& database, std::string_view name, bool mustExist) {
  std::string directory = GetTableDirectory(database, name);
  if (FileExists(directory)) {
    RemoveTableDirectory(directory);
  } else if (mustExist) {
    // Without `mustExist`, dropping a table that is not there does nothing, so it can be used to
    // clear the way for a new one.
    throw PlainError("Trying to drop table " + std::string(name) + ", but it doesn't exist");
  }
}
