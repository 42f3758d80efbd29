/*
 * Shows two tables as one without copying their cells: the columns of the left table come first,
 * then those of the right one. A row stands for a row of the left table, and a unique index finds
 * its partner on the right whenever a cell from there is needed. At first all left rows are there,
 * with nulls where a partner is missing; DropRowsWithoutPartner turns this into an inner join.
 * From then on, row numbers must pass through `leftRows` before the left table sees them.
 */
#include "engine/tables/join_table.h"

#include <algorithm>

#include "base/errors.h"
#include "base/sstring.h"

namespace {

constexpr size_t rowsOfStep = 4096;

std::string GetSourceTableName(Table& table, colnum_t col) {
  const std::string& name = table.GetColumn(col).tableName;
  return name.empty() ? std::string(table.GetName()) : name;
}

// The name of the source table goes into each key, as both sides may have columns of the same
// name. Columns that already name a table keep it, so joins of joins still show where a column
// came from.
TableSchema JoinSchemas(Table& left, Table& right) {
  TableSchema schema;
  for (Table* table : {&left, &right}) {
    for (colnum_t col = 0; col < table->GetNumColumns(); col++) {
      TableColumn& column = schema.emplace_back(table->GetColumn(col));
      column.tableName = GetSourceTableName(*table, col);
      column.key = column.tableName + ":" + column.name;
    }
  }
  return schema;
}

// Partners are looked up by integer cells, which these two types cannot offer as keys.
void CheckJoinColumn(Table& table, colnum_t col) {
  TableColumnType type = table.GetColumnType(col);
  if (type == tct_float || type == tct_set)
    throw Error("$lang_messages.ERROR_CANNOT_JOIN_COLUMN", {table.GetColumnName(col), table.GetName()});
}

}  // namespace

// The base class is initialized before the members, so it can still read both tables before they
// are moved away.
JoinTable::JoinTable(std::unique_ptr<Table> leftTable, colnum_t leftColumn, std::unique_ptr<Table> rightTable,
                     colnum_t rightColumn)
    : Table(leftTable->GetDatabase(), std::string(leftTable->GetName()) + "_join_" + rightTable->GetName(),
            JoinSchemas(*leftTable, *rightTable)),
      left(std::move(leftTable)),
      right(std::move(rightTable)),
      leftJoinColumn(leftColumn),
      rightJoinColumn(rightColumn) {
  CheckJoinColumn(*left, leftJoinColumn);
  CheckJoinColumn(*right, rightJoinColumn);
  RequireSameMeaning(database, left->GetColumn(leftJoinColumn), right->GetColumn(rightJoinColumn));
  // The index gives at most one partner for a key, so a left row never becomes several rows and
  // the number of rows is that of the left table.
  joinIndex = right->GetUniqueIndex(rightJoinColumn);
  numRows = left->GetNumRows();
}

JoinTable::~JoinTable() = default;

// Callers get a file table only while row numbers here are also those of the left table. Neither a
// right column nor a join with dropped rows fulfils this.
LocalFileTable* JoinTable::FindFileTable(colnum_t col) {
  return isInner || col >= left->GetNumColumns() ? nullptr : left->FindFileTable(col);
}

// One flag for each row of the left table, not of the join. A false one saves the lookup and
// leaves the row without a partner; no flags at all mean that each row is looked up.
void JoinTable::KeepPartners(std::vector<bool> flags) {
  mayHavePartner = std::move(flags);
}

void JoinTable::DropRowsWithoutPartner() {
  std::vector<rownum_t> rows, partners;
  std::vector<int64_t> keys(rowsOfStep);
  // Goes in steps to keep the buffers small: 10,000 rows are taken as 4096, 4096 and 1808. Row
  // numbers are still those of the left table here, which is why `isInner` and `numRows` change
  // only after the loop.
  for (rownum_t next = 0; next < numRows;) {
    rows.resize(std::min<rownum_t>(rowsOfStep, numRows - next));
    for (rownum_t& row : rows) row = next++;
    FindPartners(rows, partners, keys.data());
    for (size_t i = 0; i < rows.size(); i++) {
      if (partners[i] != UniqueIndex::noRow) leftRows.push_back(rows[i]);
    }
  }
  isInner = true;
  numRows = leftRows.size();
  // The rows that are left have all found a partner, so the flags have nothing more to rule out.
  mayHavePartner = {};
}

// The result may point into `buffer`, which must therefore live as long as it is used. If the left
// rows 0, 3 and 4 were kept, row 1 becomes 3.
std::span<const rownum_t> JoinTable::GetLeftRows(std::span<const rownum_t> rows, std::vector<rownum_t>& buffer) const {
  if (!isInner) return rows;
  buffer.resize(rows.size());
  std::ranges::transform(rows, buffer.begin(), [&](rownum_t row) { return leftRows[row]; });
  return buffer;
}

// Needs room for one key per row. Afterwards `keys` holds what the right join column shows: the
// key where a partner was found, as both cells are equal, and null elsewhere. GetIntCells relies
// on this.
void JoinTable::FindPartners(std::span<const rownum_t> rowsOfLeft, std::vector<rownum_t>& partners, int64_t* keys) {
  left->GetIntCells(rowsOfLeft, leftJoinColumn, keys);
  partners.resize(rowsOfLeft.size());
  for (size_t i = 0; i < rowsOfLeft.size(); i++) {
    bool isAlone = !mayHavePartner.empty() && !mayHavePartner[rowsOfLeft[i]];
    partners[i] = isAlone ? UniqueIndex::noRow : joinIndex->Lookup(keys[i]);
    if (partners[i] == UniqueIndex::noRow) keys[i] = nullInt;
  }
}

// Reads the cells of all partners in one call, without gaps, and then spreads them over the rows.
// For partners 7, none and 2 it reads rows 7 and 2; if these hold 50 and 60, the values are 50,
// null, 60.
template <class Value, class Read>
void JoinTable::GetPartnerCells(std::span<const rownum_t> rowsOfLeft, Value* values, Value null, Read read) {
  std::vector<int64_t> keys(rowsOfLeft.size());
  std::vector<rownum_t> partners;
  FindPartners(rowsOfLeft, partners, keys.data());
  std::vector<rownum_t> found;
  found.reserve(partners.size());
  std::ranges::copy_if(partners, std::back_inserter(found), [](rownum_t row) { return row != UniqueIndex::noRow; });
  std::vector<Value> cells(found.size());
  read(found, cells.data());
  const Value* next = cells.data();
  for (rownum_t partner : partners) *values++ = partner == UniqueIndex::noRow ? null : *next++;
}

void JoinTable::GetIntCells(std::span<const rownum_t> rows, colnum_t col, int64_t* values) {
  std::vector<rownum_t> buffer;
  std::span<const rownum_t> rowsOfLeft = GetLeftRows(rows, buffer);
  if (col < left->GetNumColumns()) return left->GetIntCells(rowsOfLeft, col, values);
  colnum_t rightCol = col - left->GetNumColumns();
  if (rightCol == rightJoinColumn) {  // its value is known without reading the partner
    std::vector<rownum_t> partners;
    return FindPartners(rowsOfLeft, partners, values);
  }
  GetPartnerCells(rowsOfLeft, values, nullInt, [&](const std::vector<rownum_t>& found, int64_t* cells) {
    right->GetIntCells(found, rightCol, cells);
  });
}

void JoinTable::GetFloatCells(std::span<const rownum_t> rows, colnum_t col, double* values) {
  std::vector<rownum_t> buffer;
  std::span<const rownum_t> rowsOfLeft = GetLeftRows(rows, buffer);
  if (col < left->GetNumColumns()) return left->GetFloatCells(rowsOfLeft, col, values);
  GetPartnerCells(rowsOfLeft, values, nullFloat, [&](const std::vector<rownum_t>& found, double* cells) {
    right->GetFloatCells(found, col - left->GetNumColumns(), cells);
  });
}

// Takes the same way as many cells do, so dropped rows and nulls are treated alike. For right
// columns it fills several vectors per call, so loops do better with GetIntCells.
int64_t JoinTable::GetIntCell(rownum_t row, colnum_t col) {
  int64_t value;
  GetIntCells({&row, 1}, col, &value);
  return value;
}

double JoinTable::GetFloatCell(rownum_t row, colnum_t col) {
  double value;
  GetFloatCells({&row, 1}, col, &value);
  return value;
}

// The number counts only in the lists that GetSetColumnIntegerLists returns for the same column,
// as each side has its own. A row without a partner gets 0, no list.
uint32_t JoinTable::GetSetCellListNum(rownum_t row, colnum_t col) {
  if (isInner) row = leftRows[row];
  if (col < left->GetNumColumns()) return left->GetSetCellListNum(row, col);
  std::vector<rownum_t> partners;
  int64_t key;
  FindPartners({&row, 1}, partners, &key);
  if (partners[0] == UniqueIndex::noRow) return 0;
  return right->GetSetCellListNum(partners[0], col - left->GetNumColumns());
}

IntegerLists& JoinTable::GetSetColumnIntegerLists(colnum_t col) {
  if (col < left->GetNumColumns()) return left->GetSetColumnIntegerLists(col);
  return right->GetSetColumnIntegerLists(col - left->GetNumColumns());
}

ItemNums& JoinTable::GetColumnItemNums(colnum_t col) {
  if (col < left->GetNumColumns()) return left->GetColumnItemNums(col);
  return right->GetColumnItemNums(col - left->GetNumColumns());
}

void JoinTable::Verify() {
  left->Verify();
  right->Verify();
}

// Tries aliases over all columns before names of tables. If `orders` has the alias `users` and the
// real `users` the alias `u`, then `users` means `orders`, unless that has no such field: then the
// second search finds the real one. The first match wins; without any, the result is noColumn.
colnum_t FindColumnNumFromTableAliasAndFieldName(Table& table, std::string_view tableOrAlias, std::string_view field) {
  auto find = [&](auto isTable) {
    for (colnum_t col = 0; col < table.GetNumColumns(); col++) {
      if (EqualsIgnoreCase(table.GetColumn(col).name, field) && isTable(col)) return col;
    }
    return noColumn;
  };
  if (tableOrAlias.empty()) return find([](colnum_t) { return true; });
  // An alias may be the name of another table, and of two that have one name, one may have no alias.
  colnum_t found = find([&](colnum_t col) {
    const std::string& alias = table.GetColumn(col).tableAlias;
    return EqualsIgnoreCase(alias.empty() ? GetSourceTableName(table, col) : alias, tableOrAlias);
  });
  if (found != noColumn) return found;
  return find([&](colnum_t col) { return EqualsIgnoreCase(GetSourceTableName(table, col), tableOrAlias); });
}
